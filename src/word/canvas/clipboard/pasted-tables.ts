import {
  drawnSettings,
  resolveTableGeometry,
  tableColumnBounds,
  textColumnWidth,
  withLayoutSettings,
} from '@/word/layout'
import {
  type ClipboardFragment,
  mapInlineNodes,
  pointsText,
  resolveParagraphFormats,
  type TableBlock,
  twipsOf,
  type WordBlock,
  type WordDocument,
  type WordStyle,
} from '@/word/model'

/** The width of the text where a block of the body stands, in pixels; nothing in cells, notes and headers. */
function roomAt({ blocks, sections }: WordDocument, blockId: string): number | undefined {
  const place = blocks.findIndex(({ id }) => id === blockId)
  if (place < 0) return undefined
  const breaks = blocks.slice(0, place).filter(({ type }) => type === 'sectionBreak').length
  return textColumnWidth(sections[breaks] ?? sections.at(-1) ?? { id: '' })
}

/** In points. */
const LEAST_MARGIN = 1
const SMALLEST_LETTERS = 0.5

/** How much wider the letters may be that other programs have in the place of a font. */
const OTHER_FONTS = 1.2

/** Where the longest words need more than the page has, the room beside them gives way first, then the size of letters. */
function withWholeWords(table: TableBlock, room: number, styles: readonly WordStyle[]): TableBlock {
  const widthOf = (one: TableBlock) => tableColumnBounds(one, styles).reduce((sum, { min }) => sum + min, 0)
  if (widthOf(table) <= room) return table
  const tight = { ...table, cellPaddingPt: { top: 0, right: LEAST_MARGIN, bottom: 0, left: LEAST_MARGIN } }
  let made: TableBlock = tight
  for (let factor = 1; widthOf(made) > room && factor > SMALLEST_LETTERS; factor -= 0.05) {
    made = withLetters(tight, factor, styles)
  }
  return made
}

function withLetters(table: TableBlock, factor: number, styles: readonly WordStyle[]): TableBlock {
  const smaller = (block: WordBlock): WordBlock => {
    if (block.type !== 'paragraph') return block
    const { fontSizePt: usual = 10 } = resolveParagraphFormats(styles, block).textFormat
    const [made] = mapInlineNodes([block], (node) => {
      if (node.type !== 'text') return node
      const fontSizePt = Math.max(1, Math.floor((node.format.fontSizePt ?? usual) * factor * 2) / 2)
      return { ...node, format: { ...node.format, fontSizePt } }
    })
    return made!
  }
  const rows = table.rows.map((row) => ({
    ...row,
    cells: row.cells.map((cell) => ({ ...cell, blocks: cell.blocks.map(smaller) })),
  }))
  return { ...table, rows }
}

/**
 * Tables that are wider than the text are as wide as their words need. Their columns say so, and so do those of tables that
 * came without widths: not every program finds them by itself.
 */
export function withFittingTables(fragment: ClipboardFragment, document: WordDocument, at: string): ClipboardFragment {
  const room = roomAt(document, at)
  if (room === undefined) return fragment
  const fitting = (table: TableBlock): TableBlock => {
    const given = table.columns?.map(({ width }) => twipsOf(width) ?? 0) ?? []
    const isWide = given.reduce((sum, width) => sum + width, 0) > room * 15
    if (!isWide && given.every((width) => width > 0)) return table
    const whole = withWholeWords(table, room, document.styles)
    const sized = isWide ? { ...whole, width: 'auto' } : whole
    const { columnWidths } = resolveTableGeometry(sized, room, document.styles)
    const total = columnWidths.reduce((sum, one) => sum + one, 0)
    const scale = isWide ? 1 : Math.max(1, Math.min(OTHER_FONTS, room / total))
    const widths = columnWidths.map((width) => Math.floor(width * scale * 15))
    const columns = widths.map((one) => ({ width: pointsText(one) }))
    // Without a width of its own, a table goes on growing with its words.
    return { ...whole, columns, ...(isWide && { width: pointsText(widths.reduce((sum, one) => sum + one, 0)) }) }
  }
  return withLayoutSettings(drawnSettings(document), () => ({
    ...fragment,
    blocks: fragment.blocks.map((block) => (block.type === 'table' ? fitting(block) : block)),
  }))
}
