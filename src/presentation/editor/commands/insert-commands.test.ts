import { expect, test } from 'vitest'
import { roomsForPictures } from './insert-commands'

const place = (x: number, isForPicture = false) => ({
  placeholderId: `at ${x}`,
  box: { x, y: 0, width: 100, height: 100 },
  isForPicture,
})
const middle = { x: 500, y: 0, width: 100, height: 100 }

test.each([
  ['one each', [place(0), place(200)], 2, ['at 0: 0', 'at 200: 200']],
  ['the rest beside the last', [place(0), place(200)], 3, ['at 0: 0', 'at 200: 200', '258']],
  ['no more than there are', [place(0), place(200)], 1, ['at 0: 0']],
  ['one for a picture', [place(0, true)], 1, ['at 0: 0']],
  ['none that has room for one only', [place(0, true)], 2, ['500', '558']],
])('pictures take the free places of a slide: %s', (_, places, count, expected) => {
  const rooms = roomsForPictures(places, count, middle)
  expect(rooms.map(({ room, place: taken }) => `${taken ? `${taken.placeholderId}: ` : ''}${room.x}`)).toEqual(expected)
})
