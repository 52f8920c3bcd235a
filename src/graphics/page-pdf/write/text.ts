import {
  beginText,
  concatTransformationMatrix,
  endText,
  fill as fillPath,
  fillAndStroke,
  lineTo,
  moveTo,
  PDFDict,
  type PDFFont,
  PDFHexString,
  type PDFName,
  PDFOperator,
  PDFOperatorNames as Operator,
  popGraphicsState,
  pushGraphicsState,
  rectangle,
  setCharacterSpacing,
  setFillingColor,
  setFontAndSize,
  setLineCap,
  LineCapStyle,
  setLineWidth,
  setStrokingColor,
  setTextMatrix,
  setTextRenderingMode,
  showText,
  stroke,
  TextRenderingMode,
} from '@cantoo/pdf-lib'
import {
  codeOfLetters,
  encodeTextRuns,
  type GlyphPlace,
  glyphPlaces,
  kerningOf,
  grownSign,
  type PdfTextPiece,
  simulatedEmphasisOf,
  substituteUnencodableText,
} from '@/text/fonts/pdf'
import type { TextItem } from '../plan'
import { outlineOf } from './gradients'
import { colorOf, type PdfExport } from './pdf-export'

const SLANT = Math.tan((12 * Math.PI) / 180)

type BallotBox = Extract<PdfTextPiece, { ballotBox: unknown }>['ballotBox']
type Run = { readonly width: number } & (
  | {
      readonly font: PDFFont
      readonly text: string
      readonly actualText?: string
      readonly places?: readonly GlyphPlace[]
      readonly kerning?: readonly number[] | undefined
    }
  | { readonly ballotBox: BallotBox; readonly text: string }
)

const JOINED = /\p{Script=Arabic}|\p{Script=Syriac}|\p{Script=Nko}/u
const DIGITS = /[\u0660-\u0669\u06f0-\u06f9]/
/** Scripts of India, Thailand and Burma, in which vowels and marks aren't drawn where they are read. */
const REORDERED = /[\u0900-\u0e7f\u1000-\u109f]/
const startOf = (text: string) => JSON.stringify(text.slice(0, 24))

/** Pieces that one font draws each, with how wide they are by themselves. */
function runsOf(font: PDFFont, item: TextItem, shared: PdfExport): Run[] {
  const { text, actualText, fontSize, fontFamily, isKerned = false } = item
  const { isStrict, requireOriginalFonts, diagnostics } = shared
  const pieces = isStrict ? encodeTextRuns(font, text, fontFamily, requireOriginalFonts) : encodeTextRuns(font, text)
  let isSubstituted = false
  const runs = pieces.flatMap((piece): Run[] => {
    if (!('font' in piece)) return [{ ...piece, width: fontSize * [...piece.text].length }]
    const given = actualText !== undefined && { actualText }
    if (isStrict) return [{ ...piece, ...measured(piece.font, piece.text, fontSize, isKerned), ...given }]
    const { text: drawn, substituted } = substituteUnencodableText(piece.font, piece.text)
    isSubstituted ||= substituted
    if (!drawn) return []
    // Arabic and Persian digits share their shapes.
    const isRead = substituted || REORDERED.test(piece.text) || (DIGITS.test(piece.text) && !/\p{L}/u.test(piece.text))
    const meant = piece.actualText ?? (isRead ? piece.text : undefined)
    const size = measured(piece.font, drawn, fontSize, isKerned)
    return [{ font: piece.font, text: drawn, ...size, ...(meant !== undefined && { actualText: meant }), ...given }]
  })
  if (isSubstituted) {
    const message = `Substituted characters unsupported by the PDF fallback font in ${startOf(text)}.`
    diagnostics.push({ kind: 'text', fontFamily, message })
  }
  return runs
}

function measured(
  font: PDFFont,
  text: string,
  fontSize: number,
  isKerned: boolean,
): Pick<Run, 'width'> & { places?: readonly GlyphPlace[]; kerning?: readonly number[] } {
  const places = glyphPlaces(font, text)
  if (!places) {
    const kerning = isKerned ? kerningOf(font, text) : undefined
    const closer = kerning?.reduce((sum, one) => sum + one, 0) ?? 0
    return { width: font.widthOfTextAtSize(text, fontSize) - closer * fontSize, ...(kerning && { kerning }) }
  }
  return { places, width: fontSize * places.reduce((sum, { advance }) => sum + advance, 0) }
}

/** Emoji have their colours from fonts that no PDF file can hold. */
const COLOURED = /\p{Emoji_Presentation}|\p{Emoji}\ufe0f/u

/** Whether letters or their colours would be lost, so that a picture of them is better. */
export const losesLetters = (font: PDFFont, text: string): boolean =>
  COLOURED.test(text) ||
  encodeTextRuns(font, text).some(
    (piece) =>
      'font' in piece &&
      (substituteUnencodableText(piece.font, piece.text).text.match(/\?/g)?.length ?? 0) >
        (piece.text.match(/\?/g)?.length ?? 0),
  )

function tellOfFallback(main: PDFFont, used: PDFFont, item: TextItem, { diagnostics, notices }: PdfExport) {
  const { fontFamily, fontWeight, fontStyle } = item
  const key = ['glyph-fallback', fontFamily, fontWeight, fontStyle, main.name, used.name].join(':')
  if (used === main || notices.has(key)) return
  notices.add(key)
  const simulated = simulatedEmphasisOf(used) ? ' Simulated the requested emphasis.' : ''
  const message = `Used ${used.name} for glyphs missing from ${fontFamily} (${fontWeight} ${fontStyle}).${simulated}`
  diagnostics.push({ kind: 'font', fontFamily, message, severity: 'info' })
}

/** A box that is drawn, as few fonts have one. Its lower left corner stands a little below the line of the text. */
function ballotOperators(kind: BallotBox, x: number, baseline: number, size: number): PDFOperator[] {
  const side = 0.8 * size
  const width = Math.max(0.4, 0.06 * size)
  const [left, bottom] = [x + 0.1 * size, baseline + 0.08 * size]
  const lines = (...points: readonly (readonly [number, number])[]) =>
    points.map(([across, up], index) => (index ? lineTo : moveTo)(left + across * side, bottom - up * side))
  const marks = {
    empty: [],
    check: lines([0.2, 0.5], [0.42, 0.24], [0.82, 0.8]),
    cross: [...lines([0.2, 0.2], [0.8, 0.8]), ...lines([0.2, 0.8], [0.8, 0.2])],
  }[kind]
  return [
    setLineWidth(width),
    rectangle(left, bottom - side, side, side),
    stroke(),
    ...(marks.length ? [setLineWidth(1.2 * width), setLineCap(LineCapStyle.Round), ...marks, stroke()] : []),
  ]
}

/** Of the signs that stand before lines, above the baseline, as a share of the font's size. */
const MIDDLE = 0.36

export async function textOperators(
  item: TextItem,
  shared: PdfExport,
  fontKey: (font: PDFFont) => PDFName,
): Promise<PDFOperator[]> {
  const { x, baseline, width, fontSize, fontFamily, color, letterSpacing = 0, underline, strikethrough, outline } = item
  const ink = colorOf(color || '#000000')
  const operators: PDFOperator[] = []
  try {
    const font = await shared.resolveFont(item)
    const sign = item.grown && grownSign(font, item.text, item.grown, fontSize, item.place === 'end')
    if (sign) {
      const drawn = [
        beginText(),
        setFontAndSize(fontKey(font), fontSize),
        setTextMatrix(...sign.matrix),
        showText(sign.glyph),
        endText(),
      ]
      return [setFillingColor(ink), ...drawn]
    }
    const runs = runsOf(font, item, shared)
    const natural = runs.reduce((sum, run) => sum + run.width, 0) + letterSpacing * (item.text.length - 1)
    const fit = width > 0 && natural > 0 ? Math.min(4, Math.max(0.25, width / natural)) : 1
    const stretch = Math.abs(fit - 1) > 0.01 && !item.place ? fit : 1
    // A bullet of another font keeps its shape, and its middle its height.
    const rise = /^[^\p{L}\p{N}\s]$/u.test(item.text) ? stretch : 1
    const lift = (1 - rise) * MIDDLE * fontSize
    operators.push(setFillingColor(ink), setStrokingColor(ink))
    const spare = item.place && width > 0 ? width - natural : 0
    let at = x + spare * (item.place === 'end' ? 1 : item.place === 'middle' ? 0.5 : 0)
    for (const run of runs) {
      if ('ballotBox' in run) {
        operators.push(
          pushGraphicsState(),
          concatTransformationMatrix(stretch, 0, 0, 1, at, 0),
          ...ballotOperators(run.ballotBox, 0, baseline, fontSize),
          popGraphicsState(),
        )
      } else operators.push(...fontOperators(run, at))
      at += (run.width + letterSpacing * run.text.length) * stretch
    }
    function fontOperators(run: Extract<Run, { font: PDFFont }>, left: number): PDFOperator[] {
      tellOfFallback(font, run.font, item, shared)
      const { bold, italic } = simulatedEmphasisOf(run.font) ?? {}
      const matrixAt = (across: number, up: number) =>
        setTextMatrix(stretch, 0, italic ? SLANT : 0, -rise, left + across * stretch, baseline - lift - up)
      const usual = run.font.encodeText(run.text)
      const usualCode = usual.asString()
      // Not all readers heed what a bracket stands for that is drawn the other way round, but all heed its code.
      const sign = run.text.length === 1 && item.actualText?.length === 1 ? item.actualText : undefined
      const code = sign === undefined ? usualCode : codeOfLetters(run.font, usualCode, sign)
      const encoded = code === usualCode ? usual : PDFHexString.of(code)
      const meant = code === usualCode ? run.actualText : undefined
      const marks: PDFOperator[] = []
      const drawMark = (outline: string, across: number, up: number) => {
        if (!color) return
        const unit = fontSize / 1000
        marks.push(
          pushGraphicsState(),
          concatTransformationMatrix(
            stretch * unit,
            0,
            italic ? SLANT * unit : 0,
            -rise * unit,
            left + across * stretch,
            baseline - lift - up,
          ),
          ...outlineOf(outline),
          ...(bold ? [setLineWidth(1000 / 32), fillAndStroke()] : [fillPath()]),
          popGraphicsState(),
        )
      }
      const drawn = [
        beginText(),
        setFontAndSize(fontKey(run.font), fontSize),
        ...(letterSpacing ? [setCharacterSpacing(letterSpacing)] : []),
        ...(outline
          ? [
              setStrokingColor(colorOf(outline.color)),
              setLineWidth(outline.width),
              setTextRenderingMode(TextRenderingMode.Outline),
              matrixAt(0, 0),
              showText(encoded),
              setTextRenderingMode(color ? TextRenderingMode.Fill : TextRenderingMode.Invisible),
            ]
          : []),
        ...(bold ? [setLineWidth(fontSize / 32), setTextRenderingMode(TextRenderingMode.FillAndOutline)] : []),
        // Letters stand upright on pages that grow downwards.
        ...(run.places
          ? placedGlyphs(encoded, run, fontSize, letterSpacing, matrixAt, drawMark)
          : [matrixAt(0, 0), run.kerning ? kernedText(encoded, run.kerning) : showText(encoded)]),
        ...(bold ? [setTextRenderingMode(TextRenderingMode.Fill)] : []),
        endText(),
        ...marks,
      ]
      return meant === undefined ? drawn : [...standingFor(meant, shared), ...drawn, endOfMark()]
    }
  } catch (error) {
    if (shared.signal?.aborted || shared.isStrict) throw error
    const reason = error instanceof Error ? error.message : String(error)
    shared.diagnostics.push({ kind: 'text', fontFamily, message: `Unable to encode ${startOf(item.text)}: ${reason}` })
    return []
  }
  const thickness = Math.max(0.45, fontSize / 10)
  const lines = [
    [underline, 0.12],
    [strikethrough, -0.28],
  ] as const
  for (const [reach, offset] of lines) {
    if (reach) operators.push(rectangle(x, baseline + fontSize * offset - thickness / 2, reach, thickness), fillPath())
  }
  return operators
}

/** Glyphs that are moved closer, in thousandths of the font's size. The font encodes each by four digits. */
function kernedText(encoded: PDFHexString, kerning: readonly number[]): PDFOperator {
  const digits = encoded.asString()
  let text = '[<'
  for (const [index, closer] of kerning.entries()) {
    text += digits.slice(4 * index, 4 * index + 4)
    if (closer && index < kerning.length - 1) text += `>${Math.round(closer * 1000)}<`
  }
  return PDFOperator.of(Operator.ShowTextAdjusted, [`${text}>]`])
}

/**
 * Each glyph by itself. The font encodes them by four digits. Readers put words together from letters that follow one
 * another, so the dots and vowels between joined letters are given to `drawMark` instead.
 */
function placedGlyphs(
  encoded: PDFHexString,
  { font, text, places = [], actualText }: Extract<Run, { font: PDFFont }>,
  fontSize: number,
  letterSpacing: number,
  matrixAt: (across: number, up: number) => PDFOperator,
  drawMark: (outline: string, across: number, up: number) => void,
): PDFOperator[] {
  const digits = encoded.asString()
  const letters = actualText === undefined && JOINED.test(text) ? lettersOf(text, places) : undefined
  let pen = 0
  return places.flatMap(({ x, y, advance, outline }, index) => {
    const [across, up] = [pen + x * fontSize, y * fontSize]
    pen += advance * fontSize + (advance ? letterSpacing : 0)
    const code = digits.slice(4 * index, 4 * index + 4)
    const letter = letters?.[index]
    if (letters && letter === undefined && outline !== undefined) {
      drawMark(outline, across, up)
      return []
    }
    const own = letter === undefined ? code : codeOfLetters(font, code, letter)
    return [matrixAt(across, up), showText(PDFHexString.of(own))]
  })
}

/** Joiners that stand for the rest of a word. */
const AT_THE_ENDS = /^\u200d|\u200d$/g
const graphemes = new Intl.Segmenter(undefined, { granularity: 'grapheme' })

/**
 * What each glyph of a text from right to left stands for, with the marks before it, which have nothing of their own.
 * Letters share their shapes there and differ by dots, so that readers couldn't tell them. As on the page, the last sign
 * of a letter comes first: readers turn all of a line round.
 */
function lettersOf(text: string, places: readonly GlyphPlace[]): readonly (string | undefined)[] | undefined {
  const all = Array.from(graphemes.segment(text.replace(AT_THE_ENDS, '')), ({ segment }) => segment)
  const found: (string | undefined)[] = []
  let next = 0
  for (let index = places.length - 1; index >= 0; index--) {
    const { letters } = places[index]!
    if (letters) found[index] = [...all.slice(next, next + letters).join('')].toReversed().join('')
    next += letters
  }
  return next === all.length && places.at(-1)?.letters ? found : undefined
}

/** Searching and copying find the text that the drawn letters stand for. */
function standingFor(text: string, { document }: PdfExport): PDFOperator[] {
  const properties = document.context.obj({ ActualText: PDFHexString.fromText(text) })
  if (!(properties instanceof PDFDict)) return []
  return [PDFOperator.of(Operator.BeginMarkedContentSequence, ['/Span', properties.toString()])]
}
const endOfMark = () => PDFOperator.of(Operator.EndMarkedContent)
