/*
 * Drives the spreadsheet in a browser as a user would, with keys, mouse and taps, and checks what
 * the cells show. The workbook is exported by a session outside the page and handed to the file
 * input; for saving, the way is reversed, and the downloaded bytes are opened in a session again.
 * Since the page works asynchronously, most checks poll the text of a cell by its address or wait
 * for a cell with a given text.
 */
import { expect } from 'vitest'
import type { Page } from 'playwright'
import { newKernel, sessionOf } from '@/spreadsheet/session/session.fixture'
import { XlsxKernelSession } from '@/spreadsheet/session'
import { lastKept } from './kept-work'
import { phone, test } from './open-page'

/**
 * The prices differ from each other, so that a cell can be found by its exact text; the tests
 * count on 3 in B2 and 1 in B4.
 */
const prices = { A1: 'Item', B1: 'Price', A2: 'Tea', B2: 3, A3: 'Rice', B3: 4.5, A4: 'Salt', B4: 1 }

async function openWorkbook(page: Page): Promise<void> {
  const bytes = await sessionOf(prices).exportXlsx()
  const mimeType = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'
  await page
    .locator('input[type=file]')
    .first()
    .setInputFiles({ name: 'prices.xlsx', mimeType, buffer: Buffer.from(bytes) })
  // Setting the file returns before the sheet is drawn; a test that went on at once would act on
  // an empty page.
  await cell(page, 'Tea').waitFor()
}

/**
 * The exact match matters for numbers: without it, 3 would also find a cell that merely contains
 * that digit.
 */
const cell = (page: Page, text: string) => page.getByRole('gridcell', { name: text, exact: true }).first()

async function read(page: Page, address: string): Promise<string> {
  return page.locator(`[data-address="${address}"]`).first().innerText()
}

/** The workbook that a download holds. */
async function savedWorkbook(page: Page, act: () => Promise<unknown>): Promise<XlsxKernelSession> {
  // The wait begins before the action, as a download that starts at once would otherwise be
  // missed. It is awaited only afterwards.
  const download = page.waitForEvent('download')
  await act()
  const chunks: Buffer[] = []
  for await (const chunk of await (await download).createReadStream()) chunks.push(chunk as Buffer)
  // Reading the file back through a kernel checks what was really written, not what the page
  // displays.
  return XlsxKernelSession.open(newKernel(), new Uint8Array(Buffer.concat(chunks)))
}

test('a workbook is calculated, filled, formatted, undone, repeated and saved by keyboard and mouse', async ({
  openPage,
}) => {
  const page = await openPage({ locale: 'en' })
  await openWorkbook(page)

  // The formula is completed from the suggestions and points at its cells with the arrows.
  await cell(page, '3').click()
  // From B2, which holds the 3, to the empty C2. There Tab completes the function's name, and the
  // left arrow puts B2 into the formula: =SUMPRODUCT(B2,2) gives 6.
  await page.keyboard.press('ArrowRight')
  await page.keyboard.type('=SUMPR')
  await page.keyboard.press('Tab')
  await page.keyboard.press('ArrowLeft')
  await page.keyboard.type(',2)')
  await page.keyboard.press('Enter')
  await expect.poll(() => read(page, 'C2')).toBe('6')

  await cell(page, '6').click()
  const handle = (await page.locator('.qrn-kit-xlsx-fill-handle').boundingBox())!
  const target = (await page.locator('[data-address="B4"]').boundingBox())!
  await page.mouse.move(handle.x + handle.width / 2, handle.y + handle.height / 2)
  await page.mouse.down()
  // Moving in several steps makes the page see a drag instead of a jump. Filling down to row 4
  // adapts the reference, so C4 takes B4 and shows 1 × 2 = 2.
  await page.mouse.move(handle.x, target.y + target.height / 2, { steps: 4 })
  await page.mouse.up()
  await expect.poll(() => read(page, 'C4')).toBe('2')

  // The filled range is still selected, so bold applies to it. The row inserted at 2 then pushes
  // everything below down by one: what was in C4 is in C5.
  await page.keyboard.press('Control+b')
  await page.getByRole('rowheader', { name: '2', exact: true }).click({ button: 'right' })
  await page
    .getByRole('menuitem', { name: /Insert/ })
    .first()
    .click()
  await expect.poll(() => read(page, 'C5')).toBe('2')

  // Four changes are to be taken back: the formula, the filling, the bold type and the inserted
  // row. With them gone, no cell shows 6 and the price of salt is in B4 again.
  for (let step = 0; step < 4; step++) await page.keyboard.press('Control+z')
  await expect.poll(() => cell(page, '6').count()).toBe(0)
  await expect.poll(() => read(page, 'B4')).toBe('1')
  for (let step = 0; step < 4; step++) await page.keyboard.press('Control+y')
  await expect.poll(() => read(page, 'C5')).toBe('2')

  const saved = await savedWorkbook(page, () => page.keyboard.press('Control+s'))
  const [sheet] = saved.getSnapshot().workbook.worksheets
  // The inserted row has shifted the references as well, from B2 to B3 and from B4 to B5. Just the
  // listed properties are compared; others may be present.
  expect(sheet!.cells).toMatchObject({
    B3: { value: 3 },
    C3: { formula: '=SUMPRODUCT(B3,2)', style: { font: { bold: true } } },
    C5: { formula: '=SUMPRODUCT(B5,2)' },
  })
})

test('on a phone, a workbook outlives a reload in the middle of typing', async ({ openPage }) => {
  const page = await openPage({ ...phone, locale: 'en' })
  await openWorkbook(page)
  await page.getByRole('button', { name: 'Edit document' }).click()
  await cell(page, 'Tea').tap()
  await cell(page, 'Tea').tap()
  // Replaces the text of the cell being edited, commits it, and opens the next cell below for
  // editing, so that calls can follow one another and fill A2, A3 and so on.
  const enter = async (item: string) => {
    await page.keyboard.press('Control+a')
    await page.keyboard.type(item, { delay: 60 })
    await page.keyboard.press('Enter')
    await page.keyboard.press('F2')
  }
  await enter('Green tea')
  await enter('Brown rice')
  // Typing goes on until two drafts were written meanwhile: the first may have been begun before.
  for (let draft = 0; draft < 2; draft++) {
    const entered = Date.now()
    // Typing on between the checks keeps the sheet busy while the draft is written. The loop ends
    // once the last draft is younger than the moment noted above.
    while ((await lastKept(page, 'drafts')) <= entered) await enter('Salt from the sea')
  }
  // Left without Enter, so the reload hits a cell that is still being edited.
  await page.keyboard.type('Still in the making')
  await page.reload()

  await page.getByRole('button', { name: /^Open prices/ }).click()
  await cell(page, 'Green tea').waitFor()
  await expect.poll(() => read(page, 'A3')).toBe('Brown rice')
})

test('a file opened from the ribbon gets a tab of its own, and the workbook stays', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  await openWorkbook(page)
  await cell(page, 'Tea').dblclick()
  await page.keyboard.type(' and cake')
  await page.keyboard.press('Enter')
  const other = Buffer.from(await sessionOf({ A1: 'Other' }).exportXlsx())
  // Listening has to start before the click that opens the chooser.
  const choice = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'Open', exact: true }).first().click()
  await (await choice).setFiles({ name: 'other.xlsx', mimeType: '', buffer: other })
  await cell(page, 'Other').waitFor()
  await page.getByRole('tab', { name: /prices/ }).click()
  // The edit was never saved to a file, so finding it shows that the first workbook was kept open
  // with its changes.
  await cell(page, 'Tea and cake').waitFor()
})

test('what is typed while a new workbook still opens stands in its first cells', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  // Holds back the requests for the kernel by 800 milliseconds. The seven letters take about 210,
  // so they are typed before the workbook can be ready.
  await page.route(/xlsx-kernel/, async (route) => {
    await new Promise((resolve) => setTimeout(resolve, 800))
    await route.continue()
  })
  await page.getByRole('button', { name: /Workbook/ }).click()
  await page.keyboard.type('Tea', { delay: 30 })
  await page.keyboard.press('Enter')
  await page.keyboard.type('Rice', { delay: 30 })
  await page.keyboard.press('Enter')
  await expect.poll(() => read(page, 'A2')).toBe('Rice')
  await expect.poll(() => read(page, 'A1')).toBe('Tea')
})
