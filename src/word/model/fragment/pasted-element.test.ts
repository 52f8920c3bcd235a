/*
 * Checks how shapes from a canvas become document paragraphs, how those go back to text runs, and
 * how the ends of connectors are kept. The elements are partial literals cast to the full type, so
 * they carry just what a case needs. toMatchObject ignores members that aren't named, so absence
 * is asserted apart.
 */
import { expect, test } from 'vitest'
import { parseMathLinear } from '@/text/equations'
import type { ParagraphBlock } from '../records/block'
import type { WordDrawingElement } from '../records/drawing'
import { createParagraph } from '../text/text'
import { withHeldEnds } from './held-ends'
import { pastedElement } from './pasted-element'
import { portableElement } from './portable-element'

test('links of words go with their shape, and the link of a shape becomes that of its words', () => {
  const [here, there] = ['https://example.org/a', 'https://example.org/b']
  const shape = { id: 'a', kind: 'shape', x: 0, y: 0, width: 9, height: 9, text: 'See here' } as WordDrawingElement
  const textRuns = [{ text: 'See ' }, { text: 'here', hyperlink: here }]
  const pasted = pastedElement({ ...shape, textRuns } as WordDrawingElement)
  expect(pasted.textBlocks).toMatchObject([{ children: [{ text: 'See ' }, { type: 'hyperlink', url: here }] }])
  expect(portableElement(pasted, [])).toMatchObject({ textRuns })
  // With no runs given, the words are one run, and it takes the link of the shape.
  const whole = pastedElement({ ...shape, hyperlink: there } as WordDrawingElement)
  expect(whole).not.toHaveProperty('hyperlink')
  expect(whole.textBlocks).toMatchObject([{ children: [{ type: 'hyperlink', url: there, children: [{}] }] }])
})

test('letters have the size that they will have in the file, and still fit', () => {
  const box = { id: 'a', kind: 'shape', x: 0, y: 0, width: 9, height: 9 }
  // 4.9 doubled is 9.8, cut to 9 and halved to 4.5. Rounding to the nearest half would give 5,
  // larger than the 4.9 asked for.
  const small = { ...box, text: 'a', textFormat: { fontSizePt: 4.9 }, lineSpacing: 0.9 }
  expect(pastedElement(small as WordDrawingElement).textBlocks).toMatchObject([
    { format: { lineSpacing: 0.9 }, children: [{ format: { fontSizePt: 4.5 } }] },
  ])
})

test('a line stays where it ends: it holds on to the middle of a side, and to nothing beside that', () => {
  const person = { id: 'a', kind: 'shape', shapeType: 'rect', x: 0, y: 0, width: 40, height: 60 } as WordDrawingElement
  const step = { ...person, id: 'b', x: 100 }
  // The box spans 30 to 100 across and 29 to 30 down. Its far corner (100, 30) is the middle of
  // the left side of b, while its near corner (30, 29) lies inside a, 10 short of that shape's
  // right side at 40.
  const line = { id: 'c', kind: 'connector', x: 30, y: 29, width: 70, height: 1 } as WordDrawingElement
  const [, , drawn] = withHeldEnds([person, step, { ...line, fromElementId: 'a', toElementId: 'b' }])
  expect(drawn).toEqual({ ...line, toElementId: 'b', toConnectionPosition: { x: 0, y: 0.5 } })
})

test('an equation among the words of a shape stays one, as large as they are', () => {
  const { root: equation } = parseMathLinear({ text: 'x^2' })
  // The 18 points come from the format of the run, as the shape has no textFormat.
  const textRuns = [{ text: 'Area ' }, { text: 'x²', format: { fontSizePt: 18 }, equation }]
  const shape = { id: 'a', kind: 'shape', x: 0, y: 0, width: 9, height: 9, text: 'Area x²', textRuns }
  expect(pastedElement(shape as WordDrawingElement).textBlocks).toMatchObject([
    { children: [{ text: 'Area ' }, { type: 'math', fontSizePt: 18 }] },
  ])
})

test('Arabic lines that are nowhere else by choice stand at the right of their box', () => {
  const line = (format: ParagraphBlock['format']) => ({ ...createParagraph('p', 'وزن'), format })
  const textBlocks = [line({ rightToLeft: true }), line({ rightToLeft: true, alignment: 'center' })]
  const { textRuns } = portableElement({ id: 'a', kind: 'shape', textBlocks } as unknown as WordDrawingElement, [])
  // The first line names no alignment and comes out right, while the second keeps its center.
  expect(textRuns!.map(({ textAlignment }) => textAlignment)).toEqual(['right', 'center', 'center'])
})

test('lines of a shape run as their first letter says', () => {
  // The first line has Latin letters later on, so its beginning must decide, and each line is
  // judged by itself.
  const shape = { id: 'a', kind: 'shape', x: 0, y: 0, width: 9, height: 9, text: 'وزن: 250 Sidi\nPress (3)' }
  const [arabic, latin] = pastedElement(shape as WordDrawingElement).textBlocks!
  expect(arabic).toMatchObject({ format: { rightToLeft: true, alignment: 'center' } })
  expect(latin).not.toHaveProperty('format.rightToLeft')
})
