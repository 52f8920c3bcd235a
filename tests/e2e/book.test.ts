/*
 * Builds a small EPUB book in memory and reads it in the page. One test checks that the place and
 * the bookmark outlast a reload, the other that keys lead through pages, chapters and contents.
 * Waiting for the page number after a key makes sure that one turn is done before the next step.
 */
import { expect } from 'vitest'
import { createZipEntry, writeZip } from '@/ooxml'
import { test } from './open-page'

/**
 * The sentence is repeated 60 times so that a chapter fills more than one page; the first test
 * turns to page 2 within the first.
 */
const chapter = (title: string) =>
  `<html xmlns="http://www.w3.org/1999/xhtml"><body><h1>${title}</h1>${'<p>Once upon a time there was a fox.</p>'.repeat(60)}</body></html>`
/**
 * The container names the package file, its spine sets the reading order One, Two, and the item
 * marked nav supplies the contents. Paths and ids must agree between these strings.
 */
const files = {
  'META-INF/container.xml': '<container><rootfiles><rootfile full-path="b.opf"/></rootfiles></container>',
  'b.opf': `<package><metadata><title>The Fox</title><language>en</language></metadata><manifest>
    <item id="a" href="a.xhtml" media-type="application/xhtml+xml"/><item id="b" href="b.xhtml" media-type="application/xhtml+xml"/>
    <item id="n" href="n.xhtml" properties="nav" media-type="application/xhtml+xml"/></manifest>
    <spine><itemref idref="a"/><itemref idref="b"/></spine></package>`,
  'n.xhtml': '<nav epub:type="toc"><ol><li><a href="a.xhtml">One</a></li><li><a href="b.xhtml">Two</a></li></ol></nav>',
  'a.xhtml': chapter('One'),
  'b.xhtml': chapter('Two'),
}
const entries = Object.entries(files).map(([name, text]) => createZipEntry(name, new TextEncoder().encode(text)))
const file = { name: 'fox.epub', mimeType: 'application/epub+zip', buffer: Buffer.from(writeZip(entries)) }

test('a book opens where it was left, with its bookmarks', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  const open = () => page.locator('input[type=file]').first().setInputFiles(file)
  await open()
  await page.getByText('Page 1 of').first().waitFor()
  await page.keyboard.press('ArrowRight')
  await page.getByText('Page 2 of').first().waitFor()
  await page.keyboard.press('Control+d')
  await page.getByRole('button', { name: 'Remove bookmark' }).waitFor()

  // A reload drops everything the page held in memory, so the place and the bookmark found
  // afterwards must have been stored.
  await page.reload()
  await open()
  await page.getByText('Page 2 of').first().waitFor()
  await page.getByRole('button', { name: 'Remove bookmark' }).waitFor()
  await page.getByRole('button', { name: /^Search/ }).click()
  await page.getByRole('searchbox').fill('two')
  await page.getByRole('button', { name: 'Two', exact: false }).last().click()
  await page.getByText('Page 1 of').first().waitFor()
  // Pages are counted anew in each chapter, so the number 1 alone would not tell Two from One.
  await page.locator('.vornix-epub-toolbar').getByText('Two').waitFor()
})

test('keys stay in the text from chapter to chapter, which are said, and F6 leads to the contents and back', async ({
  openPage,
}) => {
  const page = await openPage({ locale: 'en', viewport: { width: 1400, height: 900 } })
  await page.locator('input[type=file]').first().setInputFiles(file)
  await page.getByText('Page 1 of').first().waitFor()
  // While the focus is inside a frame, the outer document names the frame element as active, so
  // iframe means the book's text.
  const focused = () => page.evaluate(() => document.activeElement?.localName)
  await page.keyboard.press('End')
  await page.getByText('Last page').first().waitFor()
  // On the last page of One, the same key that turns pages crosses into Two.
  await page.keyboard.press('ArrowRight')
  await page
    .locator('body > [aria-live]')
    .getByText(/^Two, Page 1 of/)
    .waitFor()
  await expect.poll(focused).toBe('iframe')
  await page.keyboard.press('Shift+F6')
  await expect
    .poll(() => page.getByRole('button', { name: 'Two' }).evaluate((one) => one === document.activeElement))
    .toBe(true)
  await page.keyboard.press('Enter')
  await expect.poll(focused).toBe('iframe')
})
