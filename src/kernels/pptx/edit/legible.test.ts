/*
 * Checks which colour `styleOnGround` picks for letters on plain, graded and mixed grounds, with a
 * theme of just black and white.
 */
import { expect, test } from 'vitest'
import type { PptxRunStyle } from '@/presentation/model'
import { styleOnGround } from './legible'

const theme = { colors: { dk1: '#000000', lt1: '#FFFFFF' } }
const gradient = (...colors: readonly [position: number, color: string][]) => ({
  fillGradient: { type: 'linear' as const, stops: colors.map(([position, color]) => ({ position, color })) },
})

// The first gradient has its middle at about 232 of 255: 0.09 from white, below the limit of 0.25,
// but 0.29 from the grey, where no colour is set.
test.each([
  ['light letters on white', gradient([0, '#9E9E9E'], [28, '#EDEDED'], [100, '#FFFFFF']), '#FFFFFF', '#000000'],
  ['dark letters on black', gradient([0, '#000000'], [100, '#303030']), '#000000', '#FFFFFF'],
  ['light letters on grey', gradient([0, '#9E9E9E'], [28, '#EDEDED'], [100, '#FFFFFF']), '#9E9E9E', undefined],
])('%s in changing colours', (_, style, ground, color) => {
  expect(styleOnGround<PptxRunStyle>(style, ground, theme).color).toBe(color)
})

test('letters on a picture that is dark and light stay as they were', () => {
  const old = { color: '#898989' }
  // Black comes within 0.02 of the darkest colour and white within 0.06 of the lightest; the old
  // grey keeps 0.2 from all three.
  const ground = ['#020214', '#B8B9D7', '#EFF0FA']
  expect(styleOnGround<PptxRunStyle>({ color: '#000000' }, ground, theme, 0, old).color).toBe(old.color)
})

test('pale letters that aren’t clear enough become white where dark ones could be read as well', () => {
  // The contrast is about 3.4, under the 3.5 to which 3.8 is capped. White reaches 3.8 and black
  // 5.5, and white is nearer to the usual colour.
  expect(styleOnGround<PptxRunStyle>({ color: '#E9F5F5' }, '#E65000', theme, 3.8).color).toBe('#FFFFFF')
})
