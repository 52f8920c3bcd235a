/*
 * Opens the editor on small sessions, presses Ctrl+P and looks at what stands in the document at
 * the moment `window.print` is called. A replacement for that function collects the texts while
 * the printed pages exist, and keeps a print dialog from holding up the run. The textarea of the
 * cell editor must have the focus before the keys are sent.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { sessionOf } from '../../session/session.fixture'
import XlsxEditor from '../XlsxEditor.vue'

test('a sheet is printed on pages with its titles, headings and notes', async () => {
  const rows = Array.from({ length: 60 }, (_, index) => [`A${index + 2}`, index + 1] as const)
  const session = sessionOf(
    { A1: 'Count', ...Object.fromEntries(rows) },
    { printTitleRows: '$1:$1', printOptions: { printHeadings: true }, headerFooter: { oddFooter: '&P of &N' } },
  )
  const wrapper = mount(XlsxEditor, { attachTo: document.body, props: { source: session } })
  await expect.poll(() => wrapper.find('[data-address="A2"]').exists()).toBe(true)
  await vi.waitFor(() => wrapper.find<HTMLElement>('.qrn-kit-xlsx-cell-editor textarea').element.focus())

  const pages: string[][] = []
  const print = vi.spyOn(window, 'print').mockImplementation(() => {
    for (const page of document.querySelectorAll('.qrn-kit-xlsx-printed-page')) {
      const texts = [...page.querySelectorAll('.qrn-kit-xlsx-cell, .qrn-kit-xlsx-printed-heading, p')]
      pages.push(texts.map(({ textContent }) => textContent!.trim()).filter(Boolean))
    }
  })
  await userEvent.keyboard('{Control>}p{/Control}')
  await expect.poll(() => print.mock.calls.length).toBe(1)

  expect(pages).toHaveLength(2)
  expect(pages[0]).toEqual(expect.arrayContaining(['1 of 2', 'Count', '1', 'A']))
  // `61` can only be a row heading, since the values in A2:A61 run from 1 to 60. `Count` stands in
  // row 1 and gets here only as a repeated title.
  expect(pages[1]).toEqual(expect.arrayContaining(['2 of 2', 'Count', '60', '61', 'A']))
  // Neither the value 2 nor the heading of row 2 belongs here. A check for `1` would fail, as the
  // repeated title row brings its heading along.
  expect(pages[1]).not.toContain('2')
  await expect.poll(() => document.querySelector('.qrn-kit-xlsx-print-layer')).toBeNull()
  wrapper.unmount()
})

test('a slicer stands on paper beside its pivot table', async () => {
  const session = sessionOf({ A1: 'Kind', B1: 'Units', A2: 'Oak', B2: 3, A3: 'Elm', B3: 4 })
  const places = { sourceSheet: 'sheet-1', sourceRange: 'A1:B3', destinationSheet: 'sheet-1', destinationAddress: 'D1' }
  // The slicer is created in a second call because it needs the id that this one returns.
  const [pivotTable] = session.apply({
    actions: [{ type: 'pivot.create', ...places, options: { rowFields: ['Kind'], valueFields: ['Units'] } }],
  }).createdIds
  session.apply({ actions: [{ type: 'slicer.create', pivotTable: pivotTable!, sourceColumn: 'Kind' }] })
  const wrapper = mount(XlsxEditor, { attachTo: document.body, props: { source: session } })
  await vi.waitFor(() => wrapper.find<HTMLElement>('.qrn-kit-xlsx-cell-editor textarea').element.focus())

  const slicers: string[] = []
  vi.spyOn(window, 'print').mockImplementation(() => {
    const printed = document.querySelectorAll<HTMLElement>('.qrn-kit-xlsx-printed-page .qrn-kit-xlsx-slicer')
    slicers.push(...Array.from(printed, ({ textContent }) => textContent!))
  })
  await userEvent.keyboard('{Control>}p{/Control}')
  // Polling also waits for the print itself. Oak comes first in the data but Elm in the slicer,
  // and the `s` flag lets the pattern run across line breaks.
  await expect.poll(() => slicers.join()).toMatch(/Kind.*Elm.*Oak/s)
  wrapper.unmount()
})
