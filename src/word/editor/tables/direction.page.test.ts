/*
 * Checks in a browser that the "Right to left" button turns paragraphs and tables by what is
 * selected. One table stands between two paragraphs, and the same button is pressed three times:
 * with everything selected, with the caret in the cell, and with the table selected as a whole.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { TableBlock } from '@/word/model'
import { openEditor } from '../editor.fixture'

test('text that is turned takes along the columns of the tables in it, but not those round its caret', async () => {
  const line = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`
  const table =
    '<w:tbl><w:tblPr><w:tblW w:w="4000" w:type="dxa"/></w:tblPr><w:tblGrid><w:gridCol w:w="4000"/></w:tblGrid>' +
    `<w:tr><w:tc><w:tcPr><w:tcW w:w="4000" w:type="dxa"/></w:tcPr>${line('Within')}</w:tc></w:tr></w:tbl>`
  const editor = await openEditor(line('Above') + table + line('Below'))
  const direction = () => (editor.getDocument().blocks[1] as TableBlock).style?.direction
  // Counts top-level paragraphs only; the one in the cell is not among these blocks.
  const turned = () => editor.getDocument().blocks.filter((one) => 'format' in one && one.format?.rightToLeft).length
  await page.getByRole('tab', { name: 'Layout' }).click()
  await page.getByText('Above').click()
  await userEvent.keyboard('{Control>}a{/Control}')
  const turn = page.getByRole('button', { name: 'Right to left' })
  await turn.click()
  await expect.poll(direction).toBe('rtl')
  await page.getByText('Within').click()
  await expect.element(turn).toHaveAttribute('aria-pressed', 'true')
  await turn.click()
  await expect.element(turn).toHaveAttribute('aria-pressed', 'false')
  // The caret's paragraph was turned back, yet the table still runs from the right, and "Above"
  // and "Below" are the 2 that stay turned.
  expect([direction(), turned()]).toEqual(['rtl', 2])
  // Selected as a whole, a table says how its columns run, not its words.
  await page.getByRole('tab', { name: 'Table' }).click()
  // The table's own handle has the same name.
  await page.getByRole('tabpanel', { name: 'Ribbon' }).getByRole('button', { name: 'Select' }).click()
  await page.getByRole('menuitem', { name: 'Table', exact: true }).click()
  await page.getByRole('tab', { name: 'Layout' }).click()
  await expect.element(turn).toHaveAttribute('aria-pressed', 'true')
  await turn.click()
  // Turning back leaves no direction in the table's style at all, not "ltr".
  await expect.poll(direction).toBeUndefined()
})
