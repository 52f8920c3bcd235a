/*
 * Runs the editing model on forms built in memory: each test saves a PDF, opens it, waits for
 * ready() and types with setValue. One follows a calculated field through the model and the
 * written file, the other checks what typed() hands out.
 */
import { PDFDocument, PDFName, PDFString } from '@cantoo/pdf-lib'
import { expect, test } from 'vitest'
import { openPdfDocument } from '../document/open-document'
import { createPdfEditingModel } from './model'
import { readPdfEditingSnapshot } from './operations'

test('a sum follows what is typed, in the file too, and leaves nothing when that is taken back', async () => {
  const file = await PDFDocument.create()
  const page = file.addPage([200, 100])
  const form = file.getForm()
  const [hours, total] = ['hours', 'total'].map((name, index) => {
    const field = form.createTextField(name)
    field.addToPage(page, { x: 20, y: 20 + index * 40, width: 100, height: 24 })
    return field
  })
  hours!.setText('2')
  // setValue refuses a locked field and bytes() leaves it out of the edits, so the 3.5 read back
  // was worked out in the file itself.
  total!.enableReadOnly()
  const script = { S: 'JavaScript', JS: PDFString.of('AFSimple_Calculate("SUM", new Array ("hours"));') }
  total!.acroField.dict.set(PDFName.of('AA'), file.context.obj({ C: script }))
  form.acroForm.dict.set(PDFName.of('CO'), file.context.obj([total!.ref]))

  const pdf = await openPdfDocument(await file.save())
  const model = createPdfEditingModel(pdf)
  // Before this there are no fields, and setValue would return without a word.
  await model.ready()
  model.setValue('hours', '3,5')
  expect(model.values.value.get('total')).toBe('3.5')
  const { fields } = await readPdfEditingSnapshot(await model.bytes())
  expect(fields.map(({ value }) => value)).toEqual(['3,5', '3.5'])
  // With the file's own value back, no field differs, so the total returns to its loaded empty
  // text instead of becoming 2.
  model.setValue('hours', '2')
  expect([model.values.value.get('total'), model.dirty.value]).toEqual(['', false])
  await pdf.destroy()
})

test('what the device keeps of a form in which somebody types has no passwords', async () => {
  const file = await PDFDocument.create()
  const page = file.addPage([200, 100])
  for (const [index, name] of ['city', 'pin'].entries()) {
    const field = file.getForm().createTextField(name)
    if (name === 'pin') field.enablePassword()
    field.addToPage(page, { x: 20, y: 20 + index * 40, width: 100, height: 24 })
  }
  const pdf = await openPdfDocument(await file.save())
  const model = createPdfEditingModel(pdf)
  await model.ready()
  model.setValue('city', 'Oslo')
  model.setValue('pin', '4077')
  // Both fields have changed; the password flag alone keeps the pin out.
  expect(model.typed()).toEqual([{ name: 'city', value: 'Oslo' }])
  await pdf.destroy()
})
