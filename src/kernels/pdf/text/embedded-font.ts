/*
 * Turns the bytes of a font file into a `TextFont` whose used glyphs are embedded as a subset.
 * `encode` collects glyphs while text is drawn, and `resource` reserves an object for the font to
 * which drawings can refer at once. `finish` writes the font program, descriptor, widths and
 * Unicode map, and fills that object. It has to come after the last `encode`, since glyphs
 * collected later would be missing from the written subset.
 */
import { create } from 'fontkit'
import { KernelFailure } from '@/kernels/frame'
import {
  deflate,
  latin1Bytes,
  PdfDict,
  type PdfFile,
  PdfName,
  type PdfRef,
  PdfStream,
  PdfString,
} from '@/kernels/pdf-core'
import type { TextFont } from './font'
import { unicodeMap } from './unicode-map'

/** What is used of a parsed font. */
interface Glyph {
  readonly id: number
  readonly advanceWidth: number
}
interface ParsedFont {
  readonly postscriptName: string | null
  readonly unitsPerEm: number
  readonly ascent: number
  readonly descent: number
  readonly capHeight: number
  readonly italicAngle: number
  readonly bbox: { minX: number; minY: number; maxX: number; maxY: number }
  readonly 'CFF '?: unknown
  readonly 'OS/2'?: { fsType?: Readonly<Record<string, boolean>> }
  hasGlyphForCodePoint(codePoint: number): boolean
  glyphForCodePoint(codePoint: number): Glyph
  createSubset(): { includeGlyph(glyph: Glyph | number): number; encode(): Uint8Array }
}

/** A font file of which the glyphs that are used go into the document. */
export function embeddedFont(file: PdfFile, bytes: Uint8Array): TextFont {
  const font = parseFont(bytes)
  const rights = font['OS/2']?.fsType
  // Checked before anything is added to the document, so a refused font leaves no objects behind.
  if (rights?.noEmbedding || rights?.noSubsetting || rights?.bitmapOnly) {
    throw new KernelFailure('NotSupported', 'The licence of this font forbids embedding it. Choose another font.')
  }
  const subset = font.createSubset()
  const glyphs = new Map<string, { id: number; width: number; text: string }>()
  // PDF states glyph sizes in thousandths of the font size: with 2048 units per em, an advance of
  // 1024 becomes 500.
  const scale = 1000 / font.unitsPerEm
  const glyphOf = (character: string) => font.glyphForCodePoint(character.codePointAt(0)!)
  let ref: PdfRef | undefined

  const write = () => {
    // Without a call of `resource` no drawing refers to this font, and nothing is written.
    if (!ref) return
    const name = `${subsetTag([...glyphs.keys()].join(''))}+${(font.postscriptName ?? 'Font').replaceAll(/[^!-~]/g, '')}`
    const data = subset.encode()
    // The kind of outlines decides several entries that must agree: CFF goes into FontFile3 as
    // CIDFontType0C, TrueType into FontFile2 with its uncompressed length and an identity map from
    // CIDs to glyphs.
    const isCff = font['CFF '] !== undefined
    const compressed = deflate(data)
    const program = file.add(
      new PdfStream(
        PdfDict.of({
          Filter: PdfName.of('FlateDecode'),
          ...(isCff ? { Subtype: PdfName.of('CIDFontType0C') } : { Length1: data.length }),
        }),
        compressed,
      ),
    )
    const { minX, minY, maxX, maxY } = font.bbox
    const descriptor = file.add(
      PdfDict.of({
        Type: PdfName.of('FontDescriptor'),
        FontName: PdfName.of(name),
        Flags: 4,
        FontBBox: [minX, minY, maxX, maxY].map((value) => Math.round(value * scale)),
        ItalicAngle: font.italicAngle,
        Ascent: Math.round(font.ascent * scale),
        Descent: Math.round(font.descent * scale),
        CapHeight: Math.round((font.capHeight || font.ascent) * scale),
        StemV: 80,
        [isCff ? 'FontFile3' : 'FontFile2']: program,
      }),
    )
    const used = [...glyphs.values()].toSorted((a, b) => a.id - b.id)
    const text = (value: string) => new PdfString(latin1Bytes(value))
    const descendant = file.add(
      PdfDict.of({
        Type: PdfName.of('Font'),
        Subtype: PdfName.of(isCff ? 'CIDFontType0' : 'CIDFontType2'),
        BaseFont: PdfName.of(name),
        CIDSystemInfo: PdfDict.of({ Registry: text('Adobe'), Ordering: text('Identity'), Supplement: 0 }),
        FontDescriptor: descriptor,
        W: used.flatMap(({ id, width }) => [id, [width]]),
        ...(!isCff && { CIDToGIDMap: PdfName.of('Identity') }),
      }),
    )
    file.set(
      ref,
      PdfDict.of({
        Type: PdfName.of('Font'),
        Subtype: PdfName.of('Type0'),
        BaseFont: PdfName.of(name),
        Encoding: PdfName.of('Identity-H'),
        DescendantFonts: [descendant],
        ToUnicode: file.add(unicodeMap(used, 2)),
      }),
    )
  }

  return {
    has: (character) => font.hasGlyphForCodePoint(character.codePointAt(0)!),
    width: (character) => glyphOf(character).advanceWidth / font.unitsPerEm,
    encode(signs) {
      let codes = ''
      for (const { character, text } of signs) {
        let entry = glyphs.get(character)
        if (!entry) {
          const glyph = glyphOf(character)
          const width = Math.round(glyph.advanceWidth * scale)
          // The id is the one in the subset, not in the font file. The codes in the text, the
          // widths and the Unicode map all use it.
          entry = { id: subset.includeGlyph(glyph), width, text }
          glyphs.set(character, entry)
        }
        // Identity-H reads two bytes per code, hence four digits: id 10 becomes `000a`.
        codes += entry.id.toString(16).padStart(4, '0')
      }
      return `<${codes}>`
    },
    ascent: font.ascent / font.unitsPerEm,
    descent: font.descent / font.unitsPerEm,
    resource: () => (ref ??= file.add(null)),
    finish: write,
  }
}

function parseFont(bytes: Uint8Array): ParsedFont {
  try {
    return create(bytes as Buffer) as unknown as ParsedFont
  } catch (error) {
    throw new KernelFailure('InvalidArgument', 'The font file can not be read.', undefined, { cause: error })
  }
}

/** Six letters that tell subsets of the same font apart. */
function subsetTag(characters: string): string {
  let hash = 7
  for (let index = 0; index < characters.length; index++)
    hash = (Math.imul(hash, 31) + characters.charCodeAt(index)) >>> 0
  let tag = ''
  // Takes a letter from the remainder and goes on with the quotient plus one. For the single
  // character A the hash is 7 * 31 + 65 = 282, which gives W, then 11 gives L, and 1 gives B four
  // times: WLBBBB.
  for (let index = 0; index < 6; index++) {
    tag += String.fromCharCode(65 + (hash % 26))
    hash = Math.floor(hash / 26) + 1
  }
  return tag
}
