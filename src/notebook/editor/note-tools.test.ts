import { expect, it } from 'vitest'
import { useNoteTools } from './note-tools'

it('shapes and texts take the ink colour chosen last; other pens and the highlighter keep theirs', () => {
  const { tool, penStyle, ink, setColor } = useNoteTools()
  const colorWith = (next: typeof tool.value, pen = penStyle.value) => {
    tool.value = next
    penStyle.value = pen
    return ink.value.color
  }
  setColor('#dc3658')
  colorWith('highlighter')
  setColor('#93c5fd')
  expect([colorWith('ellipse'), colorWith('text'), colorWith('pen'), colorWith('highlighter')]).toEqual([
    '#dc3658',
    '#dc3658',
    '#dc3658',
    '#93c5fd',
  ])
  expect(colorWith('pen', 'ballpoint')).toBe('#222b40')
})
