/*
 * Checks that text written into a PDF can be found at the place where it is drawn. Each test
 * builds a file in memory, opens it, reads the written text of page 1 and turns search matches
 * into boxes. The boxes are fractions of the page, so they are scaled to 400 by 600 and rounded to
 * tens before they are compared.
 */
import { degrees, PDFDocument } from '@cantoo/pdf-lib'
import { expect, test } from 'vitest'
import { openPdfDocument } from '../document/open-document'
import { editPdfDocument } from '../editing/operations'
import { mobileGlyphFont } from '../phone/glyph-font'
import { boxesOfFound, findInBlocks } from './pdf-find'
import { writtenText } from './written-text'

test.each([0, 90, 180, 270])(
  'words that were written onto a page turned by %d degrees are found there',
  async (turn) => {
    const file = await PDFDocument.create()
    // A quarter turn swaps the sides, so the page measures 400 by 600 as shown at every angle and
    // one set of expected places fits all four.
    file.addPage(turn % 180 ? [600, 400] : [400, 600]).setRotation(degrees(turn))
    const note = { operation: 'add', type: 'FreeText', pageNumber: 1 } as const
    const annotations = [
      { ...note, contents: 'Twelve runner beans\nfrom last year', rect: { x: 0.25, y: 0.25, width: 0.5, height: 0.1 } },
      { ...note, contents: 'شكرا على البذور', rect: { x: 0.25, y: 0.5, width: 0.5, height: 0.1 } },
    ]
    const written = await editPdfDocument(await file.save(), { annotations }, { fontResolver: mobileGlyphFont })
    const pdf = await openPdfDocument(await written.arrayBuffer())
    const blocks = await writtenText(pdf, 1)
    const places = ['twelve', 'last', 'البذور'].map((word) => {
      const [box] = findInBlocks(blocks, word).flatMap((match) => boxesOfFound(match))
      return box && [box.x * 400, (box.y + box.height) * 600].map((value) => Math.round(value / 10) * 10)
    })
    // Left and bottom edge of each word. The first note starts at 0.25 × 400 = 100 and 0.25 × 600
    // = 150, so "twelve" ends at about 160 and "last", on the second line, at about 180.
    expect(places).toEqual([
      [100, 160],
      [130, 180],
      [220, 310],
    ])
    await pdf.destroy()
  },
)

test('what stands in a form is found there', async () => {
  const file = await PDFDocument.create()
  const page = file.addPage([400, 600])
  const form = file.getForm()
  const name = form.createTextField('name')
  name.setText('Wilhelmina Brackwater')
  name.addToPage(page, { x: 100, y: 400, width: 200, height: 20 })
  const breed = form.createDropdown('breed')
  breed.setOptions(['Labrador', 'Poodle'])
  breed.select('Poodle')
  breed.addToPage(page, { x: 100, y: 300, width: 200, height: 20 })
  const pdf = await openPdfDocument(await file.save())
  const blocks = await writtenText(pdf, 1)
  const places = ['wilhelmina', 'poodle', 'labrador'].map((word) => {
    const [box] = findInBlocks(blocks, word).flatMap((match) => boxesOfFound(match))
    return box && [box.x * 400, (box.y + box.height) * 600].map((value) => Math.round(value / 10) * 10)
  })
  // PDF fields are placed from the bottom: y 400 on a page 600 high is 200 from the top.
  // "Labrador" is only an option that isn't selected, so it has no place.
  expect(places).toEqual([[100, 200], [100, 300], undefined])
  await pdf.destroy()
})
