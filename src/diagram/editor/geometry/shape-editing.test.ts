/*
 * Opens a shape, changes its outline and commits, then reads from the mocked `run` the actions for
 * the shape and for the line that is held by it.
 */
import { expect, test, vi } from 'vitest'
import { ref } from 'vue'
import type { VsdxElement, VsdxShape } from '../../model'
import type { DiagramEditor } from '../editor-context'
import { shapeEditing } from './shape-editing'

test('lines hold on to the outline that a shape gets by hand', () => {
  const place = { x: 100, y: 100, width: 100, height: 50, zIndex: 0 }
  const shape: VsdxShape = { ...place, id: 'tag', sourceShapeId: 1, kind: 'shape', shapeType: 'rect' }
  const held = { fromShapeId: 1, fromConnectionPosition: { x: 0.5, y: 1 } }
  const line = {
    ...shape,
    ...held,
    id: 'line',
    sourceShapeId: 2,
    kind: 'connector',
    path: '',
  } as unknown as VsdxElement
  const run = vi.fn()
  const page = ref({ id: 0, name: '', width: 800, height: 600, elements: [shape, line] })
  const editing = shapeEditing({ page, isReadOnly: ref(false), run } as unknown as DiagramEditor)
  editing.editShape(shape)
  const draft = editing.draft.value!
  // Its lower right corner hangs down.
  const paths = [{ d: 'M 0 0 L 100 0 L 100 100 L 80 50 L 0 50 Z' }]
  editing.change({ ...draft, geometry: { ...draft.geometry, paths } })
  expect(editing.commit()).toBe(true)
  const [changed, moved] = run.mock.lastCall![0]
  // The new path goes down to y = 100 in a box 50 high, so the box grows from 50 to 100.
  expect(changed.changes).toMatchObject({ height: 100 })
  // Under the middle of the shape the outline lies at y = 50, now 50 / 100 = 0.5 of the height.
  expect(changed.changes.connectionPoints[2]).toEqual({ x: 0.5, y: 0.5 })
  expect(moved).toMatchObject({ elementId: 'line', changes: { fromConnectionPosition: { x: 0.5, y: 0.5 } } })
})
