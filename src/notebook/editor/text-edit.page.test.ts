/*
 * Runs `useTextEdit` on a plain notebook held in refs and reads the results from the page's
 * elements. A test opens an edit at a point, types or changes the size, and settles, which writes
 * the text to the page and ends the edit. One test mounts the text field itself, because undo is
 * shared between it and its host.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { effectScope, h, nextTick, shallowRef } from 'vue'
import { createNotebook, type PageDraft, type Point, type TextElement } from '../model'
import NoteTextField from './NoteTextField.vue'
import type { OpenNotebook } from './use-notebook'
import { placeOfPasted, useTextEdit } from './use-text-edit'

afterEach(() => void vi.useRealTimers())

function startTyping() {
  const notebook = shallowRef(createNotebook('Meters'))
  const page = shallowRef(notebook.value.pages[0])
  // Each commit changes a deep copy and puts it in place of the page. Elements read before a
  // commit are therefore other objects afterwards, and tests have to read them anew.
  // `structuredClone` can't copy Vue's proxies, which is why the refs are shallow.
  const commitPage = (change: (draft: PageDraft) => void) => {
    const draft = structuredClone(page.value) as unknown as PageDraft
    change(draft)
    page.value = draft
    notebook.value = { ...notebook.value, pages: [draft] }
    return true
  }
  const scope = effectScope()
  const texts = scope.run(() => useTextEdit({ notebook, page, commitPage } as unknown as OpenNotebook, () => {}))!
  return { ...texts, page, scope }
}

test('a text is part of the notebook soon, also while it is typed, and whole at the end', async () => {
  vi.useFakeTimers()
  const { edit, open, settle, type: typeText, page, scope } = startTyping()
  const written = () =>
    page.value!.layers.flatMap(({ elements }) => elements.map((element) => 'text' in element && element.text))
  open({ x: 20, y: 20 }, undefined, '#000000')
  const type = async (text: string) => {
    typeText(text)
    await nextTick()
  }
  await type('Gas')
  vi.advanceTimersByTime(1000)
  expect([written(), edit.value?.text]).toEqual([['Gas'], 'Gas'])
  // Somebody who never pauses.
  for (let second = 0; second < 15; second++) {
    // Keys come every 900 ms for 13.5 seconds. The page must hold the words up to 9 before
    // anything settles the edit.
    await type(`${edit.value!.text} ${second}`)
    vi.advanceTimersByTime(900)
  }
  expect(written()).toEqual([expect.stringContaining('Gas 0 1 2 3 4 5 6 7 8 9')])
  // No time passes after this text, so `settle` itself has to write it.
  await type('Gas 4711')
  settle()
  expect([written(), edit.value]).toEqual([['Gas 4711'], undefined])
  scope.stop()
})

test.each([
  ['in the middle', { x: 100, y: 100 }, 'Consolidation', { x: 100, y: 100 }],
  [
    'beside the right edge',
    { x: 570, y: 100 },
    'Consolidation',
    { x: expect.toSatisfy((x) => x > 400 && x < 530), y: 100 },
  ],
  ['at the foot', { x: 100, y: 830 }, '1\n2\n3', { x: 100, y: 841.89 - 3 * 16 * 1.35 }],
])('a text that is begun %s of a sheet is all on it', (_, point, text, place) => {
  const { open, type, settle, page, scope } = startTyping()
  open(point, undefined, '#000000')
  type(text)
  settle()
  expect(page.value!.layers[0]!.elements).toMatchObject([{ text, ...place }])
  scope.stop()
})

test('a pasted text is on the sheet, and one types on behind it', () => {
  const { edit, open, settle, page, scope } = startTyping()
  open({ x: 20, y: 830 }, undefined, '#000000', 'Gas\nWater')
  // The caret stands behind all 9 characters, the line break included. From 830 two lines would
  // reach at least 862, so the text must have moved up.
  expect([edit.value!.caret, edit.value!.y + 2 * 16]).toEqual([9, expect.toSatisfy((end) => end < 841.89)])
  settle()
  expect(page.value!.layers[0]!.elements).toMatchObject([{ text: 'Gas\nWater' }])
  scope.stop()
})

test('a pasted text covers no other one while there is room below or beside these', () => {
  const { open, settle, page, scope } = startTyping()
  const seen = { x: 0, y: 0, width: 595, height: 400 }
  // Each text is settled before the next place is sought, so that the search finds it on the page.
  // The first two take about 17 lines of 21.6, some 367 of the 400 in view, and the third has to
  // go beside them.
  const places = ['1\n2\n3', 'a\n'.repeat(14), 'last'].map((text) => {
    const at = placeOfPasted(page.value!, seen)
    open(at, undefined, '#000000', text)
    settle()
    return at
  })
  const [first, second, third] = places as [Point, Point, Point]
  expect(second).toEqual({ x: first.x, y: expect.toSatisfy((y) => y > first.y + 3 * 16) })
  expect(third).toEqual({ x: expect.toSatisfy((x) => x > first.x + 16), y: first.y })
  scope.stop()
})

test('a pasted text goes back at once; what was typed behind it is the matter of its field', async () => {
  const undo = vi.fn<() => void>()
  const look = { text: 'Gas', size: 16, color: '#222b40', room: 400, zoom: 1, caret: 3, onUndo: undo }
  const page = mount(() => h('div', { class: 'vorn-notes__viewport' }, h(NoteTextField, look)), {
    attachTo: document.body,
  })
  const field = page.get('textarea')
  // The field still holds just the text it was given, so the key goes to `onUndo`. After typing,
  // the count must stay at 1.
  await field.trigger('keydown', { key: 'z', ctrlKey: true })
  expect(undo).toHaveBeenCalledTimes(1)
  await field.setValue('Gas 4711')
  await field.trigger('keydown', { key: 'z', ctrlKey: true })
  expect(undo).toHaveBeenCalledTimes(1)
  page.unmount()
})

test('a text gets another size while it is typed or later, and new ones have it too', () => {
  const { edit, open, type, changeSize, settle, page, scope } = startTyping()
  // It is a function because every commit replaces the page's elements.
  const element = () => page.value!.layers[0]!.elements.at(-1) as TextElement
  open({ x: 20, y: 20 }, undefined, '#000000')
  changeSize(1)
  type('Minutes')
  settle()
  expect(element()).toMatchObject({ text: 'Minutes', size: 20 })
  open({ x: 20, y: 20 }, element(), '#000000')
  changeSize(1)
  settle()
  expect(element()).toMatchObject({ text: 'Minutes', size: 24 })
  open({ x: 20, y: 90 }, undefined, '#000000')
  expect(edit.value!.size).toBe(24)
  scope.stop()
})

test('a text that fills several lines runs on when it is larger or gets more words, and stays as it is otherwise', () => {
  const { edit, open, type, changeSize, settle, page, scope } = startTyping()
  const element = () => page.value!.layers[0]!.elements.at(-1) as TextElement
  const words = 'The light reactions need water and give off oxygen, which we breathe and which burns wood'
  open({ x: 300, y: 20 }, undefined, '#000000')
  type(words)
  settle()
  const before = element()
  const lines = before.text.split('\n')
  expect(lines.length).toBeGreaterThan(1)
  // The point lies at 20 + 21.6 + 5 = 46.6, in the second line. The edit holds the words without
  // the breaks, and the caret counts in that text.
  open({ x: 301, y: 20 + 16 * 1.35 + 5 }, before, '#000000')
  expect(edit.value).toMatchObject({ text: words, caret: lines[0]!.length })
  settle()
  // The same object, not merely an equal one: a commit would have copied it, so this shows that an
  // unchanged text isn't written.
  expect(element()).toBe(before)
  open({ x: 301, y: 25 }, before, '#000000')
  changeSize(1)
  settle()
  const widths = element()
    .text.split('\n')
    .slice(0, -1)
    .map(({ length }) => length)
  // Old breaks kept in the larger text would leave short stubs between long lines. The last line
  // is left out, since it may be short anyway.
  expect(Math.min(...widths)).toBeGreaterThan(Math.max(...widths) / 2)
  scope.stop()
})
