/*
 * Tries the editors inside two host pages. The first test takes a new document of each kind
 * through a change and a save in one page, watching what the host hears and keeps, then reopens a
 * kept file and opens a book. The second mounts one editor in a modal dialog, under host styles
 * and a dark colour preference, and checks its look, its keys and its events. `writers` holds the
 * step that differs by kind, and the order of its keys is also the expected order of the kept
 * files.
 */
import type { Page } from 'playwright'
import { expect } from 'vitest'
import { createZipEntry, writeZip } from '@/ooxml'
import { test } from './open-page'

const stateOf = (page: Page) => page.locator('header output').first()

/** How somebody changes a new document of each kind. */
const writers: Readonly<Record<string, (page: Page) => Promise<unknown>>> = {
  // This single letter is what the first test looks for when it opens the kept document again.
  docx: (page) => page.keyboard.type('S'),
  xlsx: async (page) => {
    await page.keyboard.type('7')
    await page.keyboard.press('Enter')
  },
  pptx: async (page) => {
    await page.locator('[data-prompt="Click to add title"]').last().click()
    await page.keyboard.type('S')
    await page.keyboard.press('Escape')
  },
  vsdx: (page) => page.locator('.qrn-kit-vsdx-editor__stencil-content button').nth(2).click(),
  md: (page) => page.keyboard.type('S'),
  txt: (page) => page.keyboard.type('S'),
  vornpad: async (page) => {
    // On a busy machine the pen rests where it went down, which opens the quick tools instead.
    for (let tries = 0; tries < 5 && (await stateOf(page).innerText()) !== 'changed'; tries++) {
      // Closes whatever the try before may have opened, so that each stroke starts afresh.
      await page.keyboard.press('Escape')
      await page.mouse.move(400, 500)
      // Both are sent without waiting for the first to finish, which keeps the pause between
      // touching down and moving short.
      await Promise.all([page.mouse.down(), page.mouse.move(600, 560, { steps: 4 })])
      await page.mouse.up()
      // Gives the state time to turn to 'changed' before the loop reads it; otherwise a stroke
      // that worked would be drawn again.
      await page.waitForTimeout(500)
    }
  },
}

/**
 * A very small EPUB: the container names `b.opf`, whose spine refers to item `a`, which the
 * manifest maps to `a.xhtml`, the one chapter.
 */
const book = {
  'META-INF/container.xml': '<container><rootfiles><rootfile full-path="b.opf"/></rootfiles></container>',
  'b.opf': `<package><metadata><title>The Fox</title></metadata><manifest>
    <item id="a" href="a.xhtml" media-type="application/xhtml+xml"/></manifest><spine><itemref idref="a"/></spine></package>`,
  'a.xhtml': '<html xmlns="http://www.w3.org/1999/xhtml"><body><p>Once upon a time.</p></body></html>',
}

test('a host shows an editor of each kind, hears of changes and keeps what is saved', async ({ openPage }) => {
  const page = await openPage({ example: true, locale: 'en-US', viewport: { width: 1500, height: 900 } })
  const heard = page.getByRole('list', { name: 'Heard' })
  const state = stateOf(page)
  const kept = page.getByRole('complementary').last().getByRole('button')
  for (const [ending, write] of Object.entries(writers)) {
    await page.getByRole('button', { name: ending, exact: true }).click()
    // For `md` the sign to go on is 'ready'; the other kinds are waited for until 'loaded'.
    await heard.getByText(ending === 'md' ? 'ready' : 'loaded').waitFor()
    await write(page)
    // The message names the kind, as a failure inside the loop would not otherwise tell which one
    // it was.
    await expect.poll(() => state.innerText(), { message: ending }).toBe('changed')
    await page.keyboard.press('Control+s')
    await heard.getByText(`save New.${ending}`).waitFor()
    await expect.poll(() => state.innerText(), { message: ending }).toBe('saved')
  }
  // One file for each kind, in the order saved: New.docx first, New.vornpad last.
  expect(await kept.allInnerTexts()).toEqual(Object.keys(writers).map((ending) => `New.${ending}`))
  // What the host kept opens again.
  await kept.first().click()
  // The first one kept is New.docx, so its only paragraph holds the typed 'S'.
  await expect.poll(() => page.locator('.qrn-kit-docx-word-paragraph').allInnerTexts()).toEqual(['S'])
  // A book has nothing that changes.
  const entries = Object.entries(book).map(([name, text]) => createZipEntry(name, new TextEncoder().encode(text)))
  const file = { name: 'fox.epub', mimeType: 'application/epub+zip', buffer: Buffer.from(writeZip(entries)) }
  await page.getByLabel('Open a file').setInputFiles(file)
  await heard.getByText('loaded').waitFor()
  // Empty, rather than the 'saved' left by the document before it.
  expect(await state.innerText()).toBe('')
})

test('an editor in the dialog of a host keeps its look, and hands over what is saved', async ({ openPage }) => {
  const page = await openPage({ embedding: true, locale: 'en', colorScheme: 'dark' })
  // The page's module sets `embed` when it runs, so its presence shows that the script is through.
  await page.waitForFunction(() => window.embed !== undefined)
  // Rules a host might well have, broad enough to hit the editor's own buttons and icons.
  await page.addStyleTag({
    content: 'button, main form button { background: red; padding: 20px } svg { max-width: 2px }',
  })
  // The mount point moves into the dialog before `embed` looks it up by its id, so the editor
  // starts inside an open modal dialog.
  await page.evaluate(async () => {
    const dialog = document.body.appendChild(document.createElement('dialog'))
    dialog.style.cssText = 'width: 90vw; height: 90vh'
    dialog.append(document.querySelector('#editor')!)
    dialog.showModal()
    window.host = await window.embed('docx', { locale: 'en-US', recoveryEnabled: false })
  })
  await expect.poll(() => page.evaluate(() => window.host.editor.ready!())).toBe(true)
  // The page says nothing of dark colours, so it stays light, and the editor goes by the page.
  const look = (selector: string, property: string) =>
    page.evaluate(
      ([name, wanted]) => getComputedStyle(document.querySelector(name!)!).getPropertyValue(wanted!),
      [selector, property],
    )
  expect(await look('html', 'color-scheme')).toBe('normal')
  expect(await look('[data-editor-shell]', '--qrn-kit-ui-surface')).toContain('#fff')

  await page.keyboard.type('Harbour')
  const button = page.getByRole('button', { name: 'Export' })
  // Fully transparent, so the host's red has not reached the button.
  expect(await button.evaluate((element) => getComputedStyle(element).backgroundColor)).toBe('rgba(0, 0, 0, 0)')
  await button.click()
  // A trial click makes all of Playwright's checks, among them that nothing covers the item, but
  // doesn't press. The menu stays open for the Escape below.
  await page.getByRole('menuitem', { name: 'PDF' }).click({ trial: true })
  // Escape is the editor's, also when it has nothing to close.
  for (let presses = 0; presses < 3; presses++) await page.keyboard.press('Escape')
  await expect.poll(() => page.getByRole('menuitem').count()).toBe(0)
  // The browser itself closes a modal dialog on Escape, unless the page holds the key back.
  expect(await page.evaluate(() => document.querySelector('dialog')!.open)).toBe(true)

  await page.keyboard.press('Control+s')
  const heard = () =>
    page.evaluate(() => window.host.events.filter(({ payload }) => payload[0] instanceof Blob).map(({ name }) => name))
  // Only events whose first value is a Blob count here, and their order is checked too: the model
  // is updated before 'saved' is told.
  await expect.poll(heard).toEqual(['update:modelValue', 'saved'])
  expect(await page.evaluate(() => window.host.editor.isDirty!())).toBe(false)
})
