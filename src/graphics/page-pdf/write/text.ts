import {
  beginText,
  endText,
  type PDFFont,
  type PDFName,
  type PDFOperator,
  rectangle,
  fill as fillPath,
  setCharacterSpacing,
  setFillingColor,
  setFontAndSize,
  setLineWidth,
  setStrokingColor,
  setTextMatrix,
  setTextRenderingMode,
  showText,
  TextRenderingMode,
} from '@cantoo/pdf-lib'
import { encodeTextRuns, simulatedEmphasisOf, substituteUnencodableText } from '@/text/fonts/pdf'
import type { TextItem } from '../plan'
import { colorOf, type PdfExport } from './pdf-export'

const SLANT = Math.tan((12 * Math.PI) / 180)

/** Pieces that one font draws each, with how wide they are by themselves. */
function runsOf(font: PDFFont, { text, fontSize }: TextItem) {
  return encodeTextRuns(font, text).flatMap((piece) => {
    // No font has ballot boxes: their outline is missed less than a wrong letter would hurt.
    const drawn = 'font' in piece ? piece : { font, text: { empty: 'o', check: 'x', cross: 'x' }[piece.ballotBox] }
    const encodable = substituteUnencodableText(drawn.font, drawn.text).text
    return encodable
      ? [{ font: drawn.font, text: encodable, width: drawn.font.widthOfTextAtSize(encodable, fontSize) }]
      : []
  })
}

/** Whether letters would be lost, or boxes drawn as letters. */
export const losesLetters = (font: PDFFont, text: string): boolean =>
  encodeTextRuns(font, text).some(
    (piece) =>
      !('font' in piece) ||
      (substituteUnencodableText(piece.font, piece.text).text.match(/\?/g)?.length ?? 0) >
        (piece.text.match(/\?/g)?.length ?? 0),
  )

export async function textOperators(
  item: TextItem,
  shared: PdfExport,
  fontKey: (font: PDFFont) => PDFName,
): Promise<PDFOperator[]> {
  const { x, baseline, width, fontSize, fontFamily, color, letterSpacing = 0, underline, strikethrough } = item
  const ink = colorOf(color)
  const operators: PDFOperator[] = []
  try {
    const font = await shared.resolveFont(item)
    const runs = runsOf(font, item)
    const natural = runs.reduce((sum, run) => sum + run.width, 0) + letterSpacing * (item.text.length - 1)
    const fit = width > 0 && natural > 0 ? Math.min(4, Math.max(0.25, width / natural)) : 1
    const stretch = Math.abs(fit - 1) > 0.01 ? fit : 1
    operators.push(setFillingColor(ink))
    let at = x
    for (const run of runs) {
      const { bold, italic } = simulatedEmphasisOf(run.font) ?? {}
      operators.push(
        beginText(),
        setFontAndSize(fontKey(run.font), fontSize),
        ...(letterSpacing ? [setCharacterSpacing(letterSpacing)] : []),
        ...(bold
          ? [setStrokingColor(ink), setLineWidth(fontSize / 32), setTextRenderingMode(TextRenderingMode.FillAndOutline)]
          : []),
        // Letters stand upright on pages that grow downwards.
        setTextMatrix(stretch, 0, italic ? SLANT : 0, -1, at, baseline),
        showText(run.font.encodeText(run.text)),
        endText(),
      )
      at += (run.width + letterSpacing * run.text.length) * stretch
    }
  } catch (error) {
    if (shared.signal?.aborted) throw error
    const reason = error instanceof Error ? error.message : String(error)
    const message = `Unable to encode ${JSON.stringify(item.text.slice(0, 24))}: ${reason}`
    shared.diagnostics.push({ kind: 'text', fontFamily, message })
    return []
  }
  const thickness = Math.max(0.45, fontSize / 18)
  const lines = [
    [underline, 0.12],
    [strikethrough, -0.28],
  ] as const
  for (const [reach, offset] of lines) {
    if (reach) operators.push(rectangle(x, baseline + fontSize * offset - thickness / 2, reach, thickness), fillPath())
  }
  return operators
}
