import { expect } from 'vitest'
import type { Page } from 'playwright'
import { test } from './open-page'

const cell = (page: Page, address: string) => page.locator(`[data-address="${address}"]`)

/** Waits until the browser's database holds a snapshot that is newer than the given moment. */
async function snapshotAfter(page: Page, moment: number) {
  const last = () =>
    page.evaluate(async () => {
      const database = await new Promise<IDBDatabase>((resolve, reject) => {
        const request = indexedDB.open('vornhall-recovery')
        request.addEventListener('success', () => resolve(request.result))
        request.addEventListener('error', () => reject(request.error ?? new Error('No database')))
      })
      if (!database.objectStoreNames.contains('snapshots')) return 0
      const rows = await new Promise<{ createdAt: string }[]>((resolve) => {
        const request = database.transaction('snapshots').objectStore('snapshots').getAll()
        request.addEventListener('success', () => resolve(request.result))
      })
      database.close()
      return Math.max(0, ...rows.map(({ createdAt }) => Date.parse(createdAt)))
    })
  await expect.poll(last, { timeout: 90_000 }).toBeGreaterThan(moment)
}

test('a page that goes away in the middle of typing gives the work back, once', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  const table = {
    name: 'budget.tsv',
    mimeType: 'text/tab-separated-values',
    buffer: Buffer.from('Item\tCost\nPaper\t4\nInk\t9\n'),
  }
  const open = () => page.locator('input[type=file]').first().setInputFiles(table)
  await open()
  await cell(page, 'B3').click()
  await page.keyboard.type('12')
  await page.keyboard.press('Enter')
  await page.keyboard.type('=SUM(B2:B3')
  await snapshotAfter(page, Date.now())
  await page.reload()

  await open()
  const question = page.getByRole('dialog', { name: 'Restore unsaved changes?' })
  await question.getByRole('button', { name: 'Restore' }).click()
  await expect.poll(() => cell(page, 'B4').textContent()).toBe('16')
  expect(await cell(page, 'B3').textContent()).toBe('12')
  await page.getByRole('img', { name: 'Unsaved changes' }).waitFor()

  // Who closes it without saving has decided, and isn't asked again.
  await page.getByRole('button', { name: 'Close budget' }).click()
  await page
    .getByRole('alertdialog')
    .or(page.getByRole('dialog'))
    .getByRole('button', { name: /discard|without saving/i })
    .click()
  await open()
  await expect.poll(() => cell(page, 'B3').textContent()).toBe('9')
  await page.waitForTimeout(500)
  expect(await question.count()).toBe(0)
})
