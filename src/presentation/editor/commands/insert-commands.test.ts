/*
 * Checks the pure geometry and choice of places behind inserting, with plain objects in place of a
 * deck, so no browser or editor is needed. The expected values follow from the gap of 16 between
 * pictures and from limits of a third of the slide's height.
 */
import { expect, test } from 'vitest'
import type { PptxElement, PptxSlide } from '../../model'
import { belowHeading, placesMeant, roomsForPictures } from './insert-commands'

const place = (x: number, isForPicture = false) => ({
  placeholderId: `at ${x}`,
  box: { x, y: 0, width: 100, height: 100 },
  isForPicture,
})
const middle = { x: 500, y: 0, width: 100, height: 100 }

// Three pictures for two places: the first place goes to one, the last is shared. Its 100 less the
// gap of 16 leaves 42 for each, so the second of them starts at 200 + 42 + 16 = 258 and has no
// place of its own.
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

test('pictures in several rows leave no row nearly empty', () => {
  // Four columns would fit here, but two rows are needed anyway, so five pictures are spread as 3
  // and 2 rather than 4 and 1.
  const rooms = roomsForPictures([], 5, { x: 0, y: 0, width: 600, height: 250 })
  expect(rooms.filter(({ room }) => room.y === 0)).toHaveLength(3)
})

test.each([
  ['the selected one first', ['title', 'obj', 'obj'], 2, [2, 1]],
  ['those made for it before one for text', ['body', 'obj'], 0, [1]],
  ['a selected one for text where there are no others', ['title', 'body', 'body'], 2, [2]],
  ['none for text unless it is selected', ['title', 'body'], 0, []],
])('what is new takes the places of a slide: %s', (_, types, selected, expected) => {
  const elements = types.map((type, index) => {
    const place = { type: 'text', paragraphs: [], placeholder: { type, idx: `${index}` } }
    return { ...place, id: `${index}`, x: 0, y: 0, width: 300, height: 300 } as unknown as PptxElement
  })
  const deck = { slideSize: { width: 960, height: 540 } }
  // The ids are the indexes, so `selected` names an element. Text places count only above 540 / 3
  // = 180 in height, which 300 is.
  const places = placesMeant(deck, { elements }, ['obj', 'pic'], `${selected}`)
  expect(places.map(({ id }) => Number(id))).toEqual(expected)
})

test.each([
  ['at the top', 'title', 40, { y: 160, height: 490 }],
  ['in the middle', 'title', 300, { y: 70, height: 580 }],
  ['none', 'body', 40, { y: 70, height: 580 }],
])('several pictures leave the heading free: %s', (_, type, y, expected) => {
  const elements = [{ placeholder: { type }, y, height: 120 }] as unknown as PptxSlide['elements']
  // A title at 40 ends at 160, which leaves 70 + 580 - 160 = 490. One at 300 ends at 420, beyond
  // 720 / 3 = 240, and the area stays whole.
  expect(belowHeading({ x: 0, y: 70, width: 1000, height: 580 }, { elements }, 720)).toMatchObject(expected)
})
