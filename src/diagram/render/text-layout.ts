/*
 * Breaks formatted text into lines, or into upright columns, and places the pieces for drawing.
 * Both ways begin by splitting the runs into paragraphs at line breaks. Horizontal text is then
 * wrapped into lines of fragments, which are stacked and aligned in the area, while vertical text
 * fills its columns letter by letter. Sizes come from the measurer that is passed in, and no state
 * is kept between calls. Text that does not fit is still placed, and the returned box shows how
 * far it reaches.
 */
import { beginsRightToLeft } from '@/text/scripts'
import type { VsdxParagraphFormat, VsdxTextAlignment, VsdxTextContent, VsdxTextFormat } from '../model'
import type { PlacedText, TextStyle } from './surface'
import { displayedText, type TextMeasurer, textStyle } from './text-style'

/** Where text may stand: the box inside its margins. */
export interface TextArea {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export interface LaidOutText {
  readonly pieces: readonly PlacedText[]
  /** Around all lines. */
  readonly box: TextArea
}

interface Fragment {
  text: string
  width: number
  readonly style: TextStyle
}

interface Line {
  readonly fragments: Fragment[]
  width: number
  readonly isFirst: boolean
  readonly paragraph: Paragraph
}

interface Paragraph {
  readonly alignment: VsdxTextAlignment
  readonly format: VsdxParagraphFormat
  /** Texts with their formats, up to a line break. */
  readonly parts: { readonly text: string; readonly format: VsdxTextFormat | undefined }[]
}

const LINE_HEIGHT = 1.2
const TAB = 48

function paragraphsOf(content: VsdxTextContent): Paragraph[] {
  // Runs win over the plain text. Without either, one empty run still yields a paragraph, so the
  // layouts have at least one line or column.
  const runs = content.textRuns?.length ? content.textRuns : [{ text: content.text ?? '', format: content.textFormat }]
  const paragraphs: Paragraph[] = []
  let isNew = true
  for (const { text, format = content.textFormat, ...run } of runs) {
    const parts = text.split('\n')
    for (const [index, part] of parts.entries()) {
      if (index > 0) isNew = true
      // A break at the end of a run begins a paragraph of the next one; at the very end it begins none.
      if (isNew && !part && index > 0 && index === parts.length - 1) continue
      if (isNew) {
        // The run in which a paragraph begins decides its format and alignment; runs that join it
        // later add only their parts.
        const paragraph = 'paragraphFormat' in run ? run.paragraphFormat : undefined
        const alignment = 'textAlignment' in run ? run.textAlignment : undefined
        paragraphs.push({
          alignment: alignment ?? content.textAlignment ?? 'center',
          format: paragraph ?? {},
          parts: [],
        })
      }
      isNew = false
      const current = paragraphs.at(-1)!
      const bullet = current.parts.length === 0 && part ? current.format.bullet : undefined
      // An empty part is kept only as the first of its paragraph, where it carries the format that
      // gives a blank line its height.
      if (part || !current.parts.length) current.parts.push({ text: bullet ? `${bullet}\u00a0${part}` : part, format })
    }
  }
  return paragraphs
}

/** Behind the hyphen of a compound a line may break. */
const COMPOUND = /(?<=[\p{L}\p{N}][-\u2010])(?=\p{L})/u

/**
 * Tabs stand alone, spaces stay together, and East Asian characters come one by one, so that a
 * line may break between them. The ideographic space is caught with the spaces before the wider
 * range could take it. The last alternative keeps other white space, such as the no-break space,
 * so the tokens joined give the text again.
 */
const tokensOf = (text: string) =>
  (
    text.match(
      /\t|[ \u3000]+|[\u2e80-\u9fff\uac00-\ud7af\uff00-\uffef]|[^\s\u2e80-\u9fff\uac00-\ud7af\uff00-\uffef]+|\s/g,
    ) ?? []
  ).flatMap((token) => token.split(COMPOUND))
/**
 * A no-break space is not blank here, so it is neither trimmed nor dropped at a line's start.
 */
const isBlank = (text: string) => /^[ \t\u3000]*$/.test(text)

/** A little too wide counts as fitting: fonts of other machines differ. */
const LENIENCE = 1.05

/** The parts of a word that is much too long for a line. */
function breakWord(word: string, room: number, style: TextStyle, measurer: TextMeasurer): string[] {
  // Measures the grown part as a whole, since letters side by side can differ from the sum of
  // their widths. With room for 25 and letters of 10, "abcde" becomes "ab", "cd", "e". A letter
  // wider than the room still gets a part of its own.
  const parts: string[] = []
  let part = ''
  for (const letter of word) {
    if (part && measurer.width(part + letter, style) > room) {
      parts.push(part)
      part = ''
    }
    part += letter
  }
  return [...parts, part]
}

/** Lines of a paragraph in a width. */
function wrap(paragraph: Paragraph, width: number, size: number, tabStop: number, measurer: TextMeasurer): Line[] {
  const { indentLeftPx: left = 0, indentRightPx: right = 0, indentFirstPx: first = 0 } = paragraph.format
  const lines: Line[] = []
  let line: Line = { fragments: [], width: 0, isFirst: true, paragraph }
  // Asked anew for the current line, as the first one has its own indent. With a width of 200, a
  // left indent of 20 and a first indent of -20, the first line has 200 and later ones 180.
  const room = () => Math.max(1, width - left - right - (line.isFirst ? first : 0))
  for (const { text, format } of paragraph.parts) {
    const style = textStyle(format, size)
    const tokens = tokensOf(displayedText(text, format)).flatMap((token) => {
      // The narrowest room of the paragraph's lines, so that a broken part fits on whichever line
      // it lands.
      const widest = Math.max(1, width - left - right - Math.max(0, first))
      // Where hardly a letter fits, words reach beyond the box rather than fall apart.
      const isTooLong = widest > 2 * style.size && measurer.width(token, style) > widest * LENIENCE
      return isTooLong && !isBlank(token) ? breakWord(token, widest, style, measurer) : [token]
    })
    for (const token of tokens) {
      const isTab = token === '\t'
      // A tab reaches to the next stop: with stops at 48 and a line of 60, it is 36 wide and ends
      // at 96.
      const tokenWidth = isTab ? tabStop - (line.width % tabStop) : measurer.width(token, style)
      // Blanks may hang over the edge, and a line's first token is placed however wide it is, so
      // no line stays empty. The 0.01 absorbs rounding in the summed widths.
      if (line.fragments.length && !isBlank(token) && line.width + tokenWidth > room() + 0.01) {
        // Trimmed before the line is stored, because alignment uses its width.
        trimEnd(line, measurer)
        lines.push(line)
        line = { fragments: [], width: 0, isFirst: false, paragraph }
      }
      // Blanks vanish at the start of a wrapped line but stay on the paragraph's first line, where
      // they indent it.
      if (!line.fragments.length && !line.isFirst && isBlank(token)) continue
      const last = line.fragments.at(-1)
      // Comparing records suffices because textStyle gives the same one for the same format and
      // size. Tabs stay apart, as their width is not that of a text.
      if (last && last.style === style && !isTab && last.text !== '\t') {
        last.text += token
        const joined = measurer.width(last.text, style)
        line.width += joined - last.width
        last.width = joined
      } else {
        line.fragments.push({ text: token, width: tokenWidth, style })
        line.width += tokenWidth
      }
    }
    // An empty paragraph gets an empty fragment, so that its own format sets the line's height.
    if (!line.fragments.length && !text) line.fragments.push({ text: '', width: 0, style })
  }
  lines.push(line)
  return lines
}

function trimEnd(line: Line, measurer: TextMeasurer): void {
  // Goes backwards over fragments made up of blanks until one keeps some text.
  for (let last = line.fragments.at(-1); last; last = line.fragments.at(-1)) {
    const kept = last.text.replace(/[ \t\u3000]+$/, '')
    if (kept === last.text) return
    const width = kept ? measurer.width(kept, last.style) : 0
    line.width = Math.max(0, line.width - last.width + width)
    last.text = kept
    last.width = width
    if (kept) return
    line.fragments.pop()
  }
}

/**
 * Raised and lowered text counts as 0, so that it doesn't set the line's height; a line of nothing
 * else gives 0, and the caller falls back to the base size.
 */
const largest = (line: Line, size: number) =>
  Math.max(...line.fragments.map(({ style }) => (style.rise ? 0 : style.size)), line.fragments.length ? 0 : size)

/** Lays text out in lines. `fallbackSize` is for formats without a size. */
export function layOutText(
  content: VsdxTextContent,
  area: TextArea,
  measurer: TextMeasurer,
  fallbackSize = 13,
): LaidOutText {
  const baseSize = textStyle(content.textFormat, fallbackSize).size
  const tabStop = Math.max(1, content.defaultTabStopPx ?? TAB)
  const lines = paragraphsOf(content).flatMap((one) =>
    wrap(one, Math.max(1, area.width), fallbackSize, tabStop, measurer),
  )
  const heights = lines.map((line) => (largest(line, baseSize) || baseSize) * LINE_HEIGHT)
  const total = heights.reduce((sum, height) => sum + height, 0)
  const vertical = content.verticalAlignment ?? 'middle'
  // Text higher than the area overflows away from its aligned side, or on both sides from the
  // middle: 36 in an area of 20 begins 8 above it.
  const top =
    vertical === 'top'
      ? area.y
      : vertical === 'bottom'
        ? area.y + area.height - total
        : area.y + (area.height - total) / 2
  const pieces: PlacedText[] = []
  let [lineTop, left, right] = [top, Infinity, -Infinity]
  for (const [index, line] of lines.entries()) {
    const height = heights[index]!
    const extents = line.fragments.map(({ style }) => measurer.extent(style))
    const ascent = Math.max(0, ...extents.map((one) => one.ascent))
    const descent = Math.max(0, ...extents.map((one) => one.descent))
    // Centres the tallest ascent and deepest descent in the line: with a height of 12, ascent 8
    // and descent 2, the baseline is 9 below the line's top.
    const baseline = lineTop + (height - ascent - descent) / 2 + ascent
    const { format, alignment, parts } = line.paragraph
    // Judged by the whole paragraph, so that its wrapped lines share one direction.
    const isRightToLeft = beginsRightToLeft(parts.map(({ text }) => text).join('')) ?? false
    const before = (format.indentLeftPx ?? 0) + (line.isFirst ? (format.indentFirstPx ?? 0) : 0)
    const behind = format.indentRightPx ?? 0
    // The indents change sides with the reading direction.
    const from = area.x + (isRightToLeft ? behind : before)
    const to = area.x + area.width - (isRightToLeft ? before : behind)
    const start = alignment === 'left' ? from : alignment === 'right' ? to - line.width : (from + to - line.width) / 2
    left = Math.min(left, start)
    right = Math.max(right, start + line.width)
    // One piece alone is held where its line is aligned, so that it stays there in other fonts too.
    const isAlone = line.fragments.length === 1
    const anchor = isAlone && alignment !== 'left' ? (alignment === 'right' ? 'end' : 'middle') : 'start'
    let x = start
    // x runs from left to right, so the first fragment of a right-to-left line must come last to
    // stand rightmost.
    for (const { text, width, style } of isRightToLeft ? line.fragments.toReversed() : line.fragments) {
      // Tabs and empty fragments draw nothing but still move x on.
      if (text && text !== '\t') {
        const place = anchor === 'end' ? x + width : anchor === 'middle' ? x + width / 2 : x
        const way = isRightToLeft && { isRightToLeft }
        pieces.push({ text, x: place, baseline: baseline - style.rise, anchor, width, style, ...way })
      }
      x += width
    }
    lineTop += height
  }
  return { pieces, box: { x: left, y: top, width: Math.max(0, right - left), height: total } }
}

/** Characters stand upright, one below the other; columns follow from right to left. */
export function layOutVerticalText(
  content: VsdxTextContent,
  area: TextArea,
  measurer: TextMeasurer,
  fallbackSize = 13,
): LaidOutText {
  interface Column {
    readonly letters: { readonly text: string; readonly style: TextStyle; readonly advance: number }[]
    length: number
    width: number
  }
  const baseSize = textStyle(content.textFormat, fallbackSize).size
  const columns: Column[] = []
  const begin = () => {
    // Starts at the base width, so that an empty paragraph leaves a visible gap.
    const column: Column = { letters: [], length: 0, width: baseSize * LINE_HEIGHT }
    columns.push(column)
    return column
  }
  for (const { parts } of paragraphsOf(content)) {
    let column = begin()
    for (const { text, format } of parts) {
      const style = textStyle(format, fallbackSize)
      for (const letter of displayedText(text, format)) {
        const advance = style.size * (letter === '\t' ? 4 : 1.15)
        // Columns break between any two letters, without regard to words. The first letter is
        // placed even in too low an area.
        if (column.letters.length && column.length + advance > Math.max(1, area.height)) column = begin()
        column.letters.push({ text: letter, style, advance })
        column.length += advance
        column.width = Math.max(column.width, style.size * LINE_HEIGHT)
      }
    }
  }
  const total = columns.reduce((sum, { width }) => sum + width, 0)
  const vertical = content.verticalAlignment ?? 'middle'
  // The right edge of the first column. Vertical alignment works across the columns here, with
  // "top" at the right: columns of 40 in the middle of a width of 100 begin at 70 and end at 30.
  const end =
    vertical === 'top'
      ? area.x + area.width
      : vertical === 'bottom'
        ? area.x + total
        : area.x + (area.width + total) / 2
  const alignment = content.textAlignment ?? 'center'
  const pieces: PlacedText[] = []
  let [right, top, bottom] = [end, Infinity, -Infinity]
  for (const { letters, length, width } of columns) {
    // Text alignment works down the column, so "left" means its upper end.
    const start =
      alignment === 'left'
        ? area.y
        : alignment === 'right'
          ? area.y + area.height - length
          : area.y + (area.height - length) / 2
    top = Math.min(top, start)
    bottom = Math.max(bottom, start + length)
    let y = start
    for (const { text, style, advance } of letters) {
      // Blank letters take their room in the column without a piece.
      if (text.trim()) {
        const { ascent, descent } = measurer.extent(style)
        const baseline = y + (advance - ascent - descent) / 2 + ascent - style.rise
        const letterWidth = measurer.width(text, style)
        pieces.push({ text, x: right - width / 2, baseline, anchor: 'middle', width: letterWidth, style })
      }
      y += advance
    }
    right -= width
  }
  return { pieces, box: { x: end - total, y: top, width: total, height: Math.max(0, bottom - top) } }
}
