import { type CopiedLine, lineWith, runningText } from '@/ui/canvas'
import type { OfdTextRun } from '../render/document'

/** Pieces of a page's text that are selected, or a part of them. */
interface SelectedPiece {
  readonly page: Element
  readonly box: DOMRect
  readonly text: string
  readonly line: number
  readonly x: number
  readonly isApart: boolean
}

/**
 * What is selected on the pages as people read it: paragraphs run on. Browsers take each piece that was drawn by itself
 * for a line, in the order of drawing.
 */
export function copiedText(pages: Element, selection: Selection): string {
  const pieces: SelectedPiece[] = []
  for (let index = 0; index < selection.rangeCount; index++) {
    const range = selection.getRangeAt(index)
    for (const element of pages.querySelectorAll<SVGTextElement>('text[data-line]')) {
      const { firstChild: text, dataset } = element
      if (!(text instanceof Text) || !range.intersectsNode(text)) continue
      const from = range.startContainer === text ? range.startOffset : 0
      const to = range.endContainer === text ? range.endOffset : text.length
      if (from >= to) continue
      pieces.push({
        page: element.closest('svg')!,
        box: element.getBoundingClientRect(),
        text: text.data.slice(from, to),
        line: Number(dataset.line),
        x: Number(element.getAttribute('x')),
        isApart: dataset.apart !== undefined && from === 0,
      })
    }
  }
  const order = [...new Set(pieces.map(({ page }) => page))]
  const sorted = pieces.toSorted(
    (a, b) => order.indexOf(a.page) - order.indexOf(b.page) || a.line - b.line || a.x - b.x,
  )
  const lines: CopiedLine[] = []
  for (const [at, { page, text, line, isApart, box }] of sorted.entries()) {
    const before = sorted[at - 1]
    const last = before?.page === page && before.line === line ? lines.pop() : undefined
    const { left, right, top, height } = box
    lines.push(lineWith(last, { text: (last && isApart ? ' ' : '') + text, box: { left, right, top, height } }))
  }
  return runningText(lines)
}

/** The text of a page, also of one that isn't drawn. */
export function textOfRuns(runs: readonly OfdTextRun[]): string {
  const sorted = runs.toSorted((a, b) => (a.line ?? 0) - (b.line ?? 0) || a.x - b.x)
  const lines: CopiedLine[] = []
  for (const [at, { text, x, y, end, size, line, isApart }] of sorted.entries()) {
    const last = at > 0 && sorted[at - 1]!.line === line ? lines.pop() : undefined
    const box = { left: x, right: end, top: y - size, height: size }
    lines.push(lineWith(last, { text: (last && isApart ? ' ' : '') + text, box }))
  }
  return runningText(lines)
}
