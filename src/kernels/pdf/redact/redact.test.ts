/*
 * Redacts one fixed region of a small two-page PDF and checks which words, drawings, annotations
 * and fields remain in the saved bytes. `documentOf` writes the document from the `Parts` of a
 * case; `redacted` opens it, asks for the redaction, saves, and parses the result anew. It returns
 * every object as one text, for checks that something is gone from the file, and the content of
 * the first page, for checks of what is drawn. Objects 1 to 7 are the same in all cases, so a case
 * refers to its own as 8, 9 and 10.
 */
import { encode } from 'jpeg-js'
import { describe, expect, it } from 'vitest'
import { latin1, pageContent, PdfFile, PdfStream, readPages, writeValue } from '@/kernels/pdf-core'
import { openPdf, pdfOf, streamOf } from '../document.fixture'

/**
 * Raw PDF syntax that a case adds. `content` replaces the usual words of the first page, while
 * `resources`, `page` and `catalog` are spliced into dictionaries and so hold bare entries without
 * `<<` and `>>`.
 */
interface Parts {
  readonly content?: string
  readonly resources?: string
  readonly page?: string
  readonly catalog?: string
  /** Objects from number 8 on. */
  readonly more?: readonly string[]
  /**
   * A reference such as `8 0 R`, which is put behind `/Info` in the trailer.
   */
  readonly info?: string
  /** The pages have their resources from the tree above them. */
  readonly isInherited?: boolean
}

const secret = 'BT /F1 10 Tf 10 50 Td (Secret) Tj ET'
/**
 * Drawings with text of their own carry this, so that F1 is found without the resources of the
 * page.
 */
const ownFont = '/Resources<</Font<</F1 7 0 R>>>>'

/** Two pages that share their resources; on the first, the words stand 10 points from the left at half height. */
const documentOf = ({
  content = secret,
  resources = '',
  page = '',
  catalog = '',
  more = [],
  info,
  isInherited = false,
}: Parts) => {
  // Object 6 hangs either on the page tree or on both pages, never on both levels.
  const [above, own] = isInherited ? ['/Resources 6 0 R', ''] : ['', '/Resources 6 0 R']
  return pdfOf(
    [
      `<</Type/Catalog/Pages 2 0 R${catalog}>>`,
      `<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 200 100]${above}>>`,
      `<</Type/Page/Parent 2 0 R${own}/Contents 5 0 R${page}>>`,
      `<</Type/Page/Parent 2 0 R${own}>>`,
      streamOf(content),
      `<</Font<</F1 7 0 R/F2 7 0 R/T 8 0 R>>${resources}>>`,
      '<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>',
      ...more,
    ],
    info === undefined ? {} : { trailer: `/Info ${info}` },
  )
}

/**
 * The region is given in fractions of the page, measured from its top left corner. On 200 by 100
 * points it spans x 6 to 86 and, counted from the bottom as in PDF, y 45 to 60. The usual words at
 * 10 50 lie inside; the coordinates of all cases have to be read against these edges.
 */
function redacted(parts: Parts) {
  const { ask, save } = openPdf(documentOf(parts))
  ask('redact', { redactions: [{ pageNumber: 1, rects: [{ x: 0.03, y: 0.4, width: 0.4, height: 0.15 }] }], now: 0 })
  const file = new PdfFile(save())
  const [page] = readPages(file)
  // Goes by number instead of following references, so that an object to which nothing points any
  // more is searched, too.
  const objects = Array.from({ length: file.size }, (_, number) => file.fetch(number))
  const all = objects.map((value) => writeValue(value) + (value instanceof PdfStream ? file.decodedText(value) : ''))
  return { all: all.join('\n'), content: latin1(pageContent(file, page!.dict)) }
}

describe('redacted words are gone from', () => {
  // Positions may only come out after some arithmetic: the first case starts at x -100, and -11000
  // in its TJ moves on by 11000 / 1000 * 10 = 110 points, so the word still begins at 10.
  it.each<[string, Parts]>([
    ['text behind a gap', { content: 'BT /F1 10 Tf -100 50 Td [-11000] TJ (Secret) Tj ET' }],
    ['text on a hidden layer', { content: `/OC /L BDC ${secret} EMC`, resources: '/Properties<</L<</Type/OCG>>>>' }],
    [
      'words that stand for a passage, in resources of all pages',
      { content: `/Span /P BDC ${secret} EMC`, resources: '/Properties<</P<</ActualText(Secret)>>>>' },
    ],
    [
      'masks',
      {
        content: '/G gs 0 0 200 100 re f',
        resources: '/ExtGState<</G<</SMask<</S/Luminosity/G 8 0 R>>>>>>',
        more: [streamOf(secret, `/Subtype/Form/BBox[0 0 200 100]${ownFont}`)],
      },
    ],
    [
      'drawings that are listed once for all pages',
      {
        content: '/X Do',
        resources: '/XObject<</X 8 0 R>>',
        more: [streamOf(secret, `/Subtype/Form/BBox[0 0 200 100]${ownFont}`)],
        isInherited: true,
      },
    ],
    [
      'notes that are written into their page',
      { content: '', page: '/Annots[<</Subtype/FreeText/Rect[10 45 60 60]/Contents(Secret)>>]' },
    ],
    [
      'the second form of a form',
      {
        catalog: '/AcroForm<</Fields[8 0 R]/XFA 9 0 R>>',
        more: ['<</FT/Tx/T(a)/Subtype/Widget/Rect[100 10 150 20]>>', streamOf('<draw>Secret</draw>')],
      },
    ],
    [
      'titles, however its page keeps words apart',
      {
        content: 'BT /F1 10 Tf 10 50 Td [(The)-300(Secret)] TJ ET',
        more: ['<</Title(The Secret)>>'],
        info: '8 0 R',
      },
    ],
    [
      'titles, where other lines lie under the region, too',
      {
        content: 'BT /F1 10 Tf 10 50 Td (Secret) Tj 0 -8 Td (Below) Tj ET',
        more: ['<</Title(The Secret)>>'],
        info: '8 0 R',
      },
    ],
    [
      'what only searches see, also word by word',
      {
        content: 'BT /F1 10 Tf 10 50 Td (Ann Secret) Tj ET',
        catalog: '/Metadata 9 0 R',
        more: [
          '<</Subject(Secret case)/Keywords(case, Secret)>>',
          streamOf('<dc:subject><li>Secret</li></dc:subject><a pdf:Keywords="case, Secret"/>'),
        ],
        info: '8 0 R',
      },
    ],
    [
      'descriptions of something else',
      { catalog: '/StructTreeRoot 8 0 R', more: ['<</K 9 0 R>>', '<</S/Figure/Pg 3 0 R/Alt(Secret of the loft)>>'] },
    ],
    [
      'the structure',
      {
        content: `/P <</MCID 0>> BDC ${secret} EMC`,
        catalog: '/StructTreeRoot 8 0 R',
        more: ['<</K 9 0 R>>', '<</S/P/Pg 3 0 R/K 0/ActualText(Secret)/T(Secret)>>'],
      },
    ],
  ])('%s', (_, parts) => {
    const { all } = redacted(parts)
    expect(all).not.toContain('Secret')
    // A PDF string can also be written in hexadecimal, where the plain search would miss it.
    expect(all).not.toContain(Buffer.from('Secret').toString('hex'))
  })

  it('fonts made of drawings, as large as these are', () => {
    // The glyph is 90 by 120 units, and the text matrix scales by 0.1. Drawn at 10 43 it covers x
    // 10 to 19 and y 43 to 55, mostly inside the region although the font size is just 1.
    const drawing = streamOf('100 0 0 0 90 120 d1 0 0 90 120 re f')
    const font = `<</Subtype/Type3/FontMatrix[1 0 0 1 0 0]/FirstChar 97/Widths[100]/Encoding<</Differences[97/a]>>/CharProcs<</a 9 0 R>>>>`
    const content = 'BT /T 1 Tf 0.1 0 0 0.1 10 43 Tm (a) Tj ET'
    const { all } = redacted({ content, more: [font, drawing] })
    expect(all).not.toContain('90 120 re')
  })
})

// The neighbours reach into the region by a little: Next starts at x 84.5, before the edge at 86,
// and Below has its baseline at 39.2, so its capitals rise past 45. Touching alone must not remove
// a letter.
it('leaves the letters around a region, of which it touches only the edges', () => {
  const { content } = redacted({
    content:
      'BT /F1 10 Tf 10 60.5 Td (Above) Tj 0 -9.5 Td (Secret) Tj 74.5 0 Td (Next) Tj -74.5 -11.8 Td (Below) Tj ET',
  })
  expect(content).toContain('(Next)')
  expect(content).toContain('(Above)')
  expect(content).toContain('(Below)')
  expect(content).not.toContain('Secret')
})

it('leaves the lines of a field that aren’t marked, and nothing of the others', () => {
  // The box of the drawing is as large as the field's Rect, so its origin lies at 8 39 on the
  // page. Kept then stands at 10 80, above the region, and Secret at 10 50, within it.
  const lines = 'BT /F1 10 Tf 2 41 Td (Kept) Tj 0 -30 Td (Secret) Tj ET'
  const { all } = redacted({
    content: '',
    page: '/Annots[8 0 R]',
    catalog: '/AcroForm<</Fields[8 0 R]>>',
    more: [
      '<</FT/Tx/T(a)/V(Kept Secret)/Subtype/Widget/Rect[8 39 90 95]/AP<</N 9 0 R>>>>',
      streamOf(lines, `/Subtype/Form/BBox[0 0 82 56]${ownFont}`),
    ],
  })
  expect(all).toContain('Kept')
  expect(all).not.toContain('Secret')
  expect(all).not.toContain('/Widget')
})

// The first widget lies in the region and the second outside. Annotation flag 2 means hidden and 4
// means printed, so only in the second case does a visible place still show the value.
it.each([
  [2, false],
  [4, true],
])('keeps the value of a field only as long as one of its other places is seen (%i)', (flags, isLeft) => {
  const { all } = redacted({
    content: '',
    page: '/Annots[9 0 R 10 0 R]',
    catalog: '/AcroForm<</Fields[8 0 R]>>',
    more: [
      '<</FT/Tx/T(a)/V(Secret)/Kids[9 0 R 10 0 R]>>',
      '<</Parent 8 0 R/Subtype/Widget/Rect[8 39 90 60]>>',
      `<</Parent 8 0 R/Subtype/Widget/F ${flags}/Rect[120 2 190 12]>>`,
    ],
  })
  expect(all.includes('Secret')).toBe(isLeft)
})

// Slight overlaps don't count: the line above and the link below share 2 of their 12 points of
// height with the region, and the tick beside 1 of its 8 points of width, against 6 for the marked
// one. The remark on other words has a Rect across the region, but its QuadPoints start at x 100,
// and these decide.
it.each([
  ['a remark on the line above', '/Subtype/Highlight/Rect[10 58 100 70]/QuadPoints[10 70 100 70 10 58 100 58]', true],
  ['a remark on other words', '/Subtype/Highlight/Rect[10 40 190 70]/QuadPoints[100 60 190 60 100 48 190 48]', true],
  ['a remark on a marked word', '/Subtype/Highlight/Rect[10 48 60 60]', false],
  ['a tick beside', '/Subtype/Widget/FT/Btn/Rect[85 48 93 56]', true],
  ['a marked tick', '/Subtype/Widget/FT/Btn/Rect[80 48 88 56]', false],
  ['a link below', '/Subtype/Link/Rect[10 35 100 47]/A<</S/URI/URI(Ones)>>', true],
])('knows %s from what a region covers', (_, entries, isLeft) => {
  const { all } = redacted({ page: '/Annots[8 0 R]', more: [`<<${entries}/Contents(Remark)>>`] })
  expect(all.includes('(Remark)')).toBe(isLeft)
})

it('leaves the words of a written text that aren’t marked', () => {
  const { all, content } = redacted({
    page: '/Annots[8 0 R]',
    more: [
      '<</Subtype/FreeText/Rect[0 30 200 60]/Contents(Secret Kept)/AP<</N 9 0 R>>>>',
      streamOf('BT /F1 10 Tf 10 20 Td (Secret) Tj 90 0 Td (Kept) Tj ET', `/Subtype/Form/BBox[0 0 200 30]${ownFont}`),
    ],
  })
  expect(content).toContain('/Redacted')
  // The note's own `(Secret Kept)` doesn't match this, so the word has to come from a drawing that
  // is still in the file.
  expect(all).toContain('(Kept)')
  expect(all).not.toContain('Secret')
  expect(all).not.toContain('/FreeText')
})

// With the origin of the note at 0 30, the word stands at y 50 and at x 10 or 110. The second is
// beyond the region's edge at 86, so the note stays even though its Rect overlaps.
it.each([
  [10, false],
  [110, true],
])('keeps words that were written beside a region, though their box reaches into it (%i)', (left, isLeft) => {
  const { all } = redacted({
    page: '/Annots[8 0 R]',
    more: [
      '<</Subtype/FreeText/Rect[0 30 200 60]/Contents(Note)/AP<</N 9 0 R>>>>',
      streamOf(`BT /F1 10 Tf ${left} 20 Td (Note) Tj ET`, `/Subtype/Form/BBox[0 0 200 30]${ownFont}`),
    ],
  })
  // The key is part of the search because the drawing contains `(Note)` as well.
  expect(all.includes('/Contents (Note)')).toBe(isLeft)
})

it('covers regions where they are, whatever the page leaves open', () => {
  const { content } = redacted({ content: 'Q q 0.5 0 0 0.5 0 0 cm q' })
  // The stray Q at the start is gone, and the whole content is wrapped in q and Q. Two Q close
  // what the page left open and a third closes the wrapper, so the black cover isn't drawn at half
  // scale.
  expect(content).toMatch(/^q\n +q 0\.5 0 0 0\.5 0 0 cm q\s+Q\s+Q\s+Q\s+q\n0 g/)
})

it('takes a part out of a photo, also where black comes to lie beside strong colours', () => {
  // Gives channels of either 0 or 255: index 1 leads to 193 % 97 = 96, which is even and gives 0,
  // index 2 to 386 % 97 = 95, which is odd and gives 255.
  const data = Uint8Array.from({ length: 40 * 40 * 4 }, (_, at) => (((at * 193) % 97) % 2) * 255)
  const photo = latin1(encode({ data, width: 40, height: 40 }, 100).data)
  const entries = '/Subtype/Image/Width 40/Height 40/BitsPerComponent 8/ColorSpace/DeviceRGB/Filter/DCTDecode'
  const { content } = redacted({
    content: '200 0 0 100 0 0 cm /X Do',
    resources: '/XObject<</X 8 0 R>>',
    more: [streamOf(photo, entries)],
  })
  expect(content).toContain('/Redacted1 Do')
})

it('refuses what it would leave in the file', () => {
  const content = '/Pattern CS /P SCN 100 w 0 50 m 200 50 l S'
  const more = [streamOf(secret, `/PatternType 1/BBox[0 0 200 100]/XStep 200/YStep 100${ownFont}`)]
  expect(() => redacted({ content, resources: '/Pattern<</P 8 0 R>>', more })).toThrow(/pattern of text.*Nothing was/)
})

it('keeps the resources of drawings that have none of their own', () => {
  // The form names F2 without having resources, so it depends on those of the page, whose own
  // content uses just F1.
  const form = streamOf('BT /F2 10 Tf 150 10 Td (Kept) Tj ET', '/Subtype/Form/BBox[0 0 200 100]')
  const { all } = redacted({
    content: `${secret} /X Do`,
    resources: '/XObject<</X 8 0 R>>',
    more: [form],
  })
  expect(all).toMatch(/\/F2 7 0 R/)
})
