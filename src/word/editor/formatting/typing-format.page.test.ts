/*
 * Types into an editor in a real browser page to check which format new text takes on at a caret.
 * Formats switched on or off before typing are pending there, and the tests make sure that such a
 * leftover doesn't leak into a style chosen later, a new table or text behind a paste. Results are
 * read from the document model, with polling because the editor catches up with the keys on its
 * own time.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { body } from '@/kernels/docx/document.fixture'
import type { ParagraphBlock, TableBlock, TextNode } from '@/word/model'
import { openEditor } from '../editor.fixture'

test('bold that was switched on and off again before typing leaves the style that is chosen then as it is', async () => {
  const styles =
    '<w:style w:type="paragraph" w:styleId="Heading1"><w:name w:val="heading 1"/><w:qFormat/><w:rPr><w:b/></w:rPr></w:style>'
  const editor = await openEditor({ body: body('Above', '<w:p/>'), styles })
  const [, { id: blockId }] = editor.getDocument().blocks as [ParagraphBlock, ParagraphBlock]
  await page.getByText('Above').click()
  await userEvent.keyboard('{ArrowDown}')
  // The caret has to be in the empty paragraph before the shortcut is pressed, or bold would be
  // toggled beside "Above".
  await expect.poll(() => editor.getSelection()?.anchor.blockId).toBe(blockId)
  await userEvent.keyboard('{Control>}bb{/Control}')
  await page.getByRole('button', { name: 'Heading 1' }).click()
  await userEvent.keyboard('Loud')
  const text = () => (editor.getDocument().blocks[1] as ParagraphBlock).children[0] as TextNode | undefined
  await expect.poll(() => text()?.text).toBe('Loud')
  // A stored false would fail here too: it would override the bold that Heading 1 brings along.
  expect(text()!.format?.bold).toBeUndefined()

  // No style is shown as that of both paragraphs.
  const marked = () => document.querySelectorAll('.qrn-kit-docx-style-gallery [aria-pressed="true"]').length
  expect(marked()).toBe(1)
  // The selection now spans an unstyled paragraph and a heading, so the one pressed button has to
  // be released.
  await userEvent.keyboard('{Control>}a{/Control}')
  await expect.poll(marked).toBe(0)
})

test('bold that was switched off behind a heading is not switched off in a table made below', async () => {
  const editor = await openEditor({ body: body('Above') })
  await page.getByText('Above').click()
  await userEvent.keyboard('{End}{Enter}{Control>}b{/Control}Loud{Control>}b{/Control}{Enter}Quiet{Enter}')
  // Above, Loud, Quiet and the empty paragraph that the last Enter made.
  await expect.poll(() => editor.getDocument().blocks.length).toBe(4)
  await page.getByRole('tab', { name: 'Insert' }).click()
  await page.getByRole('button', { name: 'Table' }).click()
  await userEvent.keyboard('{Enter}Part')
  const text = () => {
    const table = editor.getDocument().blocks.find(({ type }) => type === 'table') as TableBlock | undefined
    return (table?.rows[0]!.cells[0]!.blocks[0] as ParagraphBlock | undefined)?.children[0] as TextNode | undefined
  }
  await expect.poll(() => text()?.text).toBe('Part')
  expect(text()!.format?.bold).toBeUndefined()
})

test('behind a pasted heading one writes on in its look, whatever was chosen before', async () => {
  const editor = await openEditor({ body: body('Above') })
  await page.getByText('Above').click()
  // Italic is switched on without typing anything, so it is still pending when the paste arrives.
  await userEvent.keyboard('{End}{Enter}{Control>}i{/Control}')
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/html', '<p>Boats</p><h2>Prices</h2>')
  // Dispatched by hand, so the test doesn't depend on the system clipboard.
  const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
  document.activeElement!.dispatchEvent(paste)
  await expect.element(page.getByText('Prices')).toBeVisible()
  await userEvent.keyboard(' now')
  const last = () => (editor.getDocument().blocks.at(-1) as ParagraphBlock).children as TextNode[]
  // The pasted and the typed words may lie in separate text nodes, so their texts are joined
  // before comparing.
  await expect
    .poll(() =>
      last()
        .map(({ text }) => text)
        .join(''),
    )
    .toBe('Prices now')
  expect(last().some(({ format }) => format.italic)).toBe(false)
})
