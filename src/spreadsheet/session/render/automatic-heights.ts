import {
  BLOCK_ROWS,
  type CellBlock,
  type CellFont,
  type CellRecord,
  cellBlocksOf,
  countCells,
  parseRangeAddress,
  plainCellValue,
  type WorkbookTheme,
  type WorksheetState,
} from '../model'
import { type AxisLayout, sizeOf } from './axis-layout'
import { DEFAULT_FONT_SIZE, fontStack, measuringFont, scriptOf, wholeFont } from './cell-font'
import { defaultRowPixels } from './grid-geometry'
import { INDENT, isRotated, isWrapping, TEXT_INSET } from './text-layout'
import { measureCellText } from './text-measure'

/** Sheets with more cells keep their rows as they are: looking at them all would take too long. */
const MOST_CELLS = 500_000

/** Rows below so many wrapped texts keep theirs too: each has to be measured. */
const MOST_TEXTS = 100_000

/** Pixels, the 409 points that a row can have. */
const HIGHEST_ROW = 545

/**
 * Heights that wrapped text and large fonts ask for, for rows without a height of their own. They are kept for each block of cells, so
 * that after an edit only the rows around it are measured.
 */
export function createAutomaticHeights() {
  let known = new WeakMap<CellBlock, BlockHeights>()
  let knownFor: readonly unknown[] = []

  return (sheet: WorksheetState, columns: AxisLayout, theme: WorkbookTheme): ReadonlyMap<number, number> => {
    const heights = new Map<number, number>()
    const blocks = cellBlocksOf(sheet.cells)
    if (!blocks || countCells(sheet.cells, MOST_CELLS) > MOST_CELLS) return heights
    const basis = [columns, theme, sheet.merges, sheet.rowHeights, sheet.defaultRowHeight]
    if (basis.some((part, index) => part !== knownFor[index])) {
      known = new WeakMap()
      knownFor = basis
    }
    const merges = sheet.merges.map(parseRangeAddress)
    const mergeAt = (row: number, column: number) =>
      merges.find(
        ({ start, end }) => row >= start.row && row <= end.row && column >= start.column && column <= end.column,
      )
    const usual = defaultRowPixels(sheet)
    let texts = 0
    for (const [index, block] of blocks.entries()) {
      if (!block) continue
      let own = known.get(block)
      if (!own) known.set(block, (own = measureBlock(block, index * BLOCK_ROWS)))
      own.heights.forEach((height, row) => heights.set(row, height))
      texts += own.texts
      if (texts > MOST_TEXTS) break
    }
    return heights

    function measureBlock(block: CellBlock, top: number): BlockHeights {
      const own = new Map<number, number>()
      let measured = 0
      for (let offset = 0; offset < BLOCK_ROWS; offset++) {
        const row = top + offset
        if (row in sheet.rowHeights) continue
        for (const column of block.columns(offset)) {
          const look = block.look(offset, column)
          const { style } = look
          if (isRotated(style)) continue
          const wrapped = isWrapping(style) ? block.cell(offset, column)! : undefined
          // Numbers never break, however many digits they have behind those that are shown.
          if (!wrapped || typeof plainCellValue(wrapped) === 'number') {
            const line = lineOf(look)
            if (line <= usual + 2 || line <= (own.get(row) ?? 0)) continue
            const merge = mergeAt(row, column)
            if (!merge || merge.start.row === merge.end.row) own.set(row, line)
            continue
          }
          if (mergeAt(row, column)) continue
          const width = sizeOf(columns, column)
          if (width === 0) continue
          const room = Math.max(1, width - 2 * TEXT_INSET - (style?.indent ?? 0) * INDENT - 2)
          own.set(row, Math.max(own.get(row) ?? 0, measureWrappedCellHeight(wrapped, room, theme)))
          measured++
        }
      }
      return { heights: own, texts: measured }
    }
  }
}

interface BlockHeights {
  readonly heights: ReadonlyMap<number, number>
  /** Wrapped ones that were measured. */
  readonly texts: number
}

/** Pixels that a row needs for one line in the cell's largest font. */
function lineOf({ style, richText }: ReturnType<CellBlock['look']>): number {
  let size = style?.font?.size ?? DEFAULT_FONT_SIZE
  for (const { font } of richText ?? []) size = Math.max(size, font?.size ?? 0)
  return Math.min(HIGHEST_ROW, Math.ceil(((size * 4) / 3) * 1.22 + 2))
}

const IDEOGRAPHS = String.raw`\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}`
const OPENING = String.raw`\p{Ps}\p{Pi}`
const CLOSING = String.raw`\p{Pe}\p{Pf}、。，．：；！？ー`
const HAS_IDEOGRAPHS = new RegExp(`[${IDEOGRAPHS}]`, 'u')
const PARTS = new RegExp(
  `[${OPENING}]*(?:[${IDEOGRAPHS}]|[^${IDEOGRAPHS}${OPENING}${CLOSING}]+)[${CLOSING}]*|[${OPENING}${CLOSING}]+`,
  'gu',
)

/** What stays together in a text without blanks: a word, or an ideograph with the marks that belong to it. */
const unbrokenParts = (text: string): readonly string[] => (HAS_IDEOGRAPHS.test(text) ? text.match(PARTS)! : [text])

/** Of the letters' size, as cells are drawn. With less, the last ones of many lines would be cut. */
const LINE_HEIGHT = 1.15

/** Pixels that a cell's text takes when it is wrapped at a width. */
export function measureWrappedCellHeight(cell: CellRecord, width: number, theme: WorkbookTheme): number {
  const runs: readonly { readonly text: string; readonly font?: CellFont }[] = cell.richText?.length
    ? cell.richText
    : [{ text: String(plainCellValue(cell) ?? '') }]
  const usualSize = cell.style?.font?.size ?? DEFAULT_FONT_SIZE
  let height = 0
  let lineHeight = 0
  let used = 0
  const breakLine = (next: number) => {
    height += lineHeight
    lineHeight = next
    used = 0
  }
  for (const run of runs) {
    const runFont = wholeFont(run.font ?? {}, cell.style?.font)
    const font = measuringFont(runFont, fontStack(runFont, theme, scriptOf(run.text)))
    const size = runFont.size ?? DEFAULT_FONT_SIZE
    // Lines of smaller letters stay as far apart as those of the cell.
    const runHeight = (Math.max(size, usualSize) * LINE_HEIGHT * 4) / 3
    lineHeight = Math.max(lineHeight, runHeight)
    for (const piece of run.text.split(/(\r\n|\r|\n|[^\S\r\n]+)/)) {
      if (!piece) continue
      if (/^[\r\n]/.test(piece)) {
        breakLine(runHeight)
        continue
      }
      const wide = measureCellText(piece, font)
      if (!piece.trim() || used + wide <= width) {
        used += wide
        continue
      }
      for (const part of unbrokenParts(piece)) {
        const own = part === piece ? wide : measureCellText(part, font)
        if (used > 0 && used + own > width) breakLine(runHeight)
        if (own <= width) {
          used += own
          continue
        }
        for (const character of part) {
          const one = measureCellText(character, font)
          if (used > 0 && used + one > width) breakLine(lineHeight)
          used += one
        }
      }
    }
  }
  return Math.min(HIGHEST_ROW, Math.ceil(height + lineHeight + 4))
}
