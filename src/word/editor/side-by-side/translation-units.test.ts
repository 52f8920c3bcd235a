/*
 * Checks how translation units are paired and highlighted without mounting an editor: two small
 * units go in, and the lookup maps and computed marks are compared.
 */
import { expect, test } from 'vitest'
import type { WordDocument } from '@/word/model'
import { pairUnits, useTranslationUnits } from './translation-units'

const units = [
  { id: 'u1', sourceBlockIds: ['a', 'b'], targetBlockIds: ['x'] },
  { id: 'u2', sourceBlockIds: ['c'], targetBlockIds: [] },
]

test('blocks of both sides are found by their unit; the one under the pointer comes before the chosen one', () => {
  const { currentOf, originalOf } = pairUnits(units)
  // Both sources of u1 lead to x, while x leads back only to the first of them, a. The unit u2 has
  // no target, so c finds nothing.
  expect([currentOf.get('b'), currentOf.get('c'), originalOf.get('x')]).toEqual(['x', undefined, 'a'])

  const { hoveredUnitId, selectedUnitId, unitAt, highlightsOf } = useTranslationUnits(() => units)
  const paragraph = (id: string) => ({ id, type: 'paragraph', children: [{ type: 'text', text: 'Ships' }] })
  const document = { blocks: ['a', 'b', 'c'].map(paragraph) } as unknown as WordDocument
  const marks = highlightsOf('original', () => document)
  expect(unitAt('current', new Set(['x']))?.id).toBe('u1')
  selectedUnitId.value = 'u1'
  expect(marks.value.map(({ blockId, active }) => [blockId, active])).toEqual([
    ['a', true],
    ['b', true],
  ])
  // The selection is still u1, so the single mark on c shows that hovering wins.
  hoveredUnitId.value = 'u2'
  expect(marks.value).toMatchObject([{ blockId: 'c', end: 5, active: false }])
})
