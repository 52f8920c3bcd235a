/*
 * Draws the start page's picture of a form before and after a field is filled in, and looks for
 * dark pixels in it.
 */
import { PDFDocument } from '@cantoo/pdf-lib'
import { expect, test } from 'vitest'
import { openPdfDocument } from '../document/open-document'
import { createPdfEditingModel } from '../editing/model'
import { drawForPicture } from './start-page-picture'

test('the picture of a form shows what was filled in', async () => {
  const file = await PDFDocument.create()
  const sheet = file.addPage([200, 100])
  // Without a border the empty field leaves nothing dark on the page.
  file.getForm().createTextField('name').addToPage(sheet, { x: 20, y: 20, width: 160, height: 40, borderWidth: 0 })
  const pdf = await openPdfDocument(await file.save())
  const model = createPdfEditingModel(pdf)
  await model.ready()
  const pages = document.body.appendChild(document.createElement('div'))

  const hasInk = async () => {
    const end = drawForPicture(pages, pdf, model)
    const canvas = document.querySelector<HTMLCanvasElement>('[data-preview="page"]')!
    // An undrawn canvas is all zeros, which would pass for ink below, so the pixels are read only
    // after the drawing is done.
    await expect.poll(() => canvas.dataset.rendered).toBe('true')
    const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height)
    end()
    return data.some((value) => value < 100)
  }
  expect(await hasInk()).toBe(false)
  model.setValue('name', 'Ada')
  expect(await hasInk()).toBe(true)
  // Ending each drawing must also have taken its canvas out of the document.
  expect(document.querySelector('[data-preview]')).toBeNull()
  pages.remove()
  await pdf.destroy()
})
