/*
 * Checks on a mocked clock which keys count as astray.
 */
import { expect, test, vi } from 'vitest'
import { createKeyRun } from './key-run'

test('letters for a row that others took away go nowhere, but it can be brought back at once', () => {
  const now = vi.spyOn(performance, 'now')
  const run = createKeyRun(() => 5000)
  const press = (time: number, key: string, ctrlKey = false) => {
    now.mockReturnValue(time)
    run.note()
    return run.isAstray({ key, ctrlKey, metaKey: false })
  }
  // Ctrl+Z gets through; Ctrl+V is held back like a letter.
  expect([press(4900, 'a'), press(5100, 'b'), press(5200, 'z', true), press(5300, 'v', true)]).toEqual([
    true,
    true,
    false,
    true,
  ])
  // 1700 ms after the last key, typing counts again.
  expect(press(7000, 'c')).toBe(false)
  now.mockRestore()
})
