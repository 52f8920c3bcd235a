/*
 * Follows one `FontArrivals` through repeated questions, whose answers depend on those before.
 */
import { expect, test } from 'vitest'
import { FontArrivals } from './arrivals'

test('a font that has come matters once, and only to texts that name it', () => {
  const arrivals = new FontArrivals()
  const fonts = [
    { family: '"Noto Sans"', status: 'loaded' },
    { family: 'Carlito', status: 'loading' },
  ]
  const stacks = ['Calibri, "carlito", sans-serif']
  const ask = () => arrivals.concern(stacks, fonts)
  expect(ask()).toBe(false)
  fonts[1]!.status = 'loaded'
  expect([ask(), ask()]).toEqual([true, false])
  // The first question already noted this font as loaded, so naming it later doesn't make it new.
  stacks.push('"Noto Sans"')
  expect(ask()).toBe(false)
})
