/*
 * Checks that a handle pulled on the screen cuts the side of the picture that is seen there,
 * through the same two steps for each turn: the pull and the corner are both translated into the
 * picture, then the crop is moved by them.
 */
import { expect, test } from 'vitest'
import { noCrop } from '../model'
import { cornerInPicture, moveCropHandle, wayInPicture } from './crop-handles'

const upright = { rotation: 0, flipHorizontal: false, flipVertical: false }

/** A pull of the shown top left corner, a tenth to the right and a fifth down. */
test.each([
  ['upright', upright, { left: 0.1, top: 0.2 }],
  ['turned right', { ...upright, rotation: 90 }, { left: 0.2, bottom: 0.1 }],
  ['upside down', { ...upright, rotation: 180 }, { right: 0.1, bottom: 0.2 }],
  ['turned left', { ...upright, rotation: 270 }, { right: 0.2, top: 0.1 }],
  ['mirrored', { ...upright, flipHorizontal: true }, { right: 0.1, top: 0.2 }],
  ['turned and mirrored', { ...upright, rotation: 90, flipHorizontal: true }, { left: 0.2, top: 0.1 }],
])('a picture shown %s is cut where the corner is seen', (_, turn, cut) => {
  // Turned right, the pull (0.1, 0.2) becomes (0.2, -0.1) and the corner `sw`, so left and bottom
  // are cut.
  const { x, y } = wayInPicture(turn, 0.1, 0.2)
  const crop = moveCropHandle(noCrop, cornerInPicture(turn, 'nw'), x, y)
  for (const [side, share] of Object.entries({ ...noCrop, ...cut })) {
    expect(crop[side as keyof typeof crop]).toBeCloseTo(share)
  }
})
