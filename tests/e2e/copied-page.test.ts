import type { Page } from 'playwright'
import { expect } from 'vitest'
import { test } from './open-page'

/** A page as browsers copy it, with a picture that stays on its server. */
const HTML = `<h2>Ferries</h2><p>Two <b>lines</b>, <img src="https://example.com/quay.png" alt="the quay"></p>
  <table><caption>Codes</caption><tr><td>0041</td><td>North</td></tr><tr><td>0042</td><td>South</td></tr></table>`
const SAID = ['Ferries', 'the quay', 'Codes', '0041', '0042', 'South']

const paste = (page: Page) =>
  page.evaluate((html) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/html', html)
    clipboardData.setData('text/plain', 'Ferries')
    const event = { clipboardData, bubbles: true, cancelable: true, composed: true }
    document.activeElement!.dispatchEvent(new ClipboardEvent('paste', event))
  }, HTML)

test.for([
  ['Document', SAID],
  ['Presentation', SAID],
  ['Workbook', SAID],
  // A drawing's texts aren't part of the page: a box for the text, and one for each cell.
  ['Drawing', ['5 selected']],
] as const)(
  'a copied page comes whole to a new file, also while that still opens: %s',
  async ([kind, expected], { openPage }) => {
    const page = await openPage({ locale: 'en' })
    await page.getByText(kind, { exact: true }).first().click()
    await paste(page)
    const shown = () =>
      page.evaluate((words) => {
        const text = document.querySelector('[data-document-id]')?.textContent ?? ''
        return words.filter((word) => text.includes(word))
      }, expected)
    await expect.poll(shown).toEqual(expected)
  },
)
