/*
 * Checks that a typed measure reaches single elements and groups alike, on a row of boxes whose
 * last two form one group and whose first keeps its proportions.
 */
import { expect, test } from 'vitest'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { commonMeasure, type Measure, measureActions } from './measures'

/** A picture of fixed proportions, a shape, and a group of two. */
function arranged() {
  const deck = Deck.create()
  const slideId = '257'
  const boxes = [
    [0, 100, 50],
    [200, 80, 50],
    [400, 20, 20],
    [460, 40, 50],
  ] as const
  deck.run(
    ...boxes.map(([x, width, height]) => {
      return { type: 'addShape', slideId, shapeType: 'rect', x, y: 0, width, height } as const
    }),
  )
  const elements = () => deck.model.slides[1]!.elements.slice(-4)
  const [first, , third, fourth] = elements().map(({ id }) => id)
  deck.run(
    { type: 'updateElementLocks', slideId, elementIds: [first!], locks: { noChangeAspect: true } },
    { type: 'groupElements', slideId, elementIds: [third!, fourth!] },
  )
  return { deck, slideId, elements }
}

// The group spans 400 to 500, so a width of 200 doubles it: its second member moves from 460 to
// 400 + 2 × 60 = 520. Only the first box also grows in height, from 50 to 100.
test.each<[Measure, number, string]>([
  ['width', 200, '0 200x100, 200 200x50, 400 40x20, 520 80x50'],
  ['height', 25, '0 50x25, 200 80x25, 400 20x10, 460 40x25'],
  ['x', 10, '10 100x50, 10 80x50, 10 20x20, 70 40x50'],
])('each selected object and group gets the %s that is typed', (measure, value, expected) => {
  const { deck, slideId, elements } = arranged()
  // The group is 50 high like the others, but the widths are 100, 80 and 100, so there is no
  // common one.
  expect([commonMeasure(elements(), 'height'), commonMeasure(elements(), 'width')]).toEqual([50, undefined])
  deck.run(...measureActions(slideId, elements(), measure, value))
  expect(
    elements()
      .map(({ x, width, height }) => `${x} ${width}x${height}`)
      .join(', '),
  ).toBe(expected)
})
