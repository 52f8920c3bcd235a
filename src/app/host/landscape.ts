import { nativeHost } from '@/core/host'

/** Turns the screen for a presentation, or back. Where neither host nor browser can, everything stays as it is. */
export async function requestPresentationLandscape(on: boolean): Promise<void> {
  try {
    if ((await nativeHost()?.setPresentationLandscape?.(on)) === true) return
  } catch {
    // Then the browser may be able to.
  }
  // Browsers lock the orientation only in full screen; TypeScript's page types lack `lock`.
  const orientation = screen.orientation as ScreenOrientation & { lock?: (to: string) => Promise<void> }
  try {
    if (on) {
      if (!document.fullscreenElement) await document.documentElement.requestFullscreen({ navigationUI: 'hide' })
      await orientation.lock?.('landscape')
    } else {
      orientation.unlock()
      if (document.fullscreenElement) await document.exitFullscreen()
    }
  } catch {
    // The presentation shows upright.
  }
}
