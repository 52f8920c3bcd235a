import { withContents } from '../../model'
import type { DiagramEditor } from '../editor-context'
import { laneCopyActions, phaseCopyActions, rowCopyActions } from '../stage/lanes'
import { growthActions } from '../stage/page-growth'

/**
 * Copies land beside what was selected, that of a lane or an attribute right after it, and are selected in its place.
 * False: there is nothing to copy.
 */
export function duplicateSelection(editor: DiagramEditor): boolean {
  const { page, selection, isReadOnly, run, view } = editor
  const { value: chosen } = selection.elements
  const { value: before } = page
  if (!before || !chosen.length || isReadOnly.value) return false
  const copied = withContents(before.elements, chosen)
  const [only, another] = chosen
  const copyBeside = (copyOf: typeof rowCopyActions) =>
    another ? undefined : copyOf(before, only!, view.autoSizePage.value)
  const beside = copyBeside(laneCopyActions) ?? copyBeside(rowCopyActions) ?? copyBeside(phaseCopyActions)
  const elementIds = copied.map(({ id }) => id)
  const identities = copied.map(({ kind }) => editor.nextIdentity(kind))
  const actions = beside ?? [{ type: 'elements.duplicate', pageId: before.id, elementIds }]
  const done = run(actions.map((one) => (one.type === 'elements.duplicate' ? { ...one, identities } : one)))
  // What goes along stays unselected, as in what was copied.
  const isChosen = new Set(chosen)
  const created = identities.flatMap(({ id }, index) => (isChosen.has(copied[index]!) ? id : []))
  if (done && !done.noop) {
    selection.select(created, { single: true })
    const copies = new Set(identities.map(({ id }) => id))
    const growth =
      !beside && view.autoSizePage.value
        ? growthActions(before, page.value?.elements.filter(({ id }) => copies.has(id)) ?? [])
        : []
    if (growth.length) editor.drawing.run(growth, { continuesStep: true })
  }
  return true
}
