import { installOpenFonts, lendDocumentFonts } from '@/text/fonts/view'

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
  /** `screenId` is that of a `ShowScreen`. */
  readonly moveAudienceWindow?: (window: HostAudienceWindow, screenId: string) => unknown
  readonly setAlwaysOnTop?: (window: HostAudienceWindow, isOnTop: boolean) => unknown
  readonly preventDisplaySleep?: (isPrevented: boolean) => unknown
}

export interface Audience {
  /** Where the audience's view stands. */
  readonly root: HTMLElement
  /** Moves the slides to the next screen. Absent where there is only one. */
  readonly moveOn?: () => Promise<void>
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

export interface ShowScreen {
  readonly id: string
  /** The page is on it. */
  readonly current: boolean
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
}

const hasOtherScreen = () => (window.screen as { isExtended?: boolean }).isExtended === true

/** Whether slides can be shown to others while notes stay here, without asking anybody. */
export const offersPresenterView = (host: PresentationHost | undefined): boolean =>
  host?.openAudienceWindow !== undefined || hasOtherScreen()

/** All screens; none when there is only one, or when the browser doesn't tell. */
async function listScreens(): Promise<readonly ShowScreen[]> {
  const { getScreenDetails } = window as { getScreenDetails?: () => Promise<ScreenDetails> }
  if (!getScreenDetails || !hasOtherScreen()) return []
  // People may refuse to tell where their screens are.
  const details = await getScreenDetails.call(window).catch(() => undefined)
  return (details?.screens ?? []).map((screen, index) => ({
    id: `browser-screen-${index}`,
    current: screen === details!.currentScreen,
    left: screen.availLeft,
    top: screen.availTop,
    width: screen.availWidth,
    height: screen.availHeight,
  }))
}

/** Goes from screen to screen, beginning with the first that the page isn't on. */
function screenTour(screens: readonly ShowScreen[], place: (screen: ShowScreen) => unknown) {
  let at = Math.max(
    0,
    screens.findIndex(({ current }) => !current),
  )
  return {
    first: screens[at],
    ...(screens.length > 1 && {
      async moveOn() {
        at = (at + 1) % screens.length
        await place(screens[at]!)
      },
    }),
  }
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
  // An empty window measures lines as pages of old did, by which those of slides lie over each other.
  if (!given && page.compatMode === 'BackCompat') {
    page.open()
    page.write('<!doctype html>')
    page.close()
  }
  page.title = title
  copyStyles(page)
  const root = given ?? page.createElement('main')
  root.replaceChildren()
  root.setAttribute('aria-label', title)
  root.style.cssText = 'position: fixed; inset: 0; background: #000'
  if (!given) page.body.replaceChildren(root)
  void installOpenFonts(page.fonts, page.defaultView?.FontFace)
  page.defaultView?.addEventListener('pagehide', lendDocumentFonts(page.fonts), { once: true })
  return root
}

/**
 * Lets a window fill its screen. Browsers allow that only after a press, and opening the window used up the one that
 * began the show: the presenter's next one is lent to it. Where presses can't be lent, a double click does it.
 */
function screenFiller(popup: Window, root: HTMLElement) {
  let asking = new AbortController()
  const ask = () => {
    if (!navigator.userActivation?.isActive) return
    popup.postMessage('', { targetOrigin: '/', delegate: 'fullscreen' } as WindowPostMessageOptions)
  }
  popup.addEventListener(
    'message',
    () =>
      void root.requestFullscreen().then(
        () => asking.abort(),
        () => {},
      ),
  )
  root.addEventListener('dblclick', () => void root.requestFullscreen())
  return {
    begin() {
      asking = new AbortController()
      const options = { capture: true, signal: asking.signal }
      for (const press of ['keydown', 'pointerup']) document.addEventListener(press, ask, options)
      ask()
    },
    end: () => asking.abort(),
  }
}

/** Opens a window for the audience, on the second screen where that is known. Nothing when none may be opened. */
export async function openAudience(
  title: string,
  host: PresentationHost | undefined,
  onClosed: () => void,
): Promise<Audience | undefined> {
  const screens = await listScreens()
  const hosted = await host?.openAudienceWindow?.({ title, width: 960, height: 540, fullscreen: true })
  if (hosted) {
    // What listens to the window before would be forgotten.
    const root = prepare(hosted.document, title, hosted.root)
    const stopListening = hosted.onClosed?.(onClosed)
    const { first, moveOn } = screenTour(screens, ({ id }) => host?.moveAudienceWindow?.(hosted, id))
    // A host that can't move its window leaves it where it opened.
    if (first) await Promise.resolve(host?.moveAudienceWindow?.(hosted, first.id)).catch(() => {})
    host?.setAlwaysOnTop?.(hosted, true)
    return {
      root,
      ...(moveOn && host?.moveAudienceWindow && { moveOn }),
      close() {
        stopListening?.()
        host?.setAlwaysOnTop?.(hosted, false)
        hosted.close?.()
      },
    }
  }
  const { first: screen, moveOn } = screenTour(screens, async ({ left, top, width, height }) => {
    if (popup?.document.fullscreenElement) await popup.document.exitFullscreen()
    popup?.moveTo(left, top)
    popup?.resizeTo(width, height)
    filler?.begin()
  })
  const place = screen
    ? `left=${screen.left},top=${screen.top},width=${screen.width},height=${screen.height}`
    : 'width=960,height=540'
  const popup = window.open('', 'vornhall-audience', `popup,${place}`)
  if (!popup) return undefined
  const root = prepare(popup.document, title)
  const filler = screenFiller(popup, root)
  if (screen && !screen.current) filler.begin()
  const closing = setInterval(() => {
    if (!popup.closed) return
    clearInterval(closing)
    onClosed()
  }, 500)
  return {
    root,
    ...(moveOn && { moveOn }),
    close() {
      clearInterval(closing)
      filler.end()
      popup.close()
    },
  }
}
