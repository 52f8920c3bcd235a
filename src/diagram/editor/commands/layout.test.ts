/*
 * Checks laying out at two levels. The first test drives previewLayout through a hand-made editor
 * that has just the refs and the probe that it reads, and looks at what ends up in layoutPreview.
 * The others call inRoomOf and makeRoomBelow directly with places chosen by hand, so their
 * expected numbers follow from the boxes in the test and not from a layout algorithm.
 */
import { expect, test } from 'vitest'
import { ref, shallowRef } from 'vue'
import { isTouching, type VsdxConnector, type VsdxElement, type VsdxPage } from '../../model'
import type { DiagramEditor } from '../editor-context'
import { previewLayout } from './layout'
import { inRoomOf, makeRoomBelow } from './layout-room'

/**
 * The number serves as both sourceShapeId and zIndex, so it has to differ within a page:
 * connectors find their ends by it.
 */
const box = (id: string, number: number, x: number, y: number, [width, height]: readonly [number, number]) =>
  ({
    id,
    sourceShapeId: number,
    kind: 'shape',
    shapeType: 'rect',
    text: id,
    x,
    y,
    width,
    height,
    zIndex: number,
  }) as VsdxElement
const list = (id: string, number: number, x: number, y: number) =>
  ({ ...box(id, number, x, y, [100, 60]), semanticRole: 'list' }) as VsdxElement

// Each inner array is one list of arguments, hence the extra brackets: nothing chosen, the two
// lists alone, and the lists together with their rows. All three must give the same result.
test.each([[[]], [['Boat', 'Crew']], [['Boat', 'name', 'Crew', 'age']]])(
  'classes are laid out with their rows, chosen: %j',
  (chosen) => {
    // The ends are named by sourceShapeId, not by id: 1 is Boat and 3 is Crew.
    const line = { id: 'line', sourceShapeId: 9, kind: 'connector', fromShapeId: 1, toShapeId: 3, x: 0, y: 0 }
    const elements = [
      list('Boat', 1, 40, 300),
      box('name', 2, 40, 330, [100, 20]),
      list('Crew', 3, 300, 40),
      box('age', 4, 300, 70, [100, 20]),
      { ...line, width: 10, height: 10, zIndex: 9, path: '' } as VsdxConnector,
    ]
    const page = { id: 0, name: 'Page', width: 960, height: 960, elements } as VsdxPage
    const layoutPreview = shallowRef<{ readonly elements: readonly VsdxElement[] }>()
    previewLayout(
      {
        page: ref(page),
        pages: ref([page]),
        selection: { elements: ref(elements.filter(({ id }) => (chosen as string[]).includes(id))) },
        session: ref({
          // Stands in for the session: it applies the first action alone, swapping elements by id,
          // and ignores whatever else is passed along.
          probe: ([{ elements: next }]: [{ elements: readonly VsdxElement[] }]) => ({
            pages: [{ ...page, elements: elements.map((old) => next.find(({ id }) => id === old.id) ?? old) }],
          }),
        }),
        layoutPreview,
        view: { autoSizePage: ref(true) },
      } as unknown as DiagramEditor,
      'hierarchy',
    )
    const placeOf = (id: string) => layoutPreview.value!.elements.find((one) => one.id === id)!
    for (const [name, row] of [
      ['Boat', 'name'],
      ['Crew', 'age'],
    ] as const) {
      const [whole, part] = [placeOf(name), placeOf(row)]
      // Both rows start 30 below the top of their list (330 - 300 and 70 - 40), and must still do
      // so afterwards.
      expect([part.x - whole.x, part.y - whole.y]).toEqual([0, 30])
    }
    // Boat starts at 300 and Crew at 40, so this holds only if the layout really turned them round
    // to follow the connector.
    expect(placeOf('Crew').y).toBeGreaterThan(placeOf('Boat').y)
  },
)

test('what is laid out covers nobody who stands among it, but stays on its ground', () => {
  const size = [100, 60] as const
  // Reaches from 20, 20 to 720, 520 and so touches everything here; it must count as ground, not
  // as something to avoid.
  const ground = box('Office', 1, 20, 20, [700, 500])
  const steps = [box('Ask', 2, 40, 40, size), box('Answer', 3, 500, 400, size)]
  const elements = [ground, ...steps, box('Clerk', 4, 300, 200, size)]
  const page = { id: 0, name: 'Page', width: 960, height: 960, elements } as VsdxPage
  // The steps take up 150 to 210 and 250 to 310, so both overlap Clerk, who stands from 200 to 260
  // in the same column.
  const laidOut = steps.map((step, index) => ({ ...step, x: 300, y: 150 + 100 * index }))
  const placed = inRoomOf([page], page, laidOut)
  expect(placed.some((one) => isTouching(one, elements[3]!))).toBe(false)
  // The distance of 100 survives because the steps are moved together, not one by one.
  expect(placed[1]!.y - placed[0]!.y).toBe(100)
})

test('what is laid out begins below the title of its page, also when it is too long for the page', () => {
  const size = [100, 60] as const
  const steps = [box('Ask', 2, 300, 150, size), box('Answer', 3, 300, 600, size)]
  const elements = [box('Title', 1, 20, 20, [900, 60]), ...steps, box('Footer', 4, 20, 880, [900, 60])]
  const page = { id: 0, name: 'Page', width: 960, height: 960, elements } as VsdxPage
  // From 150 to 1350, which is 1200 on a page of 960. The title ends at 80, so there is room to
  // start higher than 150.
  const laidOut = steps.map((step, index) => ({ ...step, y: 150 + 800 * index, height: 400 }))
  expect(inRoomOf([page], page, laidOut)[0]!.y).toBeLessThan(150)
})

test('a footer goes down before steps that are too long for their page, and a frame with one gets longer', () => {
  const steps = [box('Ask', 2, 300, 150, [100, 60]), box('Answer', 3, 300, 600, [100, 60])]
  const footer = box('Footer', 4, 20, 880, [900, 60])
  const frame = { ...box('Frame', 5, 10, 10, [940, 940]), children: [footer] } as VsdxElement
  const laidOut = (y: number) => [steps[0]!, { ...steps[1]!, y }]
  const madeBelow = (other: VsdxElement, y: number) =>
    makeRoomBelow({ id: 0, name: 'Page', width: 960, height: 960, elements: [other, ...steps] }, laidOut(y)).actions
  // Answer ends at 860, above the footer at 880, so nothing has to move.
  expect(madeBelow(footer, 800)).toEqual([])
  // Answer now ends at 960. Moving by 96 brings the footer from 880 to 976, just clear of it.
  expect(madeBelow(footer, 900)).toEqual([{ type: 'elements.move', pageId: 0, elementIds: ['Footer'], dx: 0, dy: 96 }])
  // Answer ends at 1010, where 96 would not be enough for the footer inside; the frame grows by
  // twice that, 940 + 192 = 1132.
  expect(madeBelow(frame, 950)).toEqual([
    { type: 'element.update', pageId: 0, elementId: 'Frame', changes: { height: 1132 } },
  ])
})
