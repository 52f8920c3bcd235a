/*
 * Runs the editor in a browser, puts a Basic Process diagram into an empty document and types at
 * once, with no click in between. The texts are read back from the document model and not from the
 * screen.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { DrawingNode, ParagraphBlock } from '@/word/model'
import { openEditor } from '../editor.fixture'

test('what is typed right after a diagram was inserted stands in its first shape, not behind it', async () => {
  const editor = await openEditor('<w:p/>')
  await page.getByRole('tab', { name: 'Insert', exact: true }).click()
  await page.getByRole('button', { name: 'Insert a SmartArt diagram' }).first().click()
  await page.getByRole('option', { name: 'Basic Process', exact: true }).click()
  const nodes = () => (editor.getDocument().blocks[0] as ParagraphBlock).children
  const texts = () => (nodes()[0] as DrawingNode | undefined)?.elements?.flatMap(({ text }) => text || [])
  await expect.poll(texts).toEqual(['Text', 'Text', 'Text'])
  await userEvent.keyboard('Plan')
  await expect.poll(texts).toEqual(['Plan', 'Text', 'Text'])
  // A second child here would mean that typed words went into the paragraph beside the diagram.
  expect(nodes()).toHaveLength(1)

  // The pane with the texts is open by now. The frame of what is selected lies over the words.
  await page.getByLabelText('Document text').getByText('Text', { exact: true }).last().click({ force: true })
  // The last of the three shapes was pressed, so only its text may change.
  await userEvent.keyboard('Print')
  await expect.poll(texts).toEqual(['Plan', 'Text', 'Print'])
})
