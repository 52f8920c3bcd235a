import { expect, test } from 'vitest'
import { paragraphsOf } from '@/word/model'
import { openEditor } from '../editor.fixture'

test('steps back and forth show what they change, also several paragraphs', async () => {
  const lines = Array.from({ length: 200 }, (_, index) => `<w:p><w:r><w:t>Line ${index}</w:t></w:r></w:p>`)
  const editor = await openEditor(lines.join(''))
  const root = document.querySelector('.qrn-kit-docx-word-canvas')!
  const at = (index: number, offset = 0) => ({ blockId: paragraphsOf(editor.getDocument())[index]!.id, offset })
  const last = at(190)
  const chapter = { anchor: at(2), focus: at(6) }
  editor.setSelection({ kind: 'text', ...chapter })
  editor.dispatch({ type: 'text.delete', range: chapter })
  editor.setSelection({ kind: 'text', anchor: last, focus: last })
  editor.dispatch({ type: 'text.insert', at: last, text: 'New ' })
  await expect.poll(() => root.scrollTop).toBeGreaterThan(3000)
  const lowest = root.scrollTop
  editor.undo()
  editor.undo()
  await expect.poll(() => root.scrollTop).toBeLessThan(300)
  editor.redo()
  editor.redo()
  await expect.poll(() => Math.abs(root.scrollTop - lowest)).toBeLessThan(900)
})
