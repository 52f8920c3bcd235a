/*
 * Drives the PDF viewer and its editing tools in the built page, on a desktop, a phone and a
 * tablet. The tests make their documents with pdf-lib, hand them to the file input as bytes and
 * then act as a person would, by mouse, taps and keys. Most of them are one long sequence: the
 * page, selection or undo history that a step leaves behind is what the next step starts from. As
 * the page answers later than the action, results are mostly polled or waited for instead of being
 * read once.
 */
import { PDFDocument, PDFString, StandardFonts } from '@cantoo/pdf-lib'
import { expect } from 'vitest'
import { phone, test } from './open-page'

/**
 * Makes 40 pages, each with the number it has at first in its only line, so that a page can be
 * recognised after it was moved. "Chapter 1 of" occurs on one page only, as "Chapter 11 of"
 * doesn't contain it.
 */
async function report(): Promise<Buffer> {
  const pdf = await PDFDocument.create()
  const font = await pdf.embedFont(StandardFonts.Helvetica)
  for (let page = 1; page <= 40; page++) {
    pdf.addPage([400, 500]).drawText(`Chapter ${page} of the report`, { x: 40, y: 440, size: 18, font })
  }
  return Buffer.from(await pdf.save())
}

test('a PDF is read, searched and saved as it was', async ({ openPage }) => {
  // Kept until the end, where the saved copy is compared with it byte by byte.
  const buffer = await report()
  const page = await openPage({ locale: 'en' })
  await page
    .locator('input[type=file]')
    .first()
    .setInputFiles({ name: 'report.pdf', mimeType: 'application/pdf', buffer })
  await page.getByText('Page 1 of 40').waitFor()
  const line = page.locator('.qrn-kit-pdf-page-canvas__text-layer').getByText('Chapter 1 of')
  // The letters lie unseen over the picture: other programs get the words alone.
  const copied = await line.evaluate((piece) => {
    getSelection()!.selectAllChildren(piece)
    const clipboardData = new DataTransfer()
    piece.dispatchEvent(new ClipboardEvent('copy', { bubbles: true, cancelable: true, clipboardData }))
    getSelection()!.removeAllRanges()
    // Every type is listed with its data, so that an additional one, such as HTML with the styles
    // of the unseen letters, would fail the comparison below.
    return clipboardData.types.map((type) => [type, clipboardData.getData(type)])
  })
  expect(copied).toEqual([['text/plain', 'Chapter 1 of the report']])

  await page.getByPlaceholder('Find in document').fill('chapter 33')
  // The exact text is that of an entry in the list of results, not "Page 33 of 40". Waiting for it
  // makes sure that the search has its match before Enter is pressed.
  await page.getByText('Page 33', { exact: true }).waitFor()
  await page.keyboard.press('Enter')
  await page.getByText('Page 33 of 40').waitFor()
  await page.locator('.qrn-kit-pdf-page-canvas__search-highlight--current').waitFor()

  // The list follows the match.
  await page.getByPlaceholder('Find in document').fill('chapter')
  // The word stands once on each of the 40 pages.
  await expect.poll(() => page.locator('[data-find-result]').count()).toBe(40)
  // Going backwards from the current match may lead far down the list, so the list has to scroll
  // for the entry to be seen.
  await page.keyboard.press('Shift+Enter')
  // Compares places on the screen, since an entry that is scrolled out of the list bears
  // aria-current just the same. It runs in the page and can't use variables of the test.
  const isInList = (result: Element) => {
    const [{ top, bottom }, list] = [result.getBoundingClientRect(), result.closest('ul')!.getBoundingClientRect()]
    return top >= list.top && bottom <= list.bottom
  }
  await expect.poll(() => page.locator('[data-find-result][aria-current]').evaluate(isInList)).toBe(true)

  await page.getByRole('tab', { name: 'File', exact: true }).click()
  const download = page.waitForEvent('download')
  await page.getByRole('button', { name: 'Save a copy' }).click()
  const chunks: Buffer[] = []
  for await (const chunk of await (await download).createReadStream()) chunks.push(chunk as Buffer)
  expect(Buffer.concat(chunks).equals(buffer)).toBe(true)
})

test('whoever has read a PDF opens others without a connection', async ({ openPage }) => {
  const buffer = await report()
  // Without this option openPage reports that data is to be saved, to keep the page from fetching
  // ahead.
  const page = await openPage({ locale: 'en', fetchesAhead: true })
  const open = async (name: string) => {
    const file = { name: `${name}.pdf`, mimeType: 'application/pdf', buffer }
    await page.locator('input[type=file]').first().setInputFiles(file)
    await page.getByRole('tab', { name, selected: true }).waitFor()
    // Documents opened before show the same words in their hidden tabs, so only the visible ones
    // count.
    await page.getByText('Page 1 of 40').filter({ visible: true }).waitFor()
  }
  await open('spring')
  // From here on no request for the worker's script succeeds. The first document had to be opened
  // before, while it could still be fetched.
  await page.context().route(/pdf\.worker/, (route) => route.abort('internetdisconnected'))
  // A worker for the next one was loaded ahead.
  for (const name of ['summer', 'autumn', 'winter']) await open(name)
})

test('between two lines a selection stays where it was', async ({ openPage }) => {
  const pdf = await PDFDocument.create()
  const sheet = pdf.addPage([400, 500])
  const font = await pdf.embedFont(StandardFonts.Helvetica)
  const lines = ['First', 'Second', 'Third', 'Fourth'].map((word) => `${word} line`)
  // The baselines are at 440, 380, 320 and 260. At a size of 18 this leaves a wide empty strip
  // between two lines, which the pointer crosses below.
  for (const [at, line] of lines.entries()) sheet.drawText(line, { x: 40, y: 440 - at * 60, size: 18, font })
  // A link lies over the third line, which is selected like the others.
  const action = { Type: 'Action', S: 'URI', URI: PDFString.of('https://example.org') }
  // The rectangle encloses the third line, whose baseline is at 320. The address is made with
  // PDFString because pdf-lib turns a plain string into a name.
  const link = { Type: 'Annot', Subtype: 'Link', Rect: [40, 315, 118, 335], A: action }
  sheet.node.addAnnot(pdf.context.register(pdf.context.obj(link)))
  const buffer = Buffer.from(await pdf.save())
  const page = await openPage({ locale: 'en' })
  await page
    .locator('input[type=file]')
    .first()
    .setInputFiles({ name: 'lines.pdf', mimeType: 'application/pdf', buffer })
  const layer = page.locator('.qrn-kit-pdf-page-canvas__text-layer')
  const boxes = []
  // Measured once, in the order of the lines. The places hold for the whole test as long as the
  // scale is the same.
  for (const line of lines) boxes.push((await layer.getByText(line).boundingBox())!)
  const middle = ({ y, height }: { y: number; height: number }) => y + height / 2
  // Line breaks become single spaces, so that the expected text doesn't depend on how the lines
  // are separated.
  const selected = () => page.evaluate(() => getSelection()!.toString().replace(/\s+/g, ' '))

  const x = boxes[0]!.x
  // One pixel inside the line, to begin at its first letter; the right end below is one pixel
  // inside for the same reason.
  await page.mouse.move(x + 1, middle(boxes[0]!))
  await page.mouse.down()
  const right = x + boxes[1]!.width - 1
  await page.mouse.move(right, middle(boxes[1]!), { steps: 10 })
  await expect.poll(selected).toBe('First line Second line')
  // Halfway between the bottom of the second line and the top of the third, where no text is under
  // the pointer.
  const gap = (boxes[1]!.y + boxes[1]!.height + boxes[2]!.y) / 2
  await page.mouse.move(right, gap, { steps: 10 })
  // Checked again after the release, which mustn't change the selection either.
  await page.mouse.up()
  await expect.poll(selected).toBe('First line Second line')
  // Whoever has selected too little begins again at the same letter.
  await page.mouse.move(x + 1, middle(boxes[0]!))
  await page.mouse.down()
  await page.mouse.move(x + boxes[0]!.width - 1, middle(boxes[0]!), { steps: 10 })
  await page.mouse.up()
  await expect.poll(selected).toBe('First line')
  // The same point as before, which now lies within an existing selection: pressing there has to
  // start a new one.
  await page.mouse.move(x + 1, middle(boxes[0]!))
  await page.mouse.down()
  await page.mouse.move(right, middle(boxes[1]!), { steps: 10 })
  await page.mouse.up()
  await expect.poll(selected).toBe('First line Second line')

  // Drawing the page anew leaves it alone, too.
  const scale = () => layer.first().evaluate((one) => one.style.getPropertyValue('--total-scale-factor'))
  const before = await scale()
  await page.getByRole('slider', { name: 'Zoom' }).press('ArrowRight')
  // Waiting for the new scale comes first, as the selection would trivially be right before
  // anything was drawn anew.
  await expect.poll(scale).not.toBe(before)
  await expect.poll(selected).toBe('First line Second line')
  // Back to the former scale, because the places measured at the start are used again below.
  await page.getByRole('slider', { name: 'Zoom' }).press('ArrowLeft')
  await expect.poll(scale).toBe(before)

  // Beside a line it begins at the near end.
  const { x: left, width } = boxes[2]!
  // Pressed 15 pixels left of "Third line", the selection starts before the T, and dragging to the
  // gap after the fifth letter gives "Third". Pressed 15 pixels right of it, it starts at the end,
  // and the same gap gives " line".
  for (const [from, words] of [
    [left - 15, 'Third'],
    [left + width + 15, ' line'],
  ] as const) {
    await page.mouse.move(from, middle(boxes[2]!))
    await page.mouse.down()
    const gap = await layer.getByText('Third line').evaluate((piece) => {
      const range = document.createRange()
      // An empty range after five letters has no width, and its x is the border between "Third"
      // and the space.
      range.setStart(piece.firstChild!, 5)
      range.setEnd(piece.firstChild!, 5)
      return range.getBoundingClientRect().x
    })
    await page.mouse.move(gap, middle(boxes[2]!), { steps: 10 })
    await page.mouse.up()
    // Spaces are left as they are here, because the one before "line" is part of what is expected.
    await expect.poll(() => page.evaluate(() => getSelection()!.toString())).toBe(words)
  }
  // It ends there, too.
  for (const [from, to, words] of [
    [0, left - 15, 'First line Second line'],
    [3, left + width + 40, 'Fourth line'],
    [0, 5, 'First line Second line'],
  ] as const) {
    await page.mouse.move(from ? x + boxes[from]!.width - 1 : x + 1, middle(boxes[from]!))
    await page.mouse.down()
    // The pointer first enters the third line, so that the selection has grown into it, and leaves
    // it sideways afterwards. Left of the line it then ends before its first letter, and right of
    // it after its last: coming from above or from below, none of the third line remains.
    await page.mouse.move(x + 60, middle(boxes[2]!), { steps: 10 })
    await page.mouse.move(to, middle(boxes[2]!), { steps: 10 })
    await page.mouse.up()
    // Trimmed, since the break next to the third line may still be selected.
    await expect.poll(async () => (await selected()).trim()).toBe(words)
  }
})

test('on a phone a page that was moved is the one that is moved and turned next', async ({ openPage }) => {
  const page = await openPage({
    ...phone,
    locale: 'en',
    // The object is there before the scripts of the page run, as openPage calls this ahead of its
    // navigation.
    before: (opened) => opened.addInitScript('window.selkaHarmonyHost = { beginSave: () => "" }'),
  })
  await page
    .locator('input[type=file]')
    .first()
    .setInputFiles({ name: 'report.pdf', mimeType: 'application/pdf', buffer: await report() })
  await page.getByRole('button', { name: 'Edit document' }).click()
  await page.getByRole('button', { name: 'Pages', exact: true }).click()
  // It keeps its picture until it is drawn again.
  const drawn = page.locator('[data-page-number="1"] canvas[data-rendered="true"]')
  // Marks the canvas itself, to recognise it at its later places. The id, once set, stays, so even
  // a short time without a picture is found afterwards. Removing and restoring the attribute
  // within one task goes unnoticed, but nobody could see that either.
  await drawn.evaluate((canvas) => {
    const wasWhite = () => canvas.hasAttribute('data-rendered') || (canvas.id = 'was-white')
    new MutationObserver(wasWhite).observe(canvas, { attributeFilter: ['data-rendered'] })
    canvas.classList.add('first')
  })
  // Two moves take the first page to place 2 and then to place 3.
  for (const place of [2, 3]) {
    await page.getByRole('button', { name: 'Move page down' }).click()
    await page.getByText(`Page ${place} of 40`).waitFor()
    await page
      .locator(`[data-page-number="${place}"] .qrn-kit-pdf-page-canvas__text-layer`)
      .getByText('Chapter 1 of')
      .waitFor()
    // The marked canvas has to be at the new place: one that was made anew lacks the class, and
    // one that lost its picture has the id.
    await page.locator(`[data-page-number="${place}"] canvas.first:not(#was-white)`).waitFor()
  }
  // Taking it back leads back, too.
  await page.getByRole('button', { name: 'Undo' }).click()
  await page.getByText('Page 2 of 40').waitFor()
  // Whoever taps on moves it on.
  await page.getByRole('button', { name: 'Move page down' }).dblclick()
  await page.getByText('Page 4 of 40').waitFor()
  // A new page is there to be seen.
  await page.getByRole('button', { name: 'Insert empty page' }).click()
  await page.getByText('Page 5 of 41').waitFor()
  // So does whoever takes back several steps.
  await page.getByRole('button', { name: 'Undo' }).dblclick()
  await page.getByText('Page 3 of 40').waitFor()
  // Doing it again leads to where it is done, wherever it was taken back.
  const redo = page.getByRole('button', { name: 'Redo' })
  await redo.click()
  await page.getByText('Page 4 of 40').waitFor()
  // The page to which somebody was led counts for a moment, however they scroll.
  while (!(await page.getByText('Page 1 of 40').isVisible())) {
    for (const number of [2, 1]) {
      await page
        .locator(`[data-page-number="${number}"]`)
        .first()
        .evaluate((frame) => frame.scrollIntoView())
    }
  }
  // The viewer is at page 1 now, so page 3 can only appear because undoing leads there, as redoing
  // leads to page 4.
  await page.getByRole('button', { name: 'Undo' }).click()
  await page.getByText('Page 3 of 40').waitFor()
  await redo.click()
  await page.getByText('Page 4 of 40').waitFor()
})

test('on a phone, what was typed into a form stays when a note is written and taken back', async ({ openPage }) => {
  const pdf = await PDFDocument.create()
  const sheet = pdf.addPage([400, 500])
  pdf.getForm().createTextField('name').addToPage(sheet, { x: 40, y: 400, width: 200, height: 24 })
  pdf.getForm().createCheckBox('paid').addToPage(sheet, { x: 280, y: 400, width: 24, height: 24 })
  const buffer = Buffer.from(await pdf.save())
  const page = await openPage({
    ...phone,
    locale: 'en',
    before: (opened) => opened.addInitScript('window.selkaHarmonyHost = { beginSave: () => "" }'),
  })
  await page
    .locator('input[type=file]')
    .first()
    .setInputFiles({ name: 'form.pdf', mimeType: 'application/pdf', buffer })
  await page.getByRole('button', { name: 'Edit document' }).click()
  const field = page.getByRole('textbox', { name: 'name', exact: true })
  await page.getByRole('button', { name: 'Fill in form' }).last().click()
  await field.fill('Ada')
  // With everything selected, the next text replaces "Ada" as a single step.
  await field.press('Control+a')
  // At once: what is typed slowly is taken back in more than one step.
  await page.keyboard.insertText('Eva')
  await field.press('Control+z')
  await expect.poll(() => field.inputValue()).toBe('Ada')
  // By keys the last step goes first, too, wherever they are pressed.
  const tick = page.getByRole('checkbox', { name: 'paid' })
  await tick.check()
  // Pressed in the text field although the checkbox was changed last: the tick has to go and the
  // text has to stay.
  await field.press('Control+z')
  await expect.poll(() => tick.isChecked()).toBe(false)
  await expect.poll(() => field.inputValue()).toBe('Ada')

  // It stands on the page after the editing, too.
  await page.getByRole('button', { name: 'Done editing' }).click()
  await expect.poll(() => field.isDisabled()).toBe(true)
  await expect.poll(() => field.inputValue()).toBe('Ada')
  await page.getByRole('button', { name: 'Edit document' }).click()

  await page.getByRole('button', { name: 'Marks and notes' }).click()
  await page.getByRole('textbox', { name: 'Text of the note' }).fill('Checked')
  // It goes where the page was tapped, also onto a field.
  const target = page.locator('.qrn-kit-pdf-viewer__target')
  // How far the left edge of the target is from the middle of the field, which is where a click
  // lands when no position is given.
  const distance = async () => {
    const [place, box] = [await target.boundingBox(), await field.boundingBox()]
    return Math.abs(place!.x - box!.x - box!.width / 2)
  }
  await field.click()
  await expect.poll(distance).toBeLessThan(5)
  const sheetOnScreen = page.getByRole('region', { name: 'Page 1' })
  await sheetOnScreen.click({ position: { x: 280, y: 250 } })
  await page.getByRole('button', { name: 'Note', exact: true }).click()
  const note = page.getByRole('button', { name: 'Comment by Author' })
  await note.waitFor()
  const [place, corner] = [(await note.boundingBox())!, (await sheetOnScreen.boundingBox())!]
  // The page's corner is subtracted because the click was given relative to it. A tolerance of 40
  // pixels allows for the size of the note's symbol.
  expect(Math.abs(place.x - corner.x - 280)).toBeLessThan(40)
  expect(Math.abs(place.y - corner.y - 250)).toBeLessThan(40)
  await expect.poll(() => field.inputValue()).toBe('Ada')

  await page.getByRole('button', { name: 'Undo' }).click()
  await note.waitFor({ state: 'detached' })
  await expect.poll(() => field.inputValue()).toBe('Ada')

  const undo = page.getByRole('button', { name: 'Undo' })
  // Undoing and redoing may keep the viewer busy for a while. The next click waits until the mark
  // for that is gone.
  const isReady = () => page.locator('.vornix-pdf-phone:not([aria-busy])').waitFor()
  await isReady()
  // What was typed last goes first, and alone; then what was there before the note.
  await page.getByRole('button', { name: 'Redo' }).click()
  await note.waitFor()
  await isReady()
  await field.fill('Ada L.')
  // Three steps are on the stack: "Ada", the note and "Ada L.". Undoing the last gives "Ada",
  // undoing the note leaves "Ada" as it is, and undoing the first empties the field.
  for (const value of ['Ada', 'Ada', '']) {
    await undo.click()
    await isReady()
    await expect.poll(() => field.inputValue()).toBe(value)
  }
  await note.waitFor({ state: 'detached' })
  // Nothing may be left to undo, as the rounds below count on starting with an empty history.
  await expect.poll(() => undo.isEnabled()).toBe(false)

  // A signature that is still on its way gets there, too, and one that was only drawn.
  for (const isPlaced of [true, false]) {
    await page.getByRole('button', { name: 'Signature', exact: true }).click()
    // Many forms have a field for it.
    const { x, y } = (await field.boundingBox())!
    await page.mouse.click(x + 90, y + 10)
    // The place for the signature has to reach the height that was tapped, although the tap hit a
    // form field.
    await expect
      .poll(async () => {
        const { top, bottom } = await page
          .locator('.qrn-kit-pdf-viewer__target')
          .evaluate((target) => target.getBoundingClientRect())
        return top < y + 10 && bottom > y
      })
      .toBe(true)
    const pad = (await page.getByLabel('Sign here').boundingBox())!
    await page.mouse.move(pad.x + 30, pad.y + 60)
    await page.mouse.down()
    await page.mouse.move(pad.x + 200, pad.y + 30, { steps: 5 })
    await page.mouse.up()
    if (isPlaced) await page.getByRole('button', { name: 'Place on page' }).click()
    await page.getByRole('button', { name: 'Done editing' }).click()
    await page.getByRole('button', { name: 'Edit document' }).click()
    // The button is enabled again only when the signature has become a step of the document.
    await expect.poll(() => undo.isEnabled()).toBe(true)
    await undo.click()
    await isReady()
    // A single step has to take it back, which also leaves the history empty for the next round.
    await expect.poll(() => undo.isEnabled()).toBe(false)
  }
})

test('a selection that begins between the lines of a column keeps out of the other one', async ({ openPage }) => {
  const pdf = await PDFDocument.create()
  const sheet = pdf.addPage([400, 500])
  const font = await pdf.embedFont(StandardFonts.Helvetica)
  // The line of the other column is at 425, halfway between 440 and 410, so the gap between the
  // lines of the first column is at its height.
  const lines = { 'First line': [40, 440], 'Second line': [40, 410], 'Other column': [250, 425] }
  for (const [line, [x, y]] of Object.entries(lines)) sheet.drawText(line, { x: x!, y: y!, size: 18, font })
  const page = await openPage({ locale: 'en' })
  const file = { name: 'columns.pdf', mimeType: 'application/pdf', buffer: Buffer.from(await pdf.save()) }
  await page.locator('input[type=file]').first().setInputFiles(file)
  const layer = page.locator('.qrn-kit-pdf-page-canvas__text-layer')
  const boxOf = async (line: string) => (await layer.getByText(line).boundingBox())!
  const [first, second] = [await boxOf('First line'), await boxOf('Second line')]

  await page.mouse.move(first.x + 1, first.y + first.height / 2)
  await page.mouse.down()
  // Stops in the gap on the way, where the nearest text by height alone would be in the other
  // column.
  await page.mouse.move(first.x + 30, (first.y + first.height + second.y) / 2)
  await page.mouse.move(second.x + second.width - 1, second.y + second.height / 2, { steps: 5 })
  await page.mouse.up()
  const selected = () => page.evaluate(() => getSelection()!.toString().replace(/\s+/g, ' '))
  await expect.poll(selected).toBe('First line Second line')

  // The other column has a line at this height.
  await page.mouse.move(second.x - 2, second.y - 3)
  await page.mouse.down()
  await page.mouse.move(second.x + second.width - 1, second.y + second.height / 2, { steps: 5 })
  await page.mouse.up()
  await expect.poll(selected).toBe('Second line')
})

test("in a tablet's app PDFs are changed beside the ribbon, and fill the screen also when it is turned", async ({
  openPage,
}) => {
  const page = await openPage({
    viewport: { width: 1180, height: 820 },
    hasTouch: true,
    isMobile: true,
    locale: 'en',
    before: (opened) => opened.addInitScript('window.selkaHarmonyHost = { beginSave: () => "" }'),
  })
  // A new one is an empty sheet.
  await page.getByRole('button', { name: /^PDF/ }).first().click()
  // Waited for before closing, so that the new document has really been opened.
  await page.getByText('Page 1 of 1').waitFor()
  await page.getByRole('button', { name: 'Close Document' }).click()

  await page
    .locator('input[type=file]')
    .first()
    .setInputFiles({ name: 'report.pdf', mimeType: 'application/pdf', buffer: await report() })
  await page.getByText('Page 1 of 40').waitFor()
  await page.getByRole('button', { name: 'Pages', exact: true }).last().click()
  await page.getByRole('button', { name: 'Delete page' }).click()
  await page.getByText('Page 1 of 39').waitFor()

  // A note that isn't on the page yet is asked for before the document goes.
  await page.getByRole('button', { name: 'Marks and notes' }).click()
  const note = page.getByRole('textbox', { name: 'Text of the note' })
  await note.fill('Why?')
  await page.getByRole('button', { name: 'Close report' }).click()
  await page.getByRole('dialog').getByText('Why?').waitFor()
  // Escape leaves the document open with the note still in its box. It is emptied next, so that
  // closing at the end raises no question about it.
  await page.keyboard.press('Escape')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await note.fill('')
  await page.getByRole('button', { name: 'Marks and notes' }).click()

  await page.getByRole('button', { name: 'Fit width' }).last().click()
  const sheet = page.getByRole('region', { name: 'Page 1', exact: true })
  // What the width of the document's area leaves beside the sheet, on both sides together.
  const margin = () =>
    sheet.evaluate((one) => one.closest('[role=document]')!.clientWidth - one.getBoundingClientRect().width)
  await expect.poll(margin).toBeLessThan(60)
  // Letters are as sharp as at full size.
  const picture = sheet.locator('canvas[data-rendered="true"]')
  // True when the canvas is shown at another width than its pixels fill. At a ratio of 2, one of
  // 800 pixels has to be 400 wide.
  const isStretched = (canvas: Element) =>
    canvas.getBoundingClientRect().width !== (canvas as HTMLCanvasElement).width / devicePixelRatio
  await expect.poll(() => picture.evaluate(isStretched)).toBe(false)

  // So does a page that is turned; several columns stay beside one another when the list of pages makes room.
  const width = () => sheet.evaluate((one) => one.getBoundingClientRect().width)
  // Remembered to compare the width in several columns with it, and to find the same width again
  // in one column.
  const upright = await width()
  await page.getByRole('button', { name: 'Pages', exact: true }).last().click()
  // Two quarter turns: the sheet lies on its side after the first and is upright again after the
  // second, though upside down.
  for (const shape of ['wide', 'upright']) {
    await page.getByRole('button', { name: 'Turn right' }).click()
    const isWide = () => sheet.evaluate((one) => one.clientWidth > one.clientHeight)
    await expect.poll(isWide).toBe(shape === 'wide')
    // Between 20 and 60 pixels have to remain, so the sheet is fitted to the width again after
    // each turn.
    await expect.poll(async () => Math.abs((await margin()) - 40)).toBeLessThan(20)
  }
  await page.getByRole('button', { name: 'Pages', exact: true }).last().click()
  await page.getByRole('button', { name: 'Several columns' }).click()
  await expect.poll(width).toBeLessThan(upright / 2)
  // Pressed twice, so that the room for the sheets is as before when the single column returns.
  await page.getByRole('button', { name: 'Pages', exact: true }).first().click()
  await expect.poll(width).toBeLessThan(upright / 2)
  await page.getByRole('button', { name: 'Pages', exact: true }).first().click()
  await page.getByRole('button', { name: 'One column' }).click()
  // Exactly the old width, as the half turn has changed neither the sheet's proportions nor the
  // fit.
  await expect.poll(width).toBe(upright)

  await page.setViewportSize({ width: 820, height: 1180 })
  // With a margin below 60 as well, the area of the document is less than 680 of the 820 pixels
  // wide.
  await expect.poll(() => sheet.evaluate((one) => one.getBoundingClientRect().width)).toBeLessThan(620)
  await expect.poll(margin).toBeLessThan(60)

  // The change is kept by itself: no question keeps the document open.
  await page.locator('[data-dirty]').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Close report' }).click()
  await page
    .getByRole('button', { name: /^report/ })
    .first()
    .click()
  // Opened again from the start page, it has 39 pages: the deletion was kept.
  await page.getByText('Page 1 of 39').waitFor()
})
