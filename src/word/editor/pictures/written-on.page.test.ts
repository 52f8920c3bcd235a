import { expect, test } from 'vitest'
import { encodePng } from '@/graphics/pictures'
import { openEditor } from '../editor.fixture'

test('who writes on while a phone reads a photo keeps the caret, and the next photo comes behind the first', async () => {
  const editor = await openEditor('<w:p><w:r><w:t>One</w:t></w:r></w:p>')
  const at = { blockId: editor.getDocument().blocks[0]!.id, offset: 3 }
  const photo = new File([Uint8Array.from(encodePng(Uint8Array.of(0, 0, 0, 255), 1, 1))], 'a.png', {
    type: 'image/png',
  })
  const names = { fileName: 'a.png', altText: 'a' }
  editor.setSelection({ kind: 'text', anchor: at, focus: at })
  const reading = editor.insertPicture(photo, at, names)
  editor.dispatch({ type: 'text.insert', at, text: ' two' })
  const behind = await reading
  expect(behind).toEqual({ ...at, offset: 4 })
  expect(editor.getSelection()?.focus.offset).toBe(8)
  await editor.insertPicture(photo, behind!, names)
  expect(editor.getSelection()?.focus.offset).toBe(9)
})
