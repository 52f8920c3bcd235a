import {
  boxOf,
  containerOf,
  isDivider,
  isFloor,
  laneBand,
  type Point,
  type VsdxAction,
  type VsdxElement,
  type VsdxPage,
} from '../../model'
import { stepOnLane } from '../commands/steps-on-lanes'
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

/**
 * A lane gets deep enough for a step that was just led onto it from elsewhere; all of it is one step to undo. What is put
 * across the border between two lanes belongs to both.
 */
export function deepenLaneBeneath(editor: DiagramEditor, before: VsdxPage, stepId: string): void {
  const { value: page } = editor.page
  const step = page?.elements.find(({ id }) => id === stepId)
  if (!page || page.id !== before.id || !step || step.kind === 'connector' || isFloor(step) || isDivider(step)) return
  const lane = containerOf(page.elements, step)
  const band = lane && laneBand(lane)
  const former = before.elements.find(({ id }) => id === stepId)
  if (!band || !former || containerOf(before.elements, former)?.id === lane.id) return
  const [from, size] = band.axis === 'x' ? (['y', 'height'] as const) : (['x', 'width'] as const)
  const box = boxOf(step)
  const aside = box[from] + box[size] / 2 - lane[from] - lane[size] / 2
  if (Math.abs(aside) > lane[size] / 3) return

  const after = (actions: readonly VsdxAction[]) =>
    editor.session.value!.probe(actions).pages.find(({ id }) => id === page.id)!
  const growsPage = editor.view.autoSizePage.value
  const others = { ...page, elements: page.elements.filter((one) => one !== step) }
  const { place, room } = stepOnLane({ page: others, step, growsPage, after }) ?? {}
  if (!place || !room || (place.x === step.x && place.y === step.y)) return
  const [dx, dy] = [place.x - step.x, place.y - step.y]
  const actions: VsdxAction[] = [...room, { type: 'elements.move', pageId: page.id, elementIds: [stepId], dx, dy }]
  const moved = after(actions).elements.filter((one) => !page.elements.includes(one))
  const growth = growsPage ? growthActions(page, moved) : []
  if (editor.drawing.run([...actions, ...growth], { continuesStep: true })) scrollAlong(editor.stage, growth)
}
