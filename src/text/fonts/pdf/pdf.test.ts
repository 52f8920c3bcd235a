/*
 * Follows fonts from their bytes to encoded text: tables, embedding rights and the choice of a
 * face first, then embedding into a document and cutting texts by font. Tests of single tables
 * build tiny fonts with `fontOf`, while the others read whole fonts from installed packages.
 * Exported fonts go through `embed`, which resolves a run in a new document and returns the font
 * together with the messages gathered on the way. The helpers for texts and glyph places are then
 * tried on that font.
 */
import { PDFDocument } from '@cantoo/pdf-lib'
import { describe, expect, it } from 'vitest'
import { embeddingRights, fontOf } from '../font.fixture'
import { findTable, readTableDirectory, sfntChecksum, viewOf, writeSfnt } from '../sfnt'
import { selectCollectionFace } from './collection'
import type { PdfFontDiagnostic } from './embed'
import { type ExportFontOptions, type ExportTextRun, resolveExportFont } from './export-fonts'
import { assessFontFace, checkEmbeddingPermission } from './face'
import { embeddedSymbolTextOf, fallbackFontsOf, simulatedEmphasisOf } from './font-records'
import { glyphPlaces } from './glyph-places'
import { openFont, resolverOf } from './pdf.fixture'
import { stripAatTables } from './program'
import { collectExportFontSamples, encodeTextRuns, substituteUnencodableText } from './text-runs'

/**
 * The Greek slice is needed for the list marker α below.
 */
const carlito = openFont('carlito', ['latin', 'greek'])
const run: ExportTextRun = { fontFamily: 'Carlito', fontWeight: 400, fontStyle: 'normal', text: 'a' }

/**
 * `more` overrides parts of the shared run. The sample stays "a", whatever is drawn later, and an
 * empty list of messages means that nothing had to be replaced or simulated.
 */
async function embed(options: ExportFontOptions, more: Partial<ExportTextRun> = {}) {
  const document = await PDFDocument.create()
  const diagnostics: PdfFontDiagnostic[] = []
  const font = await resolveExportFont(document, { ...run, ...more }, 'a', options, diagnostics)
  return { document, font, messages: diagnostics.map(({ message }) => message) }
}

describe('font programs', () => {
  it('loses AAT tables and gains even glyphs', () => {
    // Four offsets of four bytes bound three glyphs: bytes 0 to 3, 3 to 5, and an empty one at 5.
    // The second starts at an odd place.
    const loca = [0, 3, 5, 5].flatMap((offset) => [0, 0, 0, offset])
    const head = Array<number>(54).fill(0)
    // The low byte of the 16-bit field at 50, which says that `loca` holds long offsets. With 0
    // there the glyphs would be left as they are.
    head[51] = 1
    const font = fontOf({ head, maxp: [0, 1, 0, 0, 0, 3], loca, glyf: [1, 2, 3, 4, 5], morx: [1] })
    const stripped = stripAatTables(font)
    const tables = readTableDirectory(stripped)!
    expect(tables.map(({ tag }) => tag)).toEqual(['head', 'maxp', 'loca', 'glyf'])
    // The first outline of three bytes gets a zero behind it, and the second moves from 3 to 4.
    expect([...findTable(stripped, tables, 'glyf')!]).toEqual([1, 2, 3, 0, 4, 5])
    // Only the lowest byte of each offset is compared, as the others are zero.
    expect([...findTable(stripped, tables, 'loca')!].filter((_, index) => index % 4 === 3)).toEqual([0, 4, 6, 6])
    // An sfnt sums up to this constant when the adjustment in `head` fits the rest, so the
    // rewritten file needs a new one.
    expect(sfntChecksum(stripped)).toBe(0xb1b0afba)
    // A second pass finds nothing to do and has to return the very same array, not an equal copy.
    expect(stripAatTables(stripped)).toBe(stripped)
  })

  it('is compared with the face that a text asks for', () => {
    const assess = (family: string, weight: number, style: 'normal' | 'italic' = 'normal') =>
      assessFontFace(carlito, { fontFamily: family, fontWeight: weight, fontStyle: style })
    // Neither the space in front nor the small letter keeps the family from matching.
    expect(assess(' carlito', 400)).toMatchObject({ matches: true, label: 'Carlito' })
    expect(assess('Carlito', 700)).toMatchObject({
      matches: false,
      simulateBold: true,
      canSynthesize: true,
      label: 'Carlito-Regular (400 normal)',
    })
    expect(assess('Calibri', 400, 'italic')).toMatchObject({ sameFamily: false, simulateItalic: false })
  })

  it.each([
    [0x0000, undefined],
    [0x0008, undefined],
    [0x0002, 'Foo forbids embedding its outlines.'],
    [0x0200, 'Foo forbids embedding its outlines.'],
    [0x0100, 'Foo forbids subsetting its outlines.'],
  ])('with rights %d: %s', (rights, message) => {
    const check = () => checkEmbeddingPermission(fontOf({ 'OS/2': embeddingRights(rights), glyf: [0] }), 'Foo')
    if (message) expect(check).toThrow(message)
    else expect(check).not.toThrow()
  })

  // This font has no `OS/2` table to read rights from, so the third argument has to settle it.
  it('with PostScript outlines and unknown rights needs a word from the resolver', () => {
    const font = fontOf({ 'CFF ': [0] })
    expect(() => checkEmbeddingPermission(font, 'Foo')).toThrow('could not be confirmed')
    expect(() => checkEmbeddingPermission(font, 'Foo', true)).not.toThrow()
  })
})

describe('collections', () => {
  /** A collection whose faces keep their tables; offsets move with the place of each face. */
  function collection(...fonts: Uint8Array[]): Uint8Array {
    // The tag, version and count take 12 bytes, and each face adds an offset of four: two faces
    // start behind byte 20.
    const header = 12 + 4 * fonts.length
    const file = new Uint8Array(fonts.reduce((size, font) => size + font.length, header))
    const view = viewOf(file)
    file.set(new TextEncoder().encode('ttcf'))
    view.setUint32(4, 0x00010000)
    view.setUint32(8, fonts.length)
    let start = header
    fonts.forEach((font, index) => {
      file.set(font, start)
      view.setUint32(12 + 4 * index, start)
      for (let entry = 0; entry < viewOf(font).getUint16(4); entry += 1) {
        // Table records of 16 bytes follow the 12 bytes of a font's header, and the table's offset
        // is at byte 8 of a record.
        const at = start + 12 + 16 * entry + 8
        // Offsets in a collection count from the start of the file, so each grows by the place of
        // its face.
        view.setUint32(at, view.getUint32(at) + start)
      }
      start += font.length
    })
    return file
  }
  const bold = openFont('carlito', ['latin'], '700-normal')

  it('give the face of a PostScript name as a font of its own', () => {
    const face = selectCollectionFace(collection(carlito, bold), 'Carlito-Bold')
    // The expected font goes through `writeSfnt` too, so that both have the same order and padding
    // of tables.
    expect(face).toEqual(writeSfnt(bold, readTableDirectory(bold)!))
    // A single font needs no name and comes back as the same array.
    expect(selectCollectionFace(carlito)).toBe(carlito)
  })

  it.each([
    [undefined, [carlito], "An OpenType collection requires the host's PostScript face name."],
    ['Other', [carlito], 'The supplied collection does not contain the selected PostScript face.'],
    ['Carlito-Regular', [carlito, carlito], 'The PostScript name identifies multiple collection faces.'],
  ])('refuse %s', (name, fonts, message) => {
    expect(() => selectCollectionFace(collection(...fonts), name)).toThrow(message)
  })
})

describe('exported fonts', () => {
  const embeddable = resolverOf({ Carlito: { source: carlito } })

  it('embeds what the document uses, under the name of a subset', async () => {
    const { document, font, messages } = await embed({ fontResolver: embeddable })
    document.addPage().drawText('aé', { font })
    // Without object streams the font's dictionary stays readable in the file, where the next
    // lines search for its name.
    const file = await document.save({ useObjectStreams: false })
    expect(messages).toEqual([])
    expect(new TextDecoder('latin1').decode(file)).toContain('/AAAAAA+Carlito-Regular')
    expect(file.length).toBeLessThan(10_000)
  })

  it('draws a missing bold face bolder', async () => {
    const { font, messages } = await embed({ fontResolver: embeddable }, { fontWeight: 700 })
    expect(simulatedEmphasisOf(font)).toEqual({ bold: true, italic: false })
    expect(messages).toEqual([
      'Embedded Carlito-Regular (400 normal) for Carlito (700 normal). Simulated the requested emphasis.',
    ])
  })

  it('slants a font without slanted letters that stands in for another, and one for single characters', async () => {
    // The fallback uses the same bytes, so the main font and its one fallback should both be
    // slanted.
    const fallbackFonts = [{ requestedFamily: 'Mincho', resolvedFamily: 'Carlito', source: carlito }]
    const standIn = { source: carlito, resolvedFamily: 'Carlito', substituted: true, fallbackFonts }
    const { font } = await embed({ fontResolver: resolverOf({ Mincho: standIn }) }, { fontFamily: 'Mincho', fontStyle: 'italic' }) // prettier-ignore
    const fonts = [font, ...fallbackFontsOf(font).map((one) => one.font)]
    expect(fonts.map(simulatedEmphasisOf)).toEqual(Array(2).fill({ bold: false, italic: true }))
  })

  const refused = resolverOf({ Carlito: { source: carlito, embeddingAllowed: false } })
  it.each<[string, ExportFontOptions, string]>([
    ['PDF/A', { conformance: 'pdfa-2b' }, 'PDF/A-2b requires an embedded font for Carlito: Embedding is not allowed'],
    ['original fonts', { requireOriginalFonts: true }, 'Cannot embed original font Carlito (400 normal): Embedding is'],
  ])('fails under %s, where a plain export takes a standard font', async (_, options, message) => {
    await expect(embed({ fontResolver: refused, ...options })).rejects.toThrow(message)
    // The same refusal without a strict policy ends in a standard font, where weight 600 already
    // takes the bold one.
    const { font, messages } = await embed({ fontResolver: refused }, { fontWeight: 600, fontStyle: 'italic' })
    expect(font.name).toBe('Helvetica-BoldOblique')
    expect(messages).toEqual([
      'Using standard PDF font Helvetica-BoldOblique for Carlito (600 italic). Embedding is not allowed for Carlito.',
    ])
  })

  it('draws list markers from their own symbol font, or else from the font of the text', async () => {
    const sourceGlyph = { family: 'Carlito', character: 'α' }
    // The resolver doesn't know "Other", so the font can only come from the marker's own family.
    const { font } = await embed({ fontResolver: embeddable }, { fontFamily: 'Other', sourceGlyph })
    expect(embeddedSymbolTextOf(font)).toBe('α')
    const { messages } = await embed({ fontResolver: embeddable }, { sourceGlyph: { family: 'Marks', character: 'α' } })
    expect(messages).toEqual([
      'The declared symbol font is unavailable for embedding. Using Carlito for the list marker.',
    ])
  })

  it('cuts texts by the fonts that have their characters', async () => {
    const serif = openFont('noto-serif', ['latin'])
    // U+62 is "b". Carlito has that letter as well, but a fallback with a range goes first for
    // what lies in it.
    const fallbackFonts = [{ requestedFamily: 'Carlito', source: serif, unicodeRange: 'U+62' }]
    const { font } = await embed({ fontResolver: resolverOf({ Carlito: { source: carlito, fallbackFonts } }) })
    const cut = (text: string, ...strict: [family?: string, original?: boolean]) =>
      encodeTextRuns(font, text, ...strict).map((piece) =>
        'font' in piece ? [piece.font.name, piece.text, piece.actualText] : [piece.ballotBox],
      )
    // No font has the last two characters: the box is left to the export to draw, and the other
    // falls to the main font because no strict family is named.
    expect(cut('ab☑中')).toEqual([
      ['Carlito-Regular', 'a', undefined],
      ['NotoSerif-Regular', 'b', undefined],
      ['check'],
      ['Carlito-Regular', '中', undefined],
    ])
    // Either plain hyphen may be drawn, but the piece still tells which character was meant.
    expect(cut('\u2011')).toEqual([['Carlito-Regular', expect.stringMatching(/[-\u2010]/), '\u2011']])
    expect(() => cut('中', 'Carlito')).toThrow('PDF/A-2b: Carlito has no glyph for U+4E2D.')
    // Requiring the original font fails before the ballot box is considered.
    expect(() => cut('☑', 'Carlito', true)).toThrow('Original font Carlito has no glyph for U+2611.')
    // "ḁ" loses its ring, "中" has no simpler form and becomes "?", and the word joiner vanishes.
    expect(substituteUnencodableText(font, 'aḁ中\u2060')).toEqual({ text: 'aa?', substituted: true })
  })

  it('tells where the dots of Arabic letters stand', async () => {
    const source = openFont('noto-sans-arabic', ['arabic'])
    const { font } = await embed({ fontResolver: resolverOf({ Arabic: { source } }) }, { fontFamily: 'Arabic' })
    const places = glyphPlaces(font, 'في')!
    // Each glyph is encoded in four hex digits, so there has to be one place for each code.
    expect(places).toHaveLength(font.encodeText('في').asString().length / 4)
    // A dot is moved both ways from its origin and doesn't advance the text.
    expect(places.some(({ x, y, advance }) => x && y && !advance)).toBe(true)
    expect(glyphPlaces(font, '123')).toBeUndefined()
    // A part of a word looks as it does there.
    const [alone, within] = ['ن', '\u200dن\u200d'].map((text) => font.encodeText(text).asString())
    // The joiners leave no codes of their own; they only make the font choose another form of the
    // letter.
    expect(within).toHaveLength(alone!.length)
    expect(within).not.toBe(alone)
  })
})

it('gathers the characters of each face on all pages', () => {
  const text = (value: string) => ({ kind: 'text', ...run, text: value }) as const
  const plan = {
    pages: [{ items: [text('aba'), { kind: 'group', items: [text('bcd')] } as const, { kind: 'line' } as const] }],
  }
  // With a maximum of 3 the set is full after "c" from the group, so "d" is dropped. The key is
  // written with \x00 because digits follow, which \0 doesn't allow.
  expect([...collectExportFontSamples(plan, 3)]).toEqual([['carlito\x00400\x00normal', 'abc']])
})
