/*
 * Checks how the resolution gives way to a pixel limit, and how flat number lists become path
 * commands.
 */
import { expect, it } from 'vitest'
import { fittingDpi } from './capture'
import { decodePdfPathCommands } from './paint-evidence'

const page = { x: 0, y: 0, width: 612, height: 792 }

it('draws as sharply as the number of pixels allows', () => {
  // At 300 DPI the page takes 2550 x 3300 = 8,415,000 pixels; 300 * sqrt(4,000,000 / 8,415,000) is
  // about 206.8, rounded down.
  expect(fittingDpi(page, 300, 4_000_000)).toBe(206)
  expect(fittingDpi(page, 150, 4_000_000)).toBe(150)
  expect(() => fittingDpi(page, 300, 100_000)).toThrow('needs at least 121176 pixels at 36 DPI, above maxPixels 100000')
})

it.each([
  [
    [0, 1, 2, 1, 3, 4, 4],
    {
      commands: [
        { op: 'moveTo', args: [1, 2] },
        { op: 'lineTo', args: [3, 4] },
        { op: 'closePath', args: [] },
      ],
    },
  ],
  [[0, 1, 2, 2, 1, 1], { commands: [{ op: 'moveTo', args: [1, 2] }], pathUnavailable: true }],
  [null, { pathUnavailable: true }],
])('reads the path %j', (data, commands) => {
  expect(decodePdfPathCommands(data)).toEqual(commands)
})
