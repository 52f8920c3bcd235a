/*
 * Writes, erases, selects and types in a handwritten notebook with pointer and keys, and judges
 * much of the result by the pixels of the paper's canvas. Points are given from the top left
 * corner of the viewport, both for drawing and for looking, so a stroke and the check of it can
 * share their numbers. Drawing may come later than the input, so checks for new ink are polled.
 * Where a test expects a blank place, it first waits for ink elsewhere that was drawn later.
 */
import type { Page } from 'playwright'
import { expect } from 'vitest'
import { test } from './open-page'

/** How much red that point of the page in view has. */
const redAt = (page: Page, x: number, y: number) =>
  page.locator('.vorn-notes__paper-canvas').evaluate(
    (canvas: HTMLCanvasElement, point) => {
      // The canvas may have more pixels than its box on the page. With 1600 pixels shown at a
      // width of 800, the scale is 2.
      const { left, top, width } = canvas.getBoundingClientRect()
      const viewport = canvas.closest('.vorn-notes__viewport')!.getBoundingClientRect()
      const scale = canvas.width / width
      // From the viewport to the page, then into the canvas. If the canvas begins 55 right of the
      // viewport, x 205 is 150 inside it, which at a scale of 2 is pixel 300. A canvas that is
      // scrolled or centred is covered by this too.
      const at = [viewport.left + point.x - left, viewport.top + point.y - top].map((value) =>
        Math.round(value * scale),
      )
      return canvas.getContext('2d')!.getImageData(at[0]!, at[1]!, 1, 1).data[0]!
    },
    { x, y },
  )
/**
 * Dark ink has little red and light paper has much, so 120 parts them. Ink that is red itself
 * doesn't count: #dc3658 has 220.
 */
const inkAt = async (page: Page, x: number, y: number) => (await redAt(page, x, y)) < 120

/** A new notebook, with the marker in hand. */
async function takeMarker(page: Page) {
  await page.getByRole('button', { name: 'Handwritten notes' }).click()
  await page.locator('.vorn-notes__paper-canvas').waitFor()
  await page.locator('[data-pen-style="marker"]').click()
}

/**
 * Both points are measured from the viewport's corner. Its box is read for each drag, so a
 * viewport that has moved meanwhile does no harm. The four steps matter for strokes and lassos:
 * from 105 to 305 the pointer passes 155, 205 and 255.
 */
async function drag(page: Page, from: readonly [number, number], to: readonly [number, number]) {
  const { x, y } = (await page.locator('.vorn-notes__viewport').boundingBox())!
  await page.mouse.move(x + from[0], y + from[1])
  // At once: a pen that rests where it went down opens the quick tools instead.
  await Promise.all([page.mouse.down(), page.mouse.move(x + to[0], y + to[1], { steps: 4 })])
  await page.mouse.up()
}

test('a new notebook is written, erased, saved and opened again', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  await takeMarker(page)
  await drag(page, [105, 105], [305, 105])
  await drag(page, [105, 205], [305, 205])
  // Looks at the middle of both strokes, one at height 105 and one at 205.
  const ink = async () => [await inkAt(page, 205, 105), await inkAt(page, 205, 205)]
  await expect.poll(ink).toEqual([true, true])

  await page.locator('.vorn-notes__pens [data-tool="eraser"]').click()
  // Crosses the second stroke alone: it goes from 185 to 225, and the first lies at 105.
  await drag(page, [205, 185], [205, 225])
  await expect.poll(ink).toEqual([true, false])
  await page.keyboard.press('Control+z')
  await expect.poll(ink).toEqual([true, true])
  await page.keyboard.press('Control+y')
  await expect.poll(ink).toEqual([true, false])

  const download = page.waitForEvent('download')
  await page.keyboard.press('Control+s')
  const chunks: Buffer[] = []
  for await (const chunk of await (await download).createReadStream()) chunks.push(chunk as Buffer)
  const again = await openPage({ locale: 'en' })
  // There is no type, so the notebook has to be recognized by its name or content.
  const file = { name: 'Trip.vornpad', mimeType: '', buffer: Buffer.concat(chunks) }
  await again.locator('input[type=file]').first().setInputFiles(file)
  // Counts over the whole canvas, so it doesn't matter where or how large the second page shows
  // the strokes.
  const darkPixels = () =>
    again.locator('.vorn-notes__paper-canvas').evaluate((canvas: HTMLCanvasElement) => {
      const { data } = canvas.getContext('2d')!.getImageData(0, 0, canvas.width, canvas.height)
      let count = 0
      // Before it is drawn, the canvas is see-through.
      for (let index = 0; index < data.length; index += 4) if (data[index + 3]! > 0 && data[index]! < 120) count++
      return count
    })
  await expect.poll(darkPixels).toBeGreaterThan(500)
  // The opened file shows one stroke. Undo has to bring back the erased one, so the steps are
  // saved with the notebook. Two strokes of the same length have about twice the ink: from 3000
  // pixels, the count has to pass 5400.
  const oneStroke = await darkPixels()
  await again.getByRole('button', { name: 'Undo' }).click()
  await expect.poll(darkPixels).toBeGreaterThan(oneStroke * 1.8)
})

test('who pauses with the pen down writes on, and what is typed right after a click is text, also after saving', async ({
  openPage,
}) => {
  const page = await openPage({ locale: 'en' })
  await takeMarker(page)
  const { x, y } = (await page.locator('.vorn-notes__viewport').boundingBox())!
  const quickTools = page.locator('.vorn-notes__pencil-menu')
  // The pen goes down and rests until the quick tools open. The move that follows belongs to the
  // same press: it has to close them and still draw the line.
  await page.mouse.move(x + 105, y + 105)
  await page.mouse.down()
  await quickTools.waitFor()
  await page.mouse.move(x + 305, y + 105, { steps: 4 })
  await quickTools.waitFor({ state: 'detached' })
  await page.mouse.up()
  await expect.poll(() => inkAt(page, 205, 105)).toBe(true)

  await page.getByRole('button', { name: 'Text', exact: true }).click()
  await page.mouse.click(x + 205, y + 205)
  // Typed without waiting for the text field, since the first letters after the click are the ones
  // that could get lost.
  await page.keyboard.type('Bring a ruler')
  const typed = () => page.locator('.vorn-notes__text-field').inputValue()
  await expect.poll(typed).toBe('Bring a ruler')
  const saved = page.waitForEvent('download')
  await page.keyboard.press('Control+s')
  await saved
  // Nothing is clicked after saving, so the field must have kept both its text and the focus.
  await page.keyboard.type(' or two')
  await expect.poll(typed).toBe('Bring a ruler or two')

  // A line that leaves the window takes the page along, and the pen still writes where it is.
  await page.keyboard.type(' and whatever else draws a line'.repeat(8))
  await page.keyboard.press('Escape')
  await page.locator('[data-pen-style="marker"]').click()
  await drag(page, [105, 305], [305, 305])
  await expect.poll(() => inkAt(page, 205, 305)).toBe(true)
})

test('a press that closes a panel leaves no ink, and a shape stays chosen when its button is pressed again', async ({
  openPage,
}) => {
  const page = await openPage({ locale: 'en' })
  await takeMarker(page)
  // This button exists while the panel is open, so it tells whether the panel is there.
  const colors = page.getByRole('button', { name: 'Close colors' })
  await page.getByRole('button', { name: 'More colors' }).click()
  await colors.waitFor()
  const { x, y } = (await page.locator('.vorn-notes__viewport').boundingBox())!
  // This press should close the panel and do no more. Whether it left a dot is looked up at the
  // end of the test, when later ink has been drawn.
  await page.mouse.click(x + 105, y + 305)
  await colors.waitFor({ state: 'detached' })

  const rectangle = page.getByRole('button', { name: 'Rectangle' })
  await rectangle.click()
  await drag(page, [105, 105], [205, 205])
  // The second press must not put the tool away. A rectangle from 255 to 355 has its upper edge at
  // (305, 105). A plain stroke between the same corners would pass (305, 155) and leave that point
  // blank.
  await rectangle.click()
  await drag(page, [255, 105], [355, 205])
  await expect.poll(() => inkAt(page, 305, 105)).toBe(true)
  expect(await inkAt(page, 105, 305)).toBe(false)
})

test('a pen that comes down beside a new tape writes on at once, a tap of it only ends the taping', async ({
  openPage,
}) => {
  const page = await openPage({ locale: 'en' })
  await takeMarker(page)
  const { x, y } = (await page.locator('.vorn-notes__viewport').boundingBox())!
  // Playwright's mouse can't pose as a pen, so the events go through the browser's debugging
  // protocol, which takes a pointer type and a force.
  const device = await page.context().newCDPSession(page)
  // Takes the x positions of one press, all at height 405. A single number is a tap, as the move
  // then stays where the pen went down; several make a stroke. Each call starts a new tape first,
  // and returns when Done has gone, which means that the taping is over.
  const write = async (...way: readonly number[]) => {
    const pen = { y: y + 405, button: 'left', buttons: 1, clickCount: 1, pointerType: 'pen', force: 0.5 } as const
    await page.getByRole('button', { name: 'Tape' }).click()
    await device.send('Input.dispatchMouseEvent', { ...pen, type: 'mousePressed', x: x + way[0]! })
    // Sent one at a time, because the order of the moves makes the line.
    for (const right of way) await device.send('Input.dispatchMouseEvent', { ...pen, type: 'mouseMoved', x: x + right })
    await device.send('Input.dispatchMouseEvent', { ...pen, type: 'mouseReleased', x: x + way.at(-1)!, force: 0 })
    await page.getByRole('button', { name: 'Done' }).waitFor({ state: 'detached' })
  }
  // The tap comes first and the stroke second. Once the stroke's ink is seen, the place of the tap
  // can be checked without polling.
  await write(505)
  await write(105, 205, 305)
  await expect.poll(() => inkAt(page, 205, 405)).toBe(true)
  expect(await inkAt(page, 505, 405)).toBe(false)
})

test('a colour that is chosen while a text is typed is for that text, and a double click opens it again', async ({
  openPage,
}) => {
  const page = await openPage({ locale: 'en' })
  await page.getByRole('button', { name: 'Handwritten notes' }).click()
  await page.getByRole('button', { name: 'Text', exact: true }).click()
  const { x, y } = (await page.locator('.vorn-notes__viewport').boundingBox())!
  const field = page.locator('.vorn-notes__text-field')
  // Browsers give an inline colour back as rgb(), which is why #dc3658 is expected as 220, 54, 88
  // and #2563eb as 37, 99, 235.
  const colorNow = () => field.evaluate((element) => element.style.color)
  for (const [typed, swatch, color] of [
    ['High', /#dc3658/, 'rgb(220, 54, 88)'],
    [' water', /#2563eb/, 'rgb(37, 99, 235)'],
  ] as const) {
    await page.mouse.click(x + 215, y + 210)
    await page.keyboard.type(typed)
    await page.getByRole('button', { name: swatch }).click()
    // Typed straight after the swatch was pressed: the colour button must not have ended the text
    // or kept the focus.
    await page.keyboard.type('!')
    await expect.poll(colorNow).toBe(color)
    await page.keyboard.press('Escape')
  }
  await page.getByRole('button', { name: 'Lasso' }).click()
  // The double click has to open the text for editing, with the colour that was chosen last.
  await page.mouse.dblclick(x + 250, y + 220)
  await expect.poll(() => field.inputValue()).toContain('!')
  await expect.poll(colorNow).toBe('rgb(37, 99, 235)')
})

test('a single letter is moved by its middle', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  await takeMarker(page)
  // A stroke of 10 pixels each way, so small that the handles of its selection lie close to its
  // middle.
  await drag(page, [205, 205], [215, 215])
  await page.getByRole('button', { name: 'Lasso' }).click()
  const { x, y } = (await page.locator('.vorn-notes__viewport').boundingBox())!
  await page.mouse.move(x + 180, y + 180)
  await page.mouse.down()
  // Leads the lasso once around the stroke, 25 pixels away from it on each side, and back to its
  // start.
  for (const [right, down] of [
    [240, 180],
    [240, 240],
    [180, 240],
    [180, 180],
  ] as const) {
    await page.mouse.move(x + right, y + down, { steps: 4 })
  }
  await page.mouse.up()
  const corners = page.locator('.vorn-notes__handle[data-corner]')
  // The distance between the first and the fourth corner handle. It is undefined while there are
  // fewer than four, which is why the first handle is awaited before measuring.
  const size = async () => {
    const [first, , , last] = await corners.evaluateAll((all) => all.map((one) => one.getBoundingClientRect()))
    return first && last && [last.x - first.x, last.y - first.y]
  }
  await corners.first().waitFor()
  const before = await size()
  // Takes hold in the middle of the stroke, from 205 to 215, and moves by 100 and 50, so its
  // middle should arrive at (310, 260). Had a handle been caught instead, the size would change.
  await drag(page, [210, 210], [310, 260])
  await expect.poll(() => inkAt(page, 310, 260)).toBe(true)
  await expect.poll(size).toEqual(before)
})

test('what is selected gets paler in its own colour, and its tools are beside the pens, not under them', async ({
  openPage,
}) => {
  const page = await openPage({ locale: 'en' })
  await takeMarker(page)
  const { height } = (await page.locator('.vorn-notes__viewport').boundingBox())!
  // A line over nearly the whole height and one far across make a selection that leaves its
  // toolbar little room.
  await drag(page, [105, 20], [105, height - 20])
  await drag(page, [105, 105], [905, 105])
  // Sets the pen to another colour than the strokes have, so that a mix-up of the two would show
  // below.
  await page.getByRole('button', { name: 'Ink color #dc3658' }).click()
  await page.keyboard.press('Control+a')
  const tools = page.getByRole('toolbar', { name: 'Selection' })
  // The trial click fails if something covers the button, and duplicates nothing.
  await tools.getByRole('button', { name: 'Duplicate' }).click({ trial: true })

  await page.getByRole('button', { name: 'More colors' }).click()
  await page.getByLabel('OPACITY value').fill('50')
  await page.keyboard.press('Enter')
  // At half opacity on white, a dark ink with 45 of red gives (45 + 255) / 2 = 150. Had the
  // strokes taken the pen's red, it would be (220 + 255) / 2, about 237, far outside 120 to 180.
  await expect.poll(async () => Math.abs((await redAt(page, 805, 105)) - 150)).toBeLessThan(30)
})

test('a lasso may begin beside the sheet, and a click there ends the selection', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  await takeMarker(page)
  await page.getByRole('button', { name: 'Add page' }).click()
  await page.getByRole('menuitem', { name: 'Add sheet' }).click()
  await page.getByText('2 of 2').waitFor()
  const { width, height } = (await page.locator('.vorn-notes__viewport').boundingBox())!
  // A short stroke across the middle of the view, which the lasso below can surround.
  await drag(page, [width / 2 - 30, 200], [width / 2 + 30, 200])
  await page.getByRole('button', { name: 'Lasso' }).click()
  const { x, y } = (await page.locator('.vorn-notes__viewport').boundingBox())!
  await page.mouse.move(x + 6, y + 6)
  await page.mouse.down()
  // Three sides are drawn and the pen is lifted at the lower left, so the way back to the start is
  // left for the lasso to close.
  for (const [right, down] of [
    [width - 20, 6],
    [width - 20, height - 150],
    [6, height - 150],
  ] as const) {
    await page.mouse.move(x + right, y + down, { steps: 4 })
  }
  await page.mouse.up()
  const tools = page.getByRole('toolbar', { name: 'Selection' })
  await tools.waitFor()
  // Six pixels from the left edge is beside the sheet, where there is nothing to select.
  await page.mouse.click(x + 6, y + 300)
  await tools.waitFor({ state: 'detached' })
})

test('ink may begin beside the sheet, and what stays there isn’t kept', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  await takeMarker(page)
  await page.getByRole('button', { name: 'Add page' }).click()
  await page.getByRole('menuitem', { name: 'Add sheet' }).click()
  await page.getByText('2 of 2').waitFor()
  const { width } = (await page.locator('.vorn-notes__viewport').boundingBox())!
  // Selected texts around the sheet aren't what the pen drags.
  await page.evaluate(() => getSelection()!.selectAllChildren(document.body))
  // Begins beside the sheet and ends 30 pixels past the middle, so the part on the sheet runs
  // through the point that is checked.
  await drag(page, [6, 200], [width / 2 + 30, 200])
  await expect.poll(() => inkAt(page, width / 2, 200)).toBe(true)
  // This one stays beside the sheet from end to end. It must not become a step of its own: the
  // single Undo below would then take it back, and the first stroke would stay.
  await drag(page, [6, 200], [6, 300])
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect.poll(() => inkAt(page, width / 2, 200)).toBe(false)
})

test('another page begins at its top, as near as the last one', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  await page.getByRole('button', { name: 'Handwritten notes' }).click()
  const viewport = page.locator('.vorn-notes__viewport')
  // Scrolls much further than any page goes; the browser stops at the end, and that position is
  // returned. Each poll scrolls again, so it also works while the page is still being laid out.
  const scrollDown = () => viewport.evaluate((element) => (element.scrollTo(0, 1e6), element.scrollTop))
  const top = () => viewport.evaluate((element) => element.scrollTop)
  await page.getByRole('button', { name: 'Add page' }).click()
  await page.getByRole('menuitem', { name: 'Add sheet' }).click()
  await page.getByText('2 of 2').waitFor()
  await page.getByRole('button', { name: 'View', exact: true }).click()
  await page.getByRole('button', { name: 'Fit width' }).click()
  // Makes sure that the page is taller than the view. Otherwise a position of 0 would prove
  // nothing later on.
  await expect.poll(scrollDown).toBeGreaterThan(100)
  await page.getByRole('button', { name: 'Add page' }).click()
  await page.getByRole('menuitem', { name: 'Add sheet' }).click()
  await page.getByText('3 of 3').waitFor()
  await expect.poll(top).toBe(0)
  // The new page can be scrolled as well, so it kept the width that was fitted. This also leaves
  // it at its end, from where the previous page has to begin at its top.
  await expect.poll(scrollDown).toBeGreaterThan(100)
  await page.getByRole('button', { name: 'Previous page' }).click()
  await expect.poll(top).toBe(0)
})

test('the page that is written on stays in view while others are added, deleted and moved', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  await page.getByRole('button', { name: 'Handwritten notes' }).click()
  const zoom = () => page.getByText(/\d+%/).innerText()
  let near = ''
  // The view is zoomed in on the second sheet and the value is noted. The third sheet ends the
  // loop before that, so the check after it sees whether adding a page kept the zoom.
  for (const count of [2, 3]) {
    await page.getByRole('button', { name: 'Add page' }).click()
    await page.getByRole('menuitem', { name: 'Add sheet' }).click()
    await page.getByText(`${count} of ${count}`).waitFor()
    if (count === 3) break
    const far = await zoom()
    await page.getByRole('button', { name: 'Zoom in' }).click()
    await expect.poll(zoom).not.toBe(far)
    near = await zoom()
  }
  await expect.poll(zoom).toBe(near)
  // Deletes the first page while the third is shown. The shown page stays and becomes 2 of 2.
  await page.getByRole('button', { name: 'Page options' }).first().click()
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await page.getByText('2 of 2').waitFor()
  const first = page.getByRole('button', { name: 'Page 1' })
  // Dropped near the upper edge of the first page, the second goes before it, so the shown page is
  // now 1 of 2.
  await page.getByRole('button', { name: 'Page 2' }).dragTo(first, { targetPosition: { x: 20, y: 4 } })
  await page.getByText('1 of 2').waitFor()
  await page.getByRole('button', { name: 'Page options' }).first().click()
  await page.getByRole('menuitem', { name: 'Duplicate' }).click()
  // The copy is shown after duplicating. Undo removes it and has to lead back to the page it was
  // made from.
  await page.getByText('2 of 3').waitFor()
  await page.keyboard.press('Control+z')
  await page.getByText('1 of 2').waitFor()
})

test('a copied picture is pasted', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  await page.getByRole('button', { name: 'Handwritten notes' }).click()
  // The paste event is built inside the page with its own data, so the system's clipboard and its
  // permissions play no part. It bubbles, so a listener further up gets it too.
  await page.locator('.vorn-notes__viewport').evaluate(async (paper) => {
    const canvas = new OffscreenCanvas(40, 40)
    canvas.getContext('2d')!.fillRect(0, 0, 40, 40)
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([await canvas.convertToBlob()], 'image.png', { type: 'image/png' }))
    paper.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  })
  await page.getByRole('button', { name: 'Place', exact: true }).click()
  const { width, height } = (await page.locator('.vorn-notes__viewport').boundingBox())!
  // The black square should land in the middle of the view, as nothing has moved it.
  await expect.poll(() => inkAt(page, width / 2, height / 2)).toBe(true)
})

test('pens that were put elsewhere are there again after a tape was placed', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  await page.getByRole('button', { name: 'Handwritten notes' }).click()
  const grip = page.getByRole('button', { name: 'Move drawing tools' })
  const height = async () => (await grip.boundingBox())!.y
  const before = await height()
  await grip.press('Shift+ArrowUp')
  // One press with Shift moves the tools up by 30 pixels, which sets them apart from where they
  // began.
  await expect.poll(height).toBe(before - 30)
  await page.getByRole('button', { name: 'Tape' }).click()
  await page.getByRole('button', { name: 'Done' }).click()
  // If the tools came back at their first place after the taping, the height would be the old one
  // again.
  await expect.poll(height).toBe(before - 30)
})
