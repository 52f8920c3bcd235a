import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { body } from '@/kernels/docx/document.fixture'
import { blockPlainText, collectGeneratedLists } from '@/word/model'
import { openEditor } from '../editor.fixture'

const HEADING = '<w:p><w:pPr><w:outlineLvl w:val="0"/></w:pPr><w:r><w:t>Chapter</w:t></w:r></w:p>'

test('contents stand above the heading at whose start they are asked for, and are saved with the pages of the screen', async () => {
  const editor = await openEditor(body(HEADING, 'Text'))
  const texts = () => editor.getDocument().blocks.map(blockPlainText)
  await page.getByText('Chapter').first().click()
  await userEvent.keyboard('{Home}')
  await page.getByRole('tab', { name: 'References' }).click()
  await page.getByRole('button', { name: 'Contents' }).first().click()
  await page.getByRole('menuitem', { name: 'Contents', exact: true }).click()
  await vi.waitFor(() => expect(texts().slice(-2)).toEqual(['Chapter', 'Text']))
  const entry = () => texts()[texts().indexOf('Chapter') - 1]
  await vi.waitFor(() => expect(entry()).toBe('Chapter\t1'))
  expect(collectGeneratedLists(editor.getDocument())).toHaveLength(1)
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  const isWhole = vi.fn<(isCurrent?: boolean) => void>()
  await editor.saveFile({ deliver: (_: Blob, isCurrent?: () => boolean) => isWhole(isCurrent?.()) })
  expect(isWhole).toHaveBeenCalledWith(true)
  expect(texts()).toContain('Chapter\t2')
})
