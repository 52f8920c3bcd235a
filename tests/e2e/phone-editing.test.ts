/*
 * Drives the workspace on a phone-sized page, from opening or creating a document through typing,
 * searching and commenting to leaving the editing mode. The tests share no state, since each gets
 * a page of its own from openPage, but the steps inside a test build on one another. Keyboard
 * input goes to whatever has the focus, so most typing comes after a wait for the focused element
 * or for the field itself. States that settle late are polled or waited for instead of being read
 * once.
 */
import { expect } from 'vitest'
import { phone, test } from './open-page'

test('on a phone a text is read, then edited with its commands in a sheet', async ({ openPage }) => {
  const page = await openPage({ ...phone, locale: 'en' })
  await page.locator('input[type=file]').setInputFiles({
    name: 'plan.md',
    mimeType: 'text/markdown',
    buffer: Buffer.from('# Plan\n\nFirst the harbour, then the harbour again.'),
  })
  await page.getByRole('heading', { name: 'Plan' }).waitFor()
  // A locator is looked up anew at each use, so this one serves both before the commands are
  // opened and after they are closed.
  const ribbon = page.getByRole('tablist').filter({ has: page.getByRole('tab', { name: 'Insert' }) })
  // isVisible answers at once without waiting. The heading has to be there first, or this would
  // pass on a page that is still loading.
  expect(await ribbon.isVisible()).toBe(false)

  await page.getByRole('button', { name: 'Edit document' }).click()
  const tools = page.getByRole('toolbar', { name: 'Editing tools' })
  await tools.getByRole('button', { name: 'Insert' }).click()
  // Asking for the selected tab shows that the button in the toolbar opens the commands at Insert,
  // and not merely at some tab.
  await page.getByRole('tab', { name: 'Insert', selected: true }).waitFor()

  await tools.getByRole('button', { name: 'Find' }).click()
  await ribbon.waitFor({ state: 'hidden' })
  await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toBe('INPUT')
  await page.keyboard.type('harbour')
  // The word stands twice in the paragraph and not in the heading, hence 2.
  await expect.poll(() => page.locator('[data-find-result]').count()).toBe(2)
  // The list gives way to the place that was chosen; a closed search leaves no empty bar.
  const list = page.getByRole('list', { name: 'Results' })
  // Without a box the height is undefined, which satisfies neither comparison below. Both polls
  // therefore need a list that is laid out: taller than 60 pixels while open, under 2 once it has
  // collapsed.
  const heightOfList = async () => (await list.boundingBox())?.height
  await expect.poll(heightOfList).toBeGreaterThan(60)
  await page.locator('[data-find-result]').last().click()
  await expect.poll(heightOfList).toBeLessThan(2)
  await page.getByRole('button', { name: 'Clear the search' }).click()
  await page.getByRole('search').waitFor({ state: 'hidden' })

  await page.getByRole('button', { name: 'Done editing' }).click()
  await page.getByRole('heading', { name: 'Plan' }).waitFor()
  // Detached is stricter than hidden: the toolbar has to be gone from the page when reading starts
  // again.
  await tools.waitFor({ state: 'detached' })

  // A tap on the text begins to write there.
  await page.getByText('First the harbour').click({ position: { x: 2, y: 8 } })
  await tools.waitFor()
  await page.keyboard.type('See: ')
  // The tap was near the left edge of the paragraph, so the caret belongs before "First". With the
  // caret anywhere else the typed words would split or follow the sentence, and this text would
  // not be found.
  await page.getByText('See: First the harbour').waitFor()
  await page.getByRole('button', { name: 'Done editing' }).click()

  // A new text takes the caret by itself.
  await page.getByRole('button', { name: 'Back' }).click()
  await page.getByRole('button', { name: 'New' }).click()
  await page.getByRole('button', { name: 'Markdown MD' }).click()
  await expect.poll(() => page.evaluate(() => document.activeElement?.getAttribute('contenteditable'))).toBe('true')
  await page.keyboard.type('Straight away')
  await page.getByText('Straight away').waitFor()
})

test('on a phone a tap below the text of a document goes on writing', async ({ openPage }) => {
  const page = await openPage({ ...phone, locale: 'en' })
  await page.getByRole('button', { name: 'New' }).click()
  await page.getByRole('button', { name: 'Document DOCX' }).click()
  await expect.poll(() => page.evaluate(() => document.activeElement?.getAttribute('contenteditable'))).toBe('true')
  await page.keyboard.type('One')
  await page.getByText('One').first().waitFor()
  // The second word is found as "One two" only if this tap keeps the focus in the text and leaves
  // the caret behind "One".
  await page.touchscreen.tap(200, 500)
  await page.keyboard.type(' two')
  await page.getByText('One two').first().waitFor()

  // A comment has the room of the commands by which it was begun.
  const tab = page.getByRole('tab', { name: 'Review' })
  // Names match as substrings unless exact is set, so a longer name that contains "Insert" would
  // match as well.
  await page.getByRole('button', { name: 'Insert', exact: true }).click()
  await tab.click()
  await page.getByRole('button', { name: 'New comment' }).click()
  await tab.waitFor({ state: 'hidden' })
  await page.keyboard.type('Why?')
  await page.getByRole('button', { name: 'Post' }).click()
  await page.getByRole('button', { name: 'Reply' }).waitFor()
})

test('on a phone what is still being typed stays when editing is done', async ({ openPage }) => {
  const page = await openPage({ ...phone, locale: 'en' })
  // Matches the whole name. The tap calls below work only in a browser context with touch, which
  // the phone settings have to provide.
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await button('New').tap()
  await page.getByRole('button', { name: 'Workbook XLSX' }).tap()
  // Nobody needs to tap a cell first.
  await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toBe('TEXTAREA')
  await page.keyboard.type('Quay')
  await page.keyboard.press('Enter')
  await page.getByRole('gridcell', { name: 'Quay' }).first().waitFor()
  await expect
    .poll(async () => {
      // The tap is inside the polled function, so it is repeated on the same spot until a text
      // area has the focus. A single tap could come before the grid is ready for it.
      await page.touchscreen.tap(250, 200)
      return page.evaluate(() => document.activeElement?.tagName)
    })
    .toBe('TEXTAREA')
  await page.keyboard.type('Harbour')
  // No Enter follows "Harbour", so the cell is still open here and leaving the editing mode has to
  // commit it.
  await button('Done editing').tap()
  await page.getByRole('gridcell', { name: 'Harbour' }).first().waitFor()

  await button('Back').tap()
  await button('New').tap()
  await page.getByRole('button', { name: 'Drawing VSDX' }).tap()
  await button('Insert').tap()
  await button('Text box').tap()
  const text = page.locator('.qrn-kit-vsdx-stage [contenteditable]')
  await text.waitFor()
  await page.keyboard.type('Harbour')
  await button('Done editing').tap()
  await text.waitFor({ state: 'detached' })
  await button('Edit document').tap()
  // This has to hit the text box made before. Its editor opening with "Harbour" shows that the
  // text was kept when editing ended in the middle of typing.
  await page.touchscreen.tap(195, 400)
  await text.waitFor()
  await expect.poll(() => text.innerText()).toBe('Harbour')
})

test('on a phone a text in a notebook is typed on while the draft is written', async ({ openPage }) => {
  const page = await openPage({ ...phone, locale: 'en' })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await button('New').tap()
  await page.getByRole('button', { name: 'Handwritten notes' }).tap()
  await button('More tools').tap()
  await button('Text').tap()
  const text = page.locator('.vorn-notes__text-field')
  await page.touchscreen.tap(60, 250)
  await expect.poll(() => text.count()).toBe(1)
  await page.keyboard.type('Harbour')
  await page.locator('[data-autosave-state="saved"]').waitFor()
  // Not awaited here: the observer has to watch while the test goes on typing, and waiting at once
  // would block the very input that starts the next save.
  const isKept = page.evaluate(
    () =>
      new Promise<void>((resolve) => {
        // Resolves when the state leaves "saving". Going from "saved" to "saving" reports the old
        // value "saved" and is passed over; the change after it reports "saving" and counts.
        const observer = new MutationObserver((changes) => {
          if (changes.some(({ oldValue }) => oldValue === 'saving')) resolve()
        })
        const status = document.querySelector('[data-autosave-state]')!
        observer.observe(status, { attributeFilter: ['data-autosave-state'], attributeOldValue: true })
      }),
  )
  // The first text is part of the page from now on, and the second one isn't yet.
  await page.touchscreen.tap(60, 450)
  await page.keyboard.type('Pier')
  await isKept
  // Typed after a save has run through. The field must have kept its focus and its content, so
  // that "Pier" becomes "Pier 7".
  await page.keyboard.type(' 7')
  await expect.poll(() => text.inputValue()).toBe('Pier 7')
  await button('More document actions').tap()
  // Listening starts before the tap, as a download that begins earlier would be missed.
  const download = page.waitForEvent('download')
  await page.getByText('Export as PDF').tap()
  expect((await download).suggestedFilename()).toBe('Notebook.pdf')
})

test('on a phone a plain text is searched, too', async ({ openPage }) => {
  const page = await openPage({ ...phone, locale: 'en' })
  const buffer = Buffer.from('The harbour opens.\n'.repeat(90) + 'The lighthouse is dark.\n')
  await page.locator('input[type=file]').setInputFiles({ name: 'port.log', mimeType: 'text/plain', buffer })
  await page.getByText('The harbour opens.').first().waitFor()
  await page.getByRole('button', { name: 'More document actions' }).click()
  await page.getByRole('button', { name: 'Find', exact: true }).click()
  await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toBe('INPUT')
  await page.keyboard.type('lighthouse')
  await page.keyboard.press('Enter')
  // CodeMirror gives this class to the current match and draws only the lines near the visible
  // part, so finding it also means that the editor has scrolled there.
  await page.locator('.cm-searchMatch-selected').waitFor()
})
