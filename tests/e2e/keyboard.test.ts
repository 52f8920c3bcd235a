/*
 * Checks that typed letters still reach the document after something else on the page was pressed.
 * The first test runs once for each entry of the editors table: it creates a file of that kind,
 * presses the usable buttons of the Home tab in turn and types a marker that has to show in the
 * surface. The table says where letters appear, how the caret gets there and which buttons need
 * another treatment. The second test switches and closes tabs by touch and types without pressing
 * the text first.
 */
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
  /** Buttons that open a dialog, though they look like others. */
  readonly dialogs?: RegExp
}

/**
 * Clicks the middle of the width, at 40% of the height: a box 500 high that begins at y 100 is hit
 * at y 300. The box is measured on each call, and an element that isn't shown has none, so the
 * test ends there.
 */
const clickInto = (selector: string) => async (page: Page) => {
  const { x, y, width, height } = (await page.locator(selector).first().boundingBox())!
  await page.mouse.click(x + width / 2, y + height * 0.4)
}

const editors: readonly Editor[] = [
  { kind: 'Document', surface: '.qrn-kit-docx-word-page', dialogs: /^Paragraph$/ },
  {
    kind: 'Presentation',
    surface: '.qrn-kit-pptx-stage',
    begin: clickInto('.qrn-kit-pptx-stage'),
    leaving: /^(New|Delete) slide$/,
  },
  { kind: 'Workbook', surface: '.qrn-kit-xlsx-grid', dialogs: /^(Insert|Delete)$/ },
  {
    kind: 'Drawing',
    surface: '.qrn-kit-vsdx-stage',
    // Shapes is pressed only while the third stencil is out of sight.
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
  // The system's print dialog takes the keys as long as it is open.
  await page.evaluate(() => (window.print = () => {}))
  await page.getByRole('button', { name: 'New' }).first().click()
  await page.getByRole('menuitem', { name: editor.kind }).click()
  await page.getByRole('tab', { name: 'Home', exact: true }).waitFor()
  const surface = page.locator(editor.surface).first()
  await surface.waitFor()
  const commands = page.locator('.qrn-kit-ui-ribbon-surface__commands')
  // A trial click waits until the button could be pressed, but doesn't press it, so the loop
  // begins on a finished ribbon.
  await commands.getByRole('button', { name: 'Save as' }).click({ trial: true })
  await editor.begin?.(page)

  const opened = page.locator('[data-ui-overlay] [data-state="open"]').first()
  // Counted anew on each pass, because a press may change which buttons the ribbon has.
  for (let index = 0; index < (await commands.locator('button').count()); index++) {
    const button = commands.locator('button').nth(index)
    const name = (await button.getAttribute('aria-label')) ?? (await button.innerText())
    if (ELSEWHERE.test(name) || !(await button.isVisible()) || !(await button.isEnabled())) continue
    const opens = editor.dialogs?.test(name) || (await button.getAttribute('aria-haspopup')) !== null
    await button.click()
    if (opens) {
      await opened.waitFor()
      await page.keyboard.press('Escape')
      await opened.waitFor({ state: 'hidden' })
    }
    if (editor.leaving?.test(name)) {
      await editor.begin?.(page)
      continue
    }
    // The letters on both sides keep the markers apart: q1z isn't found within q11z, so an earlier
    // text can't pass for this one.
    const typed = `q${index}z`
    await page.keyboard.type(typed)
    await expect.poll(() => surface.textContent(), { message: `after ${name}` }).toContain(typed)
  }
})

test('one types on in a document whose tab was tapped', async ({ openPage }) => {
  const page = await openPage({ locale: 'en', viewport: { width: 1100, height: 800 }, hasTouch: true, isMobile: true })
  const tab = (name: string) => page.getByRole('tab', { name })
  for (const [kind, name] of [
    ['Document', 'Document'],
    ['Markdown', 'Notes'],
  ] as const) {
    await page.getByRole('button', { name: 'New' }).first().tap()
    await page.getByRole('menuitem', { name: kind }).tap()
    await tab(name).waitFor()
  }
  const surface = page.locator('.qrn-kit-docx-word-page').first()
  // A finger's press reaches the tab only after it ended.
  for (const word of ['one', 'two']) {
    await tab('Notes').tap()
    await tab('Document').tap()
    // Typing has to wait until the focus has left the tab, or the letters would go to the tab.
    await expect.poll(() => page.evaluate(() => document.activeElement?.closest('[role="tab"]') === null)).toBe(true)
    await page.keyboard.type(word)
    await surface.getByText(word).waitFor()
  }
  await tab('Notes').tap()
  // Notes is in front when it closes, so Document comes back without a tap on its own tab.
  await page.getByRole('button', { name: 'Close Notes' }).tap()
  await surface.waitFor()
  await page.keyboard.type('three')
  await surface.getByText('three').waitFor()
})
