import type { Page } from 'playwright'
import { expect } from 'vitest'
import { test } from './open-page'

interface Editor {
  readonly kind: string
  /** Where the letters show. */
  readonly surface: string
  /** Puts the caret where text can be typed. */
  readonly begin?: (page: Page) => Promise<void>
  /** Buttons that lead away from the text, so that no letters are expected; keys still belong to the document. */
  readonly leaving?: RegExp
}

const clickInto = (selector: string) => async (page: Page) => {
  const { x, y, width, height } = (await page.locator(selector).first().boundingBox())!
  await page.mouse.click(x + width / 2, y + height * 0.4)
}

const editors: readonly Editor[] = [
  { kind: 'Document', surface: '.qrn-kit-docx-word-page' },
  {
    kind: 'Presentation',
    surface: '.qrn-kit-pptx-stage',
    begin: clickInto('.qrn-kit-pptx-stage'),
    leaving: /^(New|Delete) slide$/,
  },
  { kind: 'Workbook', surface: '.qrn-kit-xlsx-grid' },
  {
    kind: 'Drawing',
    surface: '.qrn-kit-vsdx-stage',
    async begin(page) {
      const stencil = page.locator('.qrn-kit-vsdx-editor__stencil-content button').nth(2)
      if (!(await stencil.isVisible())) await page.getByRole('button', { name: 'Shapes', exact: true }).click()
      await stencil.click()
    },
    leaving: /^(Cut|Select|Connector|Text)$/,
  },
]
/** These open another document. */
const ELSEWHERE = /^(New|Open)$/

test.for(editors)('one types on after every button of the Home tab: $kind', async (editor, { openPage }) => {
  const page = await openPage({ locale: 'en', viewport: { width: 1600, height: 900 } })
  await page.getByRole('button', { name: 'New' }).first().click()
  await page.getByRole('menuitem', { name: editor.kind }).click()
  await page.getByRole('tab', { name: 'Home', exact: true }).waitFor()
  const surface = page.locator(editor.surface).first()
  await surface.waitFor()
  const commands = page.locator('.qrn-kit-ui-ribbon-surface__commands')
  await commands.getByRole('button', { name: 'Save as' }).click({ trial: true })
  await editor.begin?.(page)

  const dead: string[] = []
  for (let index = 0; index < (await commands.locator('button').count()); index++) {
    const button = commands.locator('button').nth(index)
    const name = (await button.getAttribute('aria-label')) ?? (await button.innerText())
    if (ELSEWHERE.test(name) || !(await button.isVisible()) || !(await button.isEnabled())) continue
    const opens = (await button.getAttribute('aria-haspopup')) !== null
    await button.click()
    const opened = page.locator('[data-ui-overlay] [data-state="open"]').first()
    const isOpen = () => opened.isVisible()
    if (opens) await opened.waitFor({ timeout: 5000 }).catch(() => {})
    else await page.waitForTimeout(250)
    const close = async () => {
      if (await isOpen()) await page.keyboard.press('Escape')
      await opened.waitFor({ state: 'hidden', timeout: 5000 })
    }
    await close()
    if (editor.leaving?.test(name)) {
      await editor.begin?.(page)
      continue
    }
    const arrives = async (typed: string) => {
      await page.keyboard.type(typed)
      const arrived = expect.poll(() => surface.textContent(), { timeout: 3000 }).toContain(typed)
      return arrived.then(
        () => true,
        () => false,
      )
    }
    if (await arrives(`q${index}z`)) continue
    // What loads with its first use can open late on a busy machine.
    const cameLate = await isOpen()
    if (cameLate) await close()
    if (!cameLate || !(await arrives(`v${index}w`))) dead.push(name)
  }
  expect(dead).toEqual([])
})
