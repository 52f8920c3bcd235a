import { installOpenFonts } from '@/text/fonts/view'

/** A window that the application around us opened for the audience. */
export interface HostAudienceWindow {
  readonly document: Document
  readonly root?: HTMLElement
  /** Gives a function that stops listening, if it can. */
  readonly onClosed?: (callback: () => void) => (() => void) | void
  readonly close?: () => void
}

/** What the application around us can do for a show. */
export interface PresentationHost {
  readonly openAudienceWindow?: (options: {
    readonly title: string
    readonly width: number
    readonly height: number
    readonly fullscreen: boolean
  }) => Promise<HostAudienceWindow | undefined> | HostAudienceWindow | undefined
  readonly setAlwaysOnTop?: (window: HostAudienceWindow, isOnTop: boolean) => unknown
  readonly preventDisplaySleep?: (isPrevented: boolean) => unknown
}

export interface Audience {
  /** Where the audience's view stands. */
  readonly root: HTMLElement
  close(): void
}

interface ScreenPlace {
  readonly availLeft: number
  readonly availTop: number
  readonly availWidth: number
  readonly availHeight: number
}

interface ScreenDetails {
  readonly screens: readonly ScreenPlace[]
  readonly currentScreen: ScreenPlace
}

/** The screen that people look at, when there is a second one and the browser tells. */
async function otherScreen(): Promise<ScreenPlace | undefined> {
  const { getScreenDetails } = window as { getScreenDetails?: () => Promise<ScreenDetails> }
  const isExtended = (window.screen as { isExtended?: boolean }).isExtended
  if (!getScreenDetails || !isExtended) return undefined
  // People may refuse to tell where their screens are.
  const details = await getScreenDetails.call(window).catch(() => undefined)
  return details?.screens.find((screen) => screen !== details.currentScreen)
}

/** The look of this page, for slides that stand in another window. */
function copyStyles(to: Document): void {
  for (const sheet of document.querySelectorAll('style, link[rel="stylesheet"]')) {
    const copy = to.importNode(sheet, true)
    if (copy instanceof HTMLLinkElement || 'href' in copy) copy.setAttribute('href', (sheet as HTMLLinkElement).href)
    to.head.append(copy)
  }
  to.documentElement.lang = document.documentElement.lang
}

function prepare(page: Document, title: string, given?: HTMLElement): HTMLElement {
  page.title = title
  copyStyles(page)
  const root = given ?? page.createElement('main')
  root.replaceChildren()
  root.setAttribute('aria-label', title)
  root.style.cssText = 'position: fixed; inset: 0; background: #000'
  if (!given) page.body.replaceChildren(root)
  void installOpenFonts(page.fonts)
  return root
}

/**
 * Opens a window for the audience, on the second screen where that is known. Nothing when none may be opened. In a
 * browser a double click makes it fill its screen.
 */
export async function openAudience(
  title: string,
  host: PresentationHost | undefined,
  onClosed: () => void,
): Promise<Audience | undefined> {
  const hosted = await host?.openAudienceWindow?.({ title, width: 960, height: 540, fullscreen: true })
  if (hosted) {
    const stopListening = hosted.onClosed?.(onClosed)
    host?.setAlwaysOnTop?.(hosted, true)
    return {
      root: prepare(hosted.document, title, hosted.root),
      close() {
        stopListening?.()
        host?.setAlwaysOnTop?.(hosted, false)
        hosted.close?.()
      },
    }
  }
  const screen = await otherScreen()
  const place = screen
    ? `left=${screen.availLeft},top=${screen.availTop},width=${screen.availWidth},height=${screen.availHeight},fullscreen`
    : 'width=960,height=540'
  const popup = window.open('', 'vornhall-audience', `popup,${place}`)
  if (!popup) return undefined
  const root = prepare(popup.document, title)
  root.addEventListener('dblclick', () => void root.requestFullscreen())
  const closing = setInterval(() => {
    if (!popup.closed) return
    clearInterval(closing)
    onClosed()
  }, 500)
  return {
    root,
    close() {
      clearInterval(closing)
      popup.close()
    },
  }
}
