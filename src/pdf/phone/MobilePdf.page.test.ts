/*
 * Runs the phone editor in a browser on PDFs that pdf-lib builds for each test. open() mounts it
 * and returns helpers to press buttons by name and to tap the page. The tests then look at the
 * screen, or save the file and read it back with pdf-lib, which shows what really got into the
 * document.
 */
import { PDFDict, PDFDocument, PDFHexString, PDFName, PDFString } from '@cantoo/pdf-lib'
import { mount } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { nextTick } from 'vue'
import MobilePdf from './MobilePdf.vue'

/**
 * Returns once a page is drawn, since taps need its place on the screen. The clean-up is
 * registered before that wait, so that a timeout doesn't leave an editor in the next test's page.
 */
async function open(source: Uint8Array) {
  await page.viewport(1200, 800)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '800px'
  const editor = mount(MobilePdf, { attachTo: host, props: { source, ribbonMode: 'desktop' } })
  onTestFinished(() => {
    editor.unmount()
    host.remove()
  })
  await vi.waitFor(() => expect(editor.find('canvas[data-rendered="true"]').exists()).toBe(true), 60_000)
  /** Buttons are icons with a name, or bear it. */
  const press = (name: string) =>
    editor
      .findAll('.vornix-pdf-phone__panel button, .vornix-pdf-phone__bar button')
      .find((button) => (button.attributes('aria-label') ?? button.text()) === name)!
      .trigger('click')
  // Takes pixels from the upper left corner of the page frame. A dispatched click doesn't move the
  // focus as a real one does, so the viewport is focused by hand first.
  async function tap(x: number, y: number) {
    const { left, top } = editor.get('.qrn-kit-pdf-viewer__page-frame').element.getBoundingClientRect()
    editor.get<HTMLElement>('.qrn-kit-pdf-viewer__viewport').element.focus()
    const event = new MouseEvent('click', { bubbles: true, clientX: left + x, clientY: top + y })
    editor.get('.qrn-kit-pdf-viewer__page-frame').element.dispatchEvent(event)
    await nextTick()
  }
  return { editor, press, tap }
}

/**
 * Reads the FreeText annotations of the first page, in the order in which the file lists them.
 */
async function textsIn(file: Blob) {
  const sheet = (await PDFDocument.load(await file.arrayBuffer())).getPage(0)
  const marks = sheet.node.Annots()!
  const words = (mark: PDFDict, key: string) => mark.lookup(PDFName.of(key), PDFString, PDFHexString).decodeText()
  return Array.from({ length: marks.size() }, (_, index) => marks.lookup(index, PDFDict))
    .filter((mark) => mark.lookup(PDFName.of('Subtype')) === PDFName.of('FreeText'))
    .map((mark) => {
      // A Rect is left, bottom, right, top. The pattern knows no minus sign, so the texts must lie
      // within the page.
      const [left, , , top] = mark
        .lookup(PDFName.of('Rect'))!
        .toString()
        .match(/[\d.]+/g)!
        .map(Number)
      return { text: words(mark, 'Contents'), author: words(mark, 'T'), left: Math.round(left!), top: top! }
    })
}

test('a form is filled in as fast as somebody taps and types, and a text that follows stands below the last', async () => {
  const file = await PDFDocument.create()
  file.addPage([600, 800])
  const { editor, press, tap } = await open(await file.save())
  await press('Marks and notes')
  for (const [index, text] of ['Ada', '07:05', '09:41'].entries()) {
    await tap(100 + index * 150, 100)
    await userEvent.keyboard(text)
    await press('Write on page')
  }
  // Typed without a tap before it: this is the text that has to find its own place below 09:41.
  await userEvent.keyboard('PS')
  await press('Write on page')
  await tap(250, 200)
  await userEvent.keyboard('x')
  await press('Write on page')
  // Who saves at once wants the last answer on the page, too.
  await tap(100, 300)
  await userEvent.keyboard('Bob ✅')
  const texts = await textsIn(await editor.vm.saveFile())
  expect(texts.map(({ text, author }) => [text, author])).toEqual(
    ['Ada', '07:05', '09:41', 'PS', 'x', 'Bob ✅'].map((text) => [text, 'Author']),
  )
  const lefts = texts.map(({ left }) => left)
  // Compared in tens of points, so small offsets don't count: PS shares its column with 09:41, x
  // with 07:05 and Bob with Ada.
  expect(lefts.map((left) => Math.round((left - lefts[0]!) / 10))).toEqual([0, 11, 23, 23, 11, 0])
  // The cross for a printed box has the tapped place in its middle.
  expect(lefts[1]! - lefts[4]!).toBe(5)
  const [, , before, next] = texts
  // Heights in a PDF count from the bottom, so the lower text has the smaller top. The letters are
  // 12 points high on a page of this size, hence a distance of more than that.
  expect(next!.top).toBeLessThan(before!.top - 12)
})

test('a text on the page is tapped to correct it', async () => {
  const file = await PDFDocument.create()
  file.addPage([600, 800])
  const { editor, press, tap } = await open(await file.save())
  await press('Marks and notes')
  await tap(100, 100)
  await userEvent.keyboard('Ada Lvelace')
  await press('Write on page')
  await press('Marks and notes')
  const thread = () => editor.find('[data-pdf-comment-thread]')
  // A tap beside the text comes first, to show that not just any tap opens a thread.
  await tap(300, 300)
  expect(thread().exists()).toBe(false)
  // The tap is part of what is repeated, as the text may not react to the first one yet.
  await vi.waitFor(async () => {
    await tap(110, 103)
    expect(thread().text()).toContain('Ada Lvelace')
  })
})

test('Enter leads from field to field, whose old text the next letter replaces', async () => {
  const file = await PDFDocument.create()
  for (const [index, name] of ['name', 'city'].entries()) {
    const sheet = file.addPage([300, 200])
    const field = file.getForm().createTextField(name)
    field.addToPage(sheet, { x: 20, y: 100, width: 200, height: 20 })
    // Just the second field has an old text, so one run covers both filling an empty field and
    // replacing.
    if (index) field.setText('Paris')
  }
  const { editor } = await open(await file.save())
  const fields = () => editor.findAll<HTMLInputElement>('[data-pdf-form-control]:enabled').map(({ element }) => element)
  // The fields are on different pages; both must be there before Enter can lead from one to the
  // other.
  await expect.poll(() => fields().length).toBe(2)
  fields()[0]!.focus()
  // Nothing is selected or deleted by hand, so Paris would stay in the value if Enter didn't
  // prepare the field for replacement.
  await userEvent.keyboard('Ada{Enter}Rome')
  expect(fields().map(({ value }) => value)).toEqual(['Ada', 'Rome'])
})

test('a form without fields is written on', async () => {
  const file = await PDFDocument.create()
  file.addPage([600, 800])
  const { editor, press } = await open(await file.save())
  await press('Fill in form')
  await expect.poll(() => editor.find('.vornix-pdf-phone__panel textarea').exists()).toBe(true)
})

test('a signature has its place in view, also after the phone was turned to write it', async () => {
  const file = await PDFDocument.create()
  file.addPage([300, 400])
  const { editor, press } = await open(await file.save())
  await press('Signature')
  const bottom = (selector: string) => editor.get(selector).element.getBoundingClientRect().bottom
  // Only the height of the host changes, without a new mount: the target has to come back into
  // view by itself.
  for (const height of [800, 500]) {
    editor.element.parentElement!.style.height = `${height}px`
    await expect.poll(() => bottom('.qrn-kit-pdf-viewer__target')).toBeLessThan(bottom('.qrn-kit-pdf-viewer__viewport'))
  }
})

test('a field is shown with its page, not with the room that a flat page has beside it', async () => {
  const file = await PDFDocument.create()
  const sheet = file.addPage([300, 400])
  file.getForm().createTextField('name').addToPage(sheet, { x: 20, y: 300, width: 200, height: 20 })
  // Far wider than the first page, so the first one would be off the middle if the view were
  // centred by the widest page.
  file.addPage([2000, 400])
  const { editor, press } = await open(await file.save())
  const edges = (selector: string) => editor.get(selector).element.getBoundingClientRect()
  await press('Fill in form')
  await expect
    .poll(() => {
      const [view, page] = [edges('.qrn-kit-pdf-viewer__viewport'), edges('.qrn-kit-pdf-viewer__page-frame')]
      // How far the middle of the page is from the middle of the view, in pixels.
      return Math.abs(page.left + page.width / 2 - view.left - view.width / 2)
    })
    .toBeLessThan(20)
})

test('regions to be made unreadable are taken back one by one, or clicked and deleted', async () => {
  const file = await PDFDocument.create()
  file.addPage([600, 800])
  const { editor, press } = await open(await file.save())
  await press('Redaction')
  const layer = editor.get('.qrn-kit-pdf-page-canvas__redactions').element
  const { left, top } = layer.getBoundingClientRect()
  const at = (type: string, x: number, y: number) =>
    layer.dispatchEvent(
      new PointerEvent(type, { bubbles: true, pointerId: 1, clientX: left + x, clientY: top + y, button: 0 }),
    )
  // The events come from a script, not from a real pointer, and capturing an unknown pointer
  // throws in browsers.
  vi.spyOn(layer, 'setPointerCapture').mockReturnValue()
  // Draws regions 100 wide and 40 high with gaps between them, so that a later click can hit
  // exactly one.
  for (const y of [100, 200, 300]) {
    at('pointerdown', 100, y)
    at('pointermove', 200, y + 40)
    at('pointerup', 200, y + 40)
    await nextTick()
  }
  const regions = () => editor.findAll('.qrn-kit-pdf-page-canvas__redaction').length
  await vi.waitFor(() => expect(regions()).toBe(3))
  // Takes back the region drawn last, the one at 300.
  await press('Undo')
  await vi.waitFor(() => expect(regions()).toBe(2))
  // Down and up in one place count as a click. It falls within the first region, which spans 100
  // to 200 across and 100 to 140 down.
  at('pointerdown', 150, 120)
  at('pointerup', 150, 120)
  // The key goes to whatever has the focus, and the scripted pointer events didn't move it to the
  // viewer.
  editor.get<HTMLElement>('.qrn-kit-pdf-viewer__viewport').element.focus()
  await userEvent.keyboard('{Delete}')
  await vi.waitFor(() => expect(regions()).toBe(1))
  await press('Undo')
  await vi.waitFor(() => expect(regions()).toBe(2))
})

test('a page is moved far in one step', async () => {
  const file = await PDFDocument.create()
  // Different heights make the pages recognisable in the saved file.
  for (const height of [800, 700, 600, 500]) file.addPage([600, height])
  const { editor, press } = await open(await file.save())
  await press('Pages')
  await press('Move page to…')
  // The keys below need the field for the page number to have the focus already.
  await expect.poll(() => document.activeElement?.tagName).toBe('INPUT')
  await userEvent.keyboard('4{Enter}')
  const heights = async () => {
    const saved = await PDFDocument.load(await (await editor.vm.saveFile()).arrayBuffer())
    return saved.getPages().map((sheet) => sheet.getHeight())
  }
  // Saves anew at each try until the move has arrived. The page of 800 went from first to fourth,
  // and the others moved up in their old order.
  await expect.poll(heights).toEqual([700, 600, 500, 800])
})
