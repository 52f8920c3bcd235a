/*
 * Checks that a workbook survives a reload in the middle of typing, and that work which was
 * discarded isn't offered again. One file on disk is opened three times: to change it, to restore
 * the change after the reload, and to find its old content once the change has been given up.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished } from 'vitest'
import type { Page } from 'playwright'
import { keptAfter, lastKept } from './kept-work'
import { test } from './open-page'

const cell = (page: Page, address: string) => page.locator(`[data-address="${address}"]`)

test('a page that goes away in the middle of typing gives the work back, once', async ({ openPage }) => {
  const page = await openPage({ locale: 'en' })
  // The same file, last changed at the same moment, each time.
  const folder = await mkdtemp(join(tmpdir(), 'vornhall-kept-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const table = join(folder, 'budget.tsv')
  await writeFile(table, 'Item\tCost\nPaper\t4\nInk\t9\n')
  const open = () => page.locator('input[type=file]').first().setInputFiles(table)
  await open()
  await cell(page, 'B3').click()
  await page.keyboard.type('12')
  await page.keyboard.press('Enter')
  // Left without Enter and without its closing bracket, so the reload hits a cell that is still
  // being edited.
  await page.keyboard.type('=SUM(B2:B3')
  await keptAfter(page, 'snapshots', Date.now())
  await page.reload()

  await open()
  const question = page.getByRole('dialog', { name: 'Restore unsaved changes?' })
  await question.getByRole('button', { name: 'Restore' }).click()
  // The unfinished formula counts as entered: 4 in B2 and the restored 12 in B3 make 16.
  await expect.poll(() => cell(page, 'B4').textContent()).toBe('16')
  await expect.poll(() => cell(page, 'B3').textContent()).toBe('12')
  await page.getByRole('img', { name: 'Unsaved changes' }).waitFor()

  // Who closes it without saving has decided, and isn't asked again.
  await page.getByRole('button', { name: 'Close budget' }).click()
  await page
    .getByRole('alertdialog')
    .or(page.getByRole('dialog'))
    .getByRole('button', { name: /discard|without saving/i })
    .click()
  // The kept copy has to be gone before the file is opened again, or the question could rightly
  // come back.
  await expect.poll(() => lastKept(page, 'snapshots')).toBe(0)
  await open()
  await expect.poll(() => cell(page, 'B3').textContent()).toBe('9')
  expect(await question.count()).toBe(0)
})
