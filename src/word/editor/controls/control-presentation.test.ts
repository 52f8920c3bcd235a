/*
 * Feeds `presentControls` a child listed before its parent and two controls that name each other
 * as parent, then checks order, ancestors and children.
 */
import { expect, test } from 'vitest'
import type { ContentControl } from '@/word/model'
import { presentControls } from './control-presentation'

const control = (id: string, parentId?: string): ContentControl => ({ id, ...(parentId && { parentId }) })

test('controls stand behind the one around them, and circles begin anywhere', () => {
  // 'a' comes first in its circle, so it becomes the root, yet 'b' still counts it as a child.
  const controls = [control('inner', 'outer'), control('outer'), control('a', 'b'), control('b', 'a')]
  const found = [...presentControls(controls).values()]
  expect(found.map(({ id, ancestorIds, childIds }) => [id, ancestorIds.join(), childIds.join()])).toEqual([
    ['outer', '', 'inner'],
    ['inner', 'outer', ''],
    ['a', '', 'b'],
    ['b', 'a', 'a'],
  ])
})
