/*
 * Plays the phone app around the page and checks how a document that comes from outside is saved,
 * given up, closed and printed. A test host is put into the window before the page's own scripts
 * run. The document then arrives as an event, is edited, and is saved through the page's menu.
 * Results are read from the host's files and calls as well as from the messages on the page, so
 * both sides have to agree.
 */
import { expect } from 'vitest'
import type { Page } from 'playwright'
import { sessionOf } from '@/spreadsheet/session/session.fixture'
import { createTestHost, type TestHost, type TestHostOptions } from '../../src/app/host/test-host.fixture'
import { type OpenPage, phone, test } from './open-page'

declare global {
  interface Window {
    testHost: TestHost
  }
}

const source = { name: 'memo.txt', writable: true, token: 'device-file' }

/** A phone's app around the page, which then passes a document in. */
function inPhoneApp(openPage: OpenPage, options: TestHostOptions = {}, plainText = true) {
  return openPage({
    ...phone,
    plainText,
    locale: 'en',
    // The host's function is sent to the browser as source text, so it can't use imports or
    // variables from around it. The options go through JSON, so they have to be plain values. The
    // contents are encoded within the script, because byte arrays wouldn't come through JSON as
    // such.
    before: (page) =>
      page.addInitScript(`{
        window.testHost = (${createTestHost.toString()})({
          ...${JSON.stringify(options)},
          files: { 'memo.txt': new TextEncoder().encode('Old words') },
          documents: { o1: new TextEncoder().encode('Old words') },
        })
        window.selkaHarmonyHost = window.testHost.bridge
      }`),
  })
}

async function passDocumentIn(page: Page) {
  // The id names the entry in the host's documents, and 9 is the length of "Old words" in bytes.
  // The event carries the message as a JSON string, not as an object.
  const message = { type: 'open-document', id: 'o1', fileName: 'memo.txt', mimeType: 'text/plain', size: 9, source }
  await page.evaluate((detail) => {
    window.dispatchEvent(new CustomEvent('selka-native-document', { detail }))
  }, JSON.stringify(message))
  const editor = page.getByRole('textbox', { name: 'memo.txt' })
  await expect.poll(() => editor.inputValue()).toBe('Old words')
  await page.getByRole('button', { name: 'Edit document' }).click()
  await editor.fill('New words')
}

/**
 * Reads what the host holds, not what the page shows, so it tells whether the save arrived.
 */
const fileOnDevice = (page: Page) =>
  page.evaluate(() => new TextDecoder().decode(window.testHost.files.get('memo.txt')))

async function saveInPlace(page: Page) {
  await page.getByRole('button', { name: 'More document actions' }).click()
  await page.getByRole('button', { name: 'Save', exact: true }).click()
}

test('a document of the system is saved over its file', async ({ openPage }) => {
  const page = await inPhoneApp(openPage, { later: true, undecided: 3 })
  await passDocumentIn(page)
  await saveInPlace(page)
  await expect.poll(() => fileOnDevice(page)).toBe('New words')
  await page.getByRole('status').filter({ hasText: 'File updated' }).waitFor()
  expect(await page.evaluate(() => window.testHost.open())).toBe(0)
})

test('a host that fails leaves the old file and the work', async ({ openPage }) => {
  // The same host has to accept the second save, so this fault strikes a single time.
  const page = await inPhoneApp(openPage, { fault: { method: 'appendSaveChunk', kind: 'refuse' } })
  await passDocumentIn(page)
  await saveInPlace(page)
  await page.getByRole('alert').filter({ hasText: 'could not be transferred' }).waitFor()
  await page.getByRole('status').filter({ hasText: 'Failed' }).waitFor()
  // A save that broke off midway must leave the old content whole and nothing open at the host.
  expect([await fileOnDevice(page), await page.evaluate(() => window.testHost.open())]).toEqual(['Old words', 0])
  // The second try goes through.
  await saveInPlace(page)
  await expect.poll(() => fileOnDevice(page)).toBe('New words')
})

test('the person gives up on a host that never answers, and goes on', async ({ openPage }) => {
  // The host never answers this last step, so the save can't end by itself and Cancel is the way
  // out.
  const page = await inPhoneApp(openPage, { fault: { method: 'finishFileOperation', kind: 'silent' } })
  await passDocumentIn(page)
  await saveInPlace(page)
  await page.getByRole('button', { name: 'Cancel' }).click()
  await page.getByRole('status').filter({ hasText: 'Failed' }).waitFor()
  expect(await fileOnDevice(page)).toBe('Old words')
  await saveInPlace(page)
  await expect.poll(() => fileOnDevice(page)).toBe('New words')
})

test('the back gesture closes one thing after another, then leaves it to the phone', async ({ openPage }) => {
  const page = await inPhoneApp(openPage)
  await passDocumentIn(page)
  // Until its draft is written, the document keeps the app open.
  await page.getByText(/^Saved \d/).waitFor()
  // True means that the page used the gesture, false that the phone may act on it.
  const back = () => page.evaluate(() => (window as unknown as { selkaHandleBack(): boolean }).selkaHandleBack())
  await page.getByRole('button', { name: 'More document actions' }).click()
  const sheet = page.getByRole('dialog', { name: 'memo.txt' })
  await sheet.waitFor()
  expect(await back()).toBe(true)
  await sheet.waitFor({ state: 'detached' })
  // First the keyboard goes away, then the document.
  const search = page.getByRole('searchbox')
  // The calls in the array run one after the other, so the order of the results is the order of
  // the gestures.
  expect([await back(), await back()]).toEqual([true, true])
  await search.fill('memo')
  expect(await back()).toBe(true)
  expect(await search.inputValue()).toBe('')
  // One more step is left after the search was emptied; then there is nothing to close and the
  // phone gets the gesture.
  expect([await back(), await back()]).toEqual([true, false])
})

test('a workbook goes to the printer of the phone as a PDF', async ({ openPage }) => {
  const page = await inPhoneApp(openPage, {}, false)
  // The workbook is made in the test's own process and passed in without a type, so the page has
  // just its name and bytes to go by.
  const buffer = Buffer.from(await sessionOf({ A1: 'Item', B1: 'Price', A2: 'Tea', B2: 3 }).exportXlsx())
  await page.locator('input[type=file]').first().setInputFiles({ name: 'prices.xlsx', mimeType: '', buffer })
  await page.getByRole('gridcell', { name: 'Tea', exact: true }).first().waitFor()
  await page.getByRole('button', { name: 'More document actions' }).click()
  await page.getByRole('button', { name: 'Print', exact: true }).click()
  // Keeps the beginning and the end of the transfer. The chunks between them are left out, as
  // their number depends on the size of the PDF.
  const calls = () => page.evaluate(() => window.testHost.calls.filter((call) => /^(?:beginSave|finish)/.test(call)))
  const wanted = ['beginSave prices.pdf', 'finishFileOperation t1 print null']
  await expect.poll(calls).toEqual(wanted)
})
