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
  let scroller = element
  while (scroller && (scroller.scrollHeight <= scroller.clientHeight || !scrolls(scroller)))
    scroller = scroller.parentElement
  const text = range.getBoundingClientRect()
  if (!scroller || !text.height) return
  const view = scroller.getBoundingClientRect()
  scroller.scrollTop += text.top + text.height / 2 - (view.top + scroller.clientHeight / 2)
}

const scrolls = (element: Element) => /auto|scroll/.test(getComputedStyle(element).overflowY)
