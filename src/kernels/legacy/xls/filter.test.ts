import { expect, test } from 'vitest'
import { XlsFilter } from './filter'
import { R } from './record'
import type { XlsGlobals } from './sheet'

/** A filter whose first column asks for a text. */
function filterFor(text: string) {
  const globals = { links: { coding: { isUnicode: true } } } as unknown as XlsGlobals
  const operand = [6, 2, 0, 0, 0, 0, text.length, 0, 0, 0]
  const letters = [...text].map((letter) => letter.charCodeAt(0))
  const data = Uint8Array.from([0, 0, 4, 0, ...operand, ...Array<number>(10).fill(0), 0, ...letters])
  const filter = new XlsFilter(globals)
  for (const type of [R.filterInfo, R.filter]) filter.read({ type, data, joints: [], offset: 0 })
  return filter.finish('A1:A9', []).autoFilter?.columns[0]
}

test.each([
  ['blue', { values: ['blue'] }],
  // Numbers and dates are named by what their cells show.
  ['1', { conditions: [{ operator: 'equal', value: '1' }] }],
])('a filter for "%s"', (text, expected) => expect(filterFor(text)).toEqual(expected))
