/*
 * Runs typed text through addressOf and then isOpenable: each address in the table that can be
 * completed must also be one that a press may open.
 */
import { expect, test } from 'vitest'
import { addressOf, isOpenable } from './link-address'

test.each([
  ['example.com', 'https://example.com'],
  [' ann@example.com ', 'mailto:ann@example.com'],
  ['intranet:8080/wiki', 'https://intranet:8080/wiki'],
  ['http://localhost:3000', 'http://localhost:3000'],
  ['tel:112', 'tel:112'],
  ['javascript:alert(1)', undefined],
  ['no address', undefined],
  ['', undefined],
])('%j as an address is %j', (typed, address) => {
  expect(addressOf(typed)).toBe(address)
  expect(isOpenable(address)).toBe(address !== undefined)
})
