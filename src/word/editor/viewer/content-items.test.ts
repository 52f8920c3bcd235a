/*
 * Checks how `soundSelection` reduces chosen ids, using a three-level outline beside a childless
 * item.
 */
import { expect, test } from 'vitest'
import { type ContentItem, soundSelection } from './content-items'

/**
 * The cast suffices because `soundSelection` and `ancestorsOf` read just `id` and `parentId`.
 */
const item = (id: string, parentId?: string) => ({ id, ...(parentId && { parentId }) }) as ContentItem
const items = [item('1'), item('1.1', '1'), item('1.1.1', '1.1'), item('2')]

test.each<[string[], string[], boolean?]>([
  [
    ['1.1', '2'],
    ['1.1', '2'],
  ],
  [['1.1.1', '1'], ['1']],
  [['2', '2', 'gone'], ['2']],
  [['1', '2'], ['2'], false],
])('%j keeps %j', (ids, kept, isMultiple = true) => expect(soundSelection(items, ids, isMultiple)).toEqual(kept))
