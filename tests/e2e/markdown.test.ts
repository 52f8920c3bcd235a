/*
 * Drives a Markdown document through its source, the preview beside it and its page. The tests set
 * a file on the input, change it with keys or the mouse, and compare what another view shows or
 * which bytes are downloaded. Short texts reuse the name of the long file, so the source is still
 * found as the textbox notes.md. The restoring test also needs the browser's database, which has
 * to hold the work before the page is reloaded.
 */
import { expect } from 'vitest'
import { keptAfter } from './kept-work'
import { phone, test } from './open-page'

/**
 * The line ends are CRLF on purpose: the saved file is compared as a whole, so an editor that
 * turned them into LF would fail. The text ends with a line break, which puts the words typed at
 * its end on a line of their own.
 */
const chapters = Array.from({ length: 3000 }, (_, index) => `## Chapter ${index}\r\n\r\nWith $x^${index}$.\r\n`)
const text = `# Notes\r\n\r\n- [ ] tea\r\n\r\n${chapters.join('\r\n')}`
const file = { name: 'notes.md', mimeType: 'text/markdown', buffer: Buffer.from(text) }

test('a long Markdown file is read, changed and saved', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  await page.locator('input[type=file]').first().setInputFiles(file)
  await page.locator('article h1').getByText('Notes').waitFor()
  await page.locator('article math').first().waitFor()

  await page.getByRole('checkbox', { name: 'tea' }).check()
  await page.getByRole('textbox', { name: 'notes.md' }).focus()
  await page.keyboard.press('Control+End')
  await page.keyboard.type('The end')
  await page.locator('article').getByText('The end').waitFor()

  const download = page.waitForEvent('download')
  await page.keyboard.press('Control+s')
  const chunks: Buffer[] = []
  for await (const chunk of await (await download).createReadStream()) chunks.push(chunk as Buffer)
  // The text has a single [ ], so the file may differ in that one mark and in the words at its
  // end.
  expect(Buffer.concat(chunks).toString()).toBe(`${text.replace('[ ]', '[x]')}The end`)
})

test('a restored text is written on where it begins, as when it was opened', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  const source = page.getByRole('textbox', { name: 'notes.md' })
  const short = { ...file, buffer: Buffer.from('tea\n\nmilk\n') }
  await page.locator('input[type=file]').first().setInputFiles(short)
  await source.focus()
  await page.keyboard.type('Green ')
  // Without a snapshot in the database, the reload would leave nothing to restore. The moment 0
  // accepts any snapshot, since lastKept gives 0 when there is none.
  await keptAfter(page, 'snapshots', 0)
  await page.reload()
  await page.locator('input[type=file]').first().setInputFiles(short)
  await page.getByRole('button', { name: 'Restore', exact: true }).click()
  await page.locator('article').getByText('Green tea').waitFor()
  // The caret has to be at the start again. Had it stayed behind the restored words, the result
  // would be "Green Hot tea".
  await source.focus()
  await page.keyboard.type('Hot ')
  await page.locator('article').getByText('Hot Green tea').waitFor()
})

test('who presses the page before it has come and types finds the words there', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  // The promise runs its function at once, so load already is the resolver when the route is set
  // up.
  let load = () => {}
  const isLoading = new Promise<void>((resolve) => (load = resolve))
  // Holds back the page view's script until load is called, so the click and the letters come
  // while the view is still missing.
  await page.route(/MarkdownWordView.*js/, async (route) => {
    await isLoading
    await route.continue()
  })
  await page
    .locator('input[type=file]')
    .first()
    .setInputFiles({ ...file, buffer: Buffer.from('tea\n') })
  await page.getByRole('tab', { name: 'Page' }).click()
  await page.mouse.click(700, 450)
  await page.keyboard.type('Green ')
  load()
  await page.getByRole('textbox', { name: 'Document text' }).getByText('Green tea').waitFor()
})

test('words marked in the preview end at its edge, not in the source beside it', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  const short = { ...file, buffer: Buffer.from('green tea\n\nwhole milk\n') }
  await page.locator('input[type=file]').first().setInputFiles(short)
  // The drag begins 40 pixels into the words, goes left inside them and ends 200 pixels before
  // their start, over the source.
  const { x, y, height } = (await page.locator('article').getByText('whole milk').boundingBox())!
  await page.mouse.move(x + 40, y + height / 2)
  await page.mouse.down()
  await page.mouse.move(x + 20, y + height / 2)
  await page.mouse.move(x - 200, y + height / 2, { steps: 5 })
  await page.mouse.up()
  await expect.poll(() => page.evaluate(() => getSelection()!.toString())).toMatch(/^whole/)
  // The letter replaces what is selected. "green tea" must survive in the source, which shows that
  // the selection didn't reach into it.
  await page.keyboard.type('x')
  await expect.poll(() => page.getByRole('textbox', { name: 'notes.md' }).innerText()).toContain('green tea')
  await page.getByText('All changes saved').waitFor()
})

test('a phone shows the page first, and its source to edit', async ({ openPage }) => {
  const page = await openPage({ ...phone, locale: 'en' })
  await page.locator('input[type=file]').first().setInputFiles(file)
  await page.locator('article h1').getByText('Notes').waitFor()
  // On a phone the tick box can't be used until editing begins.
  await expect.poll(() => page.getByRole('checkbox', { name: 'tea' }).isDisabled()).toBe(true)
  await page.getByRole('button', { name: 'Edit document' }).click()
  await page.getByRole('textbox', { name: 'notes.md' }).waitFor()
})

test('a Markdown file is written on its page, and only what was changed is new', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  // Uses spellings that a writer of Markdown could easily normalize: an underlined heading, __ for
  // bold, * for bullets and a link by reference. A rewritten line would show in the comparison
  // below.
  const trip = 'Trip\n====\n\nSome __old__ ways.\n\n* tea\n* [ ] milk\n\n[ref]: https://a.b\n\nThe *end* [here][ref].\n'
  const buffer = Buffer.from(trip)
  await page.locator('input[type=file]').first().setInputFiles({ name: 'trip.md', mimeType: 'text/markdown', buffer })
  await page.locator('article h1').getByText('Trip').waitFor()
  await page.getByText('Page', { exact: true }).click()
  // One types there at once.
  await page.locator('.vornix-markdown-word [contenteditable="true"]:focus').waitFor()
  await page.locator('.qrn-kit-docx-word-paragraph', { hasText: 'milk' }).click()
  await page.keyboard.press('End')
  await page.keyboard.type(' and honey')
  await page.keyboard.press('Enter')
  await page.keyboard.type('a *star*')
  await page.locator('.qrn-kit-docx-word-paragraph', { hasText: 'star' }).waitFor()

  // Begins to wait before the press, as a download that starts at once would otherwise be missed.
  const saved = async (press: () => Promise<unknown>) => {
    const download = page.waitForEvent('download')
    await press()
    const chunks: Buffer[] = []
    for await (const chunk of await (await download).createReadStream()) chunks.push(chunk as Buffer)
    return Buffer.concat(chunks)
  }
  const written = await saved(() => page.keyboard.press('Control+s'))
  // Enter continues the list with an open tick box. Stars typed on the page are plain characters,
  // so they are escaped in the file instead of making "star" italic.
  expect(written.toString()).toBe(trip.replace('milk', String.raw`milk and honey` + '\n* [ ] a \\*star\\*'))

  await page.getByRole('button', { name: 'Export' }).click()
  const pdf = await saved(() => page.getByRole('menu').getByText('PDF', { exact: true }).click())
  expect(pdf.subarray(0, 5).toString()).toBe('%PDF-')
})
