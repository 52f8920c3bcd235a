/*
 * Runs deepenLaneBeneath in a session with three lanes side by side and a step to the right of
 * them. Each try moves the step, makes room, notes the boxes and undoes it all, so that the next
 * one starts from the same page.
 */
import { expect, test } from 'vitest'
import type { VsdxAction, VsdxShape } from '../../model'
import { createVsdx, openVsdxEditing } from '../../session'
import type { DiagramEditor } from '../editor-context'
import { deepenLaneBeneath } from './moving-room'

test('a lane gets deep enough for a step that is led onto it, but not for one on the border of two', async () => {
  const { session } = await openVsdxEditing(await createVsdx())
  const page = () => session.peekPages()[0]!
  const pageId = page().id
  const run = (actions: readonly VsdxAction[], options = {}) =>
    session.transact(actions, { source: 'user', ...options })
  const shape = (id: string, x: number, y: number, width: number, height: number): VsdxShape => {
    const sourceShapeId = -['a', 'b', 'c', 'step'].indexOf(id) - 1
    return { id, sourceShapeId, kind: 'shape', shapeType: 'rect', x, y, width, height, zIndex: 0 }
  }
  const textMargins = { left: 0, right: 0, top: 0, bottom: 570 }
  const lanes = ['a', 'b', 'c'].map((id, at) => ({
    ...shape(id, 100 + 120 * at, 100, 120, 600),
    shapeType: 'crossFunctionalSwimlaneVertical',
    textMargins,
  }))
  const elements = [...lanes, shape('step', 600, 300, 144, 108)]
  run(elements.map((element) => ({ type: 'element.add', pageId, element })))
  // The page is read from the session on each access, so that the step is found where the move has
  // put it.
  const editor = {
    page: {
      get value() {
        return page()
      },
    },
    session: { value: session },
    view: { autoSizePage: { value: true } },
    stage: { scroller: {} },
    drawing: { run },
  } as unknown as DiagramEditor
  const boxes = () => page().elements.map(({ id, x, width }) => [id, Math.round(x), Math.round(width)])
  const leadTo = (x: number) => {
    const before = page()
    run([{ type: 'elements.move', pageId, elementIds: ['step'], dx: x - 600, dy: 0 }])
    deepenLaneBeneath(editor, before, 'step')
    const found = boxes()
    // One undo takes back the move and the room, which was added with `continuesStep`.
    session.undo()
    expect(boxes()).toEqual([...lanes, elements[3]!].map(({ id, x, width }) => [id, x, width]))
    return found
  }
  const [a, b, c] = [
    ['a', 100, 120],
    ['b', 220, 120],
    ['c', 340, 120],
  ]
  // The step's centre 292 is 12 from the lane's centre 280, within a third of its width, 40. Lane
  // b grows by 88 and pushes c along by as much.
  expect(leadTo(220)).toEqual([a, ['b', 220, 208], ['c', 428, 120], ['step', 252, 144]])
  // The centre 340 is the border of b and c, 60 from the middle of either, which is more than 40.
  expect(leadTo(268)).toEqual([a, b, c, ['step', 268, 144]])
})
