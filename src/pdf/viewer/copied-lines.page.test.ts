import { expect, onTestFinished, test } from 'vitest'
import { copiedText } from './copied-lines'

test('lines of a page run on, also where the selection ends at the beginning of the next one', () => {
  const layer = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => layer.remove())
  const lines = [
    '\uf0b7 The lofts stand where the wind is least, and are com-',
    'pared each spring with those below.',
    'Next.',
  ]
  layer.innerHTML = lines
    .map((text, row) => `<span style="position:absolute;top:${row * 20}px;width:400px;line-height:18px">${text}</span>`)
    .join('<br>')
  const [first, , last] = layer.querySelectorAll('span')
  const selection = getSelection()!
  selection.setBaseAndExtent(first!.firstChild!, 0, last!, 0)
  expect(copiedText(selection, [layer])).toBe(
    '• The lofts stand where the wind is least, and are compared each spring with those below.',
  )
})

test('text from right to left has the blanks that its page only shows', () => {
  const layer = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => layer.remove())
  const pieces = [
    ['תוכנות', 300],
    ['מאובטחות', 236],
    [',', 233],
    ['הבריאות', 169],
  ] as const
  layer.innerHTML = pieces
    .map(([text, left]) => {
      const style = `position:absolute;left:${left}px;width:${text === ',' ? 3 : 60}px;height:18px;overflow:hidden`
      return `<span dir="rtl" style="${style}">${text}</span>`
    })
    .join('')
  const selection = getSelection()!
  selection.selectAllChildren(layer)
  expect(copiedText(selection, [layer])).toBe('תוכנות מאובטחות, הבריאות')
})
