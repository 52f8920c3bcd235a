import type { LaidOutDocument } from '@/word/canvas'

/** One of two canvases that stand beside each other. */
export interface ScrolledPane {
  readonly canvas: () => HTMLElement | undefined
  /** Tells on which page a block begins, drawn or not. */
  readonly layout: () => LaidOutDocument | undefined
  /** The block of this pane that has become one of the other, or was it. */
  readonly otherOf: (blockId: string) => string | undefined
}

/** The line of a pane that both keep at the same height. Pixels from its top. */
const LINE = 48
/** A pane that follows sends scroll events for some frames. */
const QUIET = 160
const BLOCK = '[data-word-block-id]'

const blockId = (element: Element) => element.getAttribute('data-word-block-id')!

function pageElement(canvas: Element, pane: ScrolledPane, id: string): Element | undefined {
  const pages = pane.layout()?.pages ?? []
  const holds = (blocks: readonly { readonly id: string }[]) => blocks.some((block) => block.id === id)
  const index = pages.findIndex(({ blocks }) => holds(blocks))
  return index < 0 ? undefined : canvas.querySelectorAll('.qrn-kit-docx-word-page-slot')[index]
}

/** Where two panes stand equal: blocks that cross the line or come next, whose other half is known. */
function* anchors(canvas: HTMLElement, pane: ScrolledPane): Iterable<readonly [Element, string]> {
  const { top, bottom } = canvas.getBoundingClientRect()
  for (const element of canvas.querySelectorAll(BLOCK)) {
    const box = element.getBoundingClientRect()
    if (box.bottom < top + LINE || box.height === 0) continue
    if (box.top > bottom) return
    const other = pane.otherOf(blockId(element))
    if (other !== undefined) yield [element, other]
  }
}

/** Scrolls the second pane so that what the first one shows stands beside it. */
function follow(from: ScrolledPane, to: ScrolledPane, tries = 3): void {
  const [source, target] = [from.canvas(), to.canvas()]
  if (!source || !target) return
  const [anchor] = anchors(source, from)
  if (!anchor) {
    const room = source.scrollHeight - source.clientHeight
    target.scrollTop = room > 0 ? (source.scrollTop / room) * (target.scrollHeight - target.clientHeight) : 0
    return
  }
  const [element, other] = anchor
  const drawn = target.querySelector(`[data-word-block-id="${CSS.escape(other)}"]`)
  const place = drawn ?? pageElement(target, to, other)
  if (!place) return
  const offset = element.getBoundingClientRect().top - source.getBoundingClientRect().top
  const wanted = place.getBoundingClientRect().top - target.getBoundingClientRect().top - offset
  if (Math.abs(wanted) > 0.5) target.scrollTop += wanted
  // Its page is drawn once it is in view.
  if (!drawn && tries > 0) requestAnimationFrame(() => requestAnimationFrame(() => follow(from, to, tries - 1)))
}

/** Keeps two panes together while a person scrolls one of them. `align` puts the first one beside the second. */
export function syncScrolling(panes: readonly [ScrolledPane, ScrolledPane]) {
  const listening = new AbortController()
  let leader = -1
  let until = 0
  let frame = 0
  panes.forEach((pane, index) => {
    const canvas = pane.canvas()
    canvas?.addEventListener(
      'scroll',
      () => {
        const now = performance.now()
        if (leader !== index && now < until) return
        leader = index
        until = now + QUIET
        cancelAnimationFrame(frame)
        frame = requestAnimationFrame(() => follow(pane, panes[1 - index]!))
      },
      { passive: true, signal: listening.signal },
    )
  })
  return {
    align: () => follow(panes[1], panes[0]),
    stop() {
      listening.abort()
      cancelAnimationFrame(frame)
    },
  }
}
