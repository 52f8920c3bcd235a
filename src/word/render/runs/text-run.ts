/*
 * Draws a text node as one or more spans. drawText takes the resolved look from lookOf, splits off
 * foreign words, symbols and trailing spaces, and hands stretches of text to drawPiece, which
 * divides them by font and adds shifts, gaps, narrowed punctuation and stretched letters. Outer
 * spans carry their start and end offsets, so offsets must advance by the length of the source
 * text, whatever is drawn for it. Styles are joined as plain strings: each part has to be empty or
 * end in a semicolon, and a later part overrides an earlier one.
 */
import { h, type VNode } from 'vue'
import { expandFontFamilyStack } from '@/text/fonts'
import type { ScriptTag } from '@/text/scripts'
import {
  complexTextFormat,
  mergeFormats,
  resolveRunTextFormat,
  type TextFormat,
  type TextNode,
  type WordStyle,
} from '@/word/model'
import {
  fontRuns,
  ideographLanguage,
  resolveFontSlots,
  scriptScaleFactor,
  splitSymbolRuns,
  withFontLineMetrics,
} from '../../layout'
import { cssText, type Declarations, pt, px, PX_PER_PT } from '../declarations'
import { wordAttributes as marks } from '../marks'
import type { InlineContext } from '../paragraph/inline-context'
import { formattingMarkSpans } from '../paragraph/formatting-marks'
import { characterScaleSpans } from './character-scale'
import { decorationStyle, inlineRunStyle, scriptOffsetStyle } from './run-style'

export const TEXT_CLASS = 'qrn-kit-docx-word-inline qrn-kit-docx-word-inline--text'

/**
 * The first four fields are the conditions under which a look was worked out, and lookOf compares
 * them before using it again; format and css are the results.
 */
interface RunLook {
  readonly styles: readonly WordStyle[]
  readonly isPlainLink: boolean
  readonly base: TextFormat
  readonly showsHidden: boolean
  readonly format: TextFormat
  readonly css: string
}

/** Runs keep their format records from one change to the next, so their looks are worked out once. */
const looks = new WeakMap<TextFormat, RunLook>()

function lookOf(own: TextFormat, context: InlineContext): RunLook {
  const { styles, textFormat: base, showsHidden, isContentsList: isPlainLink = false } = context
  const known = looks.get(own)
  // Styles and base are compared by identity, so they must be replaced, not changed in place, for
  // a new look to be worked out. One look is kept per format record: a record used under two bases
  // in turn is worked out anew at each switch.
  const isKnown = known?.styles === styles && known.base === base && known.showsHidden === showsHidden
  if (isKnown && known.isPlainLink === isPlainLink) return known
  const stated = resolveRunTextFormat(styles, isPlainLink ? withoutLinkStyle(own, styles) : own)
  const format = stated.rightToLeft ? mergeFormats<TextFormat>(complexTextFormat(stated, base), stated) : stated
  // Families come with the pieces that they draw.
  const { fontFamily: _, ...rest } = format
  const look = {
    styles,
    isPlainLink,
    base,
    showsHidden,
    format,
    css: cssText(inlineRunStyle(rest, showsHidden, base)) ?? '',
  }
  looks.set(own, look)
  return look
}

/** What a run's format comes to, with its character style. */
export const runFormat = (own: TextFormat, context: InlineContext): TextFormat => lookOf(own, context).format

/** Lines of a table of contents are links, but look like text. */
function withoutLinkStyle(format: TextFormat, styles: readonly WordStyle[]): TextFormat {
  // The link style is recognised by its name, in any case, not by its id. Only the reference to it
  // is removed; what the run states directly stays.
  const style = format.characterStyleId && styles.find(({ id }) => id === format.characterStyleId)
  if (!style || style.name.toLowerCase() !== 'hyperlink') return format
  const { characterStyleId: _, ...rest } = format
  return rest
}

export function drawText(node: TextNode, offset: number, context: InlineContext): VNode | VNode[] {
  const { format, css } = lookOf(node.format, context)
  if (context.foreign?.has(node.id)) {
    // The blanks around them go along with the line.
    const [, before = '', words = '', after = ''] = /^(\s*)(.*?)(\s*)$/s.exec(node.text)!
    const own = `${css}direction:ltr;unicode-bidi:embed;`
    // Empty parts draw nothing. For "  ab " at offset 10, the pieces start at 10, 12 and 14, and
    // their starts 0, 2 and 4 keep the keys apart.
    const piece = (text: string, start: number, look: string) =>
      text ? [drawPiece(`${node.id}:${start}`, text, offset + start, format, look, context)] : []
    const end = before.length + words.length
    return [...piece(before, 0, css), ...piece(words, before.length, own), ...piece(after, end, css)]
  }
  const symbols = splitSymbolRuns(node, mergeFormats<TextFormat>(context.textFormat, format))
  if (!symbols) {
    // Nothing is drawn under a space that somebody left at a paragraph's end.
    const shown = context.hangsFrom === undefined ? node.text.length : Math.max(0, context.hangsFrom - offset)
    // For "abc  " at offset 10 with hangsFrom 13, three letters keep their lines and the two
    // spaces lose them. If the hanging starts before this node, shown is 0 and the whole text is
    // drawn plain. Without decoration there is nothing to split for.
    if (shown >= node.text.length || !css.includes('text-decoration')) {
      return drawPiece(node.id, node.text, offset, format, css, context)
    }
    // Matches the longer property names too, so style, colour and thickness of the line go with
    // it.
    const plain = css.replaceAll(/text-decoration[^;]*;/g, '')
    const spaces = drawPiece(`${node.id}:${shown}`, node.text.slice(shown), offset + shown, format, plain, context)
    if (shown === 0) return spaces
    return [drawPiece(node.id, node.text.slice(0, shown), offset, format, css, context), spaces]
  }
  return symbols.map(({ start, source, symbol }) => {
    const key = `${node.id}:${start}`
    if (!symbol) return drawPiece(key, source, offset + start, format, css, context)
    const family = symbol.format.fontFamily ?? ''
    const stack = expandFontFamilyStack(family)
    const style = `${css}font-family:${stack};${boxCss(format, source, symbol.sourceFamily, stack, context)}`
    const attributes = { [marks.expandedSymbol]: '' }
    // The offsets span the source, not the symbol's text, which may differ in length.
    const props = { ...place(key, offset + start, source.length), ...attributes, style }
    return h('span', props, struckThrough(symbol.text, context.struck))
  })
}

type Drawn = string | (string | VNode)[]

/** Letters with a line through them that is drawn in their own font. */
export const struckThrough = (letters: Drawn, struck: string | undefined): Drawn =>
  struck ? [h('span', { style: struck }, letters)] : letters

const place = (key: string, offset: number, length: number) => ({
  key,
  class: TEXT_CLASS,
  [marks.inlineOffsetStart]: offset,
  [marks.inlineOffsetEnd]: offset + length,
})

/** The room of a piece's letters in its line. */
function boxCss(
  format: TextFormat,
  text: string,
  family: string,
  stack: string,
  { lines, family: own }: InlineContext,
): string {
  // True when the piece has the paragraph's family and no size of its own, and no runBox is in
  // use; blanks then need no line height of their own.
  const isOwn = !lines.runBox && family === own && !format.fontSizePt
  // Spaces never make a line higher.
  if (text.trim() === '') return isOwn ? '' : 'line-height:0;'
  return lines.runBox?.(format, family, stack) ?? ''
}

function drawPiece(
  key: string,
  text: string,
  offset: number,
  format: TextFormat,
  css: string,
  context: InlineContext,
): VNode {
  // Where the context gives a length, the offsets of the span cover that length instead of the
  // drawn text's.
  const { textFormat, length = text.length, struck } = context
  const slots = resolveFontSlots(format, textFormat)
  const { settings, fontLineMetrics } = context.rendering
  const pieces = withFontLineMetrics(fontLineMetrics, () =>
    fontRuns(text, format, textFormat, ideographLanguage(settings) ?? ''),
  )
  const props = place(key, offset, length)
  // The shift comes after the run's css, so that its reduced font size overrides the full one.
  const whole = `${css}${shiftCss(format, text, slots.ascii, context)}`
  // Room before a letter stands behind the piece before it, where the end of a line swallows it.
  const gapAfter = (end: number) => {
    // Gaps are keyed by the paragraph offset of the letter that follows, which is where this piece
    // ends.
    const gap = context.gaps?.get(offset + end)
    return gap ? `margin-inline-end:${pt(gap)};` : ''
  }
  const pieceCss = (part: string, family: string, script?: ScriptTag) =>
    familyCss(family, script, context) + boxCss(format, part, family, expandFontFamilyStack(family, script), context)
  // squeezedMarks gives undefined when no mark in the part is narrowed, and the part is then drawn
  // in the usual way.
  const marked = (part: string, start: number, script?: ScriptTag) =>
    squeezedMarks(part, offset + start, format, context, script) ??
    formattingMarkSpans(part, context.nonPrinting, offset + start)
  const scale = (format.characterScalePercent ?? 100) / 100
  const draw = (part: string, start: number, family: string, script?: ScriptTag) => {
    // characterScaleSpans divides by the scale, so zero must not reach it; at 1 there is nothing
    // to stretch.
    if (scale === 1 || scale <= 0 || part === '') return marked(part, start, script)
    // The measuring font needs what the paragraph passes on as well, such as bold, or the measured
    // widths wouldn't fit the drawn letters.
    const { italic, smallCaps, bold, allCaps, fontSizePt = 10 } = mergeFormats<TextFormat>(textFormat, format)
    const size = fontSizePt * scriptScaleFactor({ ...format, fontFamily: family }) * PX_PER_PT
    const look = `${italic ? 'italic ' : ''}${smallCaps ? 'small-caps ' : ''}${bold ? 'bold ' : ''}`
    const font = {
      css: `${look}${size}px ${expandFontFamilyStack(family, script)}`,
      spacingPt: format.characterSpacingPt ?? 0,
      isUppercase: allCaps === true,
    }
    // The position handed back counts from the start of this part, so start is added to get the
    // place within the piece.
    return characterScaleSpans(part, scale, font, (piece, at) => marked(piece, start + at, script))
  }
  const isScript = !!(format.superscript || format.subscript)
  // Letters that are raised or lowered stand so in an element that takes its own room.
  if (pieces.length === 0 || (pieces.length === 1 && !(isScript && context.lines.runBox))) {
    // An empty text has no pieces and takes the family of the ascii slot.
    const [piece] = pieces
    const family = piece?.family ?? slots.ascii
    const style = `${whole}${pieceCss(text, family, piece?.script)}${gapAfter(text.length)}`
    return h(
      'span',
      { ...props, style: style || undefined },
      struckThrough(draw(text, 0, family, piece?.script), struck),
    )
  }
  // With several fonts, each piece draws its own line through, unless the context's struck takes
  // its place. The underline stays on the outer span: there "underline line-through" is cut to
  // "underline", and "line-through" alone becomes "none", so the line isn't drawn twice.
  const { strikethrough, doubleStrikethrough } = format
  const line = cssText(decorationStyle({ strikethrough, doubleStrikethrough }))
  const children = pieces.map(({ text: part, family, script, start, end }) => {
    const style = `${pieceCss(part, family, script)}${gapAfter(end)}`
    const letters = draw(part, start, family, script)
    return h(
      'span',
      { key: start, 'data-word-font-slot-run': '', style: style || undefined },
      struckThrough(letters, struck ?? line),
    )
  })
  // The pieces have their own room in the line, and the line through them.
  const outside = whole.replace(/(?<=text-decoration:)(underline)? ?line-through/, (_, under) => under ?? 'none')
  return h('span', { ...props, style: `${outside}line-height:0;` }, children)
}

const OPENING_MARK = /[「『（〔［｛〈《【]/

/** A text with marks that give up some of their room, each in an element of its own; nothing where there are none. */
function squeezedMarks(
  text: string,
  offset: number,
  format: TextFormat,
  { punctuation, textFormat, nonPrinting }: InlineContext,
  script?: ScriptTag,
): (string | VNode)[] | undefined {
  if (!punctuation) return undefined
  const spacing = (format.characterSpacingPt ?? textFormat.characterSpacingPt ?? 0) * PX_PER_PT
  const parts: (string | VNode)[] = []
  // Index of the first character not yet put out. It moves forward mark by mark, so the entries of
  // punctuation must come in ascending order, or text would be repeated.
  let plain = 0
  const addPlain = (end: number) => {
    if (end > plain) parts.push(...[formattingMarkSpans(text.slice(plain, end), nonPrinting, offset + plain)].flat())
  }
  for (const [place, given] of punctuation) {
    // Punctuation is keyed by paragraph offset; marks that lie outside this text are passed over.
    const index = place - offset
    if (index < 0 || index >= text.length) continue
    addPlain(index)
    const mark = text[index]!
    // The middle dot has room on both sides in any script, the wide colon and semicolon only in
    // Japanese.
    const isMiddle = mark === '・' || (script === 'jpan' && /[：；]/.test(mark))
    // The free room of opening marks is in front of them, that of others behind, or on both sides.
    const before = given * (OPENING_MARK.test(mark) ? 1 : isMiddle ? 0.5 : 0)
    // Room in front is taken by a negative margin, room behind by letter spacing. With 8 pixels to
    // give, an opening bracket gets a margin of -8, a full stop the run's spacing less 8, and a
    // middle dot -4 in front and 4 less behind. The run's spacing is included because this value
    // replaces it for the mark.
    const style = cssText({
      'margin-inline-start': before ? px(-before) : undefined,
      'letter-spacing': given > before ? px(spacing - given + before) : undefined,
    })
    parts.push(h('span', { key: `mark-${place}`, style }, mark))
    plain = index + 1
  }
  if (parts.length === 0) return undefined
  addPlain(text.length)
  return parts
}

/** Nothing where the paragraph's own font draws the piece. */
function familyCss(family: string, script: ScriptTag | undefined, context: InlineContext): string {
  // The same family still needs its own declaration for another script, since the stack is
  // expanded by script.
  if (family === context.family && (script === undefined || script === 'latin')) return ''
  return `font-family:${expandFontFamilyStack(family, script)};`
}

function shiftCss(format: TextFormat, text: string, family: string, { textFormat, lines }: InlineContext): string {
  const { superscript, subscript, baselineOffsetPt } = format
  // With a runBox, a mere baseline offset isn't handled here; superscripts and subscripts are in
  // either case.
  if (!superscript && !subscript && (lines.runBox || !baselineOffsetPt)) return ''
  const factor = scriptScaleFactor({ ...format, fontFamily: family })
  // The size is the run's, else the paragraph's, else 10 points: 12 points with a factor of 0.5
  // give 6pt. A factor of 1 writes no size.
  const size = format.fontSizePt ?? textFormat.fontSizePt ?? 10
  const style: Declarations = {
    ...scriptOffsetStyle(format, text),
    'font-size': factor === 1 ? undefined : pt(size * factor),
  }
  return cssText(style) ?? ''
}
