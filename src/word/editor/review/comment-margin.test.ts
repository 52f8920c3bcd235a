/*
 * Checks the pure geometry behind the comment margin with plain numbers and no browser layout:
 * where cards and the button for a new comment go, and how far pages move aside. The tables name
 * each case and give the exact pixels expected.
 */
import { describe, expect, test } from 'vitest'
import { avoidCardObstacles, commentCardPlace, commentReserve, placeAddButton, stackAmong } from './comment-margin'

/**
 * Takes a size and derives the far edges: `box(916, 0, 300, 600)` ends at 1216 and 600.
 */
const box = (left: number, top: number, width: number, height: number) => ({
  left,
  top,
  right: left + width,
  bottom: top + height,
})

describe('cards of comments beside the pages', () => {
  test.each([
    ['stands beside the page', [], 900, 1400, 908],
    ['stays inside the window', [], 1200, 1400, 1102],
    ['stands among balloons where there is room for one column', [box(916, 0, 300, 600)], 900, 1300, 916, 900, 300],
    ['is never as narrow as balloons of small pages', [box(916, 0, 170, 600)], 900, 1200, 916, 900, 232],
    ['gives way to balloons on its left side', [box(908, 0, 200, 600)], 900, 1130, 614],
    ['reaches into the margin of the page instead', [box(908, 0, 200, 600)], 900, 1130, 832, 830],
    ['stands beyond balloons where there is room', [box(908, 0, 250, 600)], 900, 1600, 1166],
    ['gives way to balloons on its right side', [box(20, 0, 200, 600)], 60, 700, 228],
  ])('%s', (_name, areas, pageRight, window, left, free = pageRight, width = 286) => {
    // The expected numbers hold a gap of 8 beside pages and balloons and 12 at the window's edge:
    // 900 + 8 = 908, 1400 - 286 - 12 = 1102 and 908 - 8 - 286 = 614.
    expect(commentCardPlace(pageRight, areas, window, 286, free)).toEqual({ left, width })
  })

  test.each([
    ['below its lines', box(0, 100, 200, 150), [box(0, 90, 300, 20)], 600, { top: 116 }],
    [
      'above them when the window ends',
      box(0, 450, 200, 150),
      [box(0, 460, 300, 20)],
      600,
      { top: 304, maxHeight: 150 },
    ],
    ['squeezed into the larger room', box(0, 100, 200, 400), [box(0, 90, 300, 20)], 400, { top: 116, maxHeight: 274 }],
    ['where it was without any room', box(0, 10, 200, 100), [box(0, 0, 300, 130)], 150, { top: 10 }],
    ['where it was beside them', box(400, 100, 200, 150), [box(0, 90, 300, 20)], 600, { top: 100 }],
  ])('a card stands %s', (_name, card, lines, height, expected) => {
    // Lines that end at 110 put the card at 116. In a window of 400 that leaves 274, with 10 kept
    // free below.
    expect(avoidCardObstacles(card, lines, height)).toEqual(expected)
  })

  test.each([
    ['only those with room', undefined, [['a', 20]]],
    [
      'an opened one over balloons beside its text',
      'b',
      [
        ['a', 20],
        ['b', 200],
      ],
    ],
  ])('of two cards there are %s', (_name, opened, shown) => {
    const card = (id: string, desiredTop: number) => ({
      id,
      desiredTop,
      expandedHeight: 90,
      collapsedHeight: 46,
      active: id === opened,
    })
    // The first card ends at 20 + 90 = 110, just above the balloons. The second would start inside
    // them and is shown only when active.
    const balloons = [{ top: 120, bottom: 400 }]
    const options = { viewportHeight: 400, obstacles: balloons }
    const placed = stackAmong(balloons, [card('a', 20), card('b', 200)], options)
    expect(placed.map(({ id, top }) => [id, top])).toEqual(shown)
  })

  test('the button for a new comment moves off markers to the right, then down, then up', () => {
    // The steps are 36 wide: 700 + 36 to the right, 110 + 36 down, 110 - 36 up. Each smaller
    // window rules out the direction before.
    const at = { left: 700, top: 100 }
    expect(placeAddButton(at, [{ left: 700, top: 150 }], 800, 600)).toEqual(at)
    expect(placeAddButton(at, [{ left: 700, top: 110 }], 800, 600)).toEqual({ left: 736, top: 100 })
    expect(placeAddButton(at, [{ left: 700, top: 110 }], 760, 600)).toEqual({ left: 700, top: 146 })
    expect(placeAddButton(at, [{ left: 700, top: 110 }], 760, 170)).toEqual({ left: 700, top: 74 })
  })

  test.each([
    ['not where there is room', 1500, [800], 0, 0],
    ['only as far as needed', 1180, [800], 0, 232],
    ['as far as they can where cards would lie on an empty margin', 1100, [800], 52, 268],
    ['not where cards would cover text all the same', 1000, [800], 52, 0],
    ['for upright pages where wide ones leave no room for cards', 1360, [800, 1123], 0, 52],
  ])('pages move aside %s', (_name, window, pages, margin, reserve) => {
    // For 1180, a page centred in 1180 - 232 ends at 74 + 800 = 874, which leaves 306 = 8 + 286 +
    // 12 for the card.
    expect(commentReserve(window, pages, 286, margin)).toBe(reserve)
  })
})
