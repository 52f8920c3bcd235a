import { mount } from '@vue/test-utils'
import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { nextTick } from 'vue'
import { sessionOf } from '../../session/session.fixture'
import XlsxEditor from '../XlsxEditor.vue'

const cleanups: (() => void)[] = []
afterEach(() => cleanups.splice(0).forEach((clean) => clean()))

/** B2 to D5 hold numbers, with a gap at B4; F2 stands apart. */
const cells = { B2: 1, C2: 2, D2: 3, B3: 4, C3: 5, D3: 6, C4: 8, D4: 9, B5: 10, C5: 11, D5: 12, F2: 'x' }

async function open(range: string) {
  const session = sessionOf(cells)
  const wrapper = mount(XlsxEditor, { attachTo: document.body, props: { source: session } })
  cleanups.push(() => wrapper.unmount())
  await expect.poll(() => wrapper.find('[data-address="B2"]').exists()).toBe(true)
  wrapper.vm.focusRange(range)
  await nextTick()
  wrapper.find<HTMLElement>('.qrn-kit-xlsx-cell-editor textarea').element.focus()
  return session
}

/** What stands in the cells, by address; formulas as they are. */
const contents = (session: ReturnType<typeof sessionOf>, addresses: readonly string[]) => {
  const [sheet] = session.getSnapshot().workbook.worksheets
  return addresses.map((address) => sheet!.cells[address]?.formula ?? sheet!.cells[address]?.value ?? null)
}

test.each([
  ['B2', '{ArrowRight}', 'C2'],
  ['B2', '{ArrowUp}{ArrowUp}{ArrowLeft}{ArrowLeft}', 'A1'],
  ['B2', '{Shift>}{ArrowDown}{ArrowRight}{/Shift}', 'B2:C3'],
  ['B2', '{Control>}{ArrowDown}{/Control}', 'B3'],
  ['B3', '{Control>}{ArrowDown}{/Control}', 'B5'],
  ['B2', '{Control>}{ArrowRight}{ArrowRight}{/Control}', 'F2'],
  ['B2', '{Control>}{Shift>}{ArrowRight}{/Shift}{/Control}', 'B2:D2'],
  ['C3', '{Home}', 'A3'],
  ['C3', '{Control>}{Home}{/Control}', 'A1'],
  ['A1', '{Control>}{End}{/Control}', 'F5'],
  ['C3', '{Enter}', 'C4'],
  ['C3', '{Shift>}{Enter}{/Shift}', 'C2'],
  ['C3', '{Tab}', 'D3'],
  ['C3', '{Shift>}{Tab}{/Shift}', 'B3'],
])('from %s the keys %s select %s', async (start, keys, selected) => {
  const session = await open(start)
  await userEvent.keyboard(keys)
  expect(session.getSelection().range).toBe(selected)
})

test.each([
  ['B2:B5', '{Delete}', ['B2', 'B5', 'C2'], [null, null, 2]],
  ['B2:B4', '{Control>}d{/Control}', ['B3', 'B4', 'B5'], [1, 1, 10]],
  ['B2:D2', '{Control>}r{/Control}', ['C2', 'D2'], [1, 1]],
  ['E2', '{Alt>}={/Alt}', ['E2'], ['=SUM(B2:D2)']],
  ['E2', '7{Enter}8{Enter}', ['E2', 'E3'], [7, 8]],
  ['E2', '=B2*2{Enter}', ['E2'], ['=B2*2']],
  ['E2', '7{Escape}', ['E2'], [null]],
  ['B2', '{F2}5{Enter}', ['B2'], [15]],
  ['B2', '7{Enter}{Control>}z{/Control}', ['B2'], [1]],
  ['B2', '7{Enter}{Control>}zy{/Control}', ['B2'], [7]],
] as const)('at %s the keys %s change cells', async (start, keys, addresses, expected) => {
  const session = await open(start)
  await userEvent.keyboard(keys)
  expect(contents(session, addresses)).toEqual(expected)
})
