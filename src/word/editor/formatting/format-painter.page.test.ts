/*
 * Uses the format painter as a person does, in a browser page: a double click selects a word, the
 * button copies its format, and the next double click paints another word. The results are read
 * from the document's model and waited for, as they needn't be there right after the click.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { body } from '@/kernels/docx/document.fixture'
import type { ParagraphBlock, TextNode } from '@/word/model'
import { openEditor } from '../editor.fixture'

test('the format painter takes away what the copied text lacks', async () => {
  const strong = '<w:p><w:r><w:rPr><w:b/><w:u w:val="single"/></w:rPr><w:t>Strong</w:t></w:r></w:p>'
  const loud = '<w:p><w:r><w:rPr><w:i/></w:rPr><w:t>Loud</w:t></w:r></w:p>'
  // The order gives the indexes for `formatOf`: Plain is 0, Strong 1 and Loud 2.
  const editor = await openEditor(body('Plain', strong, loud))
  const formatOf = (at: number) =>
    ((editor.getDocument().blocks[at] as ParagraphBlock).children[0] as TextNode).format ?? {}
  expect(formatOf(1)).toMatchObject({ bold: true })
  await page.getByText('Plain').first().dblClick()
  await page.getByRole('button', { name: 'Format painter' }).click()
  await page.getByText('Strong').first().dblClick()
  // A missing `bold` is as good as false: either way the word is no longer bold.
  await vi.waitFor(() => expect(formatOf(1).bold ?? false).toBe(false))
  expect(formatOf(1).underline ?? 'none').toBe('none')

  // Double-clicked, it paints until Escape.
  await page.getByText('Loud').dblClick()
  const painter = page.getByRole('button', { name: 'Format painter' })
  await painter.dblClick()
  // The second word shows that the painter is still on after it has painted the first.
  for (const [word, at] of [
    ['Plain', 0],
    ['Strong', 1],
  ] as const) {
    await page.getByText(word).first().dblClick()
    await vi.waitFor(() => expect(formatOf(at).italic).toBe(true))
  }
  await userEvent.keyboard('{Escape}')
  await expect.element(painter).toHaveAttribute('aria-pressed', 'false')
})

test('headings that are painted go on with the numbers of the one that was copied', async () => {
  const heading = '<w:p><w:pPr><w:pStyle w:val="Heading1"/></w:pPr><w:r><w:t>Firewood</w:t></w:r></w:p>'
  const styles = '<w:style w:type="paragraph" w:styleId="Heading1"><w:name w:val="heading 1"/></w:style>'
  const editor = await openEditor({ styles, body: body(heading, 'In June', 'Latrines') })
  await page.getByText('Firewood').first().click()
  // Makes the first heading part of a list before its format is copied, so there is a list to go
  // on with.
  await page.getByRole('button', { name: 'Multilevel list', exact: true }).click()
  await page.getByRole('button', { name: 'Format painter' }).click()
  await page.getByText('Latrines').first().dblClick()
  await vi.waitFor(() => {
    const [first, , last] = editor.getDocument().blocks as ParagraphBlock[]
    expect(first).toMatchObject({ styleId: 'Heading1', listId: expect.any(String), listLevel: 0 })
    // The same `listId` is what matters: with a list of its own, the last heading would begin a
    // new count.
    expect(last).toMatchObject({ styleId: 'Heading1', listId: first!.listId, listLevel: 0 })
  })
})
