/*
 * Checks that diagrams laid out anew keep the looks, links and readable letters they had. Most
 * cases give withOldLooks three lists: the new layout, the stored shapes and the old layout as
 * drawn here. Names, places and fills are chosen so that a particular way of matching has to
 * succeed.
 */
import { expect, test } from 'vitest'
import type { PptxElement, PptxRunStyle, PptxTextElement } from '@/presentation/model'
import { withLegibleTexts, withOldContent, withOldLooks } from './kept-shapes'

/**
 * The style goes on the run, not into defaultRunStyle. The id includes y, so shapes with one name
 * still have different ids.
 */
const text = (diagramShapeId: string, y: number, words: string, style: PptxRunStyle = {}): PptxTextElement => ({
  id: `${diagramShapeId}${y}`,
  type: 'text',
  diagramShapeId,
  x: 0,
  y,
  width: 100,
  height: 20,
  paragraphs: [{ runs: [{ text: words, ...style }] }],
})

test('points of a diagram that was saved look as before when one is added, and so does the new one', () => {
  const drawn = [text('{TITLE}', 0, 'Moor'), text('{LIST}', 40, '• Rope')]
  // "{ELSE}" matches no drawn name, so it is found by place: 40.01 is within half a pixel of 40.
  // Its look then serves for both "{LIST}" shapes, the new one at 60 included.
  const saved = [
    text('{TITLE}', 0, 'Moor', { bold: true, fontFamily: 'Georgia' }),
    text('{ELSE}', 40.01, '• Rope', { fontFamily: 'Verdana' }),
  ]
  const shapes = withOldLooks([...drawn, text('{LIST}', 60, '• Hook')], saved, drawn)
  const looks = shapes.map((shape) => {
    const { bold, fontFamily } = (shape as PptxTextElement).paragraphs[0]!.runs.at(-1)!
    return [bold, fontFamily]
  })
  // Bold is false, not undefined, because withOldLooks writes it out even when the old run doesn't
  // say it.
  expect(looks).toEqual([
    [true, 'Georgia'],
    [false, 'Verdana'],
    [false, 'Verdana'],
  ])
})

test('a new point is raised as its sisters are, whose colours differ from one to the next', () => {
  const bar = (name: string, y: number, fill: string) => ({ ...text(name, y, name), fill })
  const drawn = [bar('{A}', 0, '#8064A2'), bar('{B}', 40, '#4BACC6')]
  const threeD = { material: 'plastic' }
  // Moved by 7, the stored bars can't be matched by place, just by name.
  const stored = drawn.map((one) => ({ ...one, threeD, x: 7 }))
  // Neither name nor fill of "{C}" is known, so it follows the bar handled before it. That one is
  // raised and "{C}" isn't, so the whole look is taken over, fill included.
  const [, added] = withOldLooks([drawn[0]!, bar('{C}', 20, '#6E7CAE'), drawn[1]!], stored, drawn)
  expect(added).toMatchObject({ threeD, fill: '#8064A2' })
  // Where only colours differ, it has one of its own.
  expect(withOldLooks([drawn[0]!, bar('{C}', 20, '#6E7CAE')], drawn, drawn)[1]).toMatchObject({ fill: '#6E7CAE' })
})

test('texts of a diagram that say the same keep the colour of their own place, and take it on in another one', () => {
  const [white, black, red] = ['#FFFFFF', '#000000', '#C00000'].map((color) => ({ color }))
  const before = [text('{A}', 0, 'Text', white), text('{B}', 40, 'Text', black), text('{C}', 80, 'Hoe', white)]
  const marked = before.with(2, text('{C}', 80, 'Hoe', red))
  const moved = [text('{A}', 0, 'Text', white), text('{B}', 40, 'Hoe', black), text('{C}', 80, 'Rake', white)]
  const coloursIn = (shapes: readonly PptxElement[]) =>
    shapes.map((shape) => (shape as PptxTextElement).paragraphs[0]!.runs[0]!.color)
  // "Hoe" moves from a white place to a black one. Its white was the colour drawn there, so it is
  // dropped and the new place's black applies.
  expect(coloursIn(withOldLooks(moved, before, before))).toEqual(['#FFFFFF', '#000000', '#FFFFFF'])
  // Red differs from the white that was drawn, so it counts as chosen and moves along with the
  // word.
  expect(coloursIn(withOldLooks(moved, marked, before))[1]).toBe('#C00000')
})

test('a point that people coloured isn’t the theme’s colour for the file when its diagram is laid out anew', () => {
  const usual = { color: '#000000', themeRefs: { color: 'theme:tx1' } }
  const runs = [[{ text: 'Rope', ...usual }], [{ text: 'Hook', color: '#C00000' }]]
  const list = { ...text('{A}', 0, ''), paragraphs: runs.map((one) => ({ runs: one })) }
  // One stored shape with two paragraphs comes back as two shapes of the same name, each looking
  // up its own line.
  const drawn = [text('{A}', 0, 'Rope'), text('{A}', 20, 'Hook')]
  const looks = withOldLooks(drawn, [list], drawn).map((shape) => {
    const { color, themeRefs } = (shape as PptxTextElement).paragraphs[0]!.runs[0]!
    return { color, themeRefs }
  })
  // "Hook" has its own colour, so it must not inherit the theme reference of "Rope", whose look is
  // the base for both.
  expect(looks).toEqual([usual, { color: '#C00000', themeRefs: undefined }])
})

test('links of texts that say the same still lead where they did when a diagram gets other colours', () => {
  const linked = ['https://one.example', 'https://two.example'].map((hyperlink, index) =>
    text(`{${index}}`, index * 40, 'More', { hyperlink }),
  )
  // Equal words are matched by order: the first "More" takes the first link, the second takes the
  // next.
  const painted = withOldContent([text('{0}', 0, 'More'), text('{1}', 40, 'More')], linked)
  expect(painted.map((shape) => (shape as PptxTextElement).paragraphs[0]!.runs[0]!.hyperlink)).toEqual([
    'https://one.example',
    'https://two.example',
  ])
})

test('words in the free part of a pale circle stay dark, though a dark one covers its middle', () => {
  const theme = { colors: { dk1: '4A3624', lt1: 'FAF3E7', tx1: '4A3624', bg1: 'FAF3E7' } }
  const box = { x: 0, width: 100, height: 100 }
  const run = { text: 'Quay', color: '#4A3624', themeRefs: { color: 'theme:tx1' } }
  // The padding moves the text's centre to 45 + (60 + 100) / 2 = 125, below the ellipse that ends
  // at 100, so the pale page is its ground. Without padding it would be 95, on the dark fill.
  const shapes: PptxElement[] = [
    { ...box, id: '1', type: 'shape', y: 0, shapeType: 'ellipse', fill: '#203060' },
    { ...box, id: '2', type: 'text', y: 45, padding: { top: 60 }, paragraphs: [{ runs: [run] }] },
  ]
  expect(withLegibleTexts(shapes, theme, shapes, theme)[1]).toMatchObject({ paragraphs: [{ runs: [run] }] })
})
