import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { body } from '@/kernels/docx/document.fixture'
import { EditorCommandRegistry } from '@/ui/commands'
import { openEditor } from '../editor.fixture'

/** Hosts run these by name. */
const NAMES =
  'file.save file.saveAs file.print file.versionHistory file.properties edit.undo edit.redo edit.find format.paragraph format.styles references.bookmarks references.citation references.crossReference references.update review.editor review.revisions review.trackChanges review.protect view.comments view.contentControls view.outline view.shortcuts view.compare view.fitWidth view.wholePage'

test('hosts find the commands that they know, and keys say why they do nothing', async () => {
  const commandRegistry = new EditorCommandRegistry()
  const editor = await openEditor(body('The harbour'), { commandRegistry })
  const names = commandRegistry.list().map(({ id }) => id.slice('docx.'.length))
  expect(names).toEqual(expect.arrayContaining(NAMES.split(' ')))

  await page.getByText('The harbour').first().click()
  await userEvent.keyboard('{Control>}k{/Control}')
  await expect.element(page.getByText('Select words of one paragraph first.')).toBeVisible()
  await userEvent.keyboard('{Control>}e{/Control}')
  const alignment = () => editor.getDocument().blocks[0]
  await vi.waitFor(() => expect(alignment()).toMatchObject({ format: { alignment: 'center' } }))
})
