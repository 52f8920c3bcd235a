/*
 * Checks which code points the coverage reader reports for fonts built in memory, and that
 * unusable input gives undefined rather than an exception. `covered` passes such an undefined
 * through, so an empty list of points is enough to test a refusal.
 */
import { expect, it } from 'vitest'
import { readSfntCmapCoverage } from './coverage'
import { cmapFormat12, cmapFormat4, cmapTable, fontOf } from './font.fixture'

const covered = (cmap: number[], points: readonly number[]) => {
  const covers = readSfntCmapCoverage(fontOf({ cmap }))
  return covers && points.map(covers)
}
const short = cmapFormat4([[0x41, 0x43, 5]])
const long = cmapFormat12([
  [0x42, 0x42, 0],
  [0x1f600, 0x1f601, 9],
])

it('reads both kinds of character maps, the longer reach first', () => {
  // 0x10041 has the same low sixteen bits as 0x41, so it shows that code points aren't cut to 16
  // bits.
  expect(covered(cmapTable([[3, 1, short]]), [0x40, 0x41, 0x43, 0x44, 0xffff, 0x10041])).toEqual([
    false,
    true,
    true,
    false,
    false,
    false,
  ])
  const both = cmapTable([
    [3, 1, short],
    [3, 10, long],
  ])
  // 0x41 is false because the maps aren't merged: the longer one alone answers.
  expect(covered(both, [0x41, 0x42, 0x1f601])).toEqual([false, false, true])
})

it('knows nothing of other platforms, other containers and damaged maps', () => {
  expect(covered(cmapTable([[1, 0, short]]), [])).toBeUndefined()
  const disorder = cmapFormat4([
    [0x50, 0x51, 1],
    [0x41, 0x42, 3],
  ])
  expect(covered(cmapTable([[3, 1, disorder]]), [])).toBeUndefined()
  for (const text of ['', 'ttcf', 'wOFF plus some bytes']) {
    expect(readSfntCmapCoverage(new TextEncoder().encode(text))).toBeUndefined()
  }
  const font = fontOf({ cmap: cmapTable([[3, 1, short]]) })
  for (let length = 0; length < font.length; length += 1) {
    const covers = readSfntCmapCoverage(font.slice(0, length))
    expect(covers === undefined || covers(0x41)).toBe(true)
  }
})
