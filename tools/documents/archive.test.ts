/*
 * Builds one PDF for archives in memory and proves that the checker accepts it whole and names the
 * fault once it is damaged. The page brings together what such a file must get right:
 * transparency, a gradient, text in two fonts, a link and a bookmark. It is rendered once before
 * the tests and kept as bytes. Every damaging case parses those bytes anew, so no change leaks
 * into the next case.
 */
import { cmyk, PDFArray, PDFDict, PDFDocument, PDFName, PDFNumber } from '@cantoo/pdf-lib'
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { beforeAll, expect, it } from 'vitest'
import { type PageItem, renderPagesToPdf } from '@/graphics/page-pdf'
import { encodePng } from '@/graphics/pictures'
import { woffToSfnt } from '@/text/fonts'
import { archiveFaults } from './archive.mjs'

const carlito = createRequire(import.meta.url).resolve('@fontsource/carlito/files/carlito-latin-400-normal.woff')
const noto = new URL('../../node_modules/@embedpdf/fonts-sc/fonts/NotoSansHans-Regular.otf', import.meta.url)
/** Outlines of both kinds. */
const fonts: Readonly<Record<string, Uint8Array>> = {
  Carlito: woffToSfnt(readFileSync(carlito)),
  'Noto Sans SC': new Uint8Array(readFileSync(noto)),
}
const place = { x: 20, top: 20, width: 60, height: 40 }
let archive: Uint8Array

beforeAll(async () => {
  // Eight bytes make the picture's two pixels of four channels, and the gradient runs from opaque
  // to clear, so transparency comes from pixels, stops and whole items alike. The texts start at x
  // 20 and 100 and are 60 wide, so they stay apart.
  const items: PageItem[] = [
    {
      kind: 'image',
      ...place,
      opacity: 0.5,
      mimeType: 'image/png',
      bytes: encodePng(new Uint8Array([9, 99, 200, 128, 200, 99, 9, 0]), 2, 1),
    },
    {
      kind: 'path',
      path: 'M0 0H90V40H0Z',
      transform: [1, 0, 0, 1, 20, 80],
      fill: {
        kind: 'linear',
        coordinates: [0, 0, 90, 0],
        transform: [1, 0, 0, 1, 0, 0],
        stops: [
          { offset: 0, color: '#ff0000', opacity: 1 },
          { offset: 1, color: '#0000ff', opacity: 0 },
        ],
      },
      fillOpacity: 1,
      strokeWidth: 0,
      strokeOpacity: 1,
    },
    ...Object.keys(fonts).map((fontFamily, index): PageItem => ({
      kind: 'text',
      text: 'Quays',
      x: 20 + 80 * index,
      baseline: 150,
      width: 60,
      fontFamily,
      fontSize: 12,
      fontWeight: 400,
      fontStyle: 'normal',
      color: '#102030',
      opacity: 0.7,
    })),
  ]
  const links = [{ ...place, target: 'https://example.com/' }]
  // The title holds characters that XML has to escape.
  const { blob } = await renderPagesToPdf(
    { title: 'Quays & <ships>', pages: [{ width: 300, height: 200, items, links }] },
    {
      conformance: 'pdfa-2b',
      fontResolver: {
        resolve: async ({ family }) => ({ requestedFamily: family, source: fonts[family]!, embeddingAllowed: true }),
      },
      bookmarks: [{ title: 'Quays', level: 1, pageIndex: 0, x: 0, top: 0 }],
    },
  )
  archive = new Uint8Array(await blob.arrayBuffer())
})

/** The widths that a file tells of the letters in a font. */
function widthsOf(file: PDFDocument, subtype: string): PDFArray {
  for (const [, object] of file.context.enumerateIndirectObjects()) {
    // `PDFName.of` gives the same object for the same name, so names can be compared by identity.
    if (object instanceof PDFDict && object.get(PDFName.of('Subtype')) === PDFName.of(subtype)) {
      // `W` lists a first number and then an array of widths, as in `[5 [500 600]]`, so item 1
      // holds the widths of the first run. The array belongs to the file, and setting an entry
      // changes what is saved.
      return object.lookup(PDFName.of('W'), PDFArray).lookup(1, PDFArray)
    }
  }
  throw new Error(`There is no ${subtype}.`)
}

it('finds nothing wrong with a file for archives', async () => {
  expect(await archiveFaults(archive)).toEqual([])
})

// Each change works in place on the loaded file and its result is ignored. The expected subset
// tags, AAAAAA and AAAAAB, follow the order of `fonts`.
it.each<[string, (file: PDFDocument) => unknown, string]>([
  [
    'a script',
    (file) => file.catalog.set(PDFName.of('OpenAction'), file.context.obj({ Type: 'Action', S: 'JavaScript' })),
    'The action JavaScript is forbidden.',
  ],
  [
    'a font that is not in the file',
    (file) => file.getPage(0).drawText('Quay'),
    'The font Helvetica is not in the file.',
  ],
  [
    'colours of another printer',
    (file) => file.getPage(0).drawRectangle({ color: cmyk(1, 0, 0, 0) }),
    'Colours are for another kind of printing.',
  ],
  [
    'letters of another width',
    (file) => widthsOf(file, 'CIDFontType2').set(1, PDFNumber.of(100)),
    'Letters of the font AAAAAA+Carlito-Regular are not as wide as the file says.',
  ],
  [
    'letters of another width in compact fonts',
    (file) => widthsOf(file, 'CIDFontType0').set(1, PDFNumber.of(100)),
    'Letters of the font AAAAAB+NotoSansHans-Regular are not as wide as the file says.',
  ],
  ['no word on what the file is', (file) => file.catalog.delete(PDFName.of('Metadata')), 'The file has no metadata.'],
  [
    'a link that is not printed',
    (file) => file.getPage(0).node.Annots()!.lookup(0, PDFDict).delete(PDFName.of('F')),
    'A note of the kind Link may be hidden or not printed.',
  ],
])('finds %s', async (_, change, fault) => {
  // Without this option pdf-lib would write its own producer and date on loading, a second change
  // beside the one under test.
  const file = await PDFDocument.load(archive, { updateMetadata: false })
  change(file)
  // One change may cause several faults, so the list only has to contain the expected one.
  expect(await archiveFaults(await file.save())).toContain(fault)
})
