import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { createTextBuffer } from './text-buffer'
import TextEditor from './TextEditor.vue'
import { TextView, type TextEditorStatus } from './text-view'

let unmount = () => {}
afterEach(() => unmount())

async function open(source: string | Blob, props: object = {}) {
  const wrapper = mount(TextEditor, { attachTo: document.body, props: { source, ...props } })
  unmount = () => wrapper.unmount()
  await vi.waitFor(() => expect(wrapper.emitted('loaded') ?? wrapper.emitted('error')).toBeTruthy())
  const click = async () => {
    await userEvent.click(wrapper.element.querySelector('.cm-line')!, { position: { x: 20, y: 5 } })
    await vi.waitFor(() => expect(wrapper.element.querySelector('.cm-focused')).toBeTruthy())
  }
  const editor = wrapper.vm as unknown as {
    getText(): string
    undo(): void
    redo(): void
    saveFile(): Promise<Blob>
  }
  const status = () => wrapper.emitted('status')!.at(-1)![0] as TextEditorStatus
  return { wrapper, click, editor, status }
}

test('typing is undone in steps, and the cursor comes back', async () => {
  const { click, editor, status } = await open('one\r\ntwo', { fileName: 'a.txt' })
  await click()
  await userEvent.keyboard('{Control>}{End}{/Control} three{Enter}four')
  await vi.waitFor(() => expect(editor.getText()).toBe('one\ntwo three\nfour'))
  expect(status()).toMatchObject({ dirty: true, canUndo: true, line: 3, column: 5, lines: 3 })
  await userEvent.keyboard('{Control>}{Home}{/Control}>')
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(editor.getText()).toBe('one\ntwo three\nfour')
  expect(status()).toMatchObject({ line: 1, column: 1 })
  while (status().canUndo) await userEvent.keyboard('{Control>}z{/Control}')
  expect(editor.getText()).toBe('one\ntwo')
  expect(status()).toMatchObject({ dirty: false, canRedo: true, line: 2, column: 4 })
  await userEvent.keyboard('{Control>}{Shift>}Z{/Shift}{/Control}')
  expect(editor.getText()).not.toBe('one\ntwo')
  expect(await (await editor.saveFile()).text()).toContain('one\r\ntwo ')
  expect(status().dirty).toBe(false)
})

test.each([
  ['notes.txt', 'Harbour', '{Control>}{End}{/Control}{Tab}2{Tab}36', 'Harbour\t2\t36'],
  ['Makefile', 'all:', '{Control>}{End}{/Control}{Enter}{Tab}cc x.c', 'all:\n\tcc x.c'],
  ['a.py', 'def f():', '{Control>}{End}{/Control}{Enter}{Tab}{Tab}{Backspace}return', 'def f():\n    return'],
  ['a.js', 'if (a)\n   b()', '{Control>}{End}{/Control}{Enter}c(){Home}{Tab}', 'if (a)\n   b()\n      c()'],
  ['b.js', 'let a', '{Control>}{End}{/Control}{Tab}= 1{Shift>}{Home}{/Shift}{Tab}', '  let a = 1'],
])('Tab in %s goes by the steps that such a text has', async (fileName, source, keys, expected) => {
  const { click, editor } = await open(source, { fileName })
  await click()
  await userEvent.keyboard(keys)
  expect(editor.getText()).toBe(expected)
})

test('blocks fold away, also when some are folded already', async () => {
  const { wrapper } = await open('one\n  two\n  three\nfour\n  five')
  const { foldAll } = wrapper.vm as unknown as { foldAll(): boolean }
  const lines = () => wrapper.element.querySelectorAll('.cm-line').length
  foldAll()
  expect(lines()).toBe(2)
  foldAll()
  expect(lines()).toBe(2)
})

test('a text that is only read can’t be changed, but searched', async () => {
  const { click, editor, wrapper } = await open('one', { readonly: true })
  await click()
  await userEvent.keyboard('x{Control>}f{/Control}')
  expect(editor.getText()).toBe('one')
  expect(wrapper.find('.cm-search').exists()).toBe(true)
})

test('a match that was out of view comes with the lines below it', async () => {
  const lines = Array.from({ length: 900 }, (_, index) => (index === 500 ? 'failed' : `line ${index}`))
  const { click, wrapper } = await open(lines.join('\n'))
  const root = wrapper.element as HTMLElement
  root.style.height = '400px'
  await click()
  await userEvent.keyboard('{Control>}f{/Control}failed{Enter}')
  const below = () => [...root.querySelectorAll('.cm-line')].find(({ textContent }) => textContent === 'line 504')
  await expect
    .poll(() => below()?.getBoundingClientRect().bottom)
    .toBeLessThan(root.querySelector('.cm-scroller')!.getBoundingClientRect().bottom)
})

test('after many lines have been replaced by nothing, one still reads where one was', async () => {
  const lines = Array.from({ length: 4000 }, (_, line) => (line % 2 ? `steam ${line}` : 'poll ok'))
  const { click, editor, status, wrapper } = await open(lines.join('\n'))
  const root = wrapper.element as HTMLElement
  root.style.height = '300px'
  await click()
  await userEvent.keyboard('{Control>}g{/Control}3002{Enter}')
  await vi.waitFor(() => expect(root.textContent).toContain('steam 3001'))
  await userEvent.keyboard('{Control>}h{/Control}poll ok\\n')
  await userEvent.click(root.querySelector('[name="replaceAll"]')!)
  await vi.waitFor(() => expect(status().lines).toBe(2000))
  expect(editor.getText()).not.toContain('poll')
  await vi.waitFor(() => expect(root.textContent).toContain('steam 3001'))
})

test('the end of a log, where one writes, stays in sight when a message takes room and when lines wrap', async () => {
  const lines = Array.from({ length: 4000 }, (_, line) => (line < 3900 ? 'steam '.repeat(line % 40) : `poll ${line}`))
  const { click, wrapper } = await open(lines.join('\n'))
  const root = wrapper.element as HTMLElement
  root.style.cssText = 'width: 500px; height: 400px'
  await click()
  await userEvent.keyboard('{Control>}{End}{/Control}')
  const lastLine = () => [...root.querySelectorAll('.cm-line')].find(({ textContent }) => textContent === 'poll 3999')
  const isInSight = () => {
    const edge = root.querySelector('.cm-scroller')!.getBoundingClientRect().bottom
    return (lastLine()?.getBoundingClientRect().bottom ?? Infinity) <= edge
  }
  await expect.poll(isInSight).toBe(true)
  root.style.height = '340px'
  await expect.poll(isInSight).toBe(true)
  await wrapper.setProps({ wrap: true })
  await new Promise((done) => setTimeout(done, 300))
  expect(isInSight()).toBe(true)
})

test('going to a long wrapped line, far away and never drawn, ends at its beginning', async () => {
  const line = (_: unknown, at: number) =>
    at % 9973 === 0 ? `gauge ${at} ${'{"mm":4711},'.repeat(1500)}` : `${at} `.padEnd(60 + (at % 50), 'steam ')
  const { click, wrapper } = await open(Array.from({ length: 300_000 }, line).join('\n'), { wrap: true })
  const root = wrapper.element as HTMLElement
  root.style.cssText = 'width: 1300px; height: 640px'
  await click()
  for (const at of [249_325, 39_892, 9973]) {
    await userEvent.keyboard('{Control>}g{/Control}')
    await userEvent.keyboard(`${at + 1}{Enter}`)
    await new Promise((done) => setTimeout(done, 500))
    const there = [...root.querySelectorAll('.cm-line')].find(({ textContent }) =>
      textContent.startsWith(`gauge ${at}`),
    )
    const distance =
      there!.getBoundingClientRect().top - root.querySelector('.cm-scroller')!.getBoundingClientRect().top
    expect(distance, `of ${at}`).toBeGreaterThan(0)
    expect(distance, `of ${at}`).toBeLessThan(640)
  }
})

test('a line of millions of characters wraps without being drawn whole', async () => {
  const { wrapper } = await open(`${'many words '.repeat(300_000)}\nend`)
  const root = wrapper.element as HTMLElement
  let drawn = 0
  const watcher = new MutationObserver(() => (drawn = Math.max(drawn, root.textContent.length)))
  watcher.observe(root, { childList: true, characterData: true, subtree: true })
  await wrapper.setProps({ wrap: true })
  await expect.poll(() => root.querySelector('.cm-line')!.getBoundingClientRect().height).toBeGreaterThan(100_000)
  watcher.disconnect()
  expect(drawn).toBeLessThan(200_000)
})

test('whoever reads far behind the start of a long line is still there when it wraps', async () => {
  const { click, wrapper } = await open(
    `steam\n${'many words '.repeat(30_000)}here${' more words'.repeat(30_000)}\nend`,
  )
  const root = wrapper.element as HTMLElement
  root.style.cssText = 'width: 900px; height: 400px'
  await click()
  await userEvent.keyboard('{Control>}f{/Control}here{Enter}{Escape}')
  const isInSight = () => {
    const { top, bottom } = root.querySelector('.cm-scroller')!.getBoundingClientRect()
    const cursor = root.querySelector('.cm-selectionBackground')?.getBoundingClientRect()
    return !!cursor && cursor.top >= top && cursor.bottom <= bottom
  }
  await expect.poll(isInSight).toBe(true)
  await wrapper.setProps({ wrap: true })
  await new Promise((done) => setTimeout(done, 500))
  expect(isInSight()).toBe(true)
})

test('whoever replaces is told how many there were, or that there was nothing', async () => {
  const { wrapper, click, editor } = await open('lost, lost\nlost')
  await click()
  await userEvent.keyboard('{Control>}f{/Control}lost{Tab}')
  const press = (name: string) => userEvent.click(wrapper.element.querySelector(`button[name=${name}]`)!)
  const said = () => wrapper.element.querySelector('.vornix-text-missing')?.textContent
  await press('replaceAll')
  expect([editor.getText(), said()]).toEqual([', \n', '3 replaced'])
  await press('replaceAll')
  expect(said()).toBe('No results')
  editor.undo()
  expect(said()).toBe('')
  await userEvent.click(wrapper.element.querySelector('.cm-search [name=re]')!)
  await userEvent.click(wrapper.element.querySelector('.cm-search [name=search]')!)
  await userEvent.keyboard('{Control>}a{/Control}[[lost{Enter}')
  expect(said()).toBe('Invalid find expression')
})

test('a long text is searched while the page lives on, in both directions and around its ends', async () => {
  const { click, wrapper, status } = await open(`one\n${'a line\n'.repeat(300_000)}two`)
  // On a busy machine the search may be over before the keys' own answer comes.
  let searches = 0
  const watcher = new MutationObserver(() => (searches += Number(wrapper.text().includes('Searching…'))))
  watcher.observe(wrapper.element, { childList: true, characterData: true, subtree: true })
  await click()
  await userEvent.keyboard('{Control>}{Home}f{/Control}line{Enter}')
  await expect.poll(() => status().line).toBe(2)
  await userEvent.click(wrapper.element.querySelector('.cm-search [name=select]')!)
  expect(wrapper.text()).toContain('Too many matches')
  searches = 0
  await userEvent.keyboard('{Control>}f{/Control}{Control>}a{/Control}three{Enter}')
  await expect.poll(() => searches).toBeGreaterThan(0)
  await expect.poll(() => wrapper.text()).toContain('No results')
  await userEvent.keyboard('{Control>}a{/Control}two{Enter}')
  await expect.poll(() => status().line).toBe(300_002)
  await userEvent.keyboard('{Control>}a{/Control}one{Shift>}{Enter}{/Shift}')
  await expect.poll(() => status().line).toBe(1)
  await userEvent.keyboard('{Control>}a{/Control}two{Shift>}{Enter}{/Shift}')
  await expect.poll(() => status().line).toBe(300_002)
  await userEvent.click(wrapper.element.querySelector('.cm-search [name=re]')!)
  await userEvent.click(wrapper.element.querySelector('.cm-search [name=search]')!)
  searches = 0
  await userEvent.keyboard('{Control>}a{/Control}^thr.e{Enter}')
  await expect.poll(() => searches).toBeGreaterThan(0)
  await expect.poll(() => wrapper.text()).toContain('No results')
  await userEvent.keyboard('{Control>}a{/Control}^o.e${Shift>}{Enter}{/Shift}')
  await expect.poll(() => status().line).toBe(1)
  await userEvent.keyboard('{Control>}a{/Control}e\\nt{Enter}')
  await expect.poll(() => status().line).toBe(300_002)
})

test('what exceeds the budget is refused and doesn’t show', async () => {
  const buffer = await createTextBuffer('abc', { maxBytes: 5 })
  const parent = document.body.appendChild(document.createElement('div'))
  const onError = vi.fn()
  const quiet = { onChange() {}, onStatus() {}, onSave() {} }
  const look = { fileName: 'a.txt', readonly: false, wrap: false, lineNumbers: false, phrases: {} }
  const view = new TextView({ parent, buffer, ...look, ...quiet, onError })
  unmount = () => (view.destroy(), parent.remove())
  view.focus()
  await userEvent.keyboard('1234')
  expect(buffer.getText()).toBe('12abc')
  expect(parent.textContent).toBe('12abc')
  expect(onError).toHaveBeenCalledTimes(2)
})

test('an unreadable file is reported', async () => {
  const { wrapper } = await open(new Blob([new Uint8Array([1, 0, 0, 0, 5])]))
  expect(wrapper.emitted('error')![0]).toEqual([expect.objectContaining({ message: 'This file is not a text file.' })])
})
