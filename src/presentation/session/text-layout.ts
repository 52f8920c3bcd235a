/*
 * Estimates the room that a box's text takes from tables of character widths, without drawing
 * anything. `measureText` takes the insets off the box and runs each paragraph through
 * `layOutParagraph`, which cuts runs into pieces, measures them with `textWidth` and wraps them
 * one after another. The summed heights decide whether the text overflows, and on overflow the
 * same layout is repeated at other scales to find one that fits. Font sizes and spacings given in
 * points become pixels by 4/3, while margins and box sizes are used as they come.
 */
import { findFontCatalogRow, type FontKind, normalizeFontFamilyKey } from '@/text/fonts'
import {
  fittingFontScale,
  lineReductionAt,
  type PptxMeasure,
  type PptxParagraph,
  type PptxRun,
  type PptxRunStyle,
  type PptxTextElement,
} from '../model'
import { outlineOf } from '../render/paint/outline'
import { resolveTabStop } from '../render/text/tabs'
import type { TextMeasurement } from './measuring'

/** Widths of the characters from 0x20 to 0x7E in thousandths of the font size, for each kind of font. */
const ADVANCES: Readonly<Record<FontKind, readonly number[]>> = {
  sans: numbers(
    '278 278 355 556 556 889 667 191 333 333 389 584 278 333 278 278 556 556 556 556 556 556 556 556 556 556 278 278 584 584 584 556 1015 667 667 722 722 667 611 778 722 278 500 667 556 833 722 778 667 778 722 667 611 722 667 944 667 667 611 278 278 278 469 556 333 556 556 500 556 556 278 556 556 222 222 500 222 833 556 556 556 556 333 500 278 556 500 722 500 500 500 334 260 334 584',
  ),
  serif: numbers(
    '250 333 408 500 500 833 778 180 333 333 500 564 250 333 250 278 500 500 500 500 500 500 500 500 500 500 278 278 564 564 564 444 921 722 667 667 722 611 556 722 722 333 389 722 611 889 722 722 556 722 667 556 611 722 722 944 722 722 611 333 278 333 469 500 333 444 500 444 500 444 333 500 500 278 278 500 278 778 500 500 500 500 333 389 278 500 500 722 500 500 444 480 200 480 541',
  ),
  mono: Array.from({ length: 95 }, () => 600),
}
/**
 * Bold widens letters by these factors, except monospaced ones, whose widths must stay equal.
 */
const BOLD: Readonly<Record<FontKind, number>> = { sans: 1.1, serif: 1.065, mono: 1 }
/** How wide common fonts are beside the usual one of their kind. */
const FACTORS: Readonly<Record<string, number>> = {
  calibri: 0.93,
  aptos: 0.99,
  candara: 0.95,
  corbel: 0.93,
  cambria: 1.06,
  georgia: 1.1,
  'segoe ui': 1.01,
  tahoma: 0.98,
  verdana: 1.16,
}
const DEFAULT_FONT = 'Calibri'
/**
 * A line at 100% spacing is this many times as high as its font size: 24 pixels give 28.8.
 */
const LINE_HEIGHT = 1.2
/** Between a box and its text, unless it says something else. */
export const INSETS = { left: 9.6, top: 4.8, right: 9.6, bottom: 4.8 }
/** East Asian letters are as wide as high. Lines may end on both sides of them. */
const WIDE = /[\u2E80-\u9FFF\uAC00-\uD7FF\uF900-\uFAFF\uFF00-\uFF60\u{20000}-\u{3FFFF}]/u

function numbers(list: string): readonly number[] {
  return list.split(' ').map(Number)
}

/** Pixels of a text by the widths of usual letters: right to some percent, wherever there is no page to draw on. */
export function textWidth(text: string, style: PptxRunStyle, fontSize: number): number {
  const { fontFamily = DEFAULT_FONT, bold, characterSpacing = 0, capitalization } = style
  const kind = findFontCatalogRow(fontFamily)?.kind ?? 'sans'
  const factor = (FACTORS[normalizeFontFamilyKey(fontFamily)] ?? 1) * (bold ? BOLD[kind] : 1)
  // Small capitals are measured as full ones. The change comes before the count because it can add
  // letters: ß becomes SS.
  const shown = capitalization === 'all' || capitalization === 'small' ? text.toUpperCase() : text
  let width = 0
  for (const character of shown.normalize('NFC')) {
    // The base letter decides: é splits into e and its accent, and e is entry 0x65 - 0x20 = 69,
    // which is 556 in `sans`. Outside the table the lookup gives undefined, and the next line
    // falls back to 556.
    const own = ADVANCES[kind][character.normalize('NFD').codePointAt(0)! - 0x20]
    // A combining mark that NFC could not join to its letter adds no width of its own. Wide
    // letters fill the whole font size, so neither the table nor `factor` applies to them.
    const share = /\p{Mn}/u.test(character) ? 0 : WIDE.test(character) ? 1000 : (own ?? 556) * factor
    width += (share * fontSize) / 1000 + (characterSpacing * 4) / 3
  }
  return width
}

interface Piece {
  readonly text: string
  readonly width: number
  readonly isSpace: boolean
}

/** Words and the spaces between them. Line breaks and tabs stand by themselves. */
const piecesOf = (text: string): readonly string[] =>
  text.match(
    /[\n\v\t]|[ \u00A0]+|[\u2E80-\u9FFF\uAC00-\uD7FF\uFF00-\uFFEF]|[^\s\u2E80-\u9FFF\uAC00-\uD7FF\uFF00-\uFFEF]+/g,
  ) ?? []

const sizeOf = ({ fontSize = 18 }: PptxRunStyle, scale: number) => (fontSize * scale * 4) / 3

/**
 * Points shrink with the font scale. A percentage refers to the line height of `fontSize`, which
 * the caller has already scaled, so `scale` must not be applied again: 50% at 24 pixels gives 0.5
 * × 24 × 1.2 = 14.4.
 */
const space = (measure: PptxMeasure | undefined, fontSize: number, scale: number) =>
  !measure
    ? 0
    : measure.unit === 'pt'
      ? (measure.value * scale * 4) / 3
      : (measure.value / 100) * fontSize * LINE_HEIGHT

interface Column {
  readonly width: number
  readonly scale: number
  readonly isUnwrapped: boolean
  readonly reduction: number
  readonly defaultRunStyle: PptxRunStyle | undefined
}

/** How many lines a paragraph has, how high each is, and how wide the widest. */
function layOutParagraph(paragraph: PptxParagraph, column: Column) {
  const { runs, marginLeft = 0, marginRight = 0, indent = 0, endRunStyle, lineSpacing } = paragraph
  const { scale, width, isUnwrapped, reduction, defaultRunStyle } = column
  const styled = (run: PptxRunStyle): PptxRunStyle => ({ ...defaultRunStyle, ...run })
  const written = runs.filter(({ text, math }) => text !== '' || math)
  const letters = written.filter(({ text, math }) => math || text !== '\n')
  // With nothing written, the style of the paragraph's end sets the size, so an empty paragraph
  // still has the height of one line.
  const [first = { ...endRunStyle }] = written
  const largest = Math.max(...(letters.length > 0 ? letters : [first]).map((run) => sizeOf(styled(run), scale)))
  const pieces = written.flatMap((run: PptxRun): Piece[] => {
    const style = styled(run)
    return piecesOf(run.math?.plainText ?? run.text).map((text) => ({
      text,
      width: textWidth(text, style, sizeOf(style, scale)),
      isSpace: /^[ \u00A0]+$/.test(text),
    }))
  })
  const hangs = paragraph.bullet || paragraph.autoNumber !== undefined
  // Beside a bullet or number, a negative indent moves only that sign, and the text starts at the
  // margin. Without one it pulls the first line left, though not past the edge: margin 36 and
  // indent -50 start at 0, but at 36 with a bullet.
  let start = marginLeft + (hangs ? Math.max(0, indent) : Math.max(indent, -marginLeft))
  let [pen, lines, widest] = [start, 1, 0]
  const breakLine = () => {
    start = marginLeft
    pen = start
    lines++
  }
  for (const { text, width: own, isSpace } of pieces) {
    if (/^[\n\v]$/.test(text)) {
      breakLine()
      continue
    }
    const advance = text === '\t' ? (resolveTabStop(paragraph, pen, 0)?.advance ?? 96) : own
    // A piece at the start of a line never breaks it, since that would only leave an empty line
    // behind. One wider than the column therefore stays whole and sticks out, which `widest`
    // reports.
    const isFull = !isUnwrapped && pen > start && pen + advance > width - marginRight
    if (isFull) breakLine()
    // Spaces at the end of a line take no room.
    if (isFull && isSpace) continue
    pen += advance
    if (!isSpace) widest = Math.max(widest, pen + marginRight)
  }
  // Spacing in points ignores the font size and loses `reduction` as a share. Spacing in percent
  // loses it as percentage points and stops at 10: 100 less 20 at 24 pixels gives 0.8 × 24 × 1.2 =
  // 23.04.
  const height =
    lineSpacing?.unit === 'pt'
      ? ((lineSpacing.value * 4) / 3) * (1 - reduction / 100)
      : (Math.max(10, (lineSpacing?.value ?? 100) - reduction) / 100) * largest * LINE_HEIGHT
  return { lines, height, widest, largest }
}

/** How much room a text takes, reckoned without a page. */
export function measureText(element: PptxTextElement): TextMeasurement {
  const { paragraphs, columns = 1, columnGap = 0, autoFit, wrap, defaultRunStyle } = element
  const around = outlineOf(element).textInsets ?? { left: 0, top: 0, right: 0, bottom: 0 }
  const padding = { ...INSETS, ...element.padding }
  const [across, down] = [
    around.left + around.right + padding.left + padding.right,
    around.top + around.bottom + padding.top + padding.bottom,
  ]
  // Gaps stand only between columns: 400 pixels less 19.2 of insets and one gap of 20 leave 180.4
  // for each of two.
  const availableWidth = Math.max(1, (element.width - across - columnGap * (columns - 1)) / columns)
  const shownReduction = autoFit?.type === 'normal' ? autoFit.lineSpacingReduction : undefined
  const layOut = (scale: number, reduction = 0) => {
    const column = { width: availableWidth, scale, isUnwrapped: wrap === 'none', reduction, defaultRunStyle }
    let [height, widest] = [0, 0]
    paragraphs.forEach((paragraph, index) => {
      const { lines, height: line, widest: own, largest } = layOutParagraph(paragraph, column)
      // The space before the first paragraph and after the last one counts only if the element
      // asks for it.
      const isOuter = (at: number) => index === at && !element.spaceFirstLastParagraph
      if (!isOuter(0)) height += space(paragraph.spaceBefore, largest, scale)
      height += lines * line
      if (!isOuter(paragraphs.length - 1)) height += space(paragraph.spaceAfter, largest, scale)
      widest = Math.max(widest, own)
    })
    return { height: height / columns, widest }
  }
  const full = layOut(1, shownReduction)
  const room = element.height - down
  const overflowsY = full.height > room + 1
  // Scales are percentages here but fractions in `layOut`. Each scale brings its own line
  // reduction, so the height must be laid out anew and can't be derived from `full`.
  const heightAt = (scale: number) => layOut(scale / 100, lineReductionAt(element, scale)).height
  // The extra pixel is the same tolerance as in `overflowsY`, so both judge a fit alike.
  const suggestedFontScale = overflowsY ? fittingFontScale(room + 1, full.height, heightAt) : 100
  return {
    suggestedHeight: Math.round((full.height + down) * 100) / 100,
    requiredHeight: Math.round(full.height * 100) / 100,
    shownHeight: layOut(autoFit?.type === 'normal' ? (autoFit.fontScale ?? 100) / 100 : 1, shownReduction).height,
    availableHeight: Math.max(0, Math.round(room * 100) / 100),
    overflowsY,
    suggestedFontScale,
    requiredWidth: Math.round(full.widest * 100) / 100,
    availableWidth: Math.round(availableWidth * 100) / 100,
  }
}
