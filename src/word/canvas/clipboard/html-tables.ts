import {
  blockPlainText,
  type CellBorders,
  type ClipboardFragment,
  createParagraph,
  type InlineNode,
  lookOfMark,
  type ParagraphBlock,
  presetBorders,
  type TableBlock,
  type TableCell,
  type TableRow,
  type WordBlock,
} from '@/word/model'
import { parseCssBorder, parseCssColorHex } from './css-values'
import { parseClipboardHtml, type PastedParagraph, readParagraphs } from './html-import'
import { mathAstTextFallback, renderMathAstMathMl } from '@/text/equations'
import { isTurnedTable, type PastedList } from '@/ui/canvas'

/** Pasted nodes get new ids when they are put in; until then they only have to differ. */
let made = 0
const nextId = (kind: string) => `word-clipboard-${kind}-${++made}`

/** Lists of the document that it comes to are made for it as it is put in. */
export type PastedBlock = ParagraphBlock & { readonly __pastedList?: PastedList }

/** An equation alone in its paragraph stands out, but not in a cell, which has its own alignment. */
function paragraphBlock({ runs, format, styleId, list }: PastedParagraph, isInCell: boolean): PastedBlock {
  const children = runs.flatMap(({ text, format: textFormat, hyperlink, picture, equation }): InlineNode[] => {
    if (picture) return [{ id: nextId('picture'), type: 'inlinePicture', ...picture }]
    if (equation) {
      const display = runs.length === 1 && !isInCell
      const ast = { ...equation, display }
      const shown = { mathMl: renderMathAstMathMl(ast), textFallback: mathAstTextFallback(ast) }
      const { fontSizePt } = textFormat
      const look = { ...(display && { display }), ...(fontSizePt && { fontSizePt }) }
      return [{ id: nextId('equation'), type: 'math', ast, ...shown, dirty: true, ...look }]
    }
    const nodes = text
      .split('\n')
      .flatMap((line, index): InlineNode[] => [
        ...(index > 0 ? [{ id: nextId('break'), type: 'break', breakType: 'line' } as const] : []),
        ...(line ? [{ id: nextId('text'), type: 'text', text: line, format: textFormat } as const] : []),
      ])
    return hyperlink ? [{ id: nextId('link'), type: 'hyperlink', url: hyperlink.url, children: nodes }] : nodes
  })
  const mark = lookOfMark(children)
  return {
    id: nextId('paragraph'),
    type: 'paragraph',
    children,
    ...(mark && { __paragraphMarkFormat: mark }),
    format: format ?? {},
    ...(styleId && { styleId }),
    ...(list && { __pastedList: list }),
  }
}

const SIDES = ['top', 'right', 'bottom', 'left'] as const

/**
 * The width that a cell or column asks for. On pages it leaves out the padding; in documents it holds the margins, which
 * are 0.15 inches together.
 */
function givenWidth(element: HTMLElement): string {
  const given = element.style.width || element.getAttribute('width') || ''
  const [, size, unit = 'px'] = /^([\d.]+)(px|pt)?$/.exec(given) ?? []
  return size ? `${Number(size) + (unit === 'px' ? 14.4 : 10.8)}${unit}` : given
}

/** What a cell's own style says about its look. */
export function tableCellAttributesFromHtml(
  cell: HTMLTableCellElement,
): Pick<TableCell, 'style' | 'shading' | 'verticalAlign' | 'width' | 'borders'> {
  const { style } = cell
  const shading = parseCssColorHex(style.backgroundColor || cell.getAttribute('bgcolor') || '')
  const align = style.verticalAlign
  const verticalAlign = /^(middle|center)$/.test(align) ? 'middle' : /^(top|bottom)$/.test(align) ? align : undefined
  const width = givenWidth(cell)
  const borders = Object.fromEntries(
    SIDES.flatMap((side) => {
      const border = parseCssBorder(style.getPropertyValue(`border-${side}`) || style.border)
      return border ? [[side, border]] : []
    }),
  ) as CellBorders
  return {
    style: {},
    ...(shading && { shading }),
    ...(verticalAlign && { verticalAlign }),
    ...(width && { width }),
    ...(Object.keys(borders).length > 0 && { borders }),
  }
}

/** In points. Pages that people read on a screen have more room. */
const MOST_PADDING = 5

/** The room that most cells have above and below their words; nothing where it is none. */
function paddingOf(table: HTMLTableElement): Pick<TableBlock, 'cellPaddingPt'> {
  const cells = [...table.rows].flatMap((row) => [...row.cells])
  const usual = (side: 'paddingTop' | 'paddingBottom') => {
    const sizes = cells.map(({ style }) => {
      const [, size, unit] = /^([\d.]+)(px|pt)$/.exec(style[side]) ?? []
      return size ? Number(size) * (unit === 'px' ? 0.75 : 1) : 0
    })
    return Math.min(MOST_PADDING, sizes.toSorted((a, b) => a - b)[sizes.length >> 1] ?? 0)
  }
  const [top, bottom] = [usual('paddingTop'), usual('paddingBottom')]
  return top + bottom > 0 ? { cellPaddingPt: { top, bottom } } : {}
}

/** Between the margins of a letter, in pixels. */
const WIDEST_TABLE = 624

/** Tables of mails are often as wide as the text: "100%". */
const shareOfText = (table: HTMLTableElement): string | undefined =>
  /^\d{1,2}(\.\d+)?%$|^100%$/.exec(table.style.width || (table.getAttribute('width') ?? ''))?.[0]

function tableBlock(table: HTMLTableElement): TableBlock {
  const rows = [...table.rows].map((row) => ({
    id: nextId('row'),
    type: 'tableRow' as const,
    isHeader: [...row.cells].some(({ tagName }) => tagName === 'TH'),
    allowBreakAcrossPages: true,
    cells: [...row.cells].map(tableCell),
  }))
  const width = Math.max(1, ...rows.map(({ cells }) => cells.reduce((sum, cell) => sum + (cell.columnSpan ?? 1), 0)))
  const columns = [...table.querySelectorAll<HTMLElement>(':scope > colgroup > col, :scope > col')].map(givenWidth)
  const whole = columns.reduce((sum, column) => sum + (column.endsWith('px') ? Number.parseFloat(column) : NaN), 0)
  const hasColumns = columns.length === width && !Number.isNaN(whole)
  const share = hasColumns ? undefined : shareOfText(table)
  const hasLines = rows.some(({ cells }) =>
    cells.some(({ borders }) => SIDES.some((side) => (borders?.[side]?.style ?? 'none') !== 'none')),
  )
  return {
    id: nextId('table'),
    type: 'table',
    rows: rows.filter(({ cells }) => cells.length > 0).map((row) => (hasColumns ? withoutWidths(row) : row)),
    columns: Array.from({ length: width }, (_, index) => (columns[index] ? { width: columns[index] } : {})),
    style: isTurnedTable(table) ? { direction: 'rtl' } : {},
    ...paddingOf(table),
    // Wider ones fit themselves to the page.
    ...(hasColumns && whole <= WIDEST_TABLE && { width: `${whole}px` }),
    ...(share && { width: share }),
    // Cells without lines keep none beside those that have some.
    borders: presetBorders(hasLines ? 'none' : 'all'),
  }
}

/** Columns that have widths speak for their cells, which else would keep a table as wide as it was. */
const withoutWidths = (row: TableRow): TableRow => ({
  ...row,
  cells: row.cells.map((cell) => {
    const { width: _, ...rest } = cell
    return rest
  }),
})

/** Rows are as close as in new tables: the room below paragraphs of the text would hang the words at their top. */
const CLOSE = { spaceAfterPt: 0, lineSpacing: 1 }

/** Pages put a blank into empty cells, which would stand before what is typed there. */
function withoutBlank(block: WordBlock): WordBlock {
  if (block.type !== 'paragraph' || blockPlainText(block) !== '\u00A0') return block
  return { ...block, children: block.children.map((node) => (node.type === 'text' ? { ...node, text: '' } : node)) }
}

function tableCell(cell: HTMLTableCellElement): TableCell {
  const read = readBlocks(cell)
  const blocks = read.length === 1 ? read.map(withoutBlank) : read
  if (blocks.at(-1)?.type !== 'paragraph') blocks.push(createParagraph(nextId('paragraph')))
  return {
    id: nextId('cell'),
    type: 'tableCell',
    blocks: blocks.map((block) =>
      block.type === 'paragraph' && !block.styleId ? { ...block, format: { ...CLOSE, ...block.format } } : block,
    ),
    columnSpan: Math.max(1, cell.colSpan),
    rowSpan: Math.max(1, cell.rowSpan),
    ...tableCellAttributesFromHtml(cell),
  }
}

function readBlocks(root: HTMLElement): WordBlock[] {
  const blocks: WordBlock[] = []
  let taken = 0
  const isCell = root instanceof HTMLTableCellElement
  const read = (paragraph: PastedParagraph) => paragraphBlock(paragraph, isCell)
  const paragraphs: readonly PastedParagraph[] = readParagraphs(root, (table, before) => {
    blocks.push(...before.slice(taken).map(read))
    taken = before.length
    const block = tableBlock(table)
    if (block.rows.length > 0) blocks.push(block)
  })
  blocks.push(...paragraphs.slice(taken).map(read))
  return blocks
}

const hasObject = (block: WordBlock) =>
  block.type === 'paragraph' && block.children.some(({ type }) => type === 'inlinePicture' || type === 'math')

/** The content of HTML with a table, a picture or an equation in it, between paragraphs; nothing without one. */
export function importClipboardHtmlTable(html: string): ClipboardFragment | undefined {
  const body = /<table|<img|<math|data-vornhall-equation/i.test(html) ? parseClipboardHtml(html) : undefined
  const blocks = body ? readBlocks(body) : []
  if (!blocks.some((block) => block.type === 'table' || hasObject(block))) return undefined
  if (blocks[0]!.type !== 'paragraph') blocks.unshift(createParagraph(nextId('paragraph')))
  if (blocks.at(-1)!.type !== 'paragraph') blocks.push(createParagraph(nextId('paragraph')))
  return { version: 1, part: 'table', blocks }
}

/**
 * Several paragraphs, lists or tables that go in before a text, with the end of the last, so that it doesn't become the
 * beginning of that text; nothing for a single one.
 */
export function importClipboardHtmlArticle(html: string): ClipboardFragment | undefined {
  const body = parseClipboardHtml(html)
  const read = body ? readBlocks(body) : []
  const blocks = read.slice(0, read.findLastIndex((block) => hasObject(block) || blockPlainText(block).trim()) + 1)
  if (blocks.length < 2) return undefined
  if (blocks.at(-1)!.type === 'paragraph') blocks.push(createParagraph(nextId('paragraph')))
  return { version: 1, blocks }
}
