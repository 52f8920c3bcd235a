import { type CellRecord, type CellStyle, columnPixels, plainCellValue, type WorkbookState } from '../model'
import { DEFAULT_FONT_SIZE, fontStack, measuringFont, scriptOf, wholeFont } from './cell-font'
import { alignmentOf } from './cell-presentation'
import { INDENT, isRotated, isWrapping, TEXT_INSET, withoutBreaks } from './text-layout'
import { measureCellText } from './text-measure'

/** Pixels of a column in which a cell shows its text whole. */
export function neededWidth(
  text: string,
  style: CellStyle | undefined,
  runs: CellRecord['richText'],
  { theme }: WorkbookState,
): number {
  const measure = (part: string, font: CellStyle['font']) =>
    measureCellText(part, measuringFont(font, fontStack(font, theme, scriptOf(part))))
  const widthOf = (line: string) => measure(line, style?.font)
  const width = runs?.length
    ? runs.reduce((sum, run) => {
        const font = wholeFont(run.font ?? {}, style?.font)
        return (
          sum + measure(run.text, { ...font, size: (font.size ?? DEFAULT_FONT_SIZE) * (font.verticalAlign ? 0.7 : 1) })
        )
      }, 0)
    : Math.max(...text.split(/\r?\n/).map(widthOf))
  return Math.ceil(width) + 2 * TEXT_INSET + (style?.indent ?? 0) * INDENT + 1
}

/** Pixels from a cell's left edge to the end of its text, where that may run over empty cells to the right; else 0. */
export function textReach(cell: CellRecord, workbook: WorkbookState): number {
  const { style, richText } = cell
  const text = plainCellValue(cell)
  const runsOn =
    typeof text === 'string' &&
    alignmentOf(style, text) === 'left' &&
    !isWrapping(style) &&
    !isRotated(style) &&
    !style?.shrinkToFit
  return runsOn ? neededWidth(withoutBreaks(text), style, richText, workbook) - TEXT_INSET - 1 : 0
}

/** The fewest characters of a column that is at least so many pixels wide. */
export function charactersFor(pixels: number): number {
  const characters = Math.max(0, (pixels - 5) / 7)
  return Math.min(255, columnPixels(characters) < pixels ? characters + 1 / 7 : characters)
}
