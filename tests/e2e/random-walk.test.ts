/*
 * Walks at random through a new document of each listed kind and expects the page to keep
 * answering. The fixed seed repeats the same random numbers on every run.
 */
import type { Page } from 'playwright'
import { expect } from 'vitest'
import { test } from './open-page'
import { walk, withoutPrinting } from './random-walk/walk.mjs'

const DOCUMENTS = [
  'Document DOCX',
  'Presentation PPTX',
  'Workbook XLSX',
  'Drawing VSDX',
  'Markdown MD',
  'Picture Picture',
]

// `npm run walk` goes much farther.
test.for(DOCUMENTS)('some steps at random through a new document do no harm: %s', async (name, { openPage }) => {
  const before = (page: Page) => page.addInitScript(withoutPrinting)
  const page = await openPage({ locale: 'en', viewport: { width: 1300, height: 850 }, before })
  await page.getByRole('button', { name }).first().click()
  await page.getByRole('tab', { name: 'Home', exact: true }).waitFor()
  const steps: string[] = []
  await walk(page, { seed: 7, count: 60, steps })
  // Each round of the walk records one step, so 60 entries mean that it got to its end.
  expect(steps).toHaveLength(60)
})
