import type {
  PptxDocument,
  PptxParagraph,
  PptxRunStyle,
  PptxSlide,
  PptxTableElement,
  PptxTextElement,
} from '../../model'
import type { PptxKernelSession } from '../../session'

/** Letters of tables never get smaller than this part of their size. */
const SMALLEST = 0.7
const STEP = 0.05
/** In pixels: lines of one height can be counted, whatever letters they have. */
const LINE = 40

/** In half points, as people choose sizes. */
const smaller = <Style extends PptxRunStyle>(style: Style, scale: number): Style => ({
  ...style,
  fontSize: Math.max(1, Math.floor((style.fontSize ?? 18) * scale * 2) / 2),
  own: [...new Set([...(style.own ?? []), 'fontSize'])],
})

const withSmallerLetters = (table: PptxTableElement, scale: number): PptxTableElement => ({
  ...table,
  rows: table.rows.map((row) => ({
    ...row,
    cells: row.cells.map((cell) => ({
      ...cell,
      text: cell.text.map(({ runs, endRunStyle, ...paragraph }) => ({
        ...paragraph,
        runs: runs.map((run) => smaller(run, scale)),
        ...(endRunStyle && { endRunStyle: smaller(endRunStyle, scale) }),
      })),
    })),
  })),
})

/** The texts of all cells that are equally wide, as one text each. */
function columnsOf({ rows, colWidths }: PptxTableElement): readonly PptxTextElement[] {
  const columns = new Map<string, PptxTextElement>()
  for (const { cells } of rows) {
    cells.forEach(({ text, merged, colSpan = 1, padding, textDirection }, at) => {
      if (merged || textDirection) return
      const width = colWidths.slice(at, at + colSpan).reduce((sum, one) => sum + one, 0)
      const lines = text
        .filter(({ runs }) => runs.length > 0)
        .map((paragraph): PptxParagraph => {
          const { spaceBefore: _, spaceAfter: __, ...rest } = paragraph
          return { ...rest, lineSpacing: { unit: 'pt', value: LINE * 0.75 } }
        })
      if (lines.length === 0) return
      const key = [width, padding?.left, padding?.right].join()
      const { paragraphs = [] } = columns.get(key) ?? {}
      const box = { x: 0, y: 0, width, height: LINE, ...(padding && { padding }) }
      columns.set(key, { id: '', type: 'text', ...box, paragraphs: [...paragraphs, ...lines] })
    })
  }
  return [...columns.values()]
}

const fontsOf = ({ rows }: PptxTableElement): string =>
  JSON.stringify(
    rows.map(({ cells }) => cells.map(({ text }) => text.map(({ runs }) => runs.map((one) => one.fontFamily)))),
  )

/**
 * The slide with smaller letters in tables whose texts would take more lines than with the fonts that they had `before`:
 * rows stay as high as they were, beside what points at them, and no word of a narrow column breaks.
 */
export function withFittedTables(
  slide: PptxSlide,
  before: PptxSlide,
  deck: PptxDocument,
  session: PptxKernelSession,
): PptxSlide {
  const linesOf = (table: PptxTableElement) =>
    columnsOf(table).map((column) => Math.round((session.measureText(deck, slide, column)?.requiredHeight ?? 0) / LINE))
  /** Rows grow with their words. */
  const heightsOf = ({ rows, colWidths }: PptxTableElement) =>
    rows.map(({ height, cells }) => {
      const needed = cells.map(({ text, merged, rowSpan = 1, colSpan = 1, padding, textDirection }, at) => {
        if (merged || rowSpan > 1 || textDirection) return 0
        const width = colWidths.slice(at, at + colSpan).reduce((sum, one) => sum + one, 0)
        const box = { x: 0, y: 0, width, height, ...(padding && { padding }) }
        return (
          session.measureText(deck, slide, { id: '', type: 'text', ...box, paragraphs: text })?.suggestedHeight ?? 0
        )
      })
      return Math.max(height, ...needed)
    })
  const elements = slide.elements.map((element) => {
    const was = before.elements.find(({ id }) => id === element.id)
    if (element.type !== 'table' || was?.type !== 'table' || fontsOf(was) === fontsOf(element)) return element
    const wanted = linesOf(was)
    const fits = (table: PptxTableElement) => linesOf(table).every((lines, at) => lines <= wanted[at]!)
    let [table, scale] = [element, 1]
    while (!fits(table) && scale > SMALLEST + STEP / 2) {
      scale -= STEP
      table = withSmallerLetters(element, scale)
    }
    const heights = heightsOf(was)
    return { ...table, rows: table.rows.map((row, at) => ({ ...row, height: Math.max(row.height, heights[at]!) })) }
  })
  return { ...slide, elements }
}
