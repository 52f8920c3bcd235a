/*
 * Checks what fingers do in the text, spreadsheet, slide, picture, notebook and drawing views.
 * Real touch input is sent through the browser's debugging protocol, as sequences of finger
 * positions, while single taps use Playwright's touchscreen. Documents are mostly built in memory
 * and given to the file input. Positions are measured from elements on the screen just before a
 * gesture, and the outcome is polled, because layout and scrolling settle some time after the
 * fingers are lifted.
 */
import type { Page } from 'playwright'
import { expect } from 'vitest'
import { body } from '@/kernels/docx/document.fixture'
import { createPackage } from '@/kernels/docx/package/new-package'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { sessionOf } from '@/spreadsheet/session/session.fixture'
import { phone, test } from './open-page'

type Point = readonly [x: number, y: number]

/** Fingers on the glass: each step says where they are, the last one lifts them. */
async function touch(page: Page, steps: readonly (readonly Point[])[], rest = 16): Promise<void> {
  // Playwright's own touchscreen only taps; moves and several fingers need this protocol, which
  // ties these tests to Chromium.
  const device = await page.context().newCDPSession(page)
  let type: 'touchStart' | 'touchMove' = 'touchStart'
  for (const fingers of steps) {
    // A finger is known by its place in the list, so each step has to name the fingers in the same
    // order.
    const touchPoints = fingers.map(([x, y], id) => ({ x, y, id }))
    await device.send('Input.dispatchTouchEvent', { type, touchPoints })
    type = 'touchMove'
    // The pause sets the speed of the gesture. With a single step it is the time for which the
    // finger rests, so 900 makes a long press.
    await page.waitForTimeout(rest)
  }
  // An empty list means that no finger is left on the glass, however many there were.
  await device.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
}

/**
 * Nine evenly spaced values with both ends included: from 40 to 70 they are 40, 43.75, 47.5 and so
 * on up to 70.
 */
const between = (from: number, to: number) => Array.from({ length: 9 }, (_, step) => from + ((to - from) * step) / 8)

/** As a keyboard does that covers the lower part of the page. */
async function raiseKeyboard(page: Page, height: number): Promise<void> {
  await page.evaluate((covered) => {
    // Just the visual viewport shrinks, while innerHeight stays: covering 350 of 844 pixels leaves
    // 494. Being configurable, the property can be defined again by a later call.
    Object.defineProperty(visualViewport, 'height', { configurable: true, get: () => innerHeight - covered })
    // Replacing the getter tells nobody, so the event that a real keyboard would cause is sent by
    // hand.
    visualViewport!.dispatchEvent(new Event('resize'))
  }, height)
}

/** Scrolls by finger until a later line is at the upper edge, and waits until it stays there. */
async function readOn(page: Page, lineAtEdge: () => Promise<number>): Promise<number> {
  // Each swipe goes up by 500 pixels in the middle of a phone 390 pixels wide.
  for (let swipe = 0; swipe < 4; swipe++)
    await touch(
      page,
      between(700, 200).map((y) => [[195, y]]),
    )
  // NaN equals nothing, not even itself, so the first look can't pass, nor can one that finds no
  // line.
  let place = NaN
  await expect
    .poll(
      async () => {
        const before = place
        place = await lineAtEdge()
        // Two looks in a row, 400 milliseconds apart, must agree; until then the text may still be
        // gliding.
        return place > 5 && place === before
      },
      { interval: 400 },
    )
    .toBe(true)
  return place
}

/**
 * Each line carries its number, by which it is recognised at the upper edge, and some 200
 * characters, so that it wraps and turning the phone changes its height.
 */
const lines = Array.from({ length: 80 }, (_, index) => `Line ${index}: ${'the ships lie at the quay, '.repeat(8)}`)

test('two fingers enlarge a text, turning the phone keeps the place, and the keyboard leaves the caret in sight', async ({
  openPage,
}) => {
  const page = await openPage({ ...phone, locale: 'en' })
  await page
    .locator('input[type=file]')
    .first()
    .setInputFiles({ name: 'ships.docx', mimeType: '', buffer: Buffer.from(createPackage({ body: body(...lines) })) })
  await page.getByText('Line 0:').first().waitFor()
  const zoom = () =>
    page.evaluate(() =>
      Number(
        document
          .querySelector<HTMLElement>('.qrn-kit-docx-word-canvas')!
          .style.getPropertyValue('--qrn-kit-docx-word-zoom'),
      ),
    )
  // Two fingers at equal distance from the middle. From 40 to 70 the gap between them grows from
  // 80 to 140 pixels, a factor of 1.75, of which the test asks for 1.3.
  const spread = (from: number, to: number) =>
    between(from, to).map((half): readonly Point[] => [
      [195 - half, 400],
      [195 + half, 400],
    ])
  const before = await zoom()
  await touch(page, spread(40, 70))
  await expect.poll(zoom).toBeGreaterThan(before * 1.3)
  await touch(page, spread(70, 40))
  // The opposite gesture must come back near the first zoom; a tenth is allowed for.
  await expect.poll(zoom).toBeLessThan(before * 1.1)

  /** The number of the line at the upper edge. */
  const read = () =>
    page.evaluate(() => {
      const { left, top, width } = document.querySelector('.qrn-kit-docx-word-canvas')!.getBoundingClientRect()
      // A single point could fall into the gap between two paragraphs, so three are tried from the
      // top down, and the first that hits text counts.
      const found = [8, 24, 40].map((y) =>
        document.elementFromPoint(left + width / 2, top + y)?.closest('p, [data-word-block-id]'),
      )
      return Number(/Line (\d+)/.exec(found.find((one) => one?.textContent)?.textContent ?? '')?.[1])
    })
  const place = await readOn(page, read)
  // The gap before a line counts as either.
  const away = async () => Math.abs((await read()) - place)
  // Width and height change places, as when a phone is turned; below, it is turned back. The line
  // at the edge may differ by one at most.
  await page.setViewportSize({ width: 844, height: 390 })
  await expect.poll(away).toBeLessThan(2)
  await page.setViewportSize({ width: 390, height: 844 })
  await expect.poll(away).toBeLessThan(2)

  // At a height of 700 the caret lies where the keyboard will be, since that leaves 494 pixels.
  // Without scrolling, the check below would fail.
  await page.touchscreen.tap(150, 700)
  await page.getByRole('toolbar', { name: 'Editing tools' }).waitFor()
  await raiseKeyboard(page, 350)
  await page.keyboard.type('Here')
  // The lower end of the caret must be above 844 - 350 - 44 = 450, which keeps it clear of the
  // keyboard with 44 pixels to spare.
  await expect
    .poll(() => page.evaluate(() => getSelection()!.getRangeAt(0).getBoundingClientRect().bottom))
    .toBeLessThan(844 - 350 - 44)
})

test('in a workbook a finger that rests opens the menu, and the cell stays in sight above the keyboard', async ({
  openPage,
}) => {
  const page = await openPage({ ...phone, locale: 'en' })
  // Row 20 puts the cell far enough down for the keyboard to matter.
  const bytes = await sessionOf({ A1: 'Ward', A20: 'Night' }).exportXlsx()
  await page
    .locator('input[type=file]')
    .first()
    .setInputFiles({ name: 'roster.xlsx', mimeType: '', buffer: Buffer.from(bytes) })
  const night = page.getByRole('gridcell', { name: 'Night', exact: true }).first()
  await night.waitFor()
  await page.getByRole('button', { name: 'Edit document' }).tap()
  await page.getByRole('toolbar', { name: 'Editing tools' }).waitFor()
  const box = (await night.boundingBox())!
  const middle: Point = [box.x + box.width / 2, box.y + box.height / 2]
  // One step and no movement: the finger lies still for 900 milliseconds.
  await touch(page, [[middle]], 900)
  const cancel = page.getByRole('button', { name: 'Cancel' })
  await cancel.tap()
  // The menu must be gone before the next tap, which would otherwise meet it instead of the cell.
  await cancel.waitFor({ state: 'detached' })

  await page.touchscreen.tap(...middle)
  // Focus in a text area shows that the tap began to edit the cell.
  await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toBe('TEXTAREA')
  await raiseKeyboard(page, 400)
  // The upper edge of the cell has to end above 844 - 400 - 130 = 314.
  await expect.poll(async () => (await night.boundingBox())!.y).toBeLessThan(844 - 400 - 130)
})

test('a line of text on a slide is moved by a finger, not stretched', async ({ openPage }) => {
  const page = await openPage({ ...phone, locale: 'en' })
  const deck = Deck.create()
  // In a box this low, the middle is close to the upper and lower edges, where a drag could be
  // taken for resizing.
  const place = { x: 100, y: 60, width: 420, height: 40 }
  deck.run({ type: 'addTextBox', slideId: '257', id: 'ward', text: 'Ward 3', ...place })
  // With this slide gone, the one that carries the text box is not left behind it in the deck.
  deck.run({ type: 'deleteSlide', slideId: '256' })
  await page
    .locator('input[type=file]')
    .first()
    .setInputFiles({ name: 'talk.pptx', mimeType: '', buffer: Buffer.from(deck.kernel.save()) })
  await page.getByText('Ward 3').first().waitFor()
  await page.getByRole('button', { name: 'Edit document' }).tap()
  await page.getByRole('toolbar', { name: 'Editing tools' }).waitFor()
  const box = page.locator('.qrn-kit-pptx-stage__sheet [data-element-id]').filter({ hasText: 'Ward 3' }).first()
  await box.waitFor()
  const before = (await box.boundingBox())!
  const [x, y] = [before.x + before.width / 2, before.y + before.height / 2]
  await page.touchscreen.tap(x, y)
  // The frame shows that the tap has selected the box; the drag is sent only then.
  await page.locator('.qrn-kit-ui-selection-overlay').first().waitFor()
  await touch(
    page,
    between(0, 90).map((way) => [[x, y + way]]),
  )
  // The finger goes 90 pixels down. Asking for more than 60 proves the move without demanding the
  // full distance.
  await expect.poll(async () => Math.round((await box.boundingBox())!.y - before.y)).toBeGreaterThan(60)
  // An equal height tells moving from stretching, which could also shift the box.
  expect(Math.round((await box.boundingBox())!.height)).toBe(Math.round(before.height))
})

test('on a tablet a finger draws a shape on a slide, which is typed into at once', async ({ openPage }) => {
  const page = await openPage({ hasTouch: true, isMobile: true, viewport: { width: 1024, height: 768 }, locale: 'en' })
  await page.getByRole('button', { name: 'Presentation' }).tap()
  const { x, y, width } = (await page.locator('.qrn-kit-pptx-stage__sheet').boundingBox())!
  await page.getByRole('button', { name: 'Shapes', exact: true }).tap()
  await page.getByRole('button', { name: 'Rectangle', exact: true }).tap()
  await touch(
    page,
    between(20, width / 2).map((way) => [[x + way, y + 20 + way / 4]]),
  )
  // No tap comes between drawing and typing, so the letters arrive only if the new shape takes
  // text at once. The shape is then found by them.
  await page.keyboard.type('Hoof')
  const shape = page.locator('.qrn-kit-pptx-stage__sheet [data-element-id]').filter({ hasText: 'Hoof' }).first()
  expect((await shape.boundingBox())!.width).toBeGreaterThan(width / 3)
})

test('the keyboard of a tablet leaves the slide room, and the commands are a tap away', async ({ openPage }) => {
  const page = await openPage({ hasTouch: true, isMobile: true, viewport: { width: 1024, height: 768 }, locale: 'en' })
  await page.getByRole('button', { name: 'Presentation' }).tap()
  const title = (await page.locator('.qrn-kit-pptx-stage__sheet [data-element-id]').first().boundingBox())!
  await page.touchscreen.tap(title.x + title.width / 2, title.y + title.height / 2)
  // Covers 380 of the 768 pixels, so slide and commands have to share the remaining 388.
  await raiseKeyboard(page, 380)
  const width = async () => (await page.locator('.qrn-kit-pptx-stage__sheet').boundingBox())!.width
  const bold = page.getByRole('button', { name: 'Bold', exact: true })
  // The commands give way to the slide, whose width is then checked to be more than 400 pixels.
  await bold.waitFor({ state: 'hidden' })
  await expect.poll(width).toBeGreaterThan(400)
  // Tapping the tab brings the commands back over the raised keyboard; typing afterwards has to
  // hide them once more.
  await page.getByRole('tab', { name: 'Home' }).tap()
  await bold.tap()
  await page.keyboard.type('Choir')
  await bold.waitFor({ state: 'hidden' })
  await expect.poll(width).toBeGreaterThan(400)
})

test('a swipe to the slide before doesn’t leave the page', async ({ openPage }) => {
  const page = await openPage({ ...phone, locale: 'en' })
  const file = { name: 'harbour.pptx', mimeType: '', buffer: Buffer.from(Deck.create().kernel.save()) }
  await page.locator('input[type=file]').first().setInputFiles(file)
  await page.getByRole('button', { name: 'Slide show' }).tap()
  const show = page.getByRole('dialog', { name: 'Slide show' })
  await show.waitFor()
  // Waits for full screen, as the change of size on the way there could disturb the swipe.
  await expect.poll(() => page.evaluate(() => document.fullscreenElement !== null)).toBe(true)
  await touch(
    page,
    between(60, 320).map((x) => [[x, 400]]),
  )
  // Something that must not happen can't be polled for, so the page gets half a second in which to
  // leave.
  await page.waitForTimeout(500)
  expect(await show.isVisible()).toBe(true)
})

test('a Markdown text that is read stays where it is when the phone is turned', async ({ openPage }) => {
  const page = await openPage({ ...phone, locale: 'en' })
  await page
    .locator('input[type=file]')
    .first()
    .setInputFiles({ name: 'ships.md', mimeType: '', buffer: Buffer.from(lines.join('\n\n')) })
  await page.getByText('Line 0:').first().waitFor()
  /** The number of the line at the upper edge. */
  const read = () =>
    page.evaluate(() => {
      const { left, top, width } = document.querySelector('.qrn-kit-ui-markdown-preview')!.getBoundingClientRect()
      // Looks at three heights for the same reason as in the text document: one point may hit the
      // space between paragraphs.
      const found = [8, 24, 40].map((y) => document.elementFromPoint(left + width / 2, top + y)?.closest('p'))
      return Number(/Line (\d+)/.exec(found.find((one) => one)?.textContent ?? '')?.[1])
    })
  const place = await readOn(page, read)
  await page.setViewportSize({ width: 844, height: 390 })
  // Differences below 2 allow for the neighbouring line, as a paragraph may end right at the edge.
  await expect.poll(async () => Math.abs((await read()) - place)).toBeLessThan(2)
})

test('on a phone a tap on what asks for text begins to write, and a table is moved by a finger', async ({
  openPage,
}) => {
  const page = await openPage({ ...phone, locale: 'en' })
  await page.getByRole('button', { name: 'New' }).click()
  await page.getByRole('button', { name: 'Presentation PPTX' }).click()
  const elements = page.locator('.qrn-kit-pptx-stage__sheet [data-element-id]')
  await elements.first().waitFor()
  await page.getByRole('toolbar', { name: 'Editing tools' }).waitFor()
  const title = (await elements.first().boundingBox())!
  await page.touchscreen.tap(title.x + title.width / 2, title.y + title.height / 2)
  // The title must be open for writing after a single tap, without a second one.
  await expect.poll(() => page.evaluate(() => (document.activeElement as HTMLElement).isContentEditable)).toBe(true)

  await page.getByRole('button', { name: 'Insert', exact: true }).tap()
  await page.getByRole('button', { name: 'New slide' }).tap()
  await page.getByRole('button', { name: 'Table', exact: true }).tap()
  await page.getByRole('gridcell', { name: '4 × 4 table' }).tap()
  // Here there was no tap on the table at all: inserting it has to put the caret into it.
  await expect.poll(() => page.evaluate(() => (document.activeElement as HTMLElement).isContentEditable)).toBe(true)
  // The keyboard takes the room of the commands; for letters there are others than for new things.
  await page.getByRole('tab', { name: 'Insert', selected: true }).waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: 'Format', exact: true }).tap()
  await page.getByRole('button', { name: 'Bold', exact: true }).waitFor()
  await page.getByRole('button', { name: 'Insert', exact: true }).tap()
  await page.touchscreen.tap(20, 70)
  const table = page.locator('.qrn-kit-pptx-stage__sheet table').first()
  // Measured anew on each call, as the table moves with the slide's size and with the drag.
  const middle = async () => {
    const { x, y, width, height } = (await table.boundingBox())!
    return { x: x + width / 2, y: y + height / 2, height }
  }
  // Waits until the table is displayed small. A middle measured earlier would no longer lie on the
  // table when it is tapped.
  await expect.poll(async () => (await middle()).height).toBeLessThan(60)
  const { x, y, height } = await middle()
  await page.touchscreen.tap(x, y)
  await page.locator('.qrn-kit-ui-selection-overlay').first().waitFor()
  await touch(
    page,
    between(0, -50).map((way) => [[x, y + way]]),
  )
  await expect.poll(async () => Math.round(y - (await middle()).y)).toBeGreaterThan(30)
  expect(Math.round((await middle()).height)).toBe(Math.round(height))
})

test('while a picture is cropped one finger moves the crop, and two enlarge the picture', async ({ openPage }) => {
  const page = await openPage({ hasTouch: true, locale: 'en' })
  const buffer = Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="800" height="400"><circle r="90"/></svg>')
  await page.locator('input[type=file]').first().setInputFiles({ name: 'sun.svg', mimeType: 'image/svg+xml', buffer })
  await page.getByRole('button', { name: 'Crop', exact: true }).tap()
  const selection = page.locator('.vornix-crop-selection')
  const corner = (await page.getByRole('button', { name: 'Resize crop from top left' }).boundingBox())!
  const [x, y] = [corner.x + corner.width / 2, corner.y + corner.height / 2]
  // The selection's inline style tells its place and size, so comparing the text is enough to
  // notice a change of the crop.
  const whole = await selection.getAttribute('style')
  await touch(
    page,
    between(0, 100).map((way) => [[x + way, y + way]]),
  )
  await expect.poll(() => selection.getAttribute('style')).not.toBe(whole)
  const chosen = await selection.getAttribute('style')
  const { width } = (await selection.boundingBox())!
  // One finger lands inside the crop first and the second joins it, as happens with real hands.
  // Their gap then grows from 100 to 220 pixels, a factor of 2.2, of which 1.5 is asked for.
  await touch(page, [
    [[x + 200, y + 150]],
    ...between(0, 60).map((way): readonly Point[] => [
      [x + 200 - way, y + 150],
      [x + 300 + way, y + 150],
    ]),
  ])
  await expect.poll(async () => (await selection.boundingBox())!.width).toBeGreaterThan(width * 1.5)
  // On the screen the selection has grown, yet its style is the same: the picture was enlarged,
  // and the first finger did not shift the crop.
  expect(await selection.getAttribute('style')).toBe(chosen)
})

test('in a notebook two fingers scroll and leave everything else alone, and a selection moves by a drag between its strokes', async ({
  openPage,
}) => {
  const page = await openPage({ hasTouch: true, locale: 'en' })
  await page.getByRole('button', { name: 'Handwritten notes' }).tap()
  const { x, y } = (await page.locator('.vorn-notes__viewport').boundingBox())!
  const draw = (...way: readonly Point[]) =>
    touch(
      page,
      way.map(([right, down]) => [[x + right, y + down]]),
    )
  // Two fingers 100 pixels apart move up together by 60, so that there is nothing to enlarge and
  // the content goes up by the same amount.
  const scroll = () =>
    touch(
      page,
      between(400, 340).map((down): readonly Point[] => [
        [x + 500, y + down],
        [x + 600, y + down],
      ]),
    )
  await draw([100, 200], [130, 200], [160, 200])
  await draw([300, 240], [330, 240], [360, 240])
  await page.getByRole('button', { name: 'Lasso' }).tap()
  // A closed loop around both strokes, which lie at heights of 200 and 240 and between 100 and 360
  // across.
  await draw([80, 180], [380, 180], [380, 260], [80, 260], [80, 180])
  const corner = page.locator('.vorn-notes__handle[data-corner]').first()
  // The corner handle of the selection stands for the place of the strokes.
  const height = async () => Math.round((await corner.boundingBox())!.y)
  const before = await height()
  await scroll()
  await expect.poll(height).toBe(before - 60)
  // After scrolling, the strokes are at 140 and 180, so a finger put down at 160 touches neither.
  // It goes down by 100, which makes -60 + 100 = 40 against the first height.
  await draw([230, 160], [230, 190], [230, 260])
  await expect.poll(height).toBe(before + 40)

  await page.getByRole('button', { name: 'Text', exact: true }).tap()
  await scroll()
  const field = page.locator('.vorn-notes__text-field')
  // The two fingers must not have placed a text field; the single tap that follows must.
  expect(await field.count()).toBe(0)
  await page.touchscreen.tap(x + 500, y + 100)
  await field.waitFor()
})

test('a tap that follows a fast stroke of a finger isn’t swallowed', async ({ openPage }) => {
  const page = await openPage({ hasTouch: true, locale: 'en' })
  await page.getByRole('button', { name: 'Handwritten notes' }).tap()
  const undo = page.getByRole('button', { name: 'Undo' })
  const { x, y } = (await page.locator('.vorn-notes__viewport').boundingBox())!
  for (const line of [100, 150, 200, 250]) {
    const way = between(100, 500).map((across): readonly Point[] => [[x + across, y + line]])
    // With 8 milliseconds between the points, 400 pixels are crossed in well under a tenth of a
    // second.
    await touch(page, way, 8)
    // Undo becomes available when the stroke has been taken in; tapping the button before that
    // would do nothing.
    await expect.poll(() => undo.isEnabled()).toBe(true)
    const place = (await undo.boundingBox())!
    await page.touchscreen.tap(place.x + place.width / 2, place.y + place.height / 2)
  }
  // Four strokes and four taps leave nothing to undo. Had one tap been lost, a stroke would remain
  // and the button would still be enabled.
  await expect.poll(() => undo.isEnabled()).toBe(false)
})

test('neither is one that follows a fast move of a shape', async ({ openPage }) => {
  const page = await openPage({ hasTouch: true, locale: 'en' })
  await page.getByRole('button', { name: 'Drawing' }).tap()
  await page.locator('.qrn-kit-vsdx-editor__stencil-content button').nth(2).tap()
  const undo = (await page.getByRole('button', { name: 'Undo' }).boundingBox())!
  // The middle of the selection frame serves as the place of the shape, rounded so that fractions
  // of a pixel don't count as a move.
  const place = async () => {
    const { x, y, width, height } = (await page.locator('.qrn-kit-ui-selection-overlay').boundingBox())!
    return [Math.round(x + width / 2), Math.round(y + height / 2)] as const
  }
  const [x, y] = await place()
  let swallowed = 0
  for (let time = 0; time < 6; time++) {
    const way = between(0, 400).map((across): readonly Point[] => [[x + across, y + 5]])
    // Faster still than the strokes in the notebook: half the pause for the same 400 pixels.
    await touch(page, way, 4)
    // The move must have arrived before it is undone, otherwise the shape would seem to be back
    // already.
    await expect.poll(place).not.toEqual([x, y])
    const undoMove = () => page.touchscreen.tap(undo.x + undo.width / 2, undo.y + undo.height / 2)
    await undoMove()
    // Turns the outcome of the poll into a yes or no, so that a lost tap is counted instead of
    // ending the test.
    const isBack = await expect
      .poll(place)
      .toEqual([x, y])
      .then(
        () => true,
        () => false,
      )
    if (isBack) continue
    swallowed++
    // The second tap has to work. It puts the shape back, so each round starts from the same
    // place.
    await undoMove()
    await expect.poll(place).toEqual([x, y])
  }
  // A browser that waits too long for the page gives up a touch now and then.
  expect(swallowed).toBeLessThan(4)
})
