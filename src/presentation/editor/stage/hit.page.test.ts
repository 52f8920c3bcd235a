import { expect, test } from 'vitest'
import type { PptxElement, PptxSlide } from '../../model'
import { hitAt } from './hit'

test('of two lines side by side the nearest is meant, and where they cross the upper one', () => {
  const lines = { first: 'M 20 50 H 220', second: 'M 20 54 H 220', across: 'M 100 10 V 90' }
  const sheet = document.createElement('div')
  sheet.style = 'position: fixed; left: 0; top: 0'
  sheet.innerHTML = Object.entries(lines)
    .map(
      ([id, d]) =>
        `<svg data-element-id="${id}" style="position: absolute" width="300" height="99"><path d="${d}"/></svg>`,
    )
    .join('')
  document.body.append(sheet)
  const elements = Object.keys(lines).map((id) => ({ id, type: 'shape', shapeType: 'line' }) as PptxElement)
  const at = (clientX: number, clientY: number) =>
    hitAt(sheet, { elements } as unknown as PptxSlide, { clientX, clientY })?.element.id
  expect([at(160, 48), at(160, 50), at(160, 54), at(100, 50)]).toEqual(['first', 'first', 'second', 'across'])
  expect(at(160, 70)).toBeUndefined()
  sheet.remove()
})
