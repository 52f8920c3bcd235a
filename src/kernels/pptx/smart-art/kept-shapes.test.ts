import { expect, test } from 'vitest'
import type { PptxRunStyle, PptxTextElement } from '@/presentation/model'
import { withOldLooks } from './kept-shapes'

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
  const saved = [
    text('{TITLE}', 0, 'Moor', { bold: true, fontFamily: 'Georgia' }),
    text('{ELSE}', 40.01, '• Rope', { fontFamily: 'Verdana' }),
  ]
  const shapes = withOldLooks([...drawn, text('{LIST}', 60, '• Hook')], saved, drawn)
  const looks = shapes.map((shape) => {
    const { bold, fontFamily } = (shape as PptxTextElement).paragraphs[0]!.runs.at(-1)!
    return [bold, fontFamily]
  })
  expect(looks).toEqual([
    [true, 'Georgia'],
    [false, 'Verdana'],
    [false, 'Verdana'],
  ])
})
