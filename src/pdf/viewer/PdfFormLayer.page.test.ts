/*
 * Builds small forms with pdf-lib, opens the saved bytes through the viewer's own loader and
 * mounts the form layer over them in a real browser, without the viewer around it. Data goes from
 * the file into an editing model, from there into the controls, and what is typed goes back into
 * the model, so the tests read either end. The model has to be ready before the layer is mounted.
 * PDF places count from the lower left corner and screen places from the upper left, which is why
 * the expected numbers differ from those given to the fields. Layers are unmounted and documents
 * destroyed at the end, so that nothing stays in the shared page for the next test.
 */
import { degrees, PDFDocument, PDFName, PDFString } from '@cantoo/pdf-lib'
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { openPdfDocument } from '../document/open-document'
import { createPdfEditingModel } from '../editing/model'
import PdfFormLayer from './PdfFormLayer.vue'

// The places are left, top, width and height on the screen. Unturned, the field's top is 100 - 20
// - 20 = 60. Turned by 90 degrees, distance from the bottom becomes distance from the left, and
// distance from the left becomes distance from the top, hence 20 and 20. Turned by 270 degrees,
// they are 100 - 40 = 60 and 200 - 180 = 20. The text itself turns by the page's angle less the
// field's, so 90 and 90 leave it upright.
test.each([
  { page: 0, field: 0, turn: 0, place: [20, 60, 160, 20] },
  { page: 90, field: 0, turn: 90, place: [20, 20, 20, 160] },
  { page: 270, field: 0, turn: 270, place: [60, 20, 20, 160] },
  // Wide pages are often upright ones that were turned, with fields that are read as they are shown.
  { page: 90, field: 90, turn: 0, place: [20, 20, 20, 160] },
])('on a page turned by $page degrees a field turned by $field is written in as it stands', async (example) => {
  const file = await PDFDocument.create()
  const page = file.addPage([200, 100])
  page.setRotation(degrees(example.page))
  const field = file.getForm().createTextField('name')
  field.addToPage(page, { x: 20, y: 20, width: 160, height: 20, borderWidth: 0 })
  const [widget] = field.acroField.getWidgets()
  widget!.getOrCreateAppearanceCharacteristics().setRotation(example.field)
  // Saving would otherwise draw the appearance of changed fields again, and here the file should
  // hold only what was set above.
  const pdf = await openPdfDocument(await file.save({ updateFieldAppearances: false }))
  const model = createPdfEditingModel(pdf)
  await model.ready()

  const sheet = document.createElement('div')
  // A quarter turn either way swaps the sides: 90 % 180 and 270 % 180 are both 90, while 0 leaves
  // the page wide.
  const [width, height] = example.page % 180 ? [100, 200] : [200, 100]
  sheet.style.cssText = `position: absolute; left: 0; top: 0; width: ${width}px; height: ${height}px`
  document.body.append(sheet)
  const layer = mount(PdfFormLayer, { attachTo: sheet, props: { model, pageNumber: 1, scale: 1 } })
  const control = layer.get('input').element
  // The bounding box is taken after the rotation, so a turned field measures 20 by 160 although
  // its own width is 160.
  const { x, y, width: wide, height: high } = control.getBoundingClientRect()
  expect([x, y, wide, high].map(Math.round)).toEqual(example.place)
  expect(getComputedStyle(control.parentElement!).rotate).toBe(example.turn ? `${example.turn}deg` : 'none')

  // What was saved and then taken out again is a change, too.
  await layer.get('input').setValue('Ada')
  // From here on the saved state is the one to compare with. An empty field equals the file as it
  // was opened, but no longer what was saved, so emptying it has to count as a change.
  model.markSaved()
  expect(model.dirty.value).toBe(false)
  await layer.get('input').setValue('')
  expect(model.dirty.value).toBe(true)
  layer.unmount()
  sheet.remove()
  await pdf.destroy()
})

test('an amount is shown in the form’s own way while nobody writes in it', async () => {
  const file = await PDFDocument.create()
  const field = file.getForm().createTextField('sum')
  field.addToPage(file.addPage([200, 100]), { x: 20, y: 20, width: 160, height: 20 })
  // The script asks for two decimals, commas between thousands and a dollar sign in front, so
  // 1250.5 becomes $1,250.50. It hangs under F of the field's additional actions, the place for
  // formatting, and so changes what is shown but not the value.
  const script = { S: 'JavaScript', JS: PDFString.of('AFNumber_Format(2, 0, 0, 0, "$", true);') }
  field.acroField.dict.set(PDFName.of('AA'), file.context.obj({ F: script }))
  const pdf = await openPdfDocument(await file.save({ updateFieldAppearances: false }))
  const model = createPdfEditingModel(pdf)
  await model.ready()
  const layer = mount(PdfFormLayer, { attachTo: document.body, props: { model, pageNumber: 1, scale: 1 } })
  const { element } = layer.get('input')
  element.focus()
  await userEvent.keyboard('1250.5')
  expect(element.value).toBe('1250.5')
  element.blur()
  // Polled, because the formatted text need not be there at the moment the field loses the focus.
  await expect.poll(() => element.value).toBe('$1,250.50')
  // A button put before everything else gives the Tab key a known start, so the field is entered
  // by keyboard this time and not by a call to focus.
  const before = document.createElement('button')
  document.body.prepend(before)
  before.focus()
  await userEvent.tab()
  before.remove()
  await expect.poll(() => element.value).toBe('1250.5')
  // The model keeps the plain number throughout. If the formatted text got into it, the next
  // format would have to read its own dollar sign and comma.
  expect(model.values.value.get('sum')).toBe('1250.5')
  // Entering by Tab selects the whole text, so 42 replaces it. Had the change back to the plain
  // number lost that selection, the digits would be added to 1250.5.
  await userEvent.keyboard('42')
  expect(element.value).toBe('42')
  layer.unmount()
  await pdf.destroy()
})

test('text whose size the file leaves open grows with the page and fits its field', async () => {
  const file = await PDFDocument.create()
  const page = file.addPage([200, 100])
  for (const [index, text] of ['Ada', 'Ada Lovelace of Ockham'].entries()) {
    const field = file.getForm().createTextField(text)
    field.addToPage(page, { x: 20, y: 20 + index * 40, width: 100, height: 24, borderWidth: 0 })
    field.setText(text)
    // A font size of 0 is the PDF way to leave the size to whoever shows the field.
    field.setFontSize(0)
  }
  const lines = file.getForm().createTextField('lines')
  lines.addToPage(page, { x: 130, y: 20, width: 60, height: 40, borderWidth: 0 })
  lines.enableMultiline()
  lines.setText('Ada Lovelace of Ockham, of London, and of many letters')
  lines.setFontSize(0)
  // Without this option pdf-lib would lay the text out itself on saving and could put a size of
  // its own in place of the 0.
  const pdf = await openPdfDocument(await file.save({ updateFieldAppearances: false }))
  const model = createPdfEditingModel(pdf)
  await model.ready()
  const sheet = document.createElement('div')
  sheet.style.cssText = 'position: absolute; left: 0; top: 0; width: 400px; height: 200px'
  document.body.append(sheet)
  const layer = mount(PdfFormLayer, { attachTo: sheet, props: { model, pageNumber: 1, scale: 2 } })
  const [short, long] = ['Ada', 'Ada Lovelace of Ockham'].map((name) => layer.get(`[aria-label="${name}"]`).element)
  // At scale 2 the field is 48px high and 200px wide. The short name gets 24px, while the long one
  // has to go below 20px to stay within the width.
  expect(getComputedStyle(short!).fontSize).toBe('24px')
  expect(parseFloat(getComputedStyle(long!).fontSize)).toBeLessThan(20)
  expect(long!.scrollWidth).toBeLessThanOrEqual(long!.clientWidth)
  // The scroll height exceeds the client height as soon as a line runs over, so equal numbers mean
  // that the wrapped text fits as a whole.
  const { scrollHeight, clientHeight } = layer.get('textarea').element
  expect(scrollHeight).toBe(clientHeight)
  layer.unmount()
  sheet.remove()
  await pdf.destroy()
})

test('what is read from the right begins there while it is typed, as in the file', async () => {
  const file = await PDFDocument.create()
  const field = file.getForm().createTextField('name')
  field.addToPage(file.addPage([200, 100]), { x: 20, y: 20, width: 160, height: 20 })
  const pdf = await openPdfDocument(await file.save())
  const model = createPdfEditingModel(pdf)
  await model.ready()
  const layer = mount(PdfFormLayer, { attachTo: document.body, props: { model, pageNumber: 1, scale: 1 } })
  const looks: string[] = []
  for (const name of ['Salma', 'سلمى']) {
    await layer.get('input').setValue(name)
    const { direction, textAlign } = getComputedStyle(layer.get('input').element)
    looks.push(`${direction} ${textAlign}`)
  }
  // The alignment is start both times and follows the direction, so the second name begins at the
  // right edge. The same input is used for both, which shows that the direction is found anew from
  // each text.
  expect(looks).toEqual(['ltr start', 'rtl start'])
  layer.unmount()
  await pdf.destroy()
})

test('a list shows its entries at once, as on paper, and a menu when it is opened', async () => {
  const file = await PDFDocument.create()
  const page = file.addPage([200, 100])
  const fields = [file.getForm().createOptionList('beans'), file.getForm().createDropdown('peas')]
  for (const [index, field] of fields.entries()) {
    field.addOptions(['early', 'late'])
    field.addToPage(page, { x: 20 + 80 * index, y: 20, width: 60, height: 40 })
  }
  const pdf = await openPdfDocument(await file.save())
  const model = createPdfEditingModel(pdf)
  await model.ready()
  const layer = mount(PdfFormLayer, { attachTo: document.body, props: { model, pageNumber: 1, scale: 1 } })
  // An entry of a closed menu is in the document but not rendered, so its visibility tells an open
  // list from a menu. The second entry is asked for, as a closed menu might still show the first
  // as its choice.
  const isSeen = (name: string) => layer.get(`[aria-label="${name}"] [value="late"]`).element.checkVisibility()
  expect(['beans', 'peas'].map(isSeen)).toEqual([true, false])
  layer.unmount()
  await pdf.destroy()
})

test('what is chosen in one document stays beside another copy of the form', async () => {
  const file = await PDFDocument.create()
  const page = file.addPage([200, 100])
  const work = file.getForm().createRadioGroup('work')
  for (const [index, option] of ['employed', 'student'].entries()) {
    work.addOptionToPage(option, page, { x: 20 + index * 40, y: 20, width: 12, height: 12 })
  }
  work.select('student')
  const bytes = await file.save()
  const copies = await Promise.all(
    [0, 1].map(async () => {
      // Each copy gets bytes of its own, since PDF.js may hand the buffer it is given to its
      // worker, which leaves it empty for the other.
      const pdf = await openPdfDocument(bytes.slice())
      const model = createPdfEditingModel(pdf)
      await model.ready()
      return { pdf, layer: mount(PdfFormLayer, { attachTo: document.body, props: { model, pageNumber: 1, scale: 1 } }) }
    }),
  )
  // Gives the place of the checked button in each copy, or -1 where none is checked. A browser
  // allows one checked button per group name in a document, so groups of the same name in both
  // layers would uncheck each other.
  const chosen = () => copies.map(({ layer }) => layer.findAll('input').findIndex((one) => one.element.checked))
  expect(chosen()).toEqual([1, 1])
  // Without an argument this checks the radio button, here the first one of the second copy. That
  // copy goes from 1 to 0, and the first has to stay at 1.
  await copies[1]!.layer.get('input').setValue()
  expect(chosen()).toEqual([1, 0])
  for (const { pdf, layer } of copies) {
    layer.unmount()
    await pdf.destroy()
  }
})

test('what is inserted elsewhere in a text is a step of its own', async () => {
  const file = await PDFDocument.create()
  file
    .getForm()
    .createTextField('name')
    .addToPage(file.addPage([200, 100]), { x: 20, y: 20, width: 160, height: 20 })
  const pdf = await openPdfDocument(await file.save())
  const model = createPdfEditingModel(pdf)
  await model.ready()
  const sheet = document.createElement('div')
  sheet.style.cssText = 'position: absolute; left: 0; top: 0; width: 200px; height: 100px'
  document.body.append(sheet)
  const layer = mount(PdfFormLayer, { attachTo: sheet, props: { model, pageNumber: 1, scale: 1 } })
  const { element } = layer.get('input')
  await userEvent.click(element)
  await userEvent.keyboard('ab')
  // Moves the cursor to the front without a key or a click, so only the place of the next letter
  // tells that it doesn't continue the run.
  element.setSelectionRange(0, 0)
  await userEvent.keyboard('c')
  expect(element.value).toBe('cab')
  // There is one event for each letter, and its number names the run of typing it belongs to. a
  // and b share a number, and c, put in before them, gets another, so the two can be undone apart.
  const [a, b, c] = layer.emitted<[{ readonly typing: number }]>('entered')!.map(([{ typing }]) => typing)
  expect([a === b, b === c]).toEqual([true, false])
  layer.unmount()
  sheet.remove()
  await pdf.destroy()
})

test('boxes of a form that is only read have no frame but that of the page', async () => {
  const file = await PDFDocument.create()
  const page = file.addPage([200, 100])
  const status = file.getForm().createRadioGroup('status')
  for (const [index, option] of ['single', 'married'].entries())
    status.addOptionToPage(option, page, { x: 20, y: 20 + index * 40, width: 12, height: 12 })
  status.select('single')
  const pdf = await openPdfDocument(await file.save())
  const model = createPdfEditingModel(pdf)
  await model.ready()
  const props = { model, pageNumber: 1, scale: 1, disabled: true }
  const layer = mount(PdfFormLayer, { attachTo: document.body, props })
  const looks = layer.findAll('input').map(({ element }) => {
    const { borderTopColor, backgroundImage } = getComputedStyle(element)
    // Only the name of the gradient function is kept, as the colours and stops after the bracket
    // are of no concern here.
    return [borderTopColor, backgroundImage.split('(')[0]]
  })
  // Both borders are fully transparent, which leaves the frame drawn on the page to be seen. The
  // chosen button still needs its dot, and the other has no picture at all.
  expect(looks).toEqual([
    ['rgba(0, 0, 0, 0)', 'radial-gradient'],
    ['rgba(0, 0, 0, 0)', 'none'],
  ])
  layer.unmount()
  await pdf.destroy()
})

test('a field that doesn’t scroll takes as many letters as can be seen in it', async () => {
  const file = await PDFDocument.create()
  const page = file.addPage([200, 100])
  const { length } = 'Harbour master of Ockham'
  // At size 10 a width of 60 holds about a dozen letters. Size 0 lets the text shrink, a height of
  // 40 has room for several lines, and a height of 8 has room for just one, although that field
  // takes line breaks.
  for (const [name, fontSize, height] of [
    ['line', 10, 16],
    ['shrinking', 0, 16],
    ['lines', 10, 40],
    ['low', 10, 8],
  ] as const) {
    const field = file.getForm().createTextField(name)
    // The four fields lie on top of each other, so they are focused by name below; a click would
    // reach only the uppermost.
    field.addToPage(page, { x: 20, y: 20, width: 60, height, borderWidth: 0 })
    field.setFontSize(fontSize)
    field.disableScrolling()
    if (name === 'lines' || name === 'low') field.enableMultiline()
  }
  const pdf = await openPdfDocument(await file.save({ updateFieldAppearances: false }))
  const model = createPdfEditingModel(pdf)
  await model.ready()
  const sheet = document.createElement('div')
  sheet.style.cssText = 'position: absolute; left: 0; top: 0; width: 200px; height: 100px'
  document.body.append(sheet)
  const layer = mount(PdfFormLayer, { attachTo: sheet, props: { model, pageNumber: 1, scale: 1 } })
  const taken: number[] = []
  for (const name of ['line', 'shrinking', 'lines', 'low']) {
    const control = layer.get<HTMLInputElement>(`[aria-label="${name}"]`).element
    control.focus()
    await userEvent.keyboard('Harbour master of Ockham')
    taken.push(String(model.values.value.get(name)).length)
    // Letters that are refused must not stay in the control either, or it would show more than is
    // saved.
    expect(control.value).toBe(model.values.value.get(name))
  }
  // The whole text has 24 letters. The plain line ends somewhere between 10 and 14, depending on
  // the font. The low field may also stop at a word: Harbour has 7 letters and Harbour master has
  // 14, which gives its bounds.
  const [line, shrinking, lines, low] = taken as [number, number, number, number]
  expect(line).toBeGreaterThan(9)
  expect(line).toBeLessThan(15)
  expect(shrinking).toBe(length)
  expect(lines).toBe(length)
  expect(low).toBeGreaterThan(6)
  expect(low).toBeLessThan(15)
  layer.unmount()
  sheet.remove()
  await pdf.destroy()
})
