import type { PDFPageProxy } from 'pdfjs-dist'
import type { PdfTextSpan } from './text-blocks'

/** How wide the letters of a page's fonts are, by the font's name, in thousandths of its size. */
export type PdfLetterWidths = ReadonlyMap<string, ReadonlyMap<string, number>>

interface Glyph {
  readonly unicode: string
  readonly width: number
}

/** Reading them takes about as long as drawing the page. */
export async function readLetterWidths(page: PDFPageProxy): Promise<PdfLetterWidths> {
  const { OPS } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  const { fnArray, argsArray } = await page.getOperatorList({ annotationMode: 0 })
  const fonts = new Map<string, Map<string, number>>()
  const outer: string[] = []
  let font = ''
  for (const [index, code] of fnArray.entries()) {
    const args = argsArray[index] as readonly unknown[]
    if (code === OPS.save || code === OPS.paintFormXObjectBegin) outer.push(font)
    else if (code === OPS.restore || code === OPS.paintFormXObjectEnd) font = outer.pop() ?? font
    else if (code === OPS.setFont) font = args[0] as string
    else if (code === OPS.showText) {
      let widths = fonts.get(font)
      if (!widths) fonts.set(font, (widths = new Map()))
      // Between the letters stand numbers, by which they are moved.
      for (const glyph of args[0] as readonly (Glyph | number | null)[]) {
        if (typeof glyph !== 'object' || !glyph) continue
        const letters = [...glyph.unicode.normalize('NFKC')]
        for (const letter of letters) {
          if (letters.length === 1 || !widths.has(letter)) widths.set(letter, glyph.width / letters.length)
        }
      }
    }
  }
  return fonts
}

/** Of a letter that no font tells. */
const USUAL = 500
/** What spaces of justified lines keep within. */
const [NARROWEST, WIDEST] = [150, 900]

/**
 * Where each letter of a piece of text begins, and where the last one ends, as shares of its length. Spaces are often
 * only gaps between letters, as wide as their line needs.
 */
export function edgesOfLetters({ text, fontName, advance, hasGapBefore }: PdfTextSpan, widths?: PdfLetterWidths) {
  const font = widths?.get(fontName)
  const first = hasGapBefore ? 1 : 0
  const isSpace = (index: number) => text[index] === ' ' && index >= first
  const lengths = text.split('').map((letter, index) => (index < first ? 0 : (font?.get(letter) ?? USUAL)))
  const spaces = lengths.filter((_length, index) => isSpace(index)).length
  if (font && spaces > 0) {
    const letters = lengths.reduce((sum, length, index) => (isSpace(index) ? sum : sum + length), 0)
    const space = Math.min(WIDEST, Math.max(NARROWEST, (advance - letters) / spaces))
    for (const index of lengths.keys()) if (isSpace(index)) lengths[index] = space
  }
  const total = lengths.reduce((sum, length) => sum + length, 0) || 1
  let reached = 0
  return [0, ...lengths.map((length) => (reached += length) / total)]
}
