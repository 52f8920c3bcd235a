import { onScopeDispose, watch } from 'vue'
import { splitGraphemes } from '@/text/scripts'
import {
  createHighlightPainter,
  HIGHLIGHT_DIFF_DELETE,
  HIGHLIGHT_DIFF_INSERT,
  HIGHLIGHT_FIND_CURRENT,
  HIGHLIGHT_FIND_MATCH,
  HIGHLIGHT_MARK,
  HIGHLIGHT_MARK_CURRENT,
} from '@/ui/tools'
import { wordAttributes as marks } from '@/word/render'
import type { CanvasPorts, TextHighlight } from '../canvas-props'
import { positionToDomRange } from '../mapping/dom-positions'
import { atomicInlines } from '../mapping/inline-places'
import { isCollapsed, isTextSelection } from '../selection/document-ranges'

/** How each kind is painted, and the one that the person is at. Other kinds are plain marks. */
const NAMES: Readonly<Record<string, readonly [all: string, active: string]>> = {
  find: [HIGHLIGHT_FIND_MATCH, HIGHLIGHT_FIND_CURRENT],
  'diff-insert': [HIGHLIGHT_DIFF_INSERT, HIGHLIGHT_DIFF_INSERT],
  'diff-delete': [HIGHLIGHT_DIFF_DELETE, HIGHLIGHT_DIFF_DELETE],
}
const PLAIN = [HIGHLIGHT_MARK, HIGHLIGHT_MARK_CURRENT] as const
const ALL = [...new Set([...Object.values(NAMES).flat(), ...PLAIN])]

export function highlightName({ kind, active }: Pick<TextHighlight, 'kind' | 'active'>): string {
  return (NAMES[kind] ?? PLAIN)[active ? 1 : 0]
}

const PERSISTED_SELECTION = 'qrn-kit-docx-word-persisted-selection'

/** The whole text of blocks, as far as it is drawn. */
function blockRanges(pages: HTMLElement, blockIds: readonly string[]): Range[] {
  if (blockIds.length === 0) return []
  const selector = blockIds.map((id) => `[${marks.blockId}="${CSS.escape(id)}"]`).join()
  return contentRanges(pages, selector)
}

/** A change that is drawn as active: its text, or the row that came or went. Of a mere paragraph end, the letter before. */
function revisionRanges(pages: HTMLElement, id: string | null | undefined): Range[] {
  if (!id) return []
  const named = `[${marks.revisionId}="${CSS.escape(id)}"]`
  const end = `[${marks.revisionBarScope}][${marks.revisionMark}]`
  const contents = contentRanges(pages, `${named}:not(${end})`)
  if (contents.length > 0) return contents
  // Of a paragraph on several pages, the last piece has its end.
  const pieces = [...pages.querySelectorAll(named + end)]
  return [...new Map(pieces.map((piece) => [piece.getAttribute(marks.blockId), piece])).values()].flatMap(lastLetter)
}

function lastLetter(element: Element): Range[] {
  const hasText = ({ textContent }: Node) => (textContent ? NodeFilter.FILTER_ACCEPT : NodeFilter.FILTER_SKIP)
  const text = document.createTreeWalker(element, NodeFilter.SHOW_TEXT, hasText).lastChild() as Text | null
  if (!text) return []
  const range = document.createRange()
  range.setStart(text, text.length - (splitGraphemes(text.data).at(-1)?.length ?? 0))
  range.setEnd(text, text.length)
  return [range]
}

function contentRanges(pages: HTMLElement, selector: string): Range[] {
  return [...pages.querySelectorAll(selector)].map((element) => {
    const range = document.createRange()
    range.selectNodeContents(element)
    return range
  })
}

/** The browser cuts marked letters of charts in half, so that charts are left out. */
function besideCharts(range: Range): Range[] {
  const { commonAncestorContainer: root } = range
  const charts = root instanceof Element ? atomicInlines(root).filter((one) => one.querySelector('svg text')) : []
  const [parts, rest] = [[] as Range[], range.cloneRange()]
  for (const chart of charts) {
    if (!rest.intersectsNode(chart)) continue
    const before = rest.cloneRange()
    before.setEndBefore(chart)
    parts.push(before)
    rest.setStartAfter(chart)
  }
  return [...parts, rest].filter(({ collapsed }) => !collapsed)
}

/** What stands around the text of a page and isn't selected with it. */
const AROUND_TEXT = ['running', 'footnotes', 'endnotes'].map((name) => `.qrn-kit-docx-word-page__${name}`).join()

/** Tabs are empty boxes, on which browsers paint no selection. */
function markTabs(pages: HTMLElement, selected: Range | undefined) {
  for (const tab of pages.querySelectorAll('.qrn-kit-docx-word-inline--tab')) {
    const isSelected = selected?.intersectsNode(tab) === true && !pages.contains(tab.closest(AROUND_TEXT))
    tab.toggleAttribute('data-word-tab-selected', isSelected)
  }
}

/**
 * Paints ranges of the text, and the selection while the keyboard is elsewhere, which the browser would hide. `drawn`
 * tells by any change that other elements are there to be painted.
 */
export function useTextHighlights({ props, host }: Pick<CanvasPorts, 'props' | 'host'>, drawn: () => unknown): void {
  const painter = createHighlightPainter(ALL, () => {
    const ranges = new Map<string, Range[]>()
    const pages = host()
    for (const highlight of (pages && props.textHighlights) ?? []) {
      const { blockId, start, end } = highlight
      const range =
        end > start &&
        positionToDomRange(pages!, { anchor: { blockId, offset: start }, focus: { blockId, offset: end } })
      if (!range) continue
      const name = highlightName(highlight)
      ranges.set(name, [...(ranges.get(name) ?? []), ...besideCharts(range)])
    }
    return ranges
  })
  const selection = createHighlightPainter([PERSISTED_SELECTION], () => {
    const pages = host()
    if (!pages) return new Map<string, Range[]>()
    const isHidden = !pages.contains(document.activeElement)
    const isRange = isTextSelection(props.selection) && !isCollapsed(props.selection)
    const range = isRange ? positionToDomRange(pages, props.selection!) : undefined
    markTabs(pages, range)
    const ranges = [
      ...(range && isHidden ? besideCharts(range) : []),
      ...blockRanges(pages, props.styleSelectedBlockIds ?? []),
      ...revisionRanges(pages, props.activeRevisionId),
    ]
    return new Map(ranges.length ? [[PERSISTED_SELECTION, ranges]] : [])
  })

  watch(
    [() => props.textHighlights, drawn],
    ([highlights], [before]) => (highlights?.length || before?.length) && painter.schedule(),
    { flush: 'post', immediate: true },
  )
  let isPainted = false
  const paintSelection = () => {
    const isRange = isTextSelection(props.selection) && !isCollapsed(props.selection)
    const isWanted = isRange || !!props.styleSelectedBlockIds?.length || !!props.activeRevisionId
    if (isWanted || isPainted) selection.schedule()
    isPainted = isWanted
  }
  watch(
    [() => props.selection, () => props.styleSelectedBlockIds, () => props.activeRevisionId, drawn],
    paintSelection,
    { flush: 'post' },
  )
  document.addEventListener('focusin', paintSelection)
  document.addEventListener('focusout', paintSelection)
  onScopeDispose(() => {
    document.removeEventListener('focusin', paintSelection)
    document.removeEventListener('focusout', paintSelection)
    painter.dispose()
    selection.dispose()
  })
}
