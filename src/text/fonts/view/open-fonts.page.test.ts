/*
 * Runs the resolver of bundled fonts in a real page and checks which font answers for a family,
 * how wide its letters are and what bytes an export gets. The tests share one `OfficeFontResolver`
 * and the page's `document.fonts`, so faces that one test loads are still there for the next.
 * Widths come from a canvas, and exported bytes are judged by the characters that their cmap table
 * covers.
 */
import { beforeAll, expect, it } from 'vitest'
import { loadPdfFonts, OfficeFontResolver, type PdfFontDiagnostic, readSfntCmapCoverage } from '@/text/fonts'
import { createOpenFontResolver, installOpenFonts } from './open-fonts'
import { BrowserFontRegistration } from './registration'

const resolver = new OfficeFontResolver({ provider: createOpenFontResolver() })
const request = { format: 'docx', family: 'Calibri', characters: 'Office é' } as const

beforeAll(() => installOpenFonts())

/**
 * A canvas falls back to another font without an error when the named one isn't loaded, so the
 * face must be resolved or registered before this is called.
 */
function widthOf(font: string, text: string): number {
  const context = document.createElement('canvas').getContext('2d')!
  context.font = font
  return context.measureText(text).width
}

// At 2048 px, one unit of a font with 2048 units to the em is one pixel, so the rounded widths
// below are advance widths in font units.
it('loads the characters of a document so that they can be measured', async () => {
  const loadedBefore = [...document.fonts].filter((face) => face.status === 'loaded').length
  expect(await resolver.resolve(request)).toMatchObject({ resolvedFamily: 'Carlito', compatibility: 'EXACT_METRIC' })
  const loaded = [...document.fonts].filter((face) => face.status === 'loaded')
  // None when another test has needed them before.
  expect(loaded.length - loadedBefore).toBeLessThanOrEqual(1)
  // What these letters measure in Calibri, of 2048 units.
  expect(['H', 'n', 'O'].map((letter) => Math.round(widthOf('2048px Carlito', letter)))).toEqual([1276, 1076, 1356])
})

it('leaves letters that cannot be fetched to the page, not to a font of the device in their name', async () => {
  const load = () => Promise.reject(new DOMException('A network error occurred.', 'NetworkError'))
  // Replaces the page's font set by one whose `load` always rejects. The answer then still names
  // the family but carries no source.
  const provider = createOpenFontResolver({ add() {}, load } as unknown as FontFaceSet)
  const answer = await new OfficeFontResolver({ provider }).resolve({ ...request, family: 'Aptos', weight: 700 })
  expect([answer.resolvedFamily, answer.source]).toEqual(['Carlito', undefined])
})

it('draws letters as wide as those of the font they stand in for', async () => {
  const registration = new BrowserFontRegistration()
  // Registers the substitute under the name of the requested family and measures it in thousandths
  // of an em. The handle is disposed before the next call, so that an earlier face can't answer
  // for the same name.
  const widthsIn = async (family: string, characters: string, weight = 400) => {
    const asked = { ...request, family, characters, weight }
    const answer = await resolver.resolve(asked)
    expect(answer.substituted).toBe(true)
    const handle = await registration.register(asked, answer)
    const widths = Array.from(characters, (letter) => Math.round(widthOf(`${weight} 1000px "${family}"`, letter)))
    handle.dispose()
    return widths
  }
  expect(await widthsIn('Cambria', 'aeé1')).toEqual([488, 488, 488, 554])
  expect(await widthsIn('Cambria', 'ae', 700)).toEqual([535, 531])
  expect(await widthsIn('Verdana', 'aW')).toEqual([601, 989])
  // Of several files, which must make one sound font.
  expect(await widthsIn('Verdana', 'aρřЖ')).toEqual([601, 652, 426, 984])
  // A precision of -1 allows a difference of less than 5, so 996 to 1004 pass.
  expect(await widthsIn('Gulim', '한')).toEqual([expect.closeTo(1000, -1)])
  expect(await widthsIn('Arial Narrow', 'aW')).toEqual([456, 774])
  expect(await widthsIn('HGP創英角ｺﾞｼｯｸUB', 'aコ中')).toEqual([520, 793, 1000])
})

it.each([
  ['aسلام', 'Noto Sans Arabic'],
  ['aשלום', 'Noto Sans Hebrew'],
  ['aहिन्दी', 'Noto Sans Devanagari'],
  ['aสวัสดี', 'Noto Sans Thai'],
])('gives %s a font that has its letters', async (characters, resolvedFamily) => {
  // The Latin letter stays with the main font. Exactly one fallback is expected, since
  // `toMatchObject` also compares the lengths of arrays.
  const { fallbackFonts } = await resolver.resolve({ ...request, family: 'Calibri', characters })
  expect(fallbackFonts).toMatchObject([{ resolvedFamily }])
})

it.each([
  ['Garamond', 'EB Garamond'],
  ['Gill Sans', 'Source Sans Pro'],
  ['Avenir LT Std', 'Montserrat'],
  ['Comic Sans MS', 'Comic Neue'],
])('draws %s by %s', async (family, resolvedFamily) => {
  expect(await resolver.resolve({ ...request, family, characters: 'aé' })).toMatchObject({ resolvedFamily })
  expect(widthOf(`100px "${resolvedFamily}"`, 'Hamburg')).not.toBe(widthOf('100px sans-serif', 'Hamburg'))
})

it('draws bullets and check marks without the large file of all symbols', async () => {
  const ask = { ...request, family: 'Noto Sans Symbols 2' } as const
  const usual = await resolver.resolve({ ...ask, characters: '▪➢✓☐☒❖⮚🗹', purpose: 'export' })
  expect((usual.source as Uint8Array).length).toBeLessThan(40_000)
  const covers = readSfntCmapCoverage(usual.source as Uint8Array)!
  // The scissors weren't asked for; their absence shows that the bytes come from the small file
  // alone.
  expect(Array.from('▪🗹✂', (character) => covers(character.codePointAt(0)!))).toEqual([true, true, false])
  // One character outside the usual set is enough to bring in the large file.
  const both = await resolver.resolve({ ...ask, characters: '✓✂', purpose: 'export' })
  expect((both.source as Uint8Array).length).toBeGreaterThan(200_000)
})

it('gives Chinese text a font of its kind', async () => {
  const { fallbackFonts } = await resolver.resolve({ ...request, family: 'Cambria', characters: 'a中文' })
  // The range holds just the two Chinese characters, in two items because they aren't neighbours;
  // the `a` needs no fallback.
  expect(fallbackFonts).toMatchObject([{ resolvedFamily: 'Noto Serif SC', unicodeRange: 'U+4E2D,U+6587' }])
})

it('puts the characters of an export into one font', async () => {
  const bold = { ...request, characters: 'aéДα', weight: 700 }
  // Has the page load the bold faces, which the canvas needs for the comparison below; the export
  // answer only brings bytes.
  await resolver.resolve(bold)
  const answer = await resolver.resolve({ ...bold, purpose: 'export' })
  expect(answer).toMatchObject({ resolvedFamily: 'Carlito', weight: 700, embeddingAllowed: true })
  const covers = readSfntCmapCoverage(answer.source as Uint8Array)!
  expect(Array.from('aéДα中', (character) => covers(character.codePointAt(0)!))).toEqual([
    true,
    true,
    true,
    true,
    false,
  ])
  // Loading rejects if the browser can't read the merged bytes, so this also checks that the font
  // is sound. Its widths may differ from those of the separate files by less than 0.05 px.
  const face = await new FontFace('merged', answer.source as BufferSource).load()
  document.fonts.add(face)
  expect(widthOf('100px merged', 'éДα')).toBeCloseTo(widthOf('bold 100px Carlito', 'éДα'), 1)
  document.fonts.delete(face)
})

it('embeds them in a PDF file', async () => {
  const [{ PDFDocument }, { encodeTextRuns, resolveExportFont }] = await Promise.all([
    import('@cantoo/pdf-lib'),
    loadPdfFonts(),
  ])
  const pdf = await PDFDocument.create()
  const diagnostics: PdfFontDiagnostic[] = []
  const run = { fontFamily: 'SimSun', fontWeight: 400, fontStyle: 'normal', text: 'a中 ⮚' } as const
  const font = await resolveExportFont(pdf, run, run.text, { fontResolver: resolver }, diagnostics)
  const pieces = encodeTextRuns(font, run.text, run.fontFamily)
  // The space joins the piece before it, so the text splits into two pieces, not three.
  expect(pieces.map((piece) => 'font' in piece && [piece.font.name, piece.text])).toEqual([
    ['NotoSerifSC-Regular', 'a中 '],
    ['NotoSansSymbols2-Regular', '⮚'],
  ])
  // Draws the pieces so that both fonts are in use when the file is saved and count towards its
  // size.
  for (const piece of pieces) if ('font' in piece) pdf.addPage().drawText(piece.text, { font: piece.font })
  expect((await pdf.save()).length).toBeLessThan(20_000)
})
