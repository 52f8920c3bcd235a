/*
 * Renames and resizes lanes made by hand and compares the size that their letters end up with.
 * Where the size stays, neither function hands back a format, so both tables fall back to the size
 * that the lane had.
 */
import { expect, test } from 'vitest'
import type { VsdxShape } from '../../model'
import { laneNameFormat, resizedNameActions } from './lane-names'

/** With a band of 34 pixels at its left, in which the name runs upwards. */
const lane = (text: string, fontSizePt = 12): VsdxShape => ({
  id: text,
  sourceShapeId: 1,
  kind: 'shape',
  shapeType: 'Swimlane',
  x: 0,
  y: 0,
  width: 480,
  height: 146,
  zIndex: 0,
  text,
  textFormat: { fontFamily: 'Calibri', fontSizePt },
  textMargins: { left: -56, right: 390, top: 56, bottom: 56 },
  textRotation: -90,
})
const LONG = 'Quality control and inspection of frames'

// Whether 9 points were chosen or came from a lack of room shows in the old name: 'Quality' would
// still fit at 10, so its 9 counts as chosen and stays.
test.each([
  ['gets smaller letters where its band is too narrow', 'Quality', 12, LONG, 10],
  ['gets larger ones again when it is shorter', LONG, 10, 'Quality', 12],
  ['keeps the size that somebody chose', 'Quality', 9, 'Frames', 9],
  ['stays readable', 'Quality', 12, LONG.repeat(4), 8],
])('the name of a lane %s', (_, old, size, name, expected) => {
  const before = lane(old, size)
  const format = laneNameFormat({ elements: [before, lane('Workshop')] }, { ...before, text: name }, before)
  expect(format?.fontSizePt ?? size).toBe(expected)
})

test.each([
  ['a higher lane', 12, LONG, 10, 300, 12],
  ['a lower one', 12, 'Quality control', 12, 60, 10],
  ['a lane whose name has the size that somebody chose', 12, 'Quality', 9, 300, 9],
  ['the only lane', undefined, LONG, 10, 300, 12],
])('the name of %s gets the room that there is', (_, others, name, size, height, expected) => {
  // The margins below keep the band 34 pixels wide at each height: for 300, left is -133 and right
  // 313, which leaves text 300 long and 34 high before it is turned.
  const before = lane(name, size)
  const elements = others ? [before, lane('Workshop', others)] : [before]
  const textMargins = { left: (34 - height) / 2, right: 446 - (height - 34) / 2, top: (height - 34) / 2, bottom: 0 }
  const resized = { ...before, height, textMargins: { ...textMargins, bottom: textMargins.top } }
  const [action] = resizedNameActions({ id: 0, name: '', width: 800, height: 600, elements }, [resized])
  const changes = action?.type === 'element.update' ? (action.changes as Partial<VsdxShape>) : {}
  expect(changes.textFormat?.fontSizePt ?? size).toBe(expected)
})
