/*
 * Builds slides with editor actions and looks at which findings layoutIssues keeps, drops or
 * strips of their suggestion. The tests mostly filter by kind, since a slide may have other
 * findings that don't matter to them.
 */
import { expect, test } from 'vitest'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import type { EditorAction } from '../../model'
import { layoutIssues } from './layout-issues'

const slideId = '257'
/**
 * The text box reaches from 210 to 270 and the band begins at 200. With a height of 100 the band
 * lies behind all of the text; with 40 it ends at 240, halfway down the box.
 */
const band = (color: string, height: number): EditorAction[] =>
  [
    { type: 'addShape', slideId, id: `${slideId}.90`, shapeType: 'rect', x: 60, y: 200, width: 600, height },
    { type: 'updateElementStyle', slideId, elementIds: [`${slideId}.90`], fill: color },
    { type: 'addTextBox', slideId, id: `${slideId}.91`, text: 'Lock', x: 80, y: 210, width: 300, height: 60 },
    { type: 'updateTextStyle', slideId, elementIds: [`${slideId}.91`], color: '#FFFFFF' },
  ] as EditorAction[]

test.each<[name: string, made: EditorAction[], isFound: boolean]>([
  ['white on a pale band', band('#EEEEEE', 100), true],
  ['white on a dark band', band('#0F3D56', 100), false],
  ['white half on a dark band', band('#0F3D56', 40), false],
  ['white on a dark band that shines through', band('#0F3D5680', 100), false],
])('%s', (_, made, isFound) => {
  const deck = Deck.create()
  deck.run(...made)
  const found = layoutIssues(deck.model).filter(({ kind }) => kind === 'lowContrast')
  expect(found.length > 0).toBe(isFound)
})

test('boxes between title and footer keep their places, and so does a photo that fills the slide', () => {
  const deck = Deck.create().saved()
  const { id, elements } = deck.model.slides[0]!
  const { x, width, y, height } = elements.find(({ placeholder }) => /title/i.test(placeholder?.type ?? ''))!
  const box = (top: number): EditorAction => ({
    type: 'addShape',
    slideId: id,
    shapeType: 'rect',
    x: x + width / 2 - 50,
    y: top,
    width: 100,
    height: 30,
  })
  // Reaches from -90 to 630, so on a slide 540 high it sticks out by 90 both above and below,
  // which coversSlide accepts.
  const photo = { type: 'addShape', slideId: id, shapeType: 'rect', x: 0, y: -90, width: 960, height: 720 } as const
  deck.run(box(y + height + 10), box(y + height + 90), photo)
  const found = layoutIssues(deck.model)
  expect(found.filter(({ isTaste, suggestion }) => suggestion && !isTaste)).toEqual([])
  expect(found.filter(({ kind }) => kind === 'outOfBounds')).toEqual([])
})

// Width and height are added to the size of the slide: x of 1 and width of -2 leave a margin of 1
// on either side. The second photo is only shifted down by 0.005.
test.each<[name: string, photo: Partial<Record<'x' | 'y' | 'width' | 'height', number>>]>([
  ['almost all of the slide', { x: 1, y: 0.57, width: -2, height: -1.12 }],
  ['all of it, but for rounding', { y: 0.005 }],
])('a photo that covers %s is no fault', (_, { x = 0, y = 0, width = 0, height = 0 }) => {
  const deck = Deck.create()
  const { slideSize: size } = deck.model
  const box = { x, y, width: size.width + width, height: size.height + height }
  deck.run({ type: 'addShape', slideId, shapeType: 'rect', ...box })
  // The prefix covers both outOfBounds and outsideSafeArea.
  expect(layoutIssues(deck.model).filter(({ kind }) => kind.startsWith('out'))).toEqual([])
})

test('larger letters beside small ones keep their size', () => {
  const deck = Deck.create()
  const values = [['Impact'], ['1']]
  deck.run({ type: 'addTable', slideId, id: 'a', values })
  const elementId = deck.element('table', 1).id
  const cells = (row: number, fontSize: number): EditorAction => {
    const range = { startRow: row, endRow: row, startColumn: 0, endColumn: 0 }
    return { type: 'updateTableCellStyle', slideId, elementId, range, textStyle: { fontSize } }
  }
  deck.run(cells(0, 8), cells(1, 28))
  const found = layoutIssues(deck.model).filter(({ kind }) => kind === 'belowMinFontSize')
  // The small row is still found, but nothing is suggested for it.
  expect(found.map(({ suggestion }) => suggestion)).toEqual([undefined])
})

// The first photo reaches from 200 to 320. One from 203 to 321 misses its edges by 3 and 1 and its
// middle by 2, so it is found; 202 + 118 is 320 and shares the lower edge.
test.each([
  ['nothing', { y: 203, height: 118 }, 1],
  ['the lower edge', { y: 202, height: 118 }, 0],
  ['the upper edge', { y: 200, height: 118 }, 0],
])('photos of almost one height that share %s', (_, second, count) => {
  const deck = Deck.create()
  const photo = { type: 'addShape', slideId, shapeType: 'rect', width: 100 } as const
  deck.run({ ...photo, x: 200, y: 200, height: 120 }, { ...photo, x: 400, ...second })
  expect(layoutIssues(deck.model).filter(({ kind }) => kind === 'misalignedEdge').length > 0).toBe(count > 0)
})
