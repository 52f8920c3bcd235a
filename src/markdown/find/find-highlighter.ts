import { editorFindExpression } from '@/core/ai'
import { createHighlightPainter, findTextRanges, HIGHLIGHT_FIND_CURRENT, HIGHLIGHT_FIND_MATCH } from '@/ui/tools'
import type { SourceRange } from '../model'

/** Elements of the preview that hold text. */
export const previewTextSelector = 'h1, h2, h3, h4, h5, h6, p, li, td, th, pre'

export interface FindMatch extends SourceRange {
  /** The one that the user is at. */
  readonly active: boolean
}

/** The view that matches are painted in: the source, where offsets have places, or a rendered text. */
export type FindView =
  | { readonly kind: 'source'; textRange(range: SourceRange): Range | undefined }
  | {
      readonly kind: 'rendered'
      readonly root: Element
      readonly selector: string
      /** The drawn block that shows a place of the source, and where it begins there; nothing while it isn't drawn. */
      blockAt(offset: number): { readonly element: Element; readonly start: number } | undefined
    }

/** Paints what was found over the text, without touching its elements. */
export function createFindHighlighter(getView: () => FindView | undefined) {
  let wanted = ''
  let matches: readonly FindMatch[] = []

  const painter = createHighlightPainter([HIGHLIGHT_FIND_MATCH, HIGHLIGHT_FIND_CURRENT], () => {
    const view = matches.length ? getView() : undefined
    const [others, current]: [Range[], Range[]] = [[], []]
    if (view?.kind === 'source') {
      for (const match of matches) {
        const range = view.textRange(match)
        if (range) (match.active ? current : others).push(range)
      }
    } else if (view) {
      const expression = editorFindExpression(wanted)
      const active = matches.find((match) => match.active)
      const block = active && view.blockAt(active.start)
      // Long texts are drawn in part only, so that matches can be counted within a block at most.
      let left = block ? matches.filter(({ start }) => start >= block.start && start < active.start).length : -1
      const found = textElements(view.root, view.selector).flatMap((element) => findTextRanges(element, expression))
      for (const range of found) {
        const isCurrent = !!block?.element.contains(range.startContainer) && left-- === 0
        ;(isCurrent ? current : others).push(range)
      }
    }
    return new Map([
      [HIGHLIGHT_FIND_MATCH, others],
      [HIGHLIGHT_FIND_CURRENT, current],
    ])
  })
  return {
    set(query: string, found: readonly FindMatch[]) {
      wanted = query
      matches = query ? found : []
      painter.schedule()
    },
    setFromMatches(
      query: string,
      results: readonly { readonly id: string; readonly anchor: SourceRange }[],
      activeId: string | undefined,
    ) {
      const found = results.map(({ id, anchor }) => ({ ...anchor, active: id === activeId }))
      this.set(query, found)
    },
    /** After the view has changed. */
    refresh: () => painter.schedule(),
    dispose: () => painter.dispose(),
  }
}

/** Outermost elements only: a paragraph in a list item, or an item below another one, would count twice. */
function textElements(root: Element, selector: string): Element[] {
  return [...root.querySelectorAll(selector)].filter((element) => {
    const outer = element.parentElement?.closest(selector)
    return !outer || !root.contains(outer)
  })
}

export interface RevealMatchOptions {
  readonly content: string
  readonly match: SourceRange
  readonly matchIndex: number
  readonly query: string
  readonly root: Element
  readonly selector: string
}

/** Scrolls a rendered text to where a match of its source must stand, and selects it. */
export function revealRenderedMatch({ content, match, matchIndex, query, root, selector }: RevealMatchOptions): void {
  const text = content.slice(match.start, match.end).trim() || query.trim()
  if (!text) return
  const expression = editorFindExpression(text)
  let left = Math.max(0, matchIndex)
  let fallback: Range | undefined
  for (const element of textElements(root, selector)) {
    const ranges = findTextRanges(element, expression)
    fallback ??= ranges[0]
    if (left < ranges.length) return showRange(ranges[left]!)
    left -= ranges.length
  }
  if (fallback) showRange(fallback)
}

function showRange(range: Range): void {
  const selection = getSelection()
  selection?.removeAllRanges()
  selection?.addRange(range)
  centreRange(range)
}

/** Brings a text into the middle of the view, also when it is one line of many in its element. */
export function centreRange(range: Range): void {
  const element = range.startContainer.parentElement
  element?.scrollIntoView({ block: 'center' })
  const text = range.getBoundingClientRect()
  if (element && text.height) centre(element, text.top + text.height / 2)
}

/** Brings a text of a drawing into the middle of the view, where as many matches stand before it. */
export function centreInDrawing(image: HTMLImageElement, query: string, before: number): void {
  const place = placeInDrawing(image.src, query, before)
  const { top, height } = image.getBoundingClientRect()
  if (place !== undefined) centre(image, top + place * height)
}

/** How far down a text stands, as a part of the drawing's height. */
function placeInDrawing(address: string, query: string, before: number): number | undefined {
  const [, source] = /^data:image\/svg\+xml[^,]*,(.*)$/s.exec(address) ?? []
  if (source === undefined) return undefined
  const { documentElement } = new DOMParser().parseFromString(decodeURIComponent(source), 'image/svg+xml')
  const drawing = document.importNode(documentElement, true)
  drawing.setAttribute('style', 'position: fixed; top: 0; left: 0; visibility: hidden')
  document.body.append(drawing)
  const texts = [...drawing.querySelectorAll('text')]
  const found = texts.filter(({ textContent }) => textContent.toLowerCase().includes(query.toLowerCase()))
  const [all, text] = [drawing, found[Math.min(before, found.length - 1)]].map((one) => one?.getBoundingClientRect())
  drawing.remove()
  return text && all?.height ? (text.top + text.height / 2 - all.top) / all.height : undefined
}

/** Scrolls until this height, in pixels of the window, is in the middle. */
function centre(element: HTMLElement, height: number): void {
  let scroller: HTMLElement | null = element
  while (scroller && (scroller.scrollHeight <= scroller.clientHeight || !scrolls(scroller)))
    scroller = scroller.parentElement
  if (scroller) scroller.scrollTop += height - (scroller.getBoundingClientRect().top + scroller.clientHeight / 2)
}

const scrolls = (element: Element) => /auto|scroll/.test(getComputedStyle(element).overflowY)
