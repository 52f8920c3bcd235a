/*
 * Turns the pieces of a paragraph into spans of one font each, with the size, spacing and offsets
 * that measuring needs. A running offset places each piece in the joined text; the piece then
 * settles its formatting and is divided by `fontRuns`, one span for each run. Pieces have to come
 * in text order and without gaps, since offsets are counted from the lengths before them.
 */
import { expandFontFamilyStack } from '@/text/fonts'
import type { TextFormat } from '@/word/model'
import { kerningMode, NOTE_MARK_SCALE, scriptScaleFactor } from '../rules/line-metrics'
import type { MeasurePiece } from '../rules/offset-text'
import { fontRuns } from '../rules/text-runs'

export interface FontFace {
  readonly family: string
  readonly sizePt: number
  readonly bold: boolean
  readonly italic: boolean
}

/** What one font draws of a paragraph. Offsets are those of its text. */
export interface RunSpan {
  readonly start: number
  readonly end: number
  readonly text: string
  /** Measured in place of the text. */
  readonly displayText?: string
  readonly hidden: boolean
  readonly uppercase: boolean
  readonly kerning: 'normal' | 'none'
  readonly characterSpacingPt: number
  readonly characterScale?: number
  /** CSS fonts: of the letters, and of their widths where another one gives these. */
  readonly font: string
  readonly widthFont?: string
  readonly language?: string
  readonly baselineOffsetPt: number
  readonly face: FontFace
  /** Of the letters before they were raised or lowered, which makes them smaller. */
  readonly authoredSizePt: number
  readonly noteReference: boolean
  readonly isObject: boolean
  readonly guideSizePt?: number
  /** Raised or lowered, but no reference to a note. */
  readonly shiftedScript: boolean
}

/**
 * CSS counts 96 pixels to the inch and type 72 points, so 12 pt gives 16px. A style that isn't
 * empty must end in a space.
 */
export const cssFont = (style: string, sizePt: number, stack: string): string =>
  `${style}${(96 * sizePt) / 72}px ${stack}`

export function runSpans(pieces: readonly MeasurePiece[], paragraph: TextFormat, isGeneratedList: boolean): RunSpan[] {
  let offset = 0
  return pieces.flatMap((piece) => {
    const start = offset
    // Counts the text, not what is shown for it: a piece "ab" with a label of five letters moves
    // the next one on by 2.
    offset += piece.text.length
    return pieceSpans(piece, start, paragraph, isGeneratedList)
  })
}

function pieceSpans(piece: MeasurePiece, start: number, paragraph: TextFormat, isGeneratedList: boolean): RunSpan[] {
  const { format, noteReference = false, isObject = false, symbolText, symbolLineFamily } = piece
  const pick = <Key extends keyof TextFormat>(key: Key): TextFormat[Key] => format[key] ?? paragraph[key]
  // A label, or a symbol text of another length, can't be matched to the text letter by letter, so
  // its spans all cover the whole piece: for the text "x" at offset 5 with the label "12", from 5
  // to 6. A symbol text of equal length keeps exact offsets.
  const override = piece.label ?? (symbolText?.length === piece.text.length ? undefined : symbolText)
  const shown = piece.label ?? symbolText ?? piece.text
  const size = pick('fontSizePt') ?? 10
  const [bold, italic] = [pick('bold') === true, pick('italic') === true]
  const isSmallCaps = pick('smallCaps') === true
  const isAllCaps = pick('allCaps') === true
  const style = `${italic ? 'italic ' : ''}${isSmallCaps ? 'small-caps ' : ''}${bold ? 'bold ' : ''}`
  // Doesn't use `pick`: the paragraph's spacing counts only where the piece says that it inherits
  // it.
  const spacing = format.characterSpacingPt ?? (piece.inheritsParagraphTracking ? paragraph.characterSpacingPt : 0) ?? 0
  const isLetters = !isGeneratedList && !noteReference && !isObject && !symbolText
  const percent = format.characterScalePercent
  // 150 gives 1.5; a percentage of 100, zero, below zero or missing leaves the field out.
  const scale = isLetters && percent && percent > 0 && percent !== 100 ? percent / 100 : undefined
  const baseline = format.baselineOffsetPt ?? 0
  const isShifted = !!(format.superscript || format.subscript)
  const scripts = fontRuns(shown, format, paragraph)

  return scripts.map((script): RunSpan => {
    const factor = noteReference ? NOTE_MARK_SCALE : scriptScaleFactor({ ...format, fontFamily: script.family })
    const glyphSize = size * factor
    const stack = expandFontFamilyStack(symbolLineFamily ?? script.family, script.script)
    // With a `symbolLineFamily`, `font` and `face` take that family, and the run's own family only
    // gives the widths.
    const own = symbolLineFamily && expandFontFamilyStack(script.family, script.script)
    return {
      start: override === undefined ? start + script.start : start,
      end: override === undefined ? start + script.start + script.text.length : start + piece.text.length,
      text: override === undefined ? script.text : piece.text,
      ...(override !== undefined && { displayText: script.text }),
      hidden: pick('hidden') === true,
      uppercase: isAllCaps,
      kerning: kerningMode(format, paragraph),
      characterSpacingPt: spacing,
      ...(scale && { characterScale: scale }),
      font: cssFont(style, glyphSize, stack),
      ...(own && { widthFont: cssFont(style, glyphSize, own) }),
      ...(pick('language') && { language: pick('language')! }),
      baselineOffsetPt: baseline,
      face: { family: symbolLineFamily ?? script.family, sizePt: glyphSize, bold, italic },
      authoredSizePt: size,
      noteReference,
      isObject,
      ...(piece.guideSizePt && { guideSizePt: piece.guideSizePt }),
      shiftedScript: isShifted && !noteReference,
    }
  })
}
