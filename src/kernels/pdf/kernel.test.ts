/*
 * Drives the kernel through its requests on small PDFs and checks what ends up in the file. A
 * typical case builds a document with `pdfOf` or `samplePdf`, sends a change through `ask`, takes
 * the bytes with `save`, and reads them with a new `PdfSource` or a second `openPdf`, so that the
 * written bytes count and not what the kernel remembers. Objects given to `pdfOf` are numbered
 * from 1, so `4 0 R` is the fourth text. Many cases read `N` in `AP`, the stream that a viewer
 * draws for a field or comment.
 */
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { describe, expect, it } from 'vitest'
import {
  latin1,
  type NormalizedRect,
  pageContent,
  type PdfDict,
  PdfFile,
  PdfRef,
  PdfStream,
  textOf,
} from '@/kernels/pdf-core'
import { openFont } from '../../text/fonts/pdf/pdf.fixture'
import { openPdf, pdfOf, samplePdf, streamOf } from './document.fixture'
import { PdfSource } from './source'

/**
 * Fixed, so that dates written into files don't depend on the clock.
 */
const now = Date.UTC(2026, 0, 2)
/**
 * Parts of the page as shown, from its top left corner: on 200 by 100 points, x 0.1 and width 0.3
 * span 20 to 80.
 */
const rect: NormalizedRect = { x: 0.1, y: 0.2, width: 0.3, height: 0.4 }
const contentOf = (bytes: Uint8Array, page: number) => {
  const { file, pages } = new PdfSource(bytes, '')
  // Latin1 turns each byte into one character, so patterns can look for operators and hex strings
  // in the content.
  return Buffer.from(pageContent(file, pages[page - 1]!.dict)).toString('latin1')
}

describe('opening', () => {
  it('gives the same bytes back as long as nothing changes', () => {
    const bytes = samplePdf()
    expect(openPdf(bytes).save()).toEqual(new Uint8Array(bytes))
  })

  it('reads a file whose cross references are wrong, and mends it with the first change', () => {
    const { opened, ask, save } = openPdf(samplePdf({ broken: true }))
    // Both pages are found although the file had to be repaired. The edit then writes sound
    // references, which the second opening shows by `repaired: false`.
    expect(opened).toMatchObject({ pageCount: 2, repaired: true })
    ask('edit', { edits: { fields: [{ name: 'city', value: 'Oslo' }] }, now })
    expect(openPdf(save()).opened).toMatchObject({ pageCount: 2, repaired: false })
  })

  it('refuses only what holds no object at all', () => {
    expect(() => openPdf(Buffer.from('plain text'))).toThrow('The file is not a PDF document.')
  })
})

describe('forms', () => {
  it('lists fields with their places as the page is shown', () => {
    const { fields } = openPdf(samplePdf()).ask('editingSnapshot')
    expect(fields).toMatchObject([
      {
        name: 'city',
        type: 'text',
        value: 'Rome',
        maxLength: 12,
        widgets: [{ pageNumber: 1, rect: { x: 0.5, y: 0.35 } }],
      },
      { name: 'agree', type: 'checkbox', value: false, widgets: [{ order: 1 }] },
      {
        name: 'size',
        type: 'choice',
        value: '',
        options: [{ value: 'S' }, { value: 'M' }, { value: 'x', label: 'Large' }],
      },
    ])
    // The second page lies on its side.
    expect(fields[2].widgets[0].rect).toEqual({ x: 0.5, y: 0.5, width: 0.15, height: 0.4 })
  })

  it('appends what changes and leaves the rest of the file alone', () => {
    const bytes = samplePdf()
    const { ask, save } = openPdf(bytes)
    const values = [
      { name: 'city', value: 'Århus' },
      { name: 'agree', value: true },
      { name: 'size', value: 'x' },
    ]
    // The plan lists the texts that have to be drawn: `x` counts by its label `Large`, the ticked
    // box adds none, and `freeText` is null as no comment is written.
    expect(ask('editPlan', { edits: { fields: values } })).toEqual({ formText: 'Århus\nLarge', freeText: null })
    ask('edit', { edits: { fields: values }, now })
    const saved = save()
    // The old file stays byte for byte as the beginning of the new one; the changes stand behind
    // it.
    expect(saved.subarray(0, bytes.length)).toEqual(new Uint8Array(bytes))
    const { fields } = openPdf(saved).ask('editingSnapshot')
    expect(fields.map(({ value }: { value: unknown }) => value)).toEqual(['Århus', true, 'x'])
  })

  // Four reasons to refuse: a name that no field has, 23 characters where 12 are allowed, a text
  // for a checkbox, and a choice that isn't among the options.
  it.each([
    [{ name: 'town', value: 'x' }, 'fields[0].name'],
    [{ name: 'city', value: 'A city with a long name' }, 'fields[0].value'],
    [{ name: 'agree', value: 'yes' }, 'fields[0].value'],
    [{ name: 'size', value: 'XXL' }, 'fields[0].value'],
  ])('refuses %j whole', (edit, path) => {
    const { ask, save } = openPdf(samplePdf())
    // The second edit is valid by itself. It must not be written either, as a request is carried
    // out whole or not at all.
    const fields = [edit, { name: 'agree', value: true }]
    expect(() => ask('edit', { edits: { fields }, now })).toThrow(expect.objectContaining({ details: { path } }))
    expect(save()).toEqual(new Uint8Array(samplePdf()))
  })

  it('shows marks and words also where other programs draw the fields again', () => {
    // The font `Old` has an encoding of its own, so typed letters can't count on its codes, and
    // `NeedAppearances` asks viewers to draw the fields again from `DA`. A good drawing in `AP`
    // alone would therefore not be enough.
    const bytes = pdfOf([
      '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R 5 0 R 7 0 R]/NeedAppearances true/DR<</Font<</Old 6 0 R>>>>>>>>',
      '<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]>>',
      '<</Type/Page/Parent 2 0 R/Annots[4 0 R 5 0 R 7 0 R]>>',
      '<</Type/Annot/Subtype/Widget/FT/Btn/T(agree)/AP<</N<</Yes<<>>>>>>/Rect[100 30 110 40]>>',
      '<</Type/Annot/Subtype/Widget/FT/Tx/T(city)/DA(/Old 9 Tf 1 0 0 rg)/Rect[100 50 180 65]>>',
      '<</Type/Font/Subtype/Type1/BaseFont/Symbol/Encoding/Own>>',
      '<</Type/Annot/Subtype/Widget/FT/Btn/Ff 65536/T(send)/Rect[100 10 180 25]>>',
    ])
    const { ask, save } = openPdf(bytes)
    const fields = [
      { name: 'agree', value: true },
      { name: 'city', value: 'Oslo' },
    ]
    ask('edit', { edits: { fields }, now })
    const { file, pages } = new PdfSource(save(), '')
    const [box, city] = file.list(pages[0]!.dict.raw('Annots')).map((one) => file.dict(one)!)
    const mark = file.get(file.dict(file.dict(box!.raw('AP'))!.raw('N'))!.raw('Yes'))
    // The drawing for `Yes` was an empty dictionary; `Tj` shows that a glyph is drawn now.
    expect(latin1((mark as PdfStream).data)).toContain('Tj')
    // Size 9 and the red stay. The font name alone changes, to one that the form's shared fonts
    // list as Helvetica, so that another program can draw the value too.
    expect(textOf(city!.raw('DA'))).toBe('/Text1 9 Tf 1 0 0 rg')
    const fonts = file.dict(file.dict(file.dict(file.catalog.raw('AcroForm'))!.raw('DR'))!.raw('Font'))!
    expect(file.name(file.dict(fonts.raw('Text1'))!.raw('BaseFont'))).toBe('Helvetica')
  })

  it('parts the cells of a field for single characters', () => {
    const { ask, save } = openPdf(
      pdfOf([
        '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>',
        '<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]>>',
        '<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>',
        '<</Type/Annot/Subtype/Widget/FT/Tx/Ff 16777216/MaxLen 4/T(pin)/DA(/Helv 30 Tf)/MK<</BC[0]>>/Rect[20 50 100 65]>>',
      ]),
    )
    ask('edit', { edits: { fields: [{ name: 'pin', value: '4077' }] }, now })
    const { file, pages } = new PdfSource(save(), '')
    const [pin] = file.list(pages[0]!.dict.raw('Annots')).map((one) => file.dict(one)!)
    const look = latin1((file.get(file.dict(pin!.raw('AP'))!.raw('N')) as PdfStream).data)
    // The box is 80 wide for `MaxLen` 4, so a cell takes 20, and three lines at 20, 40 and 60 part
    // the four cells. The stated size 30 can't fit either, as the box is 15 high.
    expect(look.match(/\d+ 0 m/g)).toEqual(['20 0 m', '40 0 m', '60 0 m'])
    // Letters that would be cut off at the top are smaller.
    expect(Number(/([\d.]+) Tf/.exec(look)![1])).toBeLessThan(13)
  })

  it('leaves nothing in the file of what was written and taken back before it was saved', () => {
    const packed = openPdf(samplePdf())
    // Gives a second kind of starting file, one that `extractPages` has written, so that joining
    // is tried behind both.
    packed.ask('extractPages', { pages: [1, 2], now })
    for (const bytes of [samplePdf(), packed.save()]) {
      const { ask, save } = openPdf(bytes)
      const note = { operation: 'add', type: 'Text', pageNumber: 1, rect, contents: 'She makes things up' }
      const annotations = () => ask('editingSnapshot').annotations as readonly { id: string; contents: string }[]
      const known = annotations().length
      // Four edits follow one another: a comment, its removal, a first value and its correction.
      // As edits append, the comment and `Cecilsham` would remain in the bytes if the revisions
      // weren't joined, though no reader shows them.
      ask('edit', { edits: { annotations: [note] }, now })
      const written = annotations().find(({ contents }) => contents === note.contents)!
      ask('edit', { edits: { annotations: [{ operation: 'remove', id: written.id }] }, now })
      ask('edit', { edits: { fields: [{ name: 'city', value: 'Cecilsham' }] }, now })
      ask('edit', { edits: { fields: [{ name: 'city', value: 'Oslo' }] }, now })
      // `start` is the length of the file as it was opened, so what stands behind it becomes one
      // revision and the bytes before it stay.
      ask('joinRevisions', { start: bytes.length, now })
      const saved = save()
      expect(Buffer.from(saved.subarray(0, bytes.length)).equals(Buffer.from(bytes))).toBe(true)
      const added = latin1(saved.subarray(bytes.length))
      // A revision ends with this marker; one marker behind the old bytes means one revision.
      expect(added.match(/%%EOF/g)).toHaveLength(1)
      expect(added).not.toMatch(/She makes|Cecil/)
      const { fields, annotations: left } = openPdf(saved).ask('editingSnapshot')
      expect([fields[0].value, left.length]).toEqual(['Oslo', known])
    }
  })

  it('works out sums anew when somebody changes what they are made of', () => {
    const field = (name: string, entries: string) =>
      `<</Type/Annot/Subtype/Widget/FT/Tx/T(${name})/Rect[20 50 100 65]${entries}>>`
    // The backslashes mark the script's parentheses as part of the PDF text around it. The value
    // `old` shows later whether a sum was worked out.
    const sum = (script: string) => `/Ff 1/V(old)/AA<</C<</S/JavaScript/JS(AFSimple_Calculate\\(${script}\\);)>>>>`
    // The three scripts write their field names in different ways: as `new Array`, as one text
    // with a comma, and in brackets.
    const { ask, save } = openPdf(
      pdfOf([
        '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R 5 0 R 6 0 R 7 0 R 8 0 R]/CO[6 0 R 7 0 R 8 0 R]>>>>',
        '<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]>>',
        '<</Type/Page/Parent 2 0 R/Annots[4 0 R 5 0 R 6 0 R 7 0 R 8 0 R]>>',
        field('hours', ''),
        field('rate', '/V(42,50)'),
        field('net', sum('"PRD", new Array\\("hours", "rate"\\)')),
        field('all', sum('"SUM", "net, rate"')),
        field('other', sum('"SUM", ["nothing"]')),
      ]),
    )
    ask('edit', { edits: { fields: [{ name: 'hours', value: '3.5' }] }, now })
    const { fields } = openPdf(save()).ask('editingSnapshot')
    // Only `hours` was sent. `net` is 3.5 × 42.50 = 148.75, with the comma of `42,50` read as a
    // decimal point. `all` is 148.75 + 42.50 = 191.25 and needs the new `net`, which comes before
    // it in `CO`. `other` names a field that doesn't exist and keeps `old`.
    expect(fields.map(({ value }: { value: unknown }) => value)).toEqual(['3.5', '42,50', '148.75', '191.25', 'old'])
  })

  it('neither shows nor keeps a secret that was typed into a field for passwords', () => {
    const { ask, save } = openPdf(
      pdfOf([
        '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>',
        '<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]>>',
        '<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>',
        '<</Type/Annot/Subtype/Widget/FT/Tx/Ff 8192/T(pin)/Rect[20 50 100 65]>>',
      ]),
    )
    ask('edit', { edits: { fields: [{ name: 'pin', value: '4077' }] }, now })
    const { file, pages } = new PdfSource(save(), '')
    const pin = file.dict(file.list(pages[0]!.dict.raw('Annots'))[0])!
    const look = latin1((file.get(file.dict(pin.raw('AP'))!.raw('N')) as PdfStream).data)
    // 2a is the code of an asterisk, here four for four characters. The missing `V` shows that the
    // digits aren't kept as the value either.
    expect(look).toContain('<2a2a2a2a> Tj')
    expect(pin.has('V')).toBe(false)
  })

  it('draws all fields where a form asks other programs to, so that none leaves out what it has no font for', () => {
    // Besides the edited checkbox there are a choice whose font isn't defined, a ticked box
    // without a drawing, a list with an empty drawing, and a box in state `1` whose only drawing
    // is named `Yes`.
    const bytes = pdfOf([
      '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R 5 0 R 6 0 R 7 0 R 9 0 R]/NeedAppearances true>>>>',
      '<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]>>',
      '<</Type/Page/Parent 2 0 R/Annots[4 0 R 5 0 R 6 0 R 7 0 R 9 0 R]>>',
      '<</Type/Annot/Subtype/Widget/FT/Btn/T(agree)/Rect[100 30 110 40]>>',
      '<</Type/Annot/Subtype/Widget/FT/Ch/Ff 131072/T(kind)/V(Adult)/DA(/None 8 Tf 0 g)/Rect[100 50 180 65]>>',
      '<</Type/Annot/Subtype/Widget/FT/Btn/T(news)/AS/Yes/V/Yes/Rect[100 10 110 20]>>',
      '<</Type/Annot/Subtype/Widget/FT/Ch/T(side)/Opt[(North)(East)]/AP<</N 8 0 R>>/Rect[10 10 60 60]>>',
      '<</Subtype/Form/BBox[0 0 50 50]/Length 0>>stream\n\nendstream',
      '<</Type/Annot/Subtype/Widget/FT/Btn/T(photos)/AS/1/V/1/AP<</N<</Yes 10 0 R>>>>/Rect[10 10 20 20]>>',
      streamOf('own mark', '/Subtype/Form/BBox[0 0 10 10]'),
    ])
    const { ask, save } = openPdf(bytes)
    ask('edit', { edits: { fields: [{ name: 'agree', value: true }] }, now })
    const { file, pages } = new PdfSource(save(), '')
    // The flag can go once the fields have drawings; left in place, it would ask viewers to
    // replace these by their own.
    expect(file.dict(file.catalog.raw('AcroForm'))!.has('NeedAppearances')).toBe(false)
    // `N` is one stream for the choice and the list, but for the boxes a dictionary of streams by
    // state, of which `Yes` is read.
    const looks = file.list(pages[0]!.dict.raw('Annots')).map((one) => {
      const normal = file.get(file.dict(file.dict(one)!.raw('AP'))!.raw('N'))
      return latin1(
        ((normal instanceof PdfStream ? normal : file.get((normal as PdfDict).raw('Yes'))) as PdfStream).data,
      )
    })
    // In the order of `Annots`: a mark, the choice at its stated size 8, a mark, two texts for
    // North and East, and the last box with its own drawing, which is kept.
    expect(looks).toEqual([
      expect.stringContaining('Tj'),
      expect.stringContaining('8 Tf'),
      expect.stringContaining('Tj'),
      expect.stringMatching(/Tj[^]*Tj/),
      'own mark',
    ])
  })

  // The box is 120 by 25 points and the stated size 15. The short line keeps it, the longer one
  // would be too wide, and two lines would be too high.
  it.each([
    ['', 'Ropes and bells', 15],
    ['', 'Ropes, bells and clappers', 11],
    ['/Ff 4096', 'Ropes and bells\nare old', 11],
  ])('words that a stated size would cut off are smaller: %s%s', (kind, value, size) => {
    const { ask, save } = openPdf(
      pdfOf([
        '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>',
        '<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]>>',
        '<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>',
        `<</Type/Annot/Subtype/Widget/FT/Tx${kind}/T(work)/DA(/Helv 15 Tf 0 g)/Rect[20 40 140 65]>>`,
      ]),
    )
    ask('edit', { edits: { fields: [{ name: 'work', value }] }, now })
    const { file, pages } = new PdfSource(save(), '')
    const [work] = file.list(pages[0]!.dict.raw('Annots')).map((one) => file.dict(one)!)
    const look = latin1((file.get(file.dict(work!.raw('AP'))!.raw('N')) as PdfStream).data)
    // Rounded up, 11 stands for a size above 10 and up to 11, so the case doesn't depend on
    // fractions.
    expect(Math.ceil(Number(/([\d.]+) Tf/.exec(look)![1]))).toBe(size)
  })

  it('draws a text in several fonts where no single one shows all of it', () => {
    const { resolve } = createRequire(import.meta.url)
    const latin = join(dirname(resolve('pdfjs-dist')), '../standard_fonts/LiberationSans-Regular.ttf')
    const chinese = join(dirname(resolve('@embedpdf/fonts-sc')), '../fonts/NotoSansHans-Regular.otf')
    const form = [latin, chinese].map((path) => readFileSync(path).toString('base64'))
    const { ask, save } = openPdf(samplePdf())
    ask('edit', { edits: { fields: [{ name: 'city', value: 'Łódź 東京 Київ' }] }, now, fonts: { form } })
    const { file, pages } = new PdfSource(save(), '')
    const widget = pages
      .flatMap((page) => file.list(page.dict.raw('Annots')).map((one) => file.dict(one)!))
      .find((dict) => textOf(dict.raw('T')) === 'city')!
    const look = file.get(file.dict(widget.raw('AP'))!.raw('N')) as PdfStream
    // The first and the last word come from the first font, the middle one from the second, so the
    // drawing changes fonts twice.
    expect(latin1(look.data).match(/F\d(?= [\d.]+ Tf <)/g)).toEqual(['F1', 'F2', 'F1'])
    const fonts = file.dict(file.dict(look.dict.raw('Resources'))!.raw('Font'))!
    // The name of an embedded subset begins with six letters and a plus sign; these 7 characters
    // are cut off to compare the rest.
    const names = ['F1', 'F2'].map((name) => file.name(file.dict(fonts.raw(name))!.raw('BaseFont'))!.slice(7))
    expect(names).toEqual(['LiberationSans', 'NotoSansHans-Regular'])
  })

  it('draws emoji as pictures between letters that keep their font', () => {
    const dot = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg=='
    const { ask, save } = openPdf(samplePdf())
    // Both signs consist of two code points, and both get the same picture. They still have to
    // come out as one glyph for each sign.
    const fonts = { emoji: { '👍🏽': dot, '🇬🇧': dot }, onlyWhereNeeded: true }
    ask('edit', { edits: { fields: [{ name: 'city', value: 'Yo 👍🏽🇬🇧' }] }, now, fonts })
    const { file, pages } = new PdfSource(save(), '')
    const widget = file.dict(file.list(pages[0]!.dict.raw('Annots'))[0])!
    expect(textOf(widget.raw('V'))).toBe('Yo 👍🏽🇬🇧')
    const look = file.get(file.dict(widget.raw('AP'))!.raw('N')) as PdfStream
    // `596f20` are the codes of Y, o and the space in the text font; `0102` are glyphs 1 and 2 of
    // the second font, one for each emoji.
    expect(latin1(look.data)).toMatch(/F1 [\d.]+ Tf <596f20> Tj\s+\/F2 [\d.]+ Tf <0102> Tj/)
    const pictures = file.dict(file.dict(file.dict(look.dict.raw('Resources'))!.raw('Font'))!.raw('F2'))!
    expect([file.name(pictures.raw('Subtype')), file.dict(pictures.raw('CharProcs'))!.entries.size]).toEqual([
      'Type3',
      2,
    ])
  })

  it.each([
    ['keeps its own font where that has all letters', 'Oslo', 'Helvetica'],
    ['takes another one where letters are missing', 'Łódź', 'LiberationSans'],
  ])('a field %s', (_name, value, expected) => {
    const { resolve } = createRequire(import.meta.url)
    const latin = join(dirname(resolve('pdfjs-dist')), '../standard_fonts/LiberationSans-Regular.ttf')
    // `onlyWhereNeeded` lets the field keep Helvetica where that has the letters, so the sent font
    // is used for `Łódź` but not for `Oslo`.
    const fonts = { form: [readFileSync(latin).toString('base64')], onlyWhereNeeded: true }
    const { ask, save } = openPdf(samplePdf())
    ask('edit', { edits: { fields: [{ name: 'city', value }] }, now, fonts })
    const { file, pages } = new PdfSource(save(), '')
    const widget = file.dict(file.list(pages[0]!.dict.raw('Annots'))[0])!
    const look = file.get(file.dict(widget.raw('AP'))!.raw('N')) as PdfStream
    const font = file.dict(file.dict(file.dict(look.dict.raw('Resources'))!.raw('Font'))!.raw('F1'))!
    expect(file.name(font.raw('BaseFont'))).toMatch(new RegExp(`${expected}$`))
  })

  // At size 10 lines stand 11.5 apart, 1.15 times the size. Three of them take 34.5, which 60
  // points hold and 32 don't; at 9.33 they take 28. In the last row the star comes from the sent
  // font, and that must not push the lines apart.
  it.each([
    ['as far apart as they were typed', 60, 11.5, 'Peas'],
    ['closer where they would not fit', 32, 9.33, 'Peas'],
    ['as far apart beside a symbol of another font', 60, 11.5, 'Peas ★'],
  ])('lines of a field stand %s', (_name, height, expected, line) => {
    const symbols = join(dirname(createRequire(import.meta.url).resolve('@embedpdf/fonts-sc')), '../fonts')
    const font = readFileSync(join(symbols, 'NotoSansHans-Regular.otf')).toString('base64')
    const bytes = pdfOf([
      '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>',
      '<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]>>',
      '<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>',
      `<</Type/Annot/Subtype/Widget/FT/Tx/Ff 4096/T(plan)/DA(/Helv 10 Tf 0 g)/Rect[10 10 180 ${10 + height}]>>`,
    ])
    const { ask, save } = openPdf(bytes)
    ask('edit', {
      edits: { fields: [{ name: 'plan', value: `${line}\nBeans\nKale` }] },
      now,
      fonts: { form: [font], onlyWhereNeeded: true },
    })
    const { file, pages } = new PdfSource(save(), '')
    const widget = file.dict(file.list(pages[0]!.dict.raw('Annots'))[0])!
    const look = file.get(file.dict(widget.raw('AP'))!.raw('N')) as PdfStream
    // The last number before `Tm` is the height of the baseline. It grows upwards, so the
    // differences between following lines are positive.
    const [first, second, third] = [...latin1(look.data).matchAll(/ ([\d.]+) Tm/g)].map(([, y]) => Number(y))
    expect(first! - second!).toBeCloseTo(expected, 1)
    expect(second! - third!).toBeCloseTo(expected, 1)
  })

  it('lines of a field begin where they were typed, also in a font that is far higher than its letters', () => {
    const bytes = pdfOf([
      '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>',
      '<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]>>',
      '<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>',
      '<</Type/Annot/Subtype/Widget/FT/Tx/Ff 4096/T(plan)/DA(/Helv 10 Tf 0 g)/Rect[10 10 180 70]>>',
    ])
    const { ask, save } = openPdf(bytes)
    const form = [Buffer.from(openFont('noto-sans-arabic', ['arabic', 'latin'])).toString('base64')]
    ask('edit', { edits: { fields: [{ name: 'plan', value: 'Peas\nفول' }] }, now, fonts: { form } })
    const { file, pages } = new PdfSource(save(), '')
    const widget = file.dict(file.list(pages[0]!.dict.raw('Annots'))[0])!
    const look = file.get(file.dict(widget.raw('AP'))!.raw('N')) as PdfStream
    const places = [...latin1(look.data).matchAll(/1 0 0 1 ([\d.]+) ([\d.]+) Tm/g)].map((at) => at.slice(1).map(Number))
    // The first line starts at the left edge; the Arabic one runs from right to left and so stands
    // in the right part of a box 170 wide. Their distance stays 1.15 times the size of 10,
    // whatever height the font states.
    const [[left, top], [right, below]] = places as [[number, number], [number, number]]
    expect(left).toBeLessThan(5)
    expect(right).toBeGreaterThan(120)
    expect(top - below).toBeCloseTo(11.5, 1)
  })

  // In a box 40 high the baseline lies at 16.4 and not at the middle, 20, because the letters
  // stand on it and are to be centred themselves.
  it.each([
    ['in the middle of its box', 40, 16.4],
    ['low enough to hang below the line in a narrow one', 10, 2.1],
  ])('a line of a field stands %s', (_name, height, expected) => {
    const { ask, save } = openPdf(
      pdfOf([
        '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>',
        '<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]>>',
        '<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>',
        `<</Type/Annot/Subtype/Widget/FT/Tx/T(plan)/DA(/Helv 10 Tf 0 g)/Rect[10 10 180 ${10 + height}]>>`,
      ]),
    )
    ask('edit', { edits: { fields: [{ name: 'plan', value: 'Peas' }] }, now })
    const { file, pages } = new PdfSource(save(), '')
    const widget = file.dict(file.list(pages[0]!.dict.raw('Annots'))[0])!
    const look = file.get(file.dict(widget.raw('AP'))!.raw('N')) as PdfStream
    expect(Number(/ ([\d.]+) Tm/.exec(latin1(look.data))![1])).toBeCloseTo(expected, 0)
  })

  it('shows what was chosen further down in a long list', () => {
    const months = ['May', 'June', 'July', 'August', 'September', 'October', 'November', 'December']
    const bytes = pdfOf([
      '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>',
      '<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]>>',
      '<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>',
      `<</Type/Annot/Subtype/Widget/FT/Ch/T(month)/DA(/Helv 10 Tf 0 g)/Rect[10 10 180 50]/Opt[${months.map((month) => `(${month})`).join('')}]>>`,
    ])
    const { ask, save } = openPdf(bytes)
    ask('edit', { edits: { fields: [{ name: 'month', value: 'October' }] }, now })
    const { file, pages } = new PdfSource(save(), '')
    const widget = file.dict(file.list(pages[0]!.dict.raw('Annots'))[0])!
    const look = file.get(file.dict(widget.raw('AP'))!.raw('N')) as PdfStream
    expect(latin1(look.data)).toContain(Buffer.from('October').toString('hex'))
    expect(latin1(look.data)).toContain(' re f\n')
    // `TI` is the index of the first visible option. October is entry 5 counted from 0, and a box
    // 40 high can't hold eight lines of size 10, so without scrolling it would stay hidden.
    expect(widget.raw('TI')).toBe(5)
  })

  it('writes nothing when no font shows a character', () => {
    const { ask } = openPdf(samplePdf())
    // No fonts are sent along, so there is none for these letters; the refusal names the first one
    // that can't be shown.
    const edits = { fields: [{ name: 'city', value: '東京' }] }
    expect(() => ask('edit', { edits, now })).toThrow('No available font shows the character 東.')
  })
})

describe('comments', () => {
  it('keep their ids, answers and state through further edits', () => {
    const { ask, save } = openPdf(samplePdf())
    // Reads the saved bytes anew, so the ids have to follow from the file and not from the memory
    // of the kernel that wrote it.
    const list = () => openPdf(save()).ask('editingSnapshot').annotations
    const edit = (...annotations: object[]) => ask('edit', { edits: { annotations }, now })
    edit({ operation: 'add', type: 'Highlight', pageNumber: 2, rect, contents: 'See here', author: 'Ada', done: true })
    const root = list().find(({ type }: { type: string }) => type === 'Highlight')
    expect(root).toMatchObject({ contents: 'See here', author: 'Ada', rect, done: true, color: '#ffe066' })
    edit({ operation: 'add', type: 'Text', pageNumber: 2, rect, contents: 'Why?', author: 'Bo', parentId: root.id })
    edit({ operation: 'update', id: root.id, contents: 'See there', done: false })
    // The sample brings an annotation of its own, which comes first and is skipped.
    const [, changed, answer] = list()
    expect(changed).toMatchObject({ id: root.id, contents: 'See there', done: false })
    expect(answer).toMatchObject({ parentId: root.id, contents: 'Why?' })
    // The answer stays when its root goes, but without a parent, as the id it pointed to no longer
    // exists.
    edit({ operation: 'remove', id: root.id })
    expect(list().map(({ contents, parentId }: Record<string, unknown>) => [contents, parentId])).toEqual([
      ['', undefined],
      ['Why?', undefined],
    ])
    expect(() => edit({ operation: 'remove', id: root.id })).toThrow(`Unknown annotation: ${root.id}.`)
  })

  it('written by other programs keep the colour of their words, and say who settled them', () => {
    const { ask, save } = openPdf(
      pdfOf([
        '<</Type/Catalog/Pages 2 0 R>>',
        '<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]>>',
        '<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>',
        '<</Type/Annot/Subtype/FreeText/Rect[10 10 100 30]/C[1 1 0]/DA(/Helv 12 Tf 1 0 0 rg)/T(Ada)/Contents(Old)>>',
      ]),
    )
    // `4R` is the id of object 4. Settling it adds a further annotation that names Bo, while Ada
    // stays the author of the words.
    const change = { operation: 'update', id: '4R', contents: 'New', done: true, doneBy: 'Bo' }
    ask('edit', { edits: { annotations: [change] }, now })
    const { file, pages } = new PdfSource(save(), '')
    const [words, note] = file.list(pages[0]!.dict.raw('Annots')).map((one) => file.dict(one)!)
    // The letters take their red from `DA`; the yellow in `C` isn't their colour.
    expect(latin1((file.get(file.dict(words!.raw('AP'))!.raw('N')) as PdfStream).data)).toContain('1 0 0 rg')
    expect([textOf(words!.raw('T')), textOf(note!.raw('Contents'))]).toEqual(['Ada', 'Completed set by Bo'])
  })

  it('keep their date and formats when they are settled, not when they are written anew', () => {
    const bytes = pdfOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]>>',
      '<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>',
      '<</Type/Annot/Subtype/Text/Rect[10 10 30 30]/Contents(Why?)/RC(<b>Why?</b>)/M(D:20150301)>>',
    ])
    const { ask, save } = openPdf(bytes)
    const [{ id, date }] = ask('editingSnapshot').annotations
    const update = (edit: object) => {
      ask('edit', { edits: { annotations: [{ operation: 'update', id, ...edit }] }, now })
      const [comment] = openPdf(save()).ask('editingSnapshot').annotations
      return [comment.done, comment.date === date, new PdfFile(save()).dict(new PdfRef(4))!.has('RC')]
    }
    expect(update({ contents: 'Why?', done: true })).toEqual([true, true, true])
    // `RC` holds the old words with their formats. Beside new contents it would contradict them,
    // so it goes, and the date changes too. The update before sent the same words, which left both
    // alone.
    expect(update({ contents: 'Why not?', done: true })).toEqual([true, false, false])
  })

  it('drawn by hand take another colour, stamps refuse it', () => {
    const mark = (type: string) =>
      `<</Type/Annot/Subtype/${type}/Rect[10 10 30 30]/C[1 0 0]/AP<</N 6 0 R>>/InkList[[10 10 30 30]]>>`
    const { ask, save } = openPdf(
      pdfOf([
        '<</Type/Catalog/Pages 2 0 R>>',
        '<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]>>',
        '<</Type/Page/Parent 2 0 R/Annots[4 0 R 5 0 R]>>',
        mark('Ink'),
        mark('Stamp'),
        streamOf('1 0 0 RG 0 0 m 20 20 l S', '/Type/XObject/Subtype/Form/BBox[0 0 20 20]'),
      ]),
    )
    const recolor = (id: string) =>
      ask('edit', { edits: { annotations: [{ operation: 'update', id, color: '#0000ff' }] }, now })
    recolor('4R')
    // A line drawn by hand can be drawn again from `InkList` and `C`, so the red drawing is
    // dropped. The stamp shares that drawing but is refused, as its look can't be made anew from a
    // colour.
    expect(new PdfFile(save()).dict(new PdfRef(4))!.has('AP')).toBe(false)
    expect(() => recolor('5R')).toThrow("The colour of this Stamp can't be changed.")
  })

  it('on a large plan, whose units are several points long, have letters as large as elsewhere', () => {
    const { ask, save } = openPdf(
      pdfOf([
        '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>',
        '<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]>>',
        '<</Type/Page/Parent 2 0 R/UserUnit 2/Annots[4 0 R]>>',
        '<</Type/Annot/Subtype/Widget/FT/Tx/T(city)/Rect[10 10 90 30]/DA(/Helv 9 Tf 0 g)>>',
      ]),
    )
    // One unit is 2 points here: the field's 9 units are 18 points, and the new comment below gets
    // 6 units for 12 points.
    expect(ask('editingSnapshot').fields[0].widgets[0].fontSize).toBe(18)
    const text = { operation: 'add', type: 'FreeText', pageNumber: 1, rect, contents: 'Quay', author: '' }
    ask('edit', { edits: { annotations: [text] }, now })
    expect(latin1(save())).toContain('/Helv 6 Tf')
  })

  it('leave written words as they stood, also on a page that was turned since', () => {
    const { ask, save } = openPdf(
      pdfOf([
        '<</Type/Catalog/Pages 2 0 R>>',
        '<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]>>',
        '<</Type/Page/Parent 2 0 R/Rotate 90/Annots[4 0 R]>>',
        '<</Type/Annot/Subtype/FreeText/Rect[10 10 100 30]/Contents(Old)/AP<</N 5 0 R>>>>',
        streamOf('', '/Subtype/Form/BBox[0 0 90 20]'),
      ]),
    )
    const [{ id }] = ask('editingSnapshot').annotations
    ask('edit', { edits: { annotations: [{ operation: 'update', id, contents: 'New' }] }, now })
    const { file, pages } = new PdfSource(save(), '')
    const words = file.dict(file.list(pages[0]!.dict.raw('Annots'))[0]!)!
    const look = file.get(file.dict(words.raw('AP'))!.raw('N')) as PdfStream
    expect(latin1(look.data)).toContain('Tj')
    // The words lie along the unturned page. A `Matrix` could turn the new drawing against the old
    // one, so there must be none.
    expect(look.dict.has('Matrix')).toBe(false)
  })

  it('mark only the lines of the text', () => {
    const { ask, save } = openPdf(samplePdf())
    const rects = [
      { x: 0.5, y: 0.1, width: 0.4, height: 0.05 },
      { x: 0.1, y: 0.2, width: 0.3, height: 0.05 },
    ]
    const whole = { x: 0.1, y: 0.1, width: 0.8, height: 0.15 }
    const mark = { operation: 'add', type: 'Highlight', pageNumber: 2, contents: '', rect: whole, rects }
    ask('edit', { edits: { annotations: [mark] }, now })
    const [, corners] = /QuadPoints\s*\[([^\]]+)/.exec(Buffer.from(save()).toString('latin1'))!
    // Two lines with four corners of two numbers each give 16; a mark over the `whole` rectangle
    // would give 8.
    expect(corners!.trim().split(/\s+/)).toHaveLength(16)
  })

  it('leave words readable also where colours are not multiplied', () => {
    const { ask, save } = openPdf(samplePdf())
    const mark = { operation: 'add', type: 'Highlight', pageNumber: 2, contents: '', rect, color: '#ffb8b0' }
    ask('edit', { edits: { annotations: [mark] }, now })
    const saved = Buffer.from(save()).toString('latin1')
    const opacity = Number(/\/ca ([\d.]+)/.exec(saved)![1])
    const ink = /([\d. ]+) rg/.exec(saved)![1]!.trim().split(' ').map(Number)
    expect(opacity).toBeLessThan(0.5)
    // Lays the ink over white, which has to give #ffb8b0, that is 255, 184, 176. At an opacity of
    // 0.4 the green part would be 0.304, since 255 × (1 − 0.4 × 0.696) is 184.
    expect(ink.map((part) => Math.round(255 * (1 - opacity * (1 - part))))).toEqual([255, 184, 176])
  })
})

describe('pages taken out', () => {
  it('keep fields, and links and outline entries that still lead somewhere', () => {
    const { ask, save } = openPdf(samplePdf())
    expect(ask('extractPages', { pages: [2], now })).toMatchObject({ pageCount: 1, pages: [2] })
    const second = Buffer.from(save()).toString('latin1')
    const fields = openPdf(save())
      .ask('editingSnapshot')
      .fields.map(({ name }: { name: string }) => name)
    expect(fields).toEqual(['size'])
    expect(new PdfFile(save()).catalog.has('Outlines')).toBe(true)
    // Searches the raw bytes, as words could also stay behind in an object that no page uses any
    // more.
    expect(second).not.toContain('Ada Secret')

    const first = openPdf(samplePdf())
    // A page that is asked for twice becomes two pages. No entry of the outline leads to them, so
    // the catalog loses `Outlines` altogether.
    first.ask('extractPages', { pages: [1, 1], now })
    const copy = openPdf(first.save())
    expect(copy.opened['pageCount']).toBe(2)
    expect(copy.ask('editingSnapshot').annotations).toEqual([])
    expect(new PdfFile(first.save()).catalog.has('Outlines')).toBe(false)
  })
})

it('pages taken out keep what screen readers are told of them, and nothing of the others', () => {
  const { ask, save } = openPdf(
    pdfOf([
      '<</Type/Catalog/Pages 2 0 R/MarkInfo<</Marked true>>/StructTreeRoot 6 0 R>>',
      '<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 200 100]>>',
      '<</Type/Page/Parent 2 0 R/StructParents 0>>',
      '<</Type/Page/Parent 2 0 R/StructParents 1/Annots[5 0 R]>>',
      '<</Type/Annot/Subtype/Link/Rect[10 50 60 60]/StructParent 2/A<</S/URI/URI(https://example.org)>>>>',
      '<</Type/StructTreeRoot/K[7 0 R 8 0 R 9 0 R]/ParentTree<</Nums[0[7 0 R]1[8 0 R]2 9 0 R]>>>>',
      '<</S/Figure/P 6 0 R/Pg 3 0 R/K 0/Alt(salaries)>>',
      '<</S/Figure/P 6 0 R/Pg 4 0 R/K 0/Alt(a park)>>',
      '<</S/Link/P 6 0 R/Pg 4 0 R/K<</Type/OBJR/Obj 5 0 R>>>>',
    ]),
  )
  ask('extractPages', { pages: [2], now })
  const text = Buffer.from(save()).toString('latin1')
  expect(text).not.toContain('salaries')
  const { file, pages } = new PdfSource(save(), '')
  const root = file.dict(file.catalog.raw('StructTreeRoot'))!
  const numbers = file.list(file.dict(root.raw('ParentTree'))!.raw('Nums'))
  // `Nums` alternates keys and values, so a key at index 2 belongs to entry 1. That this is also
  // the element's place in `K` relies on both lists having the same order here. The keys are read
  // from the page and its link, so the case holds even if they are numbered anew.
  const elementAt = (key: unknown) => file.dict(file.list(root.raw('K'))[numbers.indexOf(key as number) / 2]!)
  const [link] = file.list(pages[0]!.dict.raw('Annots'))
  expect(textOf(elementAt(pages[0]!.dict.raw('StructParents'))!.raw('Alt'))).toBe('a park')
  expect(elementAt(file.dict(link!)!.raw('StructParent'))!.has('K')).toBe(true)
})

it('pages taken out leave the pictures of the others behind, also where one list has all', () => {
  const { ask, save } = openPdf(
    pdfOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 200 100]/Resources<</XObject<</A 7 0 R/B 8 0 R>>>>>>',
      '<</Type/Page/Parent 2 0 R/Contents 5 0 R>>',
      '<</Type/Page/Parent 2 0 R/Contents 6 0 R>>',
      streamOf('/A Do'),
      streamOf('/B Do'),
      streamOf('% First', '/Subtype/Form/BBox[0 0 9 9]'),
      streamOf('% Second', '/Subtype/Form/BBox[0 0 9 9]'),
    ]),
  )
  // Both pages inherit one list of resources from their parent. Copied whole, it would bring `A`
  // along, though the page taken out draws just `B`.
  ask('extractPages', { pages: [2], now })
  const text = Buffer.from(save()).toString('latin1')
  expect(text).toContain('% Second')
  expect(text).not.toContain('% First')
})

describe('redaction', () => {
  /** Around "Ada Secret", which begins behind "Name: ". */
  const name: NormalizedRect = { x: 0.21, y: 0.1, width: 0.4, height: 0.12 }

  it('takes the words out, keeps the others in place, and covers the region', () => {
    const { ask, save } = openPdf(samplePdf())
    ask('redact', { redactions: [{ pageNumber: 1, rects: [name] }], now })
    const content = contentOf(save(), 1)
    expect(content).toContain(Buffer.from('Name: ').toString('hex'))
    // The words must be gone as plain text and as hex, where 536563 stands for Sec.
    expect(content).not.toMatch(/Secret|536563/)
    expect(content).toContain('(Open )')
    // The region on a page of 200 by 100 points: 0.21 × 200 = 42, 0.4 × 200 = 80, 0.12 × 100 = 12
    // and, as PDF counts from the bottom, 100 − 10 − 12 = 78.
    expect(content).toMatch(/0 g\n42 78 80 12 re f/)
    expect(contentOf(save(), 2)).toContain('Second page')
  })

  it('removes fields, links and parts of shapes under a region', () => {
    const { ask, save } = openPdf(samplePdf())
    // Covers x from 100 to 200 and, from the bottom, y from 0 to 70. The rectangle `10 10 180 20`
    // reaches into it from the left and can't stay whole; the field `size` is on the other page.
    ask('redact', { redactions: [{ pageNumber: 1, rects: [{ x: 0.5, y: 0.3, width: 0.5, height: 0.7 }] }], now })
    const { fields, annotations } = openPdf(save()).ask('editingSnapshot')
    expect(fields.map(({ name: field }: { name: string }) => field)).toEqual(['size'])
    expect(annotations).toHaveLength(1)
    expect(contentOf(save(), 1)).not.toContain('10 10 180 20 re f')
  })

  it('asks for the map of an encoding that the file only names, and changes nothing before', () => {
    // The new entries are filled up to 44 characters, the length of the old ones, and `Type0` is
    // as long as `Type1`, so the cross references still point to the right places.
    const bytes = Buffer.from(
      latin1(samplePdf())
        .replace('/BaseFont/Helvetica/Encoding/WinAnsiEncoding', '/DescendantFonts[]/Encoding/90ms-RKSJ-H '.padEnd(44))
        .replace('/Subtype/Type1', '/Subtype/Type0'),
      'latin1',
    )
    const { ask, save } = openPdf(bytes)
    // The failure names the encoding, so a caller can send its map with `characterMap` and ask
    // again.
    expect(() => ask('redact', { redactions: [{ pageNumber: 1, rects: [name] }], now })).toThrow(
      expect.objectContaining({ code: 'CharacterMapMissing', details: { name: '90ms-RKSJ-H' } }),
    )
    expect(save()).toEqual(new Uint8Array(bytes))
  })
})

describe('render jobs', () => {
  it('hand out one page at a time and release the pictures of an older source', () => {
    const { ask } = openPdf(samplePdf())
    const driver = (action: string, request: object = {}) => ask('renderJobDriver', { action, ...request })
    const { binding, epoch } = driver('bind')
    const commands = [{ type: 'renderJob.start', jobId: 'a', pages: [2, 1] }]
    expect(driver('execute', { binding, epoch, commands }).value).toMatchObject({ status: 'accepted', total: 2 })
    const { ticket } = driver('next', { binding, epoch, jobId: 'a' })
    expect(ticket).toMatchObject({ page: 2 })
    // The ticket for page 2 is still out, so there is nothing to hand out before `complete`.
    expect(driver('next', { binding, epoch, jobId: 'a' })).toEqual({ ticket: null })
    driver('complete', { ticket, outcome: { ok: { resource: { handle: 'picture' } } } })
    expect(driver('next', { binding, epoch, jobId: 'a' }).ticket).toMatchObject({ page: 1 })
    // The edit makes a new source, and its reply tells which pictures to release. Page 1 was
    // handed out but not reported, so there is one handle.
    const reply = ask('edit', { edits: { fields: [{ name: 'city', value: 'Oslo' }] }, now })
    expect(reply.released).toEqual([{ binding, handles: ['picture'] }])
    expect(() => driver('next', { binding, epoch, jobId: 'a' })).toThrow('The render driver binding is retired.')
  })
})
