/*
 * Builds a PDF with a check box, a button and two text fields, draws it without its forms, and
 * reads the darkest pixel of chosen areas. The frame widths come from the editing model, which has
 * to be ready before they are read. Both angles use the same places in page units, which one
 * helper turns into pixels.
 */
import { degrees, PDFDocument, PDFName, rgb } from '@cantoo/pdf-lib'
import { expect, test } from 'vitest'
import { createPdfEditingModel } from '../editing/model'
import { openPdfDocument } from './open-document'

test.each([0, 90])(
  'under a form, a page turned by %d degrees shows its buttons and frames, but no ticks',
  async (angle) => {
    const file = await PDFDocument.create()
    const page = file.addPage([200, 100])
    page.setRotation(degrees(angle))
    const form = file.getForm()
    form.createCheckBox('news').addToPage(page, { x: 20, y: 20, width: 40, height: 40, borderWidth: 0 })
    const black = rgb(0, 0, 0)
    form
      .createButton('send')
      .addToPage('', page, { x: 140, y: 20, width: 40, height: 40, backgroundColor: black, borderWidth: 0 })
    const frame = {
      x: 80,
      y: 20,
      width: 40,
      height: 40,
      borderWidth: 4,
      borderColor: black,
      backgroundColor: rgb(1, 1, 1),
    }
    form.createTextField('name').addToPage(page, frame)
    const usual = form.createTextField('town')
    usual.addToPage(page, { ...frame, y: 70, height: 20 })
    // Takes away the border style, so that this field states no width for its frame.
    for (const { dict } of usual.acroField.getWidgets()) dict.delete(PDFName.of('BS'))

    const pdf = await openPdfDocument(await file.save())
    const canvas = document.createElement('canvas')
    const model = createPdfEditingModel(pdf)
    await model.ready()
    const { promise } = await pdf.renderPage(canvas, 1, 1, {
      withoutForms: true,
      frameWidths: model.frameWidths.value,
    })
    await promise
    await pdf.destroy()

    // Pixels for each point: the page is 200 points wide, but 100 when turned.
    const ratio = canvas.width / (angle ? 100 : 200)
    const darkest = (x: number, y: number, width: number, height: number) => {
      // Page units count from the bottom left. Upright, the area at y 25 with height 30 begins 100
      // - 25 - 30 = 45 from the top; turned by 90 degrees, x runs down and y runs to the right.
      const [left, top, wide, high] = angle ? [y, x, height, width] : [x, 100 - y - height, width, height]
      const { data } = canvas.getContext('2d')!.getImageData(left * ratio, top * ratio, wide * ratio, high * ratio)
      // Everything drawn is grey, black or white, so the red value of each pixel is enough.
      return data.reduce((least, value, at) => (at % 4 === 0 ? Math.min(least, value) : least), 255)
    }
    expect([darkest(20, 20, 40, 40), darkest(145, 25, 30, 30)]).toEqual([255, 0])
    // The frame is 4 wide, so an area 10 inside the field must be white.
    expect([darkest(80, 20, 40, 40), darkest(90, 30, 20, 20)]).toEqual([0, 255])
    // Without a width, lines are a point wide.
    expect([darkest(75, 65, 50, 30), darkest(80, 70, 40, 20)]).toEqual([0, 255])
  },
)
