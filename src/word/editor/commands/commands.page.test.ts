/*
 * Works the commands as a user would, by click, key and context menu, in an editor that runs in a
 * real browser. Each test opens its own editor from the fixture, acts on it, and then polls the
 * document model or the page, because a key press doesn't wait for the change that it sets off.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { body } from '@/kernels/docx/document.fixture'
import { EditorCommandRegistry } from '@/ui/commands'
import { inlinePlainText, type ParagraphBlock } from '@/word/model'
import { openEditor } from '../editor.fixture'

/** Hosts run these by name. */
const NAMES =
  'file.save file.saveAs file.print file.versionHistory file.properties edit.undo edit.redo edit.find format.paragraph format.styles references.bookmarks references.citation references.crossReference references.update review.editor review.revisions review.trackChanges review.protect view.comments view.contentControls view.outline view.shortcuts view.compare view.fitWidth view.wholePage'

test('hosts find the commands that they know, and keys say why they do nothing', async () => {
  const commandRegistry = new EditorCommandRegistry()
  const editor = await openEditor(body('The harbour', 'Ships'), { commandRegistry })
  const names = commandRegistry.list().map(({ id }) => id.slice('docx.'.length))
  // More commands than these may be registered, but a missing name fails the test. The prefix is
  // cut off first, so docx.edit.undo is compared as edit.undo.
  expect(names).toEqual(expect.arrayContaining(NAMES.split(' ')))

  await page.getByText('The harbour').first().click()
  // Ctrl+A takes in both paragraphs before Ctrl+K comes, so the link command has to refuse and say
  // why.
  await userEvent.keyboard('{Control>}ak{/Control}')
  await expect.element(page.getByText('Select words of one paragraph first.')).toBeVisible()
  await userEvent.keyboard('{Control>}e{/Control}')
  const alignment = () => editor.getDocument().blocks[0]
  await vi.waitFor(() => expect(alignment()).toMatchObject({ format: { alignment: 'center' } }))
})

test('Ctrl+K writes a link where nothing is selected, and links the word that the caret stands in', async () => {
  const editor = await openEditor(body('Ships at '))
  const links = () =>
    (editor.getDocument().blocks[0] as ParagraphBlock).children.flatMap((node) =>
      node.type === 'hyperlink' ? [[node.url, inlinePlainText(node.children)]] : [],
    )
  await page.getByText('Ships').first().click()
  await userEvent.keyboard('{End}{Control>}k{/Control}example.org{Enter}')
  await expect.poll(links).toEqual([['https://example.org', 'example.org']])
  // One step right from the start of the line puts the caret inside Ships with nothing selected,
  // and the whole word must become the link.
  await userEvent.keyboard('.{Home}{ArrowRight}{Control>}k{/Control}ships.org{Enter}')
  await expect.poll(links).toEqual([
    ['https://ships.org', 'Ships'],
    ['https://example.org', 'example.org'],
  ])
  await userEvent.keyboard('{End} www.lenn.example/otter')
  // The address has 22 characters, so 22 steps to the left select it and leave out the space
  // before it.
  for (let letter = 0; letter < 22; letter++) await userEvent.keyboard('{Shift>}{ArrowLeft}{/Shift}')
  // No address is typed here, so it has to come from the selected text.
  await userEvent.keyboard('{Control>}k{/Control}{Enter}')
  await expect.poll(() => links().at(-1)).toEqual(['https://www.lenn.example/otter', 'www.lenn.example/otter'])
})

test('the menu of a comment leaves out of reach what the host keeps to others', async () => {
  const commentActions = () => ({ canDelete: false, canResolve: false })
  const editor = await openEditor(body('The harbour'), { commentActions })
  const { document: text, revision } = editor.getSnapshot()
  const at = { blockId: text.blocks[0]!.id, offset: 0 }
  // The text has 11 characters, so offsets 0 to 11 cover the whole paragraph.
  const range = { anchor: at, focus: { ...at, offset: 11 } }
  await editor.api.executeCommands({ type: 'comment.add', range, text: 'Which one?' } as never, {
    baseRevision: revision,
  })
  await page.getByText('The harbour').first().click({ button: 'right' })
  const names = ['Answer the comment', 'Resolve the comment', 'Delete the comment']
  const states = () =>
    [...document.querySelectorAll<HTMLElement>('[role="menuitem"]')].flatMap((item) => {
      const name = names.find((one) => item.innerText.startsWith(one))
      return name ? [[name, item.matches(':disabled, [aria-disabled="true"]')]] : []
    })
  // The host doesn't mention canReply, and what isn't refused outright stays within reach.
  await expect.poll(states).toEqual([
    ['Answer the comment', false],
    ['Resolve the comment', true],
    ['Delete the comment', true],
  ])
})
