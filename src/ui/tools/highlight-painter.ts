import './highlights.css'

export const HIGHLIGHT_FIND_CURRENT = 'qrn-kit-ui-find-current'
export const HIGHLIGHT_MARK_CURRENT = 'qrn-kit-ui-mark-current'
export const HIGHLIGHT_FIND_MATCH = 'qrn-kit-ui-find-match'
export const HIGHLIGHT_DIFF_INSERT = 'qrn-kit-ui-diff-insert'
export const HIGHLIGHT_DIFF_DELETE = 'qrn-kit-ui-diff-delete'
export const HIGHLIGHT_MARK = 'qrn-kit-ui-mark'

/** The higher is drawn over the lower. */
const priorities = new Map([
  [HIGHLIGHT_FIND_CURRENT, 5],
  [HIGHLIGHT_MARK_CURRENT, 4],
  [HIGHLIGHT_FIND_MATCH, 3],
  [HIGHLIGHT_DIFF_INSERT, 2],
  [HIGHLIGHT_DIFF_DELETE, 2],
  [HIGHLIGHT_MARK, 1],
])

/** Ranges of all painters of the page, by highlight name and painter. */
const registry = new Map<string, Map<symbol, readonly AbstractRange[]>>()

const isSupported = () => typeof Highlight === 'function' && !!globalThis.CSS?.highlights

function setRanges(name: string, owner: symbol, ranges: readonly AbstractRange[]) {
  if (!isSupported()) return
  const owners = registry.get(name) ?? new Map<symbol, readonly AbstractRange[]>()
  if (ranges.length) {
    owners.set(owner, [...ranges])
    registry.set(name, owners)
  } else {
    if (!owners.delete(owner)) return
    if (!owners.size) registry.delete(name)
  }
  const all = [...owners.values()].flat()
  if (!all.length) return void CSS.highlights.delete(name)
  const highlight = new Highlight()
  for (const range of all) highlight.add(range)
  highlight.priority = priorities.get(name) ?? 0
  CSS.highlights.set(name, highlight)
}

export interface HighlightPainter {
  /** Paints anew with the next frame, once however often it is called. */
  schedule(): void
  /** Takes this painter's marks away. */
  dispose(): void
}

/**
 * Marks texts of the page without touching its elements; where the web view can't, nothing happens. `compute` is asked
 * for the ranges of each name as they are at that moment: static ones where there are many, as the page keeps every live
 * range right with each change.
 */
export function createHighlightPainter(
  names: readonly string[],
  compute: () => ReadonlyMap<string, readonly AbstractRange[]>,
): HighlightPainter {
  const owner = Symbol('highlight painter')
  let frame = 0
  return {
    schedule() {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(() => {
        const ranges = compute()
        for (const name of names) setRanges(name, owner, ranges.get(name) ?? [])
      })
    },
    dispose() {
      cancelAnimationFrame(frame)
      for (const name of names) setRanges(name, owner, [])
    },
  }
}

/** Where the expression matches the text of an element; a match may run through several nodes. */
export function findTextRanges(element: Element, expression: RegExp): Range[] {
  const nodes: { node: Text; start: number; end: number }[] = []
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  let text = ''
  while (walker.nextNode()) {
    const node = walker.currentNode as Text
    if (!node.data) continue
    nodes.push({ node, start: text.length, end: text.length + node.data.length })
    text += node.data
  }
  const ranges: Range[] = []
  if (!text) return ranges
  let first = 0
  let last = 0
  expression.lastIndex = 0
  for (let match = expression.exec(text); match; match = expression.exec(text)) {
    const end = match.index + match[0].length
    if (match[0]) {
      // Matches come in order, so that the search for their nodes never goes back.
      while (nodes[first] && nodes[first]!.end <= match.index) first++
      last = Math.max(first, last)
      while (nodes[last] && nodes[last]!.end < end) last++
      const [from, to] = [nodes[first], nodes[last]]
      if (from && to) {
        const range = document.createRange()
        range.setStart(from.node, match.index - from.start)
        range.setEnd(to.node, end - to.start)
        ranges.push(range)
      }
    } else if (expression.global || expression.sticky) expression.lastIndex++
    if (!expression.global) break
  }
  return ranges
}
