/*
 * Mounts the editor in a real browser with a second workbook to compare with, and checks that both
 * follow each other. A click in one must select the same cell in the other, and scrolling must
 * carry over in both directions.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { sessionOf } from '../../session/session.fixture'
import XlsxEditor from '../XlsxEditor.vue'

test('two workbooks stand side by side and show the same cells', async () => {
  // Fills B1 to B90 with texts such as Tee 1 and Tee 2, enough rows to scroll by 600 pixels.
  const rows = (word: string) =>
    Object.fromEntries(Array.from({ length: 90 }, (_, row) => [`B${row + 1}`, `${word} ${row + 1}`]))
  const source = sessionOf(rows('Tee'))
  const session = sessionOf(rows('Tea'))
  const box = document.createElement('div')
  box.style.cssText = 'position:fixed;inset:0;display:grid;grid-template:minmax(0,1fr)/minmax(0,1fr)'
  document.body.append(box)
  const wrapper = mount(XlsxEditor, {
    attachTo: box,
    props: {
      source: session,
      comparisonSource: source,
      compareSyncScroll: true,
      translationSourceMarks: [{ sheetId: 'sheet-1', address: 'B2', text: 'Tee', startOffset: 0 }],
    },
  })
  try {
    const scrollers = () => wrapper.findAll<HTMLElement>('.qrn-kit-xlsx-scroller').map(({ element }) => element)
    // B2 must be there twice, once in each pane, before anything is clicked.
    await vi.waitFor(() => expect(wrapper.findAll('[data-address="B2"]')).toHaveLength(2))
    expect(CSS.highlights.has('qrn-kit-ui-mark')).toBe(true)
    await page.getByRole('gridcell', { name: 'Tee 3', exact: true }).click()
    await expect.poll(() => session.getSelection().range).toBe('B3')
    const [left, right] = scrollers()
    right!.scrollTop = 600
    // Polled, because the other pane follows in a later animation frame.
    await expect.poll(() => left!.scrollTop).toBe(600)
    // For a moment, scroll events of the pane that followed are taken for its own.
    for (let frame = 0; frame < 5; frame++) await new Promise(requestAnimationFrame)
    left!.scrollTop = 0
    await expect.poll(() => right!.scrollTop).toBe(0)
  } finally {
    // Runs after a failure too, so that the fixed box doesn't cover the page for later tests.
    wrapper.unmount()
    box.remove()
  }
})
