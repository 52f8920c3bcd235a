/*
 * Checks where pictures land when text is typed around them. The first test calls `insertPicture`
 * itself and types before its promise settles; the second pastes three files through a clipboard
 * event and undoes once. Both count offsets in one paragraph that starts as "One".
 */
import { expect, test } from 'vitest'
import { encodePng } from '@/graphics/pictures'
import { type ParagraphBlock, paragraphText } from '@/word/model'
import { openEditor } from '../editor.fixture'

test('who writes on while a phone reads a photo keeps the caret, and the next photo comes behind the first', async () => {
  const editor = await openEditor('<w:p><w:r><w:t>One</w:t></w:r></w:p>')
  const at = { blockId: editor.getDocument().blocks[0]!.id, offset: 3 }
  const photo = new File([Uint8Array.from(encodePng(Uint8Array.of(0, 0, 0, 255), 1, 1))], 'a.png', {
    type: 'image/png',
  })
  const names = { fileName: 'a.png', altText: 'a' }
  editor.setSelection({ kind: 'text', anchor: at, focus: at })
  // Not awaited yet, so the text below is typed while the picture is still being read.
  const reading = editor.insertPicture(photo, at, names)
  editor.dispatch({ type: 'text.insert', at, text: ' two' })
  const behind = await reading
  // The answer is the place right behind the picture, which takes up one offset: 3 + 1.
  expect(behind).toEqual({ ...at, offset: 4 })
  // 3 before, 4 for " two" and 1 for the picture.
  expect(editor.getSelection()?.focus.offset).toBe(8)
  await editor.insertPicture(photo, behind!, names)
  expect(editor.getSelection()?.focus.offset).toBe(9)
})

test('photos that are put in together are one step to undo', async () => {
  const editor = await openEditor('<w:p><w:r><w:t>One</w:t></w:r></w:p>')
  const line = () => editor.getDocument().blocks[0] as ParagraphBlock
  const at = { blockId: line().id, offset: 3 }
  editor.dispatch({ type: 'text.insert', at, text: ' two' })
  editor.setSelection({ kind: 'text', anchor: at, focus: at })
  const clipboardData = new DataTransfer()
  for (const name of ['a.png', 'b.png', 'c.png']) {
    const bytes = Uint8Array.from(encodePng(Uint8Array.of(0, 0, 0, 255), 1, 1))
    clipboardData.items.add(new File([bytes], name, { type: 'image/png' }))
  }
  const pages = document.querySelector<HTMLElement>('[contenteditable="true"]')!
  pages.focus()
  pages.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  const pictures = () => line().children.filter(({ type }) => type === 'inlinePicture').length
  // Dispatching the event doesn't wait for the files to be read, hence the polling.
  await expect.poll(pictures).toBe(3)
  editor.undo()
  expect(pictures()).toBe(0)
  // The typing was a step of its own, so one undo must leave it.
  expect(paragraphText(line())).toBe('One two')
})
