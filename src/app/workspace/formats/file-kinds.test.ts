/*
 * Checks that a number or date is dropped only behind ".log": "catalog.2" keeps its ending "2".
 */
import { expect, test } from 'vitest'
import { extensionOf, withoutLogNumber } from './file-kinds'

test.each([
  ['app.log', 'log'],
  ['app.log.1', 'log'],
  ['app.log.2026-03-01', 'log'],
  ['app.log-20260301', 'log'],
  ['catalog.2', '2'],
  ['1.5', '5'],
])('older logs are known by their ending: %s', (name, extension) => {
  expect(extensionOf(withoutLogNumber(name))).toBe(extension)
})
