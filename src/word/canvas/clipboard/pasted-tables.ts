import {
  drawnSettings,
  onFontsLoaded,
  resolveTableGeometry,
  tableColumnBounds,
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
import { textRoomAt } from './text-room'

/** In points. */
const LEAST_MARGIN = 1
const SMALLEST_LETTERS = 0.4

/** How much wider the letters may be that other programs have in the place of a font. */
const OTHER_FONTS = 1.2
/** So much wider than the text a table may be to become narrower in proportion. */
const LITTLE_TOO_WIDE = 1.5
/** For fonts, in milliseconds. */
const LONGEST_WAIT = 1000

/** Fonts load once letters are measured or drawn in them. Without them columns would be made for other letters. */
export async function loadFontsOfTables({ blocks }: ClipboardFragment, { styles }: WordDocument): Promise<void> {
  const tables = blocks.filter((block) => block.type === 'table')
  for (const table of tables) tableColumnBounds(table, styles)
  if (tables.length === 0 || window.document.fonts.status !== 'loading') return
  await new Promise<void>((resolve) => {
    const end = () => {
      clearTimeout(timer)
      forget()
      resolve()
    }
    const timer = setTimeout(end, LONGEST_WAIT)
    const forget = onFontsLoaded(end)
  })
}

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

/** The widths of a table that is a little too wide, narrower in proportion; nothing where words miss the room. */
function narrowed(
  table: TableBlock,
  given: readonly number[],
  room: number,
  styles: readonly WordStyle[],
): readonly number[] | undefined {
  const total = given.reduce((sum, width) => sum + width, 0)
  if (total > room * LITTLE_TOO_WIDE) return undefined
  const widths = given.map((width) => (width * room) / total)
  return tableColumnBounds(table, styles).every(({ max }, at) => max * OTHER_FONTS <= widths[at]!) ? widths : undefined
}

/**
 * Tables that are much wider than the text are as wide as their words need. Their columns say so, and so do those of tables
 * that came without widths: not every program finds them by itself.
 */
export function withFittingTables(fragment: ClipboardFragment, document: WordDocument, at: string): ClipboardFragment {
  const room = textRoomAt(document, at)
  if (room === undefined) return fragment
  const fitting = (table: TableBlock): TableBlock => {
    const given = table.columns?.map(({ width }) => (twipsOf(width) ?? 0) / 15) ?? []
    const isWide = given.reduce((sum, width) => sum + width, 0) > room
    if (!isWide && given.every((width) => width > 0)) return table
    const whole = withWholeWords(table, room, document.styles)
    const sized = isWide ? { ...whole, width: 'auto' } : whole
    const { columnWidths } = resolveTableGeometry(sized, room, document.styles)
    const total = columnWidths.reduce((sum, one) => sum + one, 0)
    const scale = Math.max(1, Math.min(OTHER_FONTS, room / total))
    const wanted = isWide ? narrowed(table, given, room, document.styles) : undefined
    const widths = (wanted ?? columnWidths.map((width) => width * scale)).map((width) => Math.floor(width * 15))
    const columns = widths.map((one) => ({ width: pointsText(one) }))
    // Without a width of its own, a table goes on growing with its words.
    return { ...whole, columns, ...(isWide && { width: pointsText(widths.reduce((sum, one) => sum + one, 0)) }) }
  }
  return withLayoutSettings(drawnSettings(document), () => ({
    ...fragment,
    blocks: fragment.blocks.map((block) => (block.type === 'table' ? fitting(block) : block)),
  }))
}
