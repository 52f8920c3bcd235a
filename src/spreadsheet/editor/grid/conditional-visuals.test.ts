/*
 * Drives the visuals of conditional formats with a fake clock, to see which cells each frame gets
 * to.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { WorkbookState } from '../../session'
import { useConditionalVisuals } from './conditional-visuals'

afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

test('rules that take longer than a frame get through all cells, and begin again when the workbook changes', () => {
  let [now, colour] = [0, 'red']
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  // The callback never runs; the test starts each frame itself.
  vi.stubGlobal('requestAnimationFrame', () => 0)
  const conditions = useConditionalVisuals(() => {
    // A read costs 30 of the 40 milliseconds: cells are read at 0 and 30, but not at 60.
    now += 30
    return { icon: { symbol: colour } }
  })
  const frame = (workbook: WorkbookState) => {
    conditions.begin('sheet', workbook)
    return ['A1', 'A2', 'A3', 'A4'].map((address) => conditions.visual(address).icon?.symbol)
  }
  const [first, second] = [{} as WorkbookState, {} as WorkbookState]
  expect(frame(first)).toEqual(['red', 'red', undefined, undefined])
  expect(frame(first)).toEqual(['red', 'red', 'red', 'red'])
  colour = 'blue'
  // A3 and A4 keep the old look until the next frame.
  expect(frame(second)).toEqual(['blue', 'blue', 'red', 'red'])
  expect(frame(second)).toEqual(['blue', 'blue', 'blue', 'blue'])
})
