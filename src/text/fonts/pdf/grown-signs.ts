import type { PDFFont, PDFHexString } from '@cantoo/pdf-lib'

interface Glyph {
  readonly id: number
  readonly advanceWidth: number
  readonly bbox: { readonly minX: number; readonly minY: number; readonly maxX: number; readonly maxY: number }
}

interface Program {
  readonly unitsPerEm: number
  readonly directory: {
    readonly tables: Readonly<Record<string, { readonly offset: number; readonly length: number }>>
  }
  readonly stream: { readonly buffer: Uint8Array }
  glyphForCodePoint(codePoint: number): Glyph
  getGlyph(id: number, codePoints: readonly number[]): Glyph
  layout(text: string, features?: unknown): unknown
}

export interface GrownSign {
  readonly glyph: PDFHexString
  /** From the glyph's coordinates to a page whose own grow downwards. */
  readonly matrix: readonly [number, number, number, number, number, number]
}

interface Room {
  readonly x: number
  readonly top: number
  readonly width: number
  readonly height: number
  readonly isAcross?: boolean
}

/** The larger forms that a font for formulas has of a sign, the smallest first. */
function largerForms(program: Program, glyph: number, isAcross: boolean): readonly number[] {
  const table = program.directory.tables['MATH']
  if (!table) return []
  const { buffer } = program.stream
  const view = new DataView(buffer.buffer, buffer.byteOffset + table.offset, table.length)
  const variants = view.getUint16(8)
  const coverage = variants + view.getUint16(variants + (isAcross ? 4 : 2))
  const [upright, across] = [view.getUint16(variants + 6), view.getUint16(variants + 8)]
  if ((isAcross ? across : upright) === 0) return []
  const index = coverageIndex(view, coverage, glyph)
  if (index === undefined) return []
  const form = variants + view.getUint16(variants + 10 + 2 * (isAcross ? upright + index : index))
  return Array.from({ length: view.getUint16(form + 2) }, (_, at) => view.getUint16(form + 4 + 4 * at))
}

function coverageIndex(view: DataView, at: number, glyph: number): number | undefined {
  const isList = view.getUint16(at) === 1
  const count = view.getUint16(at + 2)
  for (let index = 0; index < count; index++) {
    const entry = at + 4 + (isList ? 2 : 6) * index
    const start = view.getUint16(entry)
    if (isList && start === glyph) return index
    if (!isList && start <= glyph && glyph <= view.getUint16(entry + 2))
      return view.getUint16(entry + 4) + glyph - start
  }
  return undefined
}

/**
 * A sign of a formula as large as its room: the form that the font has for it, stretched by what is missing. Nothing for
 * fonts that can't tell.
 */
export function grownSign(
  font: PDFFont,
  text: string,
  room: Room,
  fontSize: number,
  isAtEnd: boolean,
): GrownSign | undefined {
  // The library keeps the program of embedded fonts to itself.
  const { font: program } = (font as unknown as { readonly embedder: { readonly font?: Program } }).embedder
  if (typeof program?.glyphForCodePoint !== 'function') return undefined
  const codePoint = text.codePointAt(0)!
  const own = program.glyphForCodePoint(codePoint)
  const scale = fontSize / program.unitsPerEm
  const isAcross = room.isAcross ?? false
  const sizeOf = ({ bbox }: Glyph) => (isAcross ? bbox.maxX - bbox.minX : bbox.maxY - bbox.minY) * scale
  const wanted = isAcross ? room.width : room.height
  const forms = [own, ...largerForms(program, own.id, isAcross).map((id) => program.getGlyph(id, [codePoint]))]
  const glyph = forms.reduce((best, next) =>
    Math.abs(sizeOf(next) - wanted) < Math.abs(sizeOf(best) - wanted) ? next : best,
  )
  const { minX, minY, maxX, maxY } = glyph.bbox
  if (!(maxX > minX && maxY > minY)) return undefined
  const stretch = wanted / sizeOf(glyph)
  const [across, up] = isAcross ? [stretch, 1] : [1, stretch]
  const spare = room.width - glyph.advanceWidth * scale
  const x = isAcross ? room.x - minX * scale * across : room.x + (isAtEnd ? spare : spare / 2)
  // The middle of the drawn sign is that of its room.
  const baseline = room.top + room.height / 2 + ((minY + maxY) / 2) * scale * up
  return { glyph: encode(font, program, glyph), matrix: [across, 0, 0, -up, x, baseline] }
}

/** Texts are the only thing that fonts encode; this one is laid out as the glyph. */
function encode(font: PDFFont, program: Program, glyph: Glyph): PDFHexString {
  const { layout } = program
  program.layout = () => ({ glyphs: [glyph] })
  try {
    return font.encodeText('')
  } finally {
    program.layout = layout
  }
}
