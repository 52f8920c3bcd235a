/*
 * Checks which colour and width `useNoteTools` hands out as tools change. `ink` follows the tool
 * in hand, so the tests switch first and then read it, or write to it through `setColor` and
 * `setWidth`.
 */
import { expect, it } from 'vitest'
import { useNoteTools } from './note-tools'

function tools() {
  const { tool, penStyle, ink, setColor } = useNoteTools()
  // Reading switches tool and pen for good, so the order of calls counts.
  const colorWith = (next: typeof tool.value, pen = penStyle.value) => {
    tool.value = next
    penStyle.value = pen
    return ink.value.color
  }
  return { colorWith, setColor }
}

it('shapes and texts take the colour of the pen in hand; other pens and the highlighter keep theirs', () => {
  const { colorWith, setColor } = tools()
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
  // No shape colour was set, so texts go along from the fountain pen's colour to the ballpoint's.
  expect(colorWith('text')).toBe('#222b40')
})

it('a colour chosen for shapes stays with them until a pen gets another', () => {
  const { colorWith, setColor } = tools()
  colorWith('rectangle')
  setColor('#dc3658')
  expect([colorWith('pen'), colorWith('line')]).toEqual(['#222b40', '#dc3658'])
  // The pen must be in hand again, or the next colour would go to the shapes.
  colorWith('pen')
  setColor('#2563eb')
  expect(colorWith('line')).toBe('#2563eb')
})

it('each tool offers and takes its own widths', () => {
  const { tool, penStyle, ink, quickWidths, setWidth } = useNoteTools()
  penStyle.value = 'watercolor'
  for (const next of ['lasso', 'highlighter', 'eraser', 'rectangle'] as const) {
    tool.value = next
    const width = quickWidths.value.at(-1)!
    setWidth(width)
    expect([next, ink.value.width]).toEqual([next, width])
  }
  expect(ink.value.width).toBeLessThan(10)
  tool.value = 'pen'
  // The lasso's turn in the loop wrote this width, since it shares the pen's ink.
  expect(ink.value.width).toBe(48)
})
