/*
 * Checks the helpers that turn drawing elements into CSS values and SVG paths, along with the
 * grouping of text runs into paragraphs and the restoring of a slide selection. Each test calls
 * pure functions with small literal inputs and compares the result, so the tests share no state
 * and can run in any order. Tests that need a whole element build it with one helper and name just
 * the fields that matter to them.
 */
import { expect, test } from 'vitest'
import { type DrawingElement, type DrawingTextRun, groupRunsIntoParagraphs } from '@/graphics/shapes'
import { reconcileUiSlideSelectionHistory } from '../slide-selection'
import { connectorLabelStyle, effectsFilter, polylinePathWithStraightEnd, shapeBoxStyle } from './box-styles'
import { openOutline } from './connector-line'
import { geometryTextSlotStyle, textDecoration, textRunStyle } from './text-styles'

// Runs of one paragraph are joined with a bar, so 'B|C' means that C continues the paragraph begun
// after the break in the first run. A leading break adds no empty paragraph, while two breaks in a
// row do.
test.each<[string, DrawingTextRun[], string[]]>([
  ['a line break inside a run', [{ text: 'A\nB' }, { text: 'C' }], ['A', 'B|C']],
  ['a line break at the start', [{ text: '\nA' }], ['A']],
  [
    'a new number',
    [
      { text: 'A', paragraphIndex: 0 },
      { text: 'B', paragraphIndex: 1 },
    ],
    ['A', 'B'],
  ],
  ['an empty line', [{ text: 'A\n\nB' }], ['A', '', 'B']],
])('paragraphs: %s', (_, runs, expected) => {
  const paragraphs = groupRunsIntoParagraphs(runs)
  expect(paragraphs.map((paragraph) => paragraph.runs.map(({ text }) => text).join('|'))).toEqual(expected)
})

test('a run sets only what its format sets', () => {
  expect(textRunStyle({})).toEqual({})
  expect(textRunStyle({ format: { bold: false, fontSizePt: 12 } })).toEqual({
    fontWeight: 400,
    fontSize: '12pt',
    textDecoration: 'none',
  })
  // The double line comes from the underline's style and then holds for the strikethrough too, as
  // CSS has one style for all lines of a declaration.
  expect(textDecoration({ underline: 'wavyDouble', strikethrough: true, overline: 'none' })).toBe(
    'underline line-through double',
  )
})

test('shadows and glows', () => {
  expect(effectsFilter({})).toBeUndefined()
  // The empty glow is still drawn, with a colour and size that the helper fills in.
  expect(effectsFilter({ shadow: { color: 'red' }, glow: {} })).toBe(
    'drop-shadow(2.12px 2.12px 4px color-mix(in srgb, red 35%, transparent)) drop-shadow(0 0 4px color-mix(in srgb, #4472c4 50%, transparent))',
  )
})

const element = (fields: Partial<DrawingElement>): DrawingElement => ({
  id: 'a',
  kind: 'shape',
  x: 0,
  y: 0,
  width: 40,
  height: 40,
  ...fields,
})

test('margins of a text never make its shape larger', () => {
  const textMargins = { left: 6, right: 2, top: 3, bottom: 3 }
  // The side margins add up to 8 in a width of 4, so both are halved: 6 and 2 become 3 and 1. Top
  // and bottom, 6 in a height of 3, are halved as well.
  expect(shapeBoxStyle(element({ width: 4, height: 3, textMargins })).padding).toBe('1.5px 1px 1.5px 3px')
  expect(shapeBoxStyle(element({ textMargins })).padding).toBe('3px 2px 3px 6px')
  expect(shapeBoxStyle(element({ height: 1 })).padding).toBe('0.5px 4px 0.5px 4px')
})

test('arrows stand at the ends of an open outline, turned as it is drawn, and closed ones have none', () => {
  // The matrix turns the last point (20, 1) into (20, 10), so the final stretch from (10, 0) rises
  // as far as it runs. The line stops short of that point, where the arrowhead stands.
  const arrow = element({ endArrow: 'triangle', strokeWidth: 1 })
  // Ten times as high as it was drawn: the line rises at an angle of 45 degrees.
  const open = openOutline('M 0 0 L 10 0 L 20 1', arrow, [1, 0, 0, 10, 0, 0])
  expect(open?.arrowheads.map(({ transform }) => transform)).toEqual([
    expect.stringMatching(/^translate\(20 10\) rotate\(45\b/),
  ])
  expect(open?.line).toMatch(/^M 0 0 L 10 0 L 17\.\d+ 7\.\d+$/)
  expect(openOutline('M 0 0 L 10 0 L 20 1 Z', arrow, [1, 0, 0, 1, 0, 0])).toBeUndefined()
})

test('a text slot lies where its geometry says', () => {
  const slot = { id: 's', x: 30, y: 10, width: 50, height: 10 }
  const geometry = { width: 100, height: 100, minX: 10, paths: [] }
  // The left edge counts from minX: (30 - 10) / 100 is 20%.
  expect(geometryTextSlotStyle(element({ geometry }), slot)).toMatchObject({
    left: '20%',
    top: '10%',
    width: '50%',
    fontSize: '8px',
  })
  expect(geometryTextSlotStyle(element({}), slot)).toEqual({})
})

test('a label stands in the middle of the way', () => {
  const route = {
    kind: 'connector',
    connectorType: 'elbow',
    width: 100,
    height: 100,
    routePoints: [{ x: 100, y: 0 }],
  } as const
  // The way runs 100 across and then 100 down, so half of its 200 units ends exactly at the
  // corner.
  expect(connectorLabelStyle(element(route))).toMatchObject({ left: '100px', top: '0px' })
  const textBox = { x: 5, y: 6, width: 20, height: 10, background: '#fff', backgroundOpacity: 0.5 }
  expect(connectorLabelStyle(element({ ...route, textBox, textBackground: 'red' }))).toMatchObject({
    left: '5px',
    width: '20px',
    maxWidth: 'none',
    backgroundColor: 'color-mix(in srgb, red 50%, transparent)',
  })
})

test.each([
  [12, 'M 0 0 L 100 0 L 100 3 L 110 5'],
  [8, 'M 0 0 L 100 0 L 100 5 L 110 5'],
  [15, 'M 0 0 L 100 0 L 110 5'],
  [500, 'M 0 0 L 110 5'],
])('the last %i units of a line run straight', (length, path) => {
  // The second and third points coincide on purpose. The length is measured back along the route:
  // 12 takes the last 10 units and 2 of the 5 before them, which gives (100, 3). With 500, more
  // than the whole route, only start and end remain.
  const points = [0, 0, 100, 0, 100, 0, 100, 5, 110, 5]
  const route = [0, 2, 4, 6, 8].map((i) => ({ x: points[i]!, y: points[i + 1]! }))
  expect(polylinePathWithStraightEnd(route, length)).toBe(path)
})

// Expected ids follow slide order, and vanished ones drop out. A primary slide joins the
// selection, an anchor need not, and an index of 99 ends at the last slide.
test.each([
  [{ selectedSlideIds: ['c', 'a', 'gone'] }, ['a', 'c'], 'a', 'a'],
  [{ selectedSlideIds: ['a'], primarySlideId: 'b', anchorSlideId: 'c' }, ['a', 'b'], 'b', 'c'],
  [{ selectedSlideIds: ['gone'], primarySlideIndex: 99 }, ['c'], 'c', 'c'],
  [{ selectedSlideIds: [] }, [], undefined, undefined],
])('the slides of %j', (remembered, selectedSlideIds, primarySlideId, anchorSlideId) => {
  const selection = reconcileUiSlideSelectionHistory(['a', 'b', 'c'], remembered)
  expect(selection).toEqual({
    selectedSlideIds,
    ...(primarySlideId && { primarySlideId }),
    ...(anchorSlideId && { anchorSlideId }),
  })
})
