import type { SourceRange } from '../model'
import { findTextRanges } from './text-ranges'

/** Elements of the preview that hold text. */
export const previewTextSelector = 'h1, h2, h3, h4, h5, h6, p, li, td, th, pre'

export interface FindMatch extends SourceRange {
  /** The one that the user is at. */
  readonly active: boolean
}

/** The view that matches are painted in: the source, where offsets have places, or a rendered text. */
export type FindView =
  | { readonly kind: 'source'; textRange(range: SourceRange): Range | undefined }
  | { readonly kind: 'rendered'; readonly root: Element; readonly selector: string }

const matchName = 'qrn-kit-ui-find-match'
const currentName = 'qrn-kit-ui-find-current'

/** Paints what was found over the text, without touching its elements. */
export function createFindHighlighter(getView: () => FindView | undefined) {
  let query = ''
  let matches: readonly FindMatch[] = []
  let frame = 0
  const painted = new Map<string, Range[]>()

  const paint = () => {
    const view = query && matches.length ? getView() : undefined
    const ranges: Record<string, Range[]> = { [matchName]: [], [currentName]: [] }
    if (view?.kind === 'source') {
      for (const match of matches) {
        const range = view.textRange(match)
        if (range) ranges[match.active ? currentName : matchName]!.push(range)
      }
    } else if (view) {
      const current = matches.findIndex(({ active }) => active)
      const found = textElements(view.root, view.selector).flatMap((element) => findTextRanges(element, query))
      for (const [index, range] of found.entries()) ranges[index === current ? currentName : matchName]!.push(range)
    }
    for (const [name, next] of Object.entries(ranges)) replaceRanges(name, next)
  }
  /** Other views paint under the same names: only our own ranges go. */
  const replaceRanges = (name: string, next: Range[]) => {
    if (typeof Highlight !== 'function') return
    const highlight = CSS.highlights.get(name) ?? new Highlight()
    for (const range of painted.get(name) ?? []) highlight.delete(range)
    for (const range of next) highlight.add(range)
    painted.set(name, next)
    if (highlight.size) CSS.highlights.set(name, highlight)
    else CSS.highlights.delete(name)
  }
  const refresh = () => {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(paint)
  }
  const set = (text: string, found: readonly FindMatch[]) => {
    query = text.toLocaleLowerCase()
    matches = found
    refresh()
  }
  return {
    set,
    setFromMatches(
      text: string,
      results: readonly { readonly id: string; readonly anchor: SourceRange }[],
      activeId: string | undefined,
    ) {
      set(
        text,
        results.map(({ id, anchor }) => ({ ...anchor, active: id === activeId })),
      )
    },
    /** After the view has changed. */
    refresh,
    dispose() {
      cancelAnimationFrame(frame)
      for (const name of painted.keys()) replaceRanges(name, [])
    },
  }
}

/** Innermost elements only: a paragraph in a list item would count twice. */
function textElements(root: Element, selector: string): Element[] {
  return [...root.querySelectorAll(selector)].filter((element) => !element.querySelector(selector))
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
  let left = Math.max(0, matchIndex)
  let fallback: Range | undefined
  for (const element of textElements(root, selector)) {
    const ranges = findTextRanges(element, text)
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
  range.startContainer.parentElement?.scrollIntoView({ behavior: 'smooth', block: 'center' })
}
