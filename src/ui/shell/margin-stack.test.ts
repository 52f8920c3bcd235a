/*
 * Runs the margin layout on plain numbers, without a DOM, and compares where cards end up and
 * which are collapsed. The table covers overlap, collapsing and moving up; the test after it adds
 * obstacles. Gap and padding stay at their defaults of 8 and 10, so a viewport of 200 ends at 190.
 */
import { expect, test } from 'vitest'
import { layoutMarginStack } from './margin-stack'
import type { MarginCard } from './margin-stack'

const card = (id: string, desiredTop: number, rest: Partial<MarginCard> = {}): MarginCard => ({
  id,
  desiredTop,
  expandedHeight: 80,
  collapsedHeight: 30,
  ...rest,
})
/** `id top`, with a minus for a collapsed card. */
const layout = (cards: MarginCard[], viewportHeight: number) =>
  layoutMarginStack(cards, { viewportHeight }).map(({ id, top, collapsed }) => `${id}${collapsed ? '-' : ''} ${top}`)

// In the row with a viewport of 209 the end is 199: collapsing `c` and `b` helps, collapsing `a`
// moves nothing below it and is undone, and `c` then rises to 199 - 30 = 169.
test.each([
  ['cards that would overlap follow each other', [card('b', 110), card('a', 100)], 900, ['a 100', 'b 188']],
  ['cards at one place stay in their order', [card('b', 100), card('a', 100)], 900, ['b 100', 'a 188']],
  [
    'the lowest card collapses first',
    [card('a', 10), card('b', 100), card('c', 190)],
    240,
    ['a 10', 'b 100', 'c- 190'],
  ],
  [
    'then the next, but never the active one',
    [card('a', 10), card('b', 20), card('c', 30, { active: true })],
    200,
    ['a- 10', 'b- 48', 'c 86'],
  ],
  [
    'what still overflows moves up, no further than the edge',
    [card('a', 100, { active: true }), card('b', 188, { forceExpanded: true })],
    200,
    ['a 22', 'b 110'],
  ],
  [
    'one that stands apart stays open, as that makes no room',
    [card('a', 20), card('b', 120), card('c', 180)],
    209,
    ['a 20', 'b- 120', 'c- 169'],
  ],
  [
    'without room for all, the active one stays in sight',
    [card('a', 10, { forceExpanded: true }), card('b', 20, { active: true }), card('c', 30, { forceExpanded: true })],
    150,
    ['a -28', 'b 60', 'c 148'],
  ],
  ['a card may start collapsed', [card('a', 10, { forceCollapsed: true })], 900, ['a- 10']],
])('%s', (_, cards, viewportHeight, expected) => expect(layout(cards, viewportHeight)).toEqual(expected))

test('cards keep clear of what else stands in the margin', () => {
  const obstacles = [
    { top: 290, bottom: 330 },
    { top: 150, bottom: 200 },
  ]
  const tops = (...cards: MarginCard[]) =>
    layoutMarginStack(cards, { viewportHeight: 900, obstacles }).map(({ top }) => top)
  // Below the first obstacle `a` would be 78 away, above it only 68, so it goes to 150 - 8 - 80 =
  // 62.
  expect(tops(card('a', 130), card('b', 140))).toEqual([62, 208])
  const small = card('a', 208, { expandedHeight: 20 })
  // `b` fits above at 290 - 8 - 50 = 232 only because half a gap may be missing; `a` then gives
  // way by 4.
  expect(tops(small, card('b', 260, { expandedHeight: 50 }))).toEqual([204, 232])
  expect(tops(card('a', 50), card('b', 120), card('c', 130))).toEqual([50, 208, 338])
  // Below the last of them it would be out of sight.
  const low = [{ top: 800, bottom: 860 }]
  expect(
    layoutMarginStack([card('a', 10), card('b', 810, { active: true })], { viewportHeight: 900, obstacles: low }),
  ).toMatchObject([{ top: 10 }, { top: 712 }])
  const reaching = [{ top: 150, bottom: 890 }]
  // Above the obstacle `b` would start at 62, but `a` needs the room up to 98, so `b` covers the
  // obstacle at 890 - 80 = 810.
  expect(
    layoutMarginStack([card('a', 10), card('b', 800, { active: true })], { viewportHeight: 900, obstacles: reaching }),
  ).toMatchObject([{ top: 10 }, { top: 810 }])
})
