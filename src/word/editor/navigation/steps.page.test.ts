/*
 * Checks, by measuring in a real browser, where the canvas stands after an edit, an undo, a redo
 * or a change of view. Both tests open 200 short paragraphs, so the places they edit lie far from
 * the top.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { paragraphsOf } from '@/word/model'
import { openEditor } from '../editor.fixture'

test('steps back and forth show what they change, also several paragraphs', async () => {
  const lines = Array.from({ length: 200 }, (_, index) => `<w:p><w:r><w:t>Line ${index}</w:t></w:r></w:p>`)
  const editor = await openEditor(lines.join(''))
  const root = document.querySelector('.qrn-kit-docx-word-canvas')!
  const at = (index: number, offset = 0) => ({ blockId: paragraphsOf(editor.getDocument())[index]!.id, offset })
  // Taken before the deletion, which may shift the indexes below it; the id is then used for the
  // insertion.
  const last = at(190)
  const chapter = { anchor: at(2), focus: at(6) }
  editor.setSelection({ kind: 'text', ...chapter })
  editor.dispatch({ type: 'text.delete', range: chapter })
  editor.setSelection({ kind: 'text', anchor: last, focus: last })
  editor.dispatch({ type: 'text.insert', at: last, text: 'New ' })
  await expect.poll(() => root.scrollTop).toBeGreaterThan(3000)
  const lowest = root.scrollTop
  // The first undo takes back the insertion near the end, the second the deletion near the top, so
  // the canvas must end near the top.
  editor.undo()
  editor.undo()
  await expect.poll(() => root.scrollTop).toBeLessThan(300)
  editor.redo()
  editor.redo()
  await expect.poll(() => Math.abs(root.scrollTop - lowest)).toBeLessThan(900)
})

test('the line that is written on stays in the window in other views', async () => {
  const lines = Array.from({ length: 200 }, (_, index) => `<w:p><w:r><w:t>Line ${index}</w:t></w:r></w:p>`)
  const editor = await openEditor(lines.join(''))
  const at = { blockId: paragraphsOf(editor.getDocument())[90]!.id, offset: 0 }
  editor.setSelection({ kind: 'text', anchor: at, focus: at })
  editor.dispatch({ type: 'text.insert', at, text: 'New ' })
  const root = document.querySelector('.qrn-kit-docx-word-canvas')!
  const height = () => {
    const line = document.querySelector(`[data-word-block-id="${at.blockId}"]`)
    // A line that isn't drawn counts as infinitely far down, so isSeen is false for it.
    return line ? line.getBoundingClientRect().top - root.getBoundingClientRect().top : Infinity
  }
  const isSeen = () => height() > 20 && height() < root.clientHeight - 20
  await expect.poll(isSeen).toBe(true)
  root.scrollTop += height() - 30
  for (const view of ['Web', 'Pages', 'Web', 'Pages']) {
    await page.getByRole('tab', { name: view, exact: true }).click()
    await expect.element(page.getByRole('tab', { name: view, exact: true })).toHaveAttribute('aria-selected', 'true')
    // Pages far away are drawn first.
    await new Promise((resolve) => setTimeout(resolve, 500))
    expect(isSeen(), view).toBe(true)
  }
})
