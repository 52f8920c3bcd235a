/*
 * Checks crop insets at a picture's edges.
 */
import { expect, it } from 'vitest'
import { cropOfSelection } from './edit-image'

it('cuts to an edge of the picture, however its shares are rounded, but not beyond', () => {
  for (let left = 0.001; left < 0.9; left += 0.001) {
    const selection = { x: left * 100, y: left * 100, width: (1 - left) * 100, height: (1 - left) * 100 }
    expect(Math.min(cropOfSelection(selection).right, cropOfSelection(selection).bottom)).toBeGreaterThanOrEqual(0)
  }
  // 10 + 91 ends one percent below the picture, far beyond the rounding slack of 1e-6.
  expect(() => cropOfSelection({ x: 10, y: 10, width: 90, height: 91 })).toThrow()
})
