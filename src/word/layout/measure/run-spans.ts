import { expandFontFamilyStack } from '@/text/fonts'
import { splitGraphemes } from '@/text/scripts'
import type { TextFormat } from '@/word/model'
import { type FaceMetricsLookup, kerningMode, scriptScaleFactor } from '../rules/line-metrics'
import type { MeasurePiece } from '../rules/offset-text'
import { syntheticBoldHanAdvance } from '../rules/synthetic-bold'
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
  readonly leadingSpaceAfterHan: boolean
  /** CSS fonts: of the letters, and of their widths where another one gives these. */
  readonly font: string
  readonly widthFont?: string
  readonly language?: string
  readonly baselineOffsetPt: number
  readonly face: FontFace
  readonly noteReference: boolean
  readonly picture: boolean
  /** Raised or lowered, but no reference to a note. */
  readonly shiftedScript: boolean
}

const NOTE_SCALE = 0.72

export const cssFont = (style: string, sizePt: number, stack: string): string =>
  `${style}${(96 * sizePt) / 72}px ${stack}`

export function runSpans(
  pieces: readonly MeasurePiece[],
  paragraph: TextFormat,
  faces: FaceMetricsLookup | undefined,
  isGeneratedList: boolean,
): RunSpan[] {
  let offset = 0
  return pieces.flatMap((piece) => {
    const start = offset
    offset += piece.text.length
    return pieceSpans(piece, start, paragraph, faces, isGeneratedList)
  })
}

function pieceSpans(
  piece: MeasurePiece,
  start: number,
  paragraph: TextFormat,
  faces: FaceMetricsLookup | undefined,
  isGeneratedList: boolean,
): RunSpan[] {
  const { format, noteReference = false, picture = false, symbolText, symbolLineFamily } = piece
  const pick = <Key extends keyof TextFormat>(key: Key): TextFormat[Key] => format[key] ?? paragraph[key]
  const override = piece.noteLabel ?? (symbolText?.length === piece.text.length ? undefined : symbolText)
  const shown = piece.noteLabel ?? symbolText ?? piece.text
  const size = pick('fontSizePt') ?? 10
  const [bold, italic] = [pick('bold') === true, pick('italic') === true]
  const isSmallCaps = pick('smallCaps') === true
  const isAllCaps = pick('allCaps') === true
  const style = `${italic ? 'italic ' : ''}${isSmallCaps ? 'small-caps ' : ''}${bold ? 'bold ' : ''}`
  const spacing = format.characterSpacingPt ?? (piece.inheritsParagraphTracking ? paragraph.characterSpacingPt : 0) ?? 0
  const isLetters = !isGeneratedList && !noteReference && !picture && !symbolText
  const percent = format.characterScalePercent
  const scale = isLetters && percent && percent > 0 && percent !== 100 ? percent / 100 : undefined
  const baseline = format.baselineOffsetPt ?? 0
  const isShifted = !!(format.superscript || format.subscript)
  const scripts = fontRuns(shown, format, paragraph)

  return scripts.flatMap((script): RunSpan[] => {
    const metrics = faces?.(script.family, bold ? 700 : 400, italic)
    const factor = noteReference ? NOTE_SCALE : scriptScaleFactor({ ...format, fontFamily: script.family }, metrics)
    const glyphSize = size * factor
    const stack = expandFontFamilyStack(symbolLineFamily ?? script.family, script.script)
    const own = symbolLineFamily && expandFontFamilyStack(script.family, script.script)
    const span = (text: string, from: number, spacingPt: number): RunSpan => ({
      start: override === undefined ? start + from : start,
      end: override === undefined ? start + from + text.length : start + piece.text.length,
      text: override === undefined ? text : piece.text,
      ...(override !== undefined && { displayText: text }),
      hidden: pick('hidden') === true,
      uppercase: isAllCaps,
      kerning: kerningMode(format, paragraph),
      characterSpacingPt: spacingPt,
      ...(scale && { characterScale: scale }),
      leadingSpaceAfterHan:
        piece.leadingSpaceAfterHan === true &&
        text === piece.text &&
        kerningMode(format, paragraph) === 'normal' &&
        !(spacingPt || scale || baseline || isShifted || isSmallCaps || isAllCaps),
      font: cssFont(style, glyphSize, stack),
      ...(own && { widthFont: cssFont(style, glyphSize, own) }),
      ...(pick('language') && { language: pick('language')! }),
      baselineOffsetPt: baseline,
      face: { family: symbolLineFamily ?? script.family, sizePt: glyphSize, bold, italic },
      noteReference,
      picture,
      shiftedScript: isShifted && !noteReference,
    })
    const heavier =
      isLetters && !symbolLineFamily ? syntheticBoldHanAdvance(script.family, format, paragraph, faces) : undefined
    if (!heavier || !/\p{Unified_Ideograph}/u.test(script.text)) return [span(script.text, script.start, spacing)]
    const isHeavier = (cluster: string) =>
      /^[\u4e00-\u9fff]$/.test(cluster) && (heavier.verifiedHan?.has(cluster) ?? true)
    return alternating(script.text, isHeavier).map(({ text, from, matches }) =>
      span(text, script.start + from, matches ? heavier.advancePt : spacing),
    )
  })
}

/** A text cut where a property of its letters changes. */
function alternating(
  text: string,
  test: (cluster: string) => boolean,
): { text: string; from: number; matches: boolean }[] {
  const parts: { text: string; from: number; matches: boolean }[] = []
  let from = 0
  for (const cluster of splitGraphemes(text)) {
    const matches = test(cluster)
    const last = parts.at(-1)
    if (last?.matches === matches) last.text += cluster
    else parts.push({ text: cluster, from, matches })
    from += cluster.length
  }
  return parts
}
