/*
 * Opens PDFs made on the spot in a whole viewer in a real browser, and checks what a reader sees
 * and can do. A file is built with pdf-lib, saved to bytes and given to the viewer as its source;
 * the test then waits for a sign that the part it needs is there, acts, and measures elements,
 * pixels or the file that comes out. Opening and drawing go on in the background, hence the long
 * limits for waiting. A host of set height makes the viewer scroll and draw only part of a long
 * document. Spies on the drawing method sit on the shared prototype and reach every viewer, so
 * they are taken off again before their test ends.
 */
import { degrees, PDFDocument, PDFName, PDFString } from '@cantoo/pdf-lib'
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { PdfViewerDocument } from '../document/open-document'
import PdfViewer from './PdfViewer.vue'

test('on a phone, fields come into view with what stands before them', async () => {
  await page.viewport(390, 800)
  const file = await PDFDocument.create()
  const sheet = file.addPage([595, 842])
  // The expected places follow from a page shown at about 1.14: 50 points between the fields make
  // 57px. The words before them begin at 60 points, 130 or 180 points further left, which puts
  // them near 47px and so within the window.
  const fields = [
    { name: 'name', x: 190, left: 195 },
    { name: 'address', x: 190, left: 195 },
    { name: 'town', x: 240, left: 252 },
  ]
  for (const [index, { name, x }] of fields.entries()) {
    sheet.drawText(name, { x: 60, y: 705 - index * 40, size: 10 })
    file
      .getForm()
      .createTextField(name)
      .addToPage(sheet, { x, y: 700 - index * 40, width: 330, height: 20 })
  }
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '800px'
  const props = { source: await file.save(), editable: true, ribbonMode: 'mobile' } as const
  const viewer = mount(PdfViewer, { attachTo: host, props })
  await vi.waitFor(() => expect(viewer.vm.ready()).toBe(true), 60_000)
  await vi.waitFor(() => expect(viewer.findAll('[data-pdf-form-control]')).toHaveLength(3), 60_000)

  // This alone has to focus the first field, as the loop types without clicking anywhere.
  await viewer.vm.fillForm()
  for (const { name, left } of fields) {
    const field = viewer.get(`[aria-label="${name}"]`).element
    expect(document.activeElement).toBe(field)
    // Scrolling may take a while, so the place is polled, and 10px either way are allowed.
    await expect.poll(() => Math.abs(field.getBoundingClientRect().left - left)).toBeLessThan(10)
    // A field 330 points wide is about 376px here and runs past the right edge of the window. Long
    // text takes the cursor that way, and the next field must still come back to its place after
    // the Tab.
    await userEvent.keyboard('Somebody with a name that is longer than half a line')
    await userEvent.keyboard('{Tab}')
  }
  viewer.unmount()
  host.remove()
})

test('the small pages show what is typed into the form, where it stands', async () => {
  await page.viewport(1200, 800)
  const file = await PDFDocument.create()
  const sheet = file.addPage([600, 800])
  file.getForm().createTextField('name').addToPage(sheet, { x: 100, y: 600, width: 300, height: 100 })
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '800px'
  const viewer = mount(PdfViewer, { attachTo: host, props: { source: await file.save(), editable: true } })
  const field = '.qrn-kit-pdf-viewer__page-frame input'
  await vi.waitFor(() => expect(viewer.find(field).exists()).toBe(true), 60_000)
  // Before anything is typed, the small pages have no controls of their own.
  expect(viewer.find('.vornix-page-rail input').exists()).toBe(false)

  await viewer.get(field).setValue('Ada')
  const shown = viewer.get<HTMLInputElement>('.vornix-page-rail input').element
  expect(shown.value).toBe('Ada')
  const small = viewer.get('.vornix-page-rail__preview').element.getBoundingClientRect()
  const { left, top, width } = shown.getBoundingClientRect()
  // The small page is a fifth of the real one. The field starts 100 from the left and 800 - 700 =
  // 100 from the top, which makes 20 and 20, and its width of 300 makes 60.
  expect([left - small.left, top - small.top, width].map(Math.round)).toEqual([20, 20, 60])
  viewer.unmount()
  host.remove()
})

test('what was typed into a form after its last draft comes back, also for whoever only reads', async () => {
  const file = await PDFDocument.create()
  const [sheet, form] = [file.addPage([600, 800]), file.getForm()]
  form.createTextField('name').addToPage(sheet, { x: 100, y: 700, width: 300, height: 20 })
  form.createCheckBox('member').addToPage(sheet, { x: 100, y: 660, width: 20, height: 20 })
  const source = await file.save()
  const open = async (editable: boolean) => {
    // Each viewer gets a copy of the bytes, because opening may take the buffer away from its
    // owner and the same source is needed twice.
    const viewer = mount(PdfViewer, { attachTo: document.body, props: { source: source.slice(), editable } })
    await vi.waitFor(() => expect(viewer.vm.ready()).toBe(true), 60_000)
    return viewer
  }
  const first = await open(true)
  // The viewer can be ready before its form is, and the values are meant for fields that are
  // there.
  await vi.waitFor(() => expect(first.find('[aria-label="name"]').exists()).toBe(true), 60_000)
  first.vm.changeField({ name: 'name', value: 'Ada' })
  first.vm.changeField({ name: 'member', value: true })
  // The clone stands for a stored draft: it works only with plain data, and it shares nothing with
  // the viewer that is unmounted next. The form's values travel along with the comments.
  const written = structuredClone(first.vm.writtenComments())
  first.unmount()

  const next = await open(false)
  // Called as soon as the viewer is ready and without the right to edit, so the values may have to
  // wait for the form. That they have arrived is seen from the document being changed.
  next.vm.restoreComments(written)
  await vi.waitFor(() => expect(next.vm.isDirty()).toBe(true), 60_000)
  // The exported bytes are read with pdf-lib and not through the viewer, which shows that the
  // values are in the file itself.
  const filled = (await PDFDocument.load(await next.vm.exportPdf())).getForm()
  expect([filled.getTextField('name').getText(), filled.getCheckBox('member').isChecked()]).toEqual(['Ada', true])
  next.unmount()
})

test('what stands in a form is still seen while its page is drawn anew after the editing', async () => {
  const file = await PDFDocument.create()
  const field = file.getForm().createTextField('name')
  field.addToPage(file.addPage([600, 800]), { x: 100, y: 600, width: 300, height: 100 })
  field.setText('Ada')
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '800px'
  const viewer = mount(PdfViewer, { attachTo: host, props: { source: await file.save() } })
  const layer = () => viewer.find<HTMLElement>('.qrn-kit-pdf-viewer__page-frame .qrn-kit-pdf-form-layer__widget')
  // Being in the document is not enough, since a layer can be there and still be transparent.
  const isSeen = () => layer().exists() && getComputedStyle(layer().element).opacity === '1'
  const drawn = '.qrn-kit-pdf-viewer__page-frame [data-rendered="true"]'
  await vi.waitFor(() => expect(viewer.find(drawn).exists()).toBe(true), 60_000)
  await viewer.setProps({ editable: true })
  await vi.waitFor(() => expect(isSeen()).toBe(true), 60_000)
  await viewer.setProps({ editable: false })
  // Looked at once and without waiting: the layer has to bridge the time until the page is drawn
  // with its fields again. A poll could succeed too late and miss a gap.
  expect(isSeen()).toBe(true)
  // Afterwards the layer has to go, or the text would stand there twice.
  await vi.waitFor(() => expect(layer().exists()).toBe(false), 60_000)
  viewer.unmount()
  host.remove()
})

test('after a click on a check box one goes on with the next field', async () => {
  const file = await PDFDocument.create()
  const [sheet, form] = [file.addPage([600, 800]), file.getForm()]
  form.createTextField('name').addToPage(sheet, { x: 100, y: 700, width: 300, height: 20 })
  form.createCheckBox('member').addToPage(sheet, { x: 100, y: 660, width: 20, height: 20 })
  form.createTextField('since').addToPage(sheet, { x: 100, y: 620, width: 300, height: 20 })
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '800px'
  const viewer = mount(PdfViewer, { attachTo: host, props: { source: await file.save(), editable: true } })
  const field = (name: string) =>
    viewer.find<HTMLInputElement>(`.qrn-kit-pdf-viewer__page-frame [aria-label="${name}"]`)
  await vi.waitFor(() => expect(field('since').exists()).toBe(true), 60_000)
  await userEvent.click(field('member').element)
  // Leaves time for anything that moves the focus after the click, so that the Tab below starts
  // from where the focus ends up.
  await new Promise((resolve) => setTimeout(resolve, 50))
  await userEvent.keyboard('{Tab}2019')
  // The field before the box has to stay empty. If the click lost the focus, the Tab could start
  // from the top and the year would land in the name.
  await expect.poll(() => [field('name').element.value, field('since').element.value]).toEqual(['', '2019'])
  viewer.unmount()
  host.remove()
})

// The middle of the text lies about a quarter from the left and 0.12 from the top of the upright
// page. A turn by 90° makes that 1 - 0.12 = 0.88 from the left and about 0.26 from the top; 180°
// takes both from 1, and 270° gives 0.12 and 0.74.
test.each([
  [90, 0.88, 0.26],
  [180, 0.74, 0.88],
  [270, 0.12, 0.74],
])('text is selected where it is seen on a page that was turned by %s°', async (turn, x, y) => {
  const file = await PDFDocument.create()
  const sheet = file.addPage([600, 800])
  sheet.drawText('Tea for two', { x: 100, y: 700, size: 20 })
  sheet.setRotation(degrees(turn))
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '800px'
  const viewer = mount(PdfViewer, { attachTo: host, props: { source: await file.save() } })
  const text = () => viewer.find('.qrn-kit-pdf-page-canvas__text-layer span')
  await vi.waitFor(() => expect(text().exists()).toBe(true), 60_000)
  const page = text().element.closest('.qrn-kit-pdf-page-canvas')!.getBoundingClientRect()
  const { left, top, width, height } = text().element.getBoundingClientRect()
  // Shares of the page are compared, so the zoom doesn't matter. One decimal place allows a
  // difference of 0.05, enough for the width of the letters to vary.
  expect((left + width / 2 - page.left) / page.width).toBeCloseTo(x, 1)
  expect((top + height / 2 - page.top) / page.height).toBeCloseTo(y, 1)
  viewer.unmount()
  host.remove()
})

test('whoever only reads sees which passages have comments', async () => {
  const file = await PDFDocument.create()
  const sheet = file.addPage([600, 800])
  // The four corners go upper left, upper right, lower left, lower right, and enclose the same
  // area as the rectangle.
  const place = { Rect: [100, 600, 300, 620], QuadPoints: [100, 620, 300, 620, 100, 600, 300, 600] }
  const comment = { Type: 'Annot', Subtype: 'Highlight', Contents: PDFString.of('Which one?'), ...place }
  sheet.node.addAnnot(file.context.register(file.context.obj(comment)))
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '800px'
  const viewer = mount(PdfViewer, { attachTo: host, props: { source: await file.save() } })
  // The annotation names no author, so the label falls back to the word Author.
  const marker = '.qrn-kit-pdf-viewer__page-frame [aria-label="Comment by Author"]'
  await vi.waitFor(() => expect(viewer.find(marker).exists()).toBe(true), 60_000)
  viewer.unmount()
  host.remove()
})

test('the page that is read is drawn before the small ones', async () => {
  await page.viewport(1200, 800)
  const file = await PDFDocument.create()
  for (let number = 1; number < 9; number++) file.addPage([600, 800])
  // The spy only listens, and the pages are really drawn.
  const drawings = vi.spyOn(PdfViewerDocument.prototype, 'renderPage')
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '500px'
  const viewer = mount(PdfViewer, { attachTo: host, props: { source: await file.save() } })
  // The first drawing alone would tell nothing about the order, so a few more are awaited, until
  // small pages are among them.
  await vi.waitFor(() => expect(drawings.mock.calls.length).toBeGreaterThan(2), 60_000)
  const scales = drawings.mock.calls.map(([, , scale = 1]) => scale)
  // The scale tells the two kinds apart: the page that is read is drawn larger than 1, a small one
  // below 0.5.
  expect(scales[0]).toBeGreaterThan(1)
  expect(scales.some((scale) => scale < 0.5)).toBe(true)
  drawings.mockRestore()
  viewer.unmount()
  host.remove()
})

test('a page is seen turned before it is drawn anew', async () => {
  const file = await PDFDocument.create()
  const sheet = file.addPage([600, 800])
  // Black in the upper left corner.
  sheet.drawRectangle({ x: 0, y: 400, width: 300, height: 400 })
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '800px'
  const viewer = mount(PdfViewer, { attachTo: host, props: { source: await file.save(), editable: true } })
  const picture = '.qrn-kit-pdf-viewer__page-frame canvas'
  await vi.waitFor(() => expect(viewer.find(`${picture}[data-rendered="true"]`).exists()).toBe(true), 60_000)
  // The promise runs its function at once, so stop is set before anyone can use it.
  let stop!: (reason: unknown) => void
  const held = new Promise<never>((_, reject) => (stop = reject))
  // From now on no drawing finishes. Whatever the canvas shows after a turn must come from the
  // picture that was already there.
  const drawings = vi.spyOn(PdfViewerDocument.prototype, 'renderPage').mockReturnValue(held)
  const darkCorner = () => {
    const canvas = viewer.get<HTMLCanvasElement>(picture).element
    const at = (x: number, y: number) =>
      canvas.getContext('2d')!.getImageData(canvas.width * x, canvas.height * y, 1, 1).data[0]! < 99
    // Tells whether the canvas is wide, then goes round the corners clockwise from the upper left.
    // A red value below 99 counts as dark, and the points lie a tenth inside the edges to keep
    // clear of blurred borders.
    return [canvas.width > canvas.height, at(0.1, 0.1), at(0.9, 0.1), at(0.9, 0.9), at(0.1, 0.9)]
  }
  // The angles are those of the page and not steps: from 90 to 270 is half a turn. The black
  // corner goes to the upper right, then to the lower left, and at 0 it is back at the upper left
  // on an upright canvas.
  for (const [rotation, corner] of [
    [90, [true, false, true, false, false]],
    [270, [true, false, false, false, true]],
    [0, [false, true, false, false, false]],
  ] as const) {
    sheet.setRotation(degrees(rotation))
    // The whole file is saved again with the new angle, and the revision it builds on is read just
    // before it is applied.
    await viewer.vm.applyPdfBytes(await file.save(), { baseRevision: viewer.vm.getRevision() })
    await vi.waitFor(() => expect(darkCorner()).toEqual(corner), 60_000)
  }
  // The real method comes back before the held drawing is given up, so drawings that start after
  // that can finish.
  drawings.mockRestore()
  // Other pages wait behind it.
  stop(new DOMException('The page is drawn no more.', 'AbortError'))
  viewer.unmount()
  host.remove()
})

test('the viewer for narrow windows goes on where the one before it was left', async () => {
  const file = await PDFDocument.create()
  for (let number = 1; number < 9; number++) file.addPage([600, 800])
  const source = await file.save()
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '500px'
  const viewer = mount(PdfViewer, { attachTo: host, props: { source } })
  await vi.waitFor(() => expect(viewer.vm.ready()).toBe(true), 60_000)
  viewer.vm.goToPage(6)
  // Unmounted right after the jump, without waiting for any scrolling. The next viewer is given
  // nothing but the same source, so the place has to be kept outside the component.
  viewer.unmount()
  const next = mount(PdfViewer, { attachTo: host, props: { source, ribbonMode: 'mobile' } })
  await vi.waitFor(() => expect(next.text()).toContain('Page 6 of 8'), 60_000)
  next.unmount()
  host.remove()
})

test('a file that is saved right after a comment was written has it', async () => {
  const file = await PDFDocument.create()
  file.addPage([600, 800])
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '800px'
  const viewer = mount(PdfViewer, { attachTo: host, props: { source: await file.save(), editable: true } })
  await vi.waitFor(() => expect(viewer.find('canvas[data-rendered="true"]').exists()).toBe(true), 60_000)
  await viewer.vm.newComment()
  // Typed without a click, so a new comment has to take the focus by itself.
  await userEvent.keyboard('Why?')
  // The name must match exactly, and of several buttons called so the last one in the document is
  // taken.
  await userEvent.click(page.getByRole('button', { name: 'Comment', exact: true }).last())
  // Nothing is awaited between the click and the saving, so saving itself has to take in a comment
  // that is still being written into the file. The page began without annotations, so one found
  // there is the comment.
  const saved = await PDFDocument.load(await (await viewer.vm.saveFile()).arrayBuffer())
  expect(saved.getPage(0).node.Annots()?.size()).toBeGreaterThan(0)
  viewer.unmount()
  host.remove()
})

test('a document that opens behind another one is shown as large as others', async () => {
  await page.viewport(1200, 800)
  const file = await PDFDocument.create()
  file.addPage([600, 800])
  const host = document.body.appendChild(document.createElement('div'))
  // Hidden before the viewer is mounted, so there is no width to measure while the document loads.
  Object.assign(host.style, { height: '800px', display: 'none' })
  const viewer = mount(PdfViewer, { attachTo: host, props: { source: await file.save() } })
  await vi.waitFor(() => expect(viewer.emitted('loaded')).toBeTruthy(), 60_000)
  host.style.display = 'block'
  const frame = viewer.get('.qrn-kit-pdf-viewer__page-frame').element
  // 600 points at 96 pixels to 72 points are 800px. The -1 allows a difference of 5px. A size
  // worked out from the hidden host must not remain once it is shown.
  await expect.poll(() => frame.getBoundingClientRect().width).toBeCloseTo(800, -1)
  viewer.unmount()
  host.remove()
})

test('a drag that begins on a link selects the text below it, and follows no link', async () => {
  await page.viewport(1200, 800)
  const file = await PDFDocument.create()
  const sheet = file.addPage([600, 800])
  sheet.drawText('Tea for two', { x: 100, y: 700, size: 20 })
  const { context } = file
  const target = { S: 'URI', URI: PDFString.of('https://tea.example/') }
  // The link covers the whole line of text, so a drag along the words both begins and ends on it.
  const link = context.obj({ Type: 'Annot', Subtype: 'Link', Rect: [100, 690, 210, 725], A: target })
  sheet.node.set(PDFName.of('Annots'), context.obj([context.register(link)]))
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '800px'
  const viewer = mount(PdfViewer, { attachTo: host, props: { source: await file.save() } })
  const query = '.qrn-kit-pdf-viewer__page-frame .qrn-kit-pdf-page-canvas__link'
  await vi.waitFor(() => expect(viewer.find(query).exists()).toBe(true), 60_000)
  // The link and the text may appear at different times, and without the text there would be
  // nothing to select.
  await vi.waitFor(() => expect(viewer.text()).toContain('Tea for two'), 60_000)
  // Stands in for opening a window, so a link that is followed is noted and no page opens.
  const follow = vi.spyOn(window, 'open').mockReturnValue(null)
  const place = viewer.get(query).element
  const { width, height } = place.getBoundingClientRect()
  // The drag goes from 3px inside the left edge to 3px inside the right one, at half the height.
  const [sourcePosition, targetPosition] = [3, width - 3].map((x) => ({ x, y: height / 2 }))
  await userEvent.dragAndDrop(place, place, { sourcePosition: sourcePosition!, targetPosition: targetPosition! })
  // The word in the middle is asked for, since letters at either end may be missed by the drag.
  expect(getSelection()!.toString()).toContain('for')
  expect(follow).not.toHaveBeenCalled()
  viewer.unmount()
  host.remove()
})

test('everything selected is copied, also from pages that nobody has seen', async () => {
  await page.viewport(1200, 800)
  const file = await PDFDocument.create()
  for (let number = 1; number <= 20; number++) file.addPage([600, 800]).drawText(`Berth ${number}`, { x: 50, y: 700 })
  const host = document.body.appendChild(document.createElement('div'))
  // At this height only a few of the twenty pages fit, and the others have no text in the document
  // to be selected by the browser.
  host.style.height = '500px'
  const viewer = mount(PdfViewer, { attachTo: host, props: { source: await file.save() } })
  await vi.waitFor(() => expect(viewer.find('.qrn-kit-pdf-page-canvas__text-layer span').exists()).toBe(true), 60_000)
  viewer.get<HTMLElement>('[role="document"]').element.focus()
  await userEvent.keyboard('{Control>}a{/Control}')
  // A copy event with a clipboard of its own is sent, which needs no permission and leaves the
  // system's clipboard alone. It has to bubble to reach listeners further up, and to be cancelable
  // so that they can put their text in place of the browser's.
  const copied = () => {
    const clipboardData = new DataTransfer()
    viewer
      .get('.qrn-kit-pdf-page-canvas__text-layer')
      .element.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true }))
    return clipboardData.getData('text/plain')
  }
  // Each try copies again, as the text of unseen pages may still be being read. The pages have to
  // come in order, one line each and with no empty lines between.
  await expect.poll(copied).toBe(Array.from({ length: 20 }, (_, index) => `Berth ${index + 1}`).join('\n'))
  viewer.unmount()
  host.remove()
})
