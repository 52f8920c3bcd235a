/*
 * Pages through a generated log of about 2.2 MiB in the mounted viewer and checks where its pages
 * begin. The steps build on one another: the "loaded" events recorded so far tell when a page has
 * arrived and which one it was. Search, jumping, reading the whole text and the refused export are
 * tried on the same viewer.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { readFullText } from './full-text'
import PagedTextViewer from './PagedTextViewer.vue'

let unmount = () => {}
afterEach(() => unmount())

test('a large file is paged through, there and back', async () => {
  // The text is pure ASCII, so byte positions in the file are also indexes into this string.
  const lines = Array.from({ length: 200_000 }, (_, index) => `line ${index}\n`).join('')
  const source = new Blob([lines])
  const wrapper = mount(PagedTextViewer, { attachTo: document.body, props: { source, fileName: 'big.log' } })
  unmount = () => wrapper.unmount()
  const starts = () => wrapper.emitted('loaded')?.map(([page]) => (page as { start: number }).start) ?? []
  const press = async (name: string) => {
    const count = starts().length
    await wrapper
      .findAll('button')
      .find((button) => button.text() === name)!
      .trigger('click')
    // Waits for one more page than before the click, so that the next click doesn't meet a page
    // still loading.
    await vi.waitFor(() => expect(starts().length).toBe(count + 1))
  }
  await vi.waitFor(() => expect(starts()).toEqual([0]))
  await vi.waitFor(() => expect(wrapper.text()).toContain('line 3'))
  expect(wrapper.text()).toContain(`Large file · ${(source.size / 2 ** 20).toFixed(1)} MiB · Read only`)
  expect(wrapper.text()).toMatch(/Bytes 0–\d+\. Line numbers and search apply to this segment/)

  // Who looks for something goes on with it on the next page.
  await press('Next')
  const field = () => wrapper.find<HTMLInputElement>('.cm-search [name="search"]')
  await wrapper
    .findAll('button')
    .find((button) => button.text() === 'Find')!
    .trigger('click')
  await field().setValue('line 7')
  await field().trigger('change')
  await press('Previous')
  await vi.waitFor(() => expect(field().element.value).toBe('line 7'))
  await field().trigger('keydown', { key: 'Enter', keyCode: 13 })
  expect(wrapper.text()).not.toContain('No results')
  await field().setValue('line 7 or 8')
  await field().trigger('change')
  await field().trigger('keydown', { key: 'Enter', keyCode: 13 })
  expect(wrapper.text()).toContain('No results')
  // Cuts the record back to the first page, which is again the one on screen after Next and
  // Previous.
  wrapper.emitted('loaded')!.length = 1

  for (const name of ['Next', 'Next', 'Next', 'Previous', 'Previous', 'Previous']) await press(name)
  // The first entry is the opening page at 0 and is left out; three pages forward are then
  // expected in reverse on the way back.
  const [, first, second, third, ...back] = starts()
  expect(back).toEqual([second, first, 0])
  // The third page begins right behind a line break, so going on doesn't cut a line in two.
  expect(lines.slice(third! - 1, third! + 5)).toBe('\nline ')

  await wrapper.get('input').setValue(100)
  // At 100 the last 65,536 bytes are shown. Lines are 12 bytes long there and 65,536 leaves a
  // remainder of 4, so this page begins inside a line.
  await vi.waitFor(() => expect(starts().at(-1)).toBe(source.size - 65536))
  await press('Previous')
  expect(starts().at(-1)).toBe(source.size - 2 * 65536)

  // The full text comes from the whole file, although the page on screen is only its last part but
  // one.
  expect(await readFullText(wrapper.element)).toEqual({ text: lines, fileName: 'big.log' })
  const viewer = wrapper.vm as unknown as { exportFile(): Promise<Blob> }
  await expect(viewer.exportFile()).rejects.toThrow('read-only range mode')
})
