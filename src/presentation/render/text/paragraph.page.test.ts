import { expect, test } from 'vitest'
import type { SlideContext } from '../rendering'
import { renderParagraphs } from './paragraph'

test('lines of a given height take no notice of a line break or letter of another size', () => {
  const tops = (breakSize: number, lastSize: number) => {
    const node = document.body.appendChild(document.createElement('div'))
    const runs = [
      { text: 'Flour', fontSize: 9 },
      { text: '\n', fontSize: breakSize },
      { text: 'Water', fontSize: 9 },
      { text: '\n', fontSize: 9 },
      { text: 'Salt', fontSize: 9 },
      { text: '!', fontSize: lastSize },
    ]
    renderParagraphs({ document } as SlideContext, node, [{ runs, lineSpacing: { unit: 'pt', value: 10 } }])
    const from = node.getBoundingClientRect().top
    const found = Array.from(node.querySelectorAll('span')).map((span) =>
      Math.round(span.getBoundingClientRect().top - from),
    )
    const { height } = node.getBoundingClientRect()
    node.remove()
    return { found, height }
  }
  const usual = tops(9, 9)
  expect(tops(18, 9)).toEqual(usual)
  expect(tops(9, 12).height).toBe(usual.height)
})
