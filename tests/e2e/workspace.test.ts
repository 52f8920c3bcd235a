/*
 * Follows files through the workspace around the editors: opening, dropping, drafts, saving,
 * closing and windows side by side. Tests hand small text files to the page and watch the editor's
 * value, the status marks and the lists. Drafts are kept in the browser, which is why they can be
 * looked for after a reload or from a second window of the same context. The last test measures
 * instead what closed documents leave behind in memory.
 */
import { expect } from 'vitest'
import type { Page } from 'playwright'
import { lastKept } from './kept-work'
import { phone, test } from './open-page'

const textFile = (name: string, text = name) => ({ name, mimeType: 'text/plain', buffer: Buffer.from(text) })

/** Lets files fall on the page, as from the desktop. */
async function drop(page: Page, ...files: { name: string; text: string }[]) {
  await page.evaluate((given) => {
    const dataTransfer = new DataTransfer()
    for (const { name, text } of given) dataTransfer.items.add(new File([text], name, { type: 'text/plain' }))
    // A real drag sends `dragover` before `drop`, and both carry the same files here. The events
    // bubble from `main`, so a listener further up gets them as well.
    for (const type of ['dragover', 'drop']) {
      document
        .querySelector('main')!
        .dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer }))
    }
  }, files)
}

test('on a phone, work outlives a reload in the middle of typing', async ({ openPage }) => {
  const page = await openPage({ ...phone, plainText: true, locale: 'zh-CN' })
  await page.locator('input[type=file]').setInputFiles([textFile('one.txt'), textFile('two.txt')])
  await page.getByRole('textbox', { name: 'two.txt' }).waitFor()
  await page.getByRole('button', { name: '返回' }).click()
  await drop(page, { name: 'three.txt', text: 'Third' })

  const editor = page.getByRole('textbox', { name: 'three.txt' })
  await expect.poll(() => editor.inputValue()).toBe('Third')
  await page.getByRole('button', { name: '编辑文档' }).click()
  await editor.focus()
  await page.keyboard.press('End')
  await page.keyboard.type(' and something', { delay: 40 })
  const written = Date.now()
  // Typing never pauses, so that only a draft written meanwhile can help.
  while ((await lastKept(page, 'drafts')) <= written) await page.keyboard.type(' more', { delay: 40 })
  await page.reload()

  const files = page.getByRole('list').getByRole('button', { name: /^打开 / })
  await files.nth(2).waitFor()
  // The file that was opened last comes first.
  expect(await files.allTextContents()).toEqual([
    expect.stringContaining('three'),
    expect.stringContaining('two'),
    expect.stringContaining('one'),
  ])
  await files.first().click()
  // Only the beginning is certain, since the draft may stop anywhere in the words that were typed
  // last.
  await expect.poll(() => editor.inputValue()).toMatch(/^Third and some/)
})

test('on the desktop, unsaved work is marked, saved as a copy and never lost without a question', async ({
  openPage,
}) => {
  const page = await openPage({ plainText: true, locale: 'en' })
  await page.locator('input[type=file]').setInputFiles(textFile('letter.txt', 'Dear'))
  const editor = page.getByRole('textbox', { name: 'letter.txt' })
  await expect.poll(() => editor.inputValue()).toBe('Dear')
  const mark = page.getByRole('img', { name: 'Unsaved changes' })
  expect(await mark.count()).toBe(0)
  await editor.press('End')
  await editor.pressSequentially(' Ada')
  await mark.waitFor()

  const closeButton = page.getByRole('button', { name: 'Close letter' })
  await closeButton.click()
  const question = page.getByRole('alertdialog').or(page.getByRole('dialog'))
  // Cancelling has to leave both the document and its text as they were.
  await question.getByRole('button', { name: 'Cancel' }).click()
  await expect.poll(() => editor.inputValue()).toBe('Dear Ada')

  // Set up before the keys are pressed, so that the download can't slip by unseen.
  const download = page.waitForEvent('download')
  await editor.press('Control+s')
  expect((await download).suggestedFilename()).toBe('letter.txt')
  expect(await readText(await (await download).createReadStream())).toBe('Dear Ada')
  await mark.waitFor({ state: 'detached' })
  // Once saved, closing needs no answer: the editor goes away although the test clicks no dialog.
  await closeButton.click()
  await editor.waitFor({ state: 'detached' })

  // It comes back from the list with its last words.
  await page
    .getByRole('button', { name: /^letter/ })
    .first()
    .click()
  await expect.poll(() => editor.inputValue()).toBe('Dear Ada')
})

async function readText(stream: AsyncIterable<Buffer>): Promise<string> {
  const pieces: Buffer[] = []
  for await (const piece of stream) pieces.push(piece)
  // The pieces are joined before decoding, because a character may be cut between two of them.
  return Buffer.concat(pieces).toString()
}

test('files without an editor are named, others are converted', async ({ openPage }) => {
  const page = await openPage({ plainText: true, locale: 'en' })
  const input = page.locator('input[type=file]')
  const message = page.getByRole('alert')
  // This type is known by name but has no editor in this setup, so the message names it. The next
  // file's type isn't known at all and gets a different message.
  await input.setInputFiles(textFile('budget.xlsx'))
  await expect.poll(() => message.textContent()).toContain('Excel workbook')
  await input.setInputFiles({ name: 'thing.unknown', mimeType: 'application/x-unknown', buffer: Buffer.from([1]) })
  await expect.poll(() => message.textContent()).toContain('not supported')
  await input.setInputFiles({ ...textFile('server.log', 'line'), mimeType: 'application/x-log' })
  // The converted file opens under a new ending, "server.txt" for "server.log", and with a line
  // that the conversion put before the text.
  await expect.poll(() => page.getByRole('textbox', { name: 'server.txt' }).inputValue()).toBe('From a log:\nline')
})

test('a picture that is dragged within the page is no file to open', async ({ openPage }) => {
  const page = await openPage({ plainText: true, locale: 'en' })
  // Not awaited yet: the promise settles only when the drag below is over.
  const end = page.getByRole('main').evaluate(async (main) => {
    const picture = new Image(60, 60)
    picture.alt = 'Own'
    picture.src = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg"/>')}`
    picture.style.cssText = 'position: fixed; left: 300px; top: 300px; z-index: 9'
    await picture.decode()
    main.append(picture)
    return new Promise((resolve) => {
      // A drop comes before the end of a drag, so the first event tells whether the page accepted
      // the picture. Listening in the capture phase hears it even if a handler further down stops
      // it.
      for (const type of ['drop', 'dragend']) addEventListener(type, () => resolve(type), true)
    })
  })
  await page.getByAltText('Own').waitFor()
  // Playwright's own mouse would take the drag over, and pass no files.
  const devTools = await page.context().newCDPSession(page)
  const press = (type: 'mouseMoved' | 'mousePressed' | 'mouseReleased', at: number) =>
    devTools.send('Input.dispatchMouseEvent', { type, x: at, y: at, button: 'left', buttons: 1, clickCount: 1 })
  // The picture covers 300 to 360 in both directions, so 330 hits its middle. The moves then go in
  // steps, because a drag starts only once the pressed mouse has travelled a little.
  await press('mousePressed', 330)
  for (const at of [340, 380, 450, 500]) await press('mouseMoved', at)
  await press('mouseReleased', 500)
  expect(await end).toBe('dragend')
})

test('a draft that is open in another window opens as a copy', async ({ openPage }) => {
  const first = await openPage({ ...phone, plainText: true, locale: 'en' })
  await first.locator('input[type=file]').setInputFiles(textFile('shared.txt'))
  const saved = first.getByRole('status').filter({ hasText: 'Saved' })
  // The draft has to be stored before the second window looks for it.
  await saved.waitFor()
  // A page of the same context shares the browser's storage, and so sees the same draft while the
  // first window still holds it.
  const second = await first.context().newPage()
  await second.goto(first.url())
  await second.getByRole('button', { name: 'Open shared.txt' }).click()
  await second.getByRole('textbox', { name: 'shared.txt' }).waitFor()
  await expect.poll(() => second.getByRole('alert').textContent()).toContain('This is a copy')
  await expect.poll(() => second.getByRole('status').filter({ hasText: 'Saved' }).count()).toBe(1)
  await second.getByRole('button', { name: 'Back' }).click()
  // The copy is a draft of its own, so the list now shows the original and the copy under the same
  // name.
  await expect.poll(() => second.getByRole('button', { name: 'Open shared.txt' }).count()).toBe(2)
})

test('closed documents are let go, with the dialogs that closing them took', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  const devTools = await page.context().newCDPSession(page)
  await devTools.send('Performance.enable')
  const countNodes = async () => {
    // Nodes that nothing refers to still count until they are collected, so the collection has to
    // come before the reading.
    await devTools.send('HeapProfiler.collectGarbage')
    const { metrics } = await devTools.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === 'Nodes')!.value
  }
  const lines = Array.from({ length: 300 }, (_, index) => `# Part ${index}`).join('\n\n')
  const openAndClose = async (name: string) => {
    await page.locator('input[type=file]').first().setInputFiles(textFile(name, lines))
    await page.locator('.cm-content').filter({ visible: true }).click()
    // The change makes closing ask its question, so the dialog's nodes are part of what is
    // measured.
    await page.keyboard.type('changed')
    await page.getByRole('button', { name: `Close ${name.split('.')[0]}` }).click()
    await page.getByRole('button', { name: 'Discard changes' }).click()
    // Waits until the editor has left the page, or the count could include a document that is
    // still closing.
    await expect.poll(() => page.locator('.cm-content').count()).toBe(0)
  }
  // The first round loads what is loaded once and stays, such as the editor's code and styles.
  // Counting only after it keeps that out of the comparison.
  await openAndClose('first.md')
  const before = await countNodes()
  for (const name of ['second.txt', 'third.md', 'fourth.txt', 'fifth.md']) await openAndClose(name)
  // Four more documents of 300 headings each may add fewer than 1000 nodes together. The count is
  // taken anew on each try, since some nodes are let go a little later.
  await expect.poll(countNodes).toBeLessThan(before + 1000)
})
