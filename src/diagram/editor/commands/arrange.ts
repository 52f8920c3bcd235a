import type { VsdxAction, VsdxAlignment, VsdxArrangement, VsdxAxis } from '../../model'
import { proposeVsdxLayout, type VsdxLayoutKind } from '../../session'
import type { DiagramEditor } from '../editor-context'

/** Runs an action on the selected elements of the page, if there are enough of them. */
function onSelection(
  editor: DiagramEditor,
  least: number,
  make: (target: { readonly pageId: number; readonly elementIds: readonly string[] }) => readonly VsdxAction[],
): void {
  const pageId = editor.page.value?.id
  const { value: elementIds } = editor.selection.elementIds
  if (pageId === undefined || editor.isReadOnly.value || elementIds.length < least) return
  editor.run(make({ pageId, elementIds }))
}

export const align = (editor: DiagramEditor, alignment: VsdxAlignment): void =>
  onSelection(editor, 2, (target) => [{ type: 'elements.align', ...target, alignment }])

/** The same distance between neighbours: the given one in pixels, or what fits between the outer two. */
export const space = (editor: DiagramEditor, axis: VsdxAxis, spacing?: number): void =>
  onSelection(editor, 3, (target) => [
    { type: 'elements.space', ...target, axis, ...(spacing !== undefined && { spacing }) },
  ])

/** Makes a row or a column of the selection. */
export const autoAlignAndSpace = (editor: DiagramEditor, axis: VsdxAxis): void =>
  onSelection(editor, 3, (target) => [
    { type: 'elements.align', ...target, alignment: axis === 'horizontal' ? 'middle' : 'center' },
    { type: 'elements.space', ...target, axis },
  ])

export const rotateSelection = (editor: DiagramEditor, degrees: number): void =>
  onSelection(editor, 1, (target) => [{ type: 'elements.rotate', ...target, degrees }])

export const flipSelection = (editor: DiagramEditor, axis: VsdxAxis): void =>
  onSelection(editor, 1, (target) => [{ type: 'elements.flip', ...target, axis }])

export const arrange = (editor: DiagramEditor, mode: VsdxArrangement): void =>
  onSelection(editor, 1, (target) => [{ type: 'elements.arrange', ...target, mode }])

export const group = (editor: DiagramEditor): void =>
  onSelection(editor, 2, (target) => [{ type: 'elements.group', ...target }])

export const ungroup = (editor: DiagramEditor): void =>
  onSelection(editor, 1, (target) => [{ type: 'elements.ungroup', ...target }])

export const canUngroup = (editor: DiagramEditor): boolean =>
  editor.selection.elements.value.some(({ groupId }) => groupId !== undefined)

/** The whole selection joins the group that its first grouped element is in. */
export function addToGroup(editor: DiagramEditor): void {
  const groupId = editor.selection.elements.value.find((element) => element.groupId)?.groupId
  if (groupId) onSelection(editor, 2, (target) => [{ type: 'elements.group', ...target, groupId }])
}

/** Shows how the page could be laid out; the drawing stays as it is. */
export function previewLayout(editor: DiagramEditor, kind: VsdxLayoutKind): void {
  const { value: page } = editor.page
  if (page) editor.layoutPreview.value = proposeVsdxLayout(page, kind)
}

export function applyLayoutPreview(editor: DiagramEditor): void {
  const { value: preview } = editor.layoutPreview
  if (!preview?.elements.length || editor.isReadOnly.value) return
  const { pageId, elements } = preview
  if (editor.run([{ type: 'elements.update', pageId, elements }])) editor.layoutPreview.value = undefined
}

export function cancelLayoutPreview(editor: DiagramEditor): void {
  editor.layoutPreview.value = undefined
}
