/*
 * Drives the editor in a browser to check where typed text and newly made content controls end up:
 * in a header or note, below a control that ends the document, in selected cells and lines. Each
 * test opens a small body of markup, acts through the buttons and keys that a user has, and then
 * reads the document's model. Results that may arrive late are polled for.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import {
  blockPlainText,
  contentControlText,
  headerFooterVariant,
  type ParagraphBlock,
  paragraphText,
} from '@/word/model'
import { openEditor } from '../editor.fixture'

test('what is typed right after “Header” comes into it, also while its dialog still loads', async () => {
  const editor = await openEditor('<w:p><w:r><w:t>Harbour</w:t></w:r></w:p>')
  await page.getByText('Harbour').first().click()
  await page.getByRole('tab', { name: 'Insert' }).click()
  await page.getByRole('button', { name: 'Header', exact: true }).click()
  // Typed at once, without waiting for the dialog; waiting first would leave the letters that are
  // pressed while it loads untested.
  await userEvent.keyboard('Ships')
  const dialog = page.getByRole('dialog', { name: 'Headers and footers' })
  await expect.element(dialog.getByRole('textbox', { name: 'Document text' })).toHaveTextContent('Ships')
  // The body must not have caught the letters that were meant for the header.
  expect(paragraphText(editor.getDocument().blocks[0] as ParagraphBlock)).toBe('Harbour')
  await dialog.getByRole('button', { name: 'Cancel' }).click()
})

test('content controls and links are made in headers and notes', async () => {
  const editor = await openEditor('<w:p><w:r><w:t>Harbour</w:t></w:r></w:p>')
  const controls = () => {
    const document = editor.getDocument()
    return document.contentControls.map((one) => [one.title, contentControlText(document, one)])
  }
  // Selects back to the start of the line, so the caret has to stand behind freshly typed text.
  // The last button of that name is taken, as there may be more than one while a note or header is
  // open.
  const surround = async () => {
    await userEvent.keyboard('{Shift>}{Home}{/Shift}')
    await page.getByRole('button', { name: 'Content control', exact: true }).last().click()
    await page.getByRole('menuitem', { name: 'Around the selected text' }).click()
  }
  await page.getByText('Harbour').first().click()
  await page.getByRole('tab', { name: 'Insert' }).click()
  await page.getByRole('button', { name: 'Footnote' }).click()
  await expect.element(page.getByRole('group', { name: 'Footnote' })).toBeVisible()
  await userEvent.keyboard('Ships')
  await surround()
  // Its properties are at hand, also while the note is left for them.
  await page.getByRole('textbox', { name: 'Title' }).fill('What')
  await userEvent.keyboard('{Enter}')
  // Title and text are read together: the control has to hold the note's “Ships” and not the
  // body's “Harbour”.
  await expect.poll(controls).toEqual([['What', 'Ships']])

  await page.getByRole('button', { name: 'Header', exact: true }).click()
  const dialog = page.getByRole('dialog', { name: 'Headers and footers' })
  await expect.element(dialog.getByRole('textbox', { name: 'Document text' })).toHaveFocus()
  await userEvent.keyboard('Anna')
  await surround()
  // Nothing is selected anew before the link is made, so the selection has to outlast the making
  // of the control.
  await userEvent.keyboard('{Control>}k{/Control}')
  await page.getByLabelText('Address').fill('https://example.org/')
  await userEvent.keyboard('{Enter}')
  await dialog.getByRole('button', { name: 'Apply' }).click()
  // The header's control is expected last in the document's list, behind the one of the note.
  await expect.poll(() => controls().at(-1)?.[1]).toBe('Anna')
  const { content } = headerFooterVariant(editor.getDocument().sections[0]!.header, 'default')
  expect(content![0]!.runs).toMatchObject([{ text: 'Anna', hyperlink: { url: 'https://example.org/' } }])
})

test('below a control around the last paragraph one goes on with a press there', async () => {
  const editor = await openEditor('<w:p><w:r><w:t>Remarks</w:t></w:r></w:p>')
  await page.getByText('Remarks').first().click()
  await page.getByRole('tab', { name: 'Insert' }).click()
  await page.getByRole('button', { name: 'Content control', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Around the paragraph' }).click()
  const held = () => editor.getDocument().contentControls.map((one) => contentControlText(editor.getDocument(), one))
  await expect.poll(held).toEqual(['Remarks'])
  // A press far below the only line. The new paragraph has to lie outside the control, which is
  // why the last check wants the control to hold “Remarks” alone.
  await page.getByLabelText('Document text').click({ position: { x: 300, y: 500 } })
  await userEvent.keyboard('Signed')
  await expect.poll(() => editor.getDocument().blocks.map(blockPlainText)).toEqual(['Remarks', 'Signed'])
  expect(held()).toEqual(['Remarks'])
})

test('each selected cell gets a control and a check box of its own', async () => {
  const cell = (text: string) => `<w:tc><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`
  const columns = '<w:tblGrid><w:gridCol w:w="2000"/><w:gridCol w:w="2000"/></w:tblGrid>'
  const editor = await openEditor(`<w:tbl>${columns}<w:tr>${cell('Boat')}${cell('Raft')}</w:tr></w:tbl><w:p/>`)
  await userEvent.dragAndDrop(page.getByText('Boat').first(), page.getByText('Raft').first())
  await page.getByRole('tab', { name: 'Insert' }).click()
  const choose = async (name: string) => {
    await page.getByRole('button', { name: 'Content control', exact: true }).click()
    await page.getByRole('menuitem', { name, exact: true }).click()
  }
  const held = () => editor.getDocument().contentControls.map((one) => contentControlText(editor.getDocument(), one))
  await choose('Around the paragraph')
  await expect.poll(held).toEqual(['Boat', 'Raft'])
  await choose('Check box')
  // The two controls around the paragraphs now begin with a box, and the two new ones hold just
  // their box: four in all.
  await expect.poll(held).toEqual(['☐Boat', '☐Raft', '☐', '☐'])
})

test('each selected line gets a check box of its own, however it was selected', async () => {
  const line = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`
  const editor = await openEditor(`${line('Boat')}<w:p/>${line('Raft')}`)
  // Drawn upwards, from the last line to the first, so that the selection's focus lies before its
  // anchor.
  await userEvent.dragAndDrop(page.getByText('Raft').first(), page.getByText('Boat').first())
  await page.getByRole('tab', { name: 'Insert' }).click()
  await page.getByRole('button', { name: 'Content control', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Check box', exact: true }).click()
  // The empty line between the two gets no box, and a space parts each box from its text.
  await expect.poll(() => editor.getDocument().blocks.map(blockPlainText)).toEqual(['☐ Boat', '', '☐ Raft'])
})
