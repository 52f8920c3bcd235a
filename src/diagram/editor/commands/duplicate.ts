import { withContents } from '../../model'
import type { DiagramEditor } from '../editor-context'
import { laneCopyActions, rowCopyActions } from '../stage/lanes'

/**
 * Copies land beside what was selected, that of a lane or an attribute right after it, and are selected in its place.
 * False: there is nothing to copy.
 */
export function duplicateSelection({ page, selection, isReadOnly, run, view }: DiagramEditor): boolean {
  const { value: chosen } = selection.elements
  if (!page.value || !chosen.length || isReadOnly.value) return false
  const copied = withContents(page.value.elements, chosen)
  const [only, another] = chosen
  const copyBeside = (copyOf: typeof laneCopyActions) =>
    another ? undefined : copyOf(page.value!, only!, view.autoSizePage.value)
  const beside = copyBeside(laneCopyActions) ?? copyBeside(rowCopyActions)
  const elementIds = copied.map(({ id }) => id)
  const done = run(beside ?? [{ type: 'elements.duplicate', pageId: page.value.id, elementIds }])
  // What goes along stays unselected, as in what was copied.
  const isChosen = new Set(chosen)
  const created = done?.createdIds.filter((_, index) => copied[index] && isChosen.has(copied[index])) ?? []
  if (created.length) selection.select(created, { single: true })
  return true
}
