import type { Point, VsdxAction, VsdxElement, VsdxPage } from '../../model'
import type { DiagramEditor } from '../editor-context'
import { laneEndActions, updatedBy } from './lanes'
import { growthActions, scrollAlong } from './page-growth'

/** What makes room for elements that were moved or added, given as they are now: longer lanes, and a larger page. */
export function roomForMoved(page: VsdxPage, moved: readonly VsdxElement[], growsPage: boolean): VsdxAction[] {
  const lanes = laneEndActions(page, moved, growsPage)
  return [...lanes, ...(growsPage ? growthActions(page, [...moved, ...updatedBy(page, lanes)]) : [])]
}

/** Places elements of the shown page anew, which makes room for what passes its edge; all of it is one step to undo. */
export function placeWithRoom(editor: DiagramEditor, actions: readonly VsdxAction[]): void {
  const { value: before } = editor.page
  if (!before || !editor.drawing.run(actions)) return
  const { value: after } = editor.page
  if (after?.id !== before.id) return
  const present = new Set(before.elements)
  const moved = after.elements.filter((element) => !present.has(element))
  const room = roomForMoved(before, moved, editor.view.autoSizePage.value)
  if (room.length && editor.drawing.run(room, { continuesStep: true })) scrollAlong(editor.stage, room)
}

/** Moves elements of the shown page, and makes room for them. */
export function moveWithRoom(editor: DiagramEditor, elementIds: readonly string[], { x, y }: Point): void {
  const pageId = editor.page.value?.id
  if (pageId !== undefined) placeWithRoom(editor, [{ type: 'elements.move', pageId, elementIds, dx: x, dy: y }])
}
