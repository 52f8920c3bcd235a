/*
 * Runs the PDF reader's document object end to end: bytes are opened, a request changes them, and
 * the resulting file is taken from `prepared` and parsed again. Inputs are small hand-written
 * files, the shared sample, or documents built with pdf-lib where forms, structure or encryption
 * are needed. Checks look at the new bytes rather than at internal state, so they hold however an
 * operation is carried out. They cover changes to pages, password protection, printing, and
 * pictures as pages or as signatures.
 */
import { PDFDocument, PDFName, type PDFPage, PDFString } from '@cantoo/pdf-lib'
import { encodePng } from '@/graphics/pictures'
import { describe, expect, it } from 'vitest'
import { latin1, PageGeometry, PdfFile, PdfRef, type PdfStream, readPages } from '../../pdf-core'
import { openPdf, pdfOf, samplePdf } from '../../pdf/document.fixture'
import { pdfFormat } from './format'

/**
 * Two pixels side by side, red and half-transparent green. The ratio of 2 to 1 decides the sizes
 * and matrices expected further down.
 */
const png = encodePng(new Uint8Array([255, 0, 0, 255, 0, 255, 0, 128]), 2, 1)
const open = (bytes: Uint8Array, configuration = {}) => {
  const document = pdfFormat(configuration)
  document.open!(bytes as Uint8Array<ArrayBuffer>)
  return document
}
/**
 * A request gives no result here: what it made is read from `prepared`. Errors come out of the
 * call itself, so tests of failures wrap it in a function.
 */
const run = (bytes: Uint8Array, operation: object, configuration = {}) => {
  const document = open(bytes, configuration)
  document.requests['pageOperation']!({ operation })
  return document.prepared!
}
/** What each page shows, by the words in its content. */
const pagesOf = (bytes: Uint8Array) => {
  const file = new PdfFile(bytes)
  return readPages(file).map((page) => {
    // Contents may also be an array of streams. That has no `data`, so such a page counts as blank
    // here.
    const content = file.get(page.dict.raw('Contents'))
    const text = content && 'data' in (content as object) ? latin1((content as { data: Uint8Array }).data) : ''
    // The size is the one shown, after rotation, which is how a turn by 90 degrees becomes visible
    // in the results.
    const { width, height } = new PageGeometry(file, page)
    return `${text.includes('Name') ? 'first' : text.includes('Second') ? 'second' : 'blank'} ${width}x${height}`
  })
}

describe('pages', () => {
  it.each([
    [{ type: 'delete', pages: [1] }, ['second 100x200']],
    [{ type: 'move', pages: [1], before: 3 }, ['second 100x200', 'first 200x100']],
    [{ type: 'duplicate', pages: [1] }, ['first 200x100', 'first 200x100', 'second 100x200']],
    [{ type: 'rotate', pages: [1, 2], degrees: -90 }, ['first 100x200', 'second 200x100']],
    [{ type: 'insertBlank', before: 3 }, ['first 200x100', 'second 100x200', 'blank 100x200']],
  ])('%j', (operation, pages) => {
    // `before` counts in the old numbering, and one past the last page means the end: with two
    // pages, 3 appends. The blank page put there has the 100x200 of the page before it.
    expect(pagesOf(run(samplePdf(), operation))).toEqual(pages)
  })

  it('are copied with their comments, whose answers and windows stay with them', () => {
    // All three share the name `a`, so a copy can't be told apart by it; the references between
    // them have to be right.
    const comment = (entries: string) => `<</Type/Annot/Rect[10 10 20 20]/NM(a)${entries}>>`
    const bytes = pdfOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]>>',
      '<</Type/Page/Parent 2 0 R/Annots[4 0 R 5 0 R 6 0 R]>>',
      comment('/Subtype/Text/Popup 6 0 R'),
      comment('/Subtype/Text/IRT 4 0 R/RT/R'),
      comment('/Subtype/Popup/Parent 4 0 R'),
    ])
    const file = new PdfFile(run(bytes, { type: 'duplicate', pages: [1] }))
    // References are turned into positions within the page's own list, so that both pages can be
    // compared although their object numbers differ. Objects 4, 5 and 6 become 0, 1 and 2, and a
    // reference to an annotation of another page would show up as -1.
    const links = readPages(file).map(({ dict }) => {
      const annotations = file.list(dict.raw('Annots'))
      const numbers = annotations.map((entry) => (entry as PdfRef).number)
      return annotations.map((entry) =>
        ['IRT', 'RT', 'Popup', 'Parent'].map((key) => {
          // A reference gives a position, a direct value gives its key, and a missing entry stays
          // null.
          const to = file.dict(entry)!.raw(key)
          return to instanceof PdfRef ? numbers.indexOf(to.number) : to && key
        }),
      )
    })
    // Columns are IRT, RT, Popup and Parent. The comment points to its window at 2, while the
    // answer and the window both point back to the comment at 0.
    const own = [
      [null, null, 2, null],
      [0, 'RT', null, null],
      [null, null, null, 0],
    ]
    expect(links).toEqual([own, own])
  })

  it('are copied with a form of their own, which reckons for itself', async () => {
    const pdf = await PDFDocument.create()
    const page = pdf.addPage([200, 100])
    const form = pdf.getForm()
    const [price, total] = ['claim.price', 'total'].map((name) => form.createTextField(name))
    for (const field of [price!, total!]) field.addToPage(page)
    price!.setText('7')
    // `C` is the action that calculates the field. Its script names the other field as text, so a
    // copy needs the script rewritten and not just new references.
    const sum = { C: { S: 'JavaScript', JS: PDFString.of('AFSimple_Calculate("SUM", new Array("claim.price"))') } }
    total!.acroField.dict.set(PDFName.of('AA'), pdf.context.obj(sum))
    // CO lists the fields to calculate, in their order.
    form.acroForm.dict.set(PDFName.of('CO'), pdf.context.obj([total!.ref]))
    const copied = openPdf(run(await pdf.save(), { type: 'duplicate', pages: [1] }))
    // Just the copied price is edited. The copied total must follow with 9, while the first page
    // keeps its 7 and its empty total, which nothing has calculated yet.
    copied.ask('edit', { edits: { fields: [{ name: 'Copy2.claim.price', value: '9' }] }, now: 0 })
    type Field = { name: string; value: string; calculation?: { from: string[] }; widgets: { pageNumber: number }[] }
    const fields = (copied.ask('editingSnapshot') as { fields: Field[] }).fields
    expect(
      fields.map(({ name, value, calculation, widgets }) => [
        name,
        value,
        calculation?.from,
        widgets.map(({ pageNumber }) => pageNumber),
      ]),
    ).toEqual([
      ['claim.price', '7', undefined, [1]],
      ['total', '', ['claim.price'], [1]],
      ['Copy2.claim.price', '9', undefined, [2]],
      ['Copy2.total', '9', ['Copy2.claim.price'], [2]],
    ])
  })

  it('are still found by links and bookmarks that count them', () => {
    // `[1/Fit]` names its page by a number counted from zero, here the second page. Moving pages
    // would silently change what such a number means.
    const bytes = pdfOf([
      '<</Type/Catalog/Pages 2 0 R/Outlines 6 0 R>>',
      '<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2/MediaBox[0 0 200 100]>>',
      '<</Type/Page/Parent 2 0 R/Annots[5 0 R]>>',
      '<</Type/Page/Parent 2 0 R>>',
      '<</Type/Annot/Subtype/Link/Rect[10 10 20 20]/A<</S/GoTo/D[1/Fit]>>>>',
      '<</Type/Outlines/First 7 0 R/Last 7 0 R>>',
      '<</Title(Plan)/Parent 6 0 R/Dest[1/Fit]>>',
    ])
    // The target moves to the front and the page with the link becomes the second, hence index 1
    // in the next line and index 0 for the expected target.
    const file = new PdfFile(run(bytes, { type: 'move', pages: [2], before: 1 }))
    const [link] = file.list(readPages(file)[1]!.dict.raw('Annots'))
    const bookmark = file.dict(file.dict(file.catalog.raw('Outlines'))?.raw('First') ?? null)
    for (const place of [file.dict(file.dict(link!)?.raw('A') ?? null)?.raw('D'), bookmark?.raw('Dest')]) {
      // The destination now holds a reference to the page in place of the number, so it no longer
      // depends on the order.
      expect(file.list(place ?? null)[0]).toEqual(readPages(file)[0]!.ref)
    }
  })

  it('that are deleted leave nothing behind, and one must stay', () => {
    // The raw bytes are searched, so an object that is still in the file would be found even if
    // nothing refers to it.
    expect(latin1(run(samplePdf(), { type: 'delete', pages: [1] }))).not.toContain('Ada Secret')
    expect(() => run(samplePdf(), { type: 'delete', pages: [1, 2] })).toThrow('A PDF must keep at least one page.')
  })

  it('take along what the structure of the file says of them', async () => {
    const pdf = await PDFDocument.create()
    const [first, second] = [pdf.addPage(), pdf.addPage()]
    // `K: [0]` stands for marked content 0 on the page named by `Pg`, which ties the element to
    // that page.
    const element = (page: PDFPage, S: string, Alt: string) =>
      pdf.context.register(pdf.context.obj({ S, Pg: page.ref, K: [0], Alt: PDFString.of(Alt) }))
    const figures = [element(first!, 'Figure', 'chart of salaries'), element(second!, 'Figure', 'map of the park')]
    // The section covers both pages and its description mentions both, so it can't keep that text
    // once the first page is gone.
    const section = pdf.context.register(
      pdf.context.obj({ S: 'Sect', K: figures, Alt: PDFString.of('salaries, park') }),
    )
    // Nums alternates keys and values: key 0 leads to the figure of the first page, key 1 to that
    // of the second.
    const ParentTree = { Nums: [0, [figures[0]], 1, [figures[1]]] }
    const structure = pdf.context.obj({ Type: 'StructTreeRoot', K: section, ParentTree })
    pdf.catalog.set(PDFName.of('StructTreeRoot'), pdf.context.register(structure))
    // Object streams would compress the descriptions, and the search in the next line could not
    // find them.
    const bytes = await pdf.save({ useObjectStreams: false })
    expect(latin1(bytes)).toContain('salaries')
    const { context } = await PDFDocument.load(run(bytes, { type: 'delete', pages: [1] }))
    const left = context.enumerateIndirectObjects().join('\n')
    expect(left).not.toContain('salaries')
    // Screen readers still know what the other pages show.
    expect(left).toContain('map of the park')
    // The remaining entry keeps its key 1; it is not renumbered to 0.
    expect(left).toMatch(/\/Nums \[ 1 \[ \d+ 0 R \] \]/)
  })
})

it('pages of a protected file change with its password, and stay protected', async () => {
  const pdf = await PDFDocument.create()
  pdf.addPage([200, 100])
  pdf.encrypt({ userPassword: 'open', ownerPassword: 'all', permissions: { modifying: true } })
  const bytes = await pdf.save()
  const operation = { type: 'duplicate', pages: [1] }
  expect(() => run(bytes, operation)).toThrow('This PDF is protected by a password.')
  const changed = run(bytes, operation, { password: 'open' })
  // Read without a password the result is still locked, and the password of the source opens it.
  expect(new PdfFile(changed).isLocked).toBe(true)
  expect(readPages(new PdfFile(changed, 'open'))).toHaveLength(2)
})

it('goes to a printer without its password, unless its owner allows no printing', async () => {
  const unlock = async (printing: boolean) => {
    const pdf = await PDFDocument.create()
    pdf.addPage([200, 100]).drawText('Ferns')
    pdf.setTitle('Shade plants')
    pdf.encrypt({ userPassword: 'open', ownerPassword: 'all', permissions: { printing } })
    const document = open(await pdf.save(), { password: 'open' })
    document.requests['unlock']!({})
    // Loaded without a password, as a printer would have to. A refusal thrown by the request
    // rejects the promise of this async function, which is why the last check uses `rejects`.
    return PDFDocument.load(document.prepared!)
  }
  const printed = await unlock(true)
  expect([printed.isEncrypted, printed.getPageCount(), printed.getTitle()]).toEqual([false, 1, 'Shade plants'])
  await expect(unlock(false)).rejects.toThrow('This PDF does not allow printing.')
})

describe('pictures', () => {
  it('become pages of the given sizes', () => {
    const { length } = png
    const header = JSON.stringify({
      pages: [
        { length, width: 300, height: 200 },
        { length, width: 10, height: 20 },
      ],
    })
    // The header's length comes first in four bytes, lowest first, then the header, then the
    // pictures one after another. Writing just the first byte works while the header is shorter
    // than 256 bytes.
    const bytes = Buffer.concat([Uint8Array.of(header.length, 0, 0, 0), Buffer.from(header), png, png])
    expect(pagesOf(open(bytes, { imagePages: true }).prepared!)).toEqual(['blank 300x200', 'blank 10x20'])
    // A lone picture has no given size and gets 0.75 points per pixel: 2x1 pixels make 1.5x0.75.
    expect(pagesOf(open(png, { imageMime: 'image/png' }).prepared!)).toEqual(['blank 1.5x0.75'])
  })

  it('stand on the lower edge of a box of a page, upright as the page is shown', () => {
    const document = open(samplePdf())
    document.requests['preparePdfImage']!({})
    document.upload!(png)
    // The upper half of the 100x200 page gives room for 100x100. The 2x1 picture is scaled by 50
    // to 100x50 and stands on the lower edge, from 50 to 100 below the top.
    document.requests['signature']!({ page: 2, box: { x: 0, y: 0, width: 1, height: 0.5 } })
    // The second page is turned by 90 degrees: its left edge is at the top.
    expect(latin1(document.prepared!)).toContain('q 0 100 -50 0 100 0 cm /Signature Do Q')
  })

  it('are seen in a field of a form, which lies above the page and has a colour', () => {
    const document = open(
      pdfOf([
        '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>',
        '<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]>>',
        '<</Type/Page/Parent 2 0 R/Annots[4 0 R]>>',
        '<</Type/Annot/Subtype/Widget/FT/Tx/T(name)/MK<</BG[.9 .9 1]/BC[0]>>/AP<</N 5 0 R>>/Rect[100 50 180 70]>>',
        '<</Subtype/Form/BBox[0 0 40 10]/Length 0>>stream\n\nendstream',
      ]),
    )
    document.upload!(png)
    // On the 200x100 page this box is 40x20 with its lower left corner at 100 50, inside the
    // field, and the picture fills it exactly.
    document.requests['signature']!({ page: 1, box: { x: 0.5, y: 0.3, width: 0.2, height: 0.2 } })
    const file = new PdfFile(document.prepared!)
    const field = file.dict(new PdfRef(4))!
    const look = file.get(file.dict(field.raw('AP'))!.raw('N')) as PdfStream
    // The old look is 40x10 and the field 80x20, so it is drawn at twice its size before the
    // picture goes on top.
    expect(latin1(look.data)).toBe('q 2 0 0 2 100 50 cm /Field Do Q\nq 40 0 0 20 100 50 cm /Signature Do Q\n')
    // The background would hide the picture when the look is drawn anew, so it goes; the border
    // colour stays.
    expect([...file.dict(field.raw('MK'))!.entries.keys()]).toEqual(['BC'])
  })
})
