/*
 * Checks the arithmetic of the tab strip and of the file menu's place with plain numbers, without
 * mounting anything. The cases sit at and beyond the limits, where widths and positions are
 * clamped.
 */
import { expect, test } from 'vitest'
import { placeFileMenu } from './file-menu-place'
import { dropTargetAt, namesAlike, reorder, tabWidths } from './tab-layout'

// The active tab takes 224 first. Then 976 / 2 = 488 is capped at 208, 576 / 4 = 144 fits, and 276
// / 8 = 34 is raised to 96.
test.each([
  [1200, 3, { inactive: 208, active: 224 }],
  [800, 5, { inactive: 144, active: 224 }],
  [500, 9, { inactive: 96, active: 224 }],
])('%i pixels for %i tabs', (room, count, widths) => {
  expect(tabWidths(room, count, true)).toEqual(widths)
})

// At 96 pixels (96 - 72) / 8 = 3 letters show, so both photos read `IMG`. At 208 there is room for
// 17, and the whole names differ.
test.each([
  [96, ['IMG_0411', 'IMG_0412']],
  [208, []],
])('in tabs of %i pixels, names that look the same show their ends', (width, names) => {
  expect([...namesAlike(['IMG_0411', 'IMG_0412', 'Festival'], width)]).toEqual(names)
})

/**
 * Centres lie at 100, 200 and 300.
 */
const slots = ['a', 'b', 'c'].map((id, index) => ({ id, center: 100 * (index + 1) }))
test.each([
  [20, { targetId: 'a', position: 'before' }],
  [150, { targetId: 'b', position: 'before' }],
  [900, { targetId: 'c', position: 'after' }],
] as const)('a tab held at %i goes to %o', (x, target) => {
  expect(dropTargetAt(slots, x)).toEqual(target)
  expect(dropTargetAt([], x)).toBeUndefined()
})

// The last two cases change nothing: `a` is before `b` already, and `x` is not in the list.
test('moving tabs keeps all of them', () => {
  const order = (id: string, targetId: string, position: 'before' | 'after') =>
    reorder(slots, id, { targetId, position })
      .map((slot) => slot.id)
      .join('')
  expect([
    order('a', 'c', 'after'),
    order('c', 'a', 'before'),
    order('a', 'b', 'before'),
    order('x', 'a', 'after'),
  ]).toEqual(['bca', 'cab', 'abc', 'abc'])
})

// Centred, the menu starts at 195 - 140 = 55. Near the bottom 808 is held at 844 - 304 = 540; near
// the edge 230 is held at 390 - 280 - 12 = 98, and -12 is raised to 12.
test.each([
  ['in the middle', { left: 0, top: 200, width: 390, height: 82 }, { left: 55, top: 248, width: 280 }],
  ['near the bottom', { left: 0, top: 760, width: 390, height: 82 }, { left: 55, top: 540, width: 280 }],
  ['near the edge', { left: 350, top: -60, width: 40, height: 40 }, { left: 98, top: 12, width: 280 }],
])('a file’s menu %s stays on the screen', (_, anchor, place) => {
  const screen = { left: 0, top: 0, width: 390, height: 844 }
  expect(placeFileMenu(anchor, screen)).toMatchObject(place)
})

// The width is 300 - 24 = 276, which leaves 12 on either side.
test('a narrow screen narrows the menu', () => {
  const place = placeFileMenu({ left: 0, top: 0, width: 300, height: 82 }, { left: 0, top: 0, width: 300, height: 500 })
  expect(place).toEqual({ left: 12, top: 48, width: 276, maxHeight: 476 })
})
