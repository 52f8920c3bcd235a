import { type CommandFacts, commandTables, type Condition } from '@/ui/commands'
import type { DiagramEditor } from '../editor-context'

/** Makes tables of the drawing editor's commands. */
export const drawingCommands = /* @__PURE__ */ commandTables<DiagramEditor>()

export type DrawingFacts = CommandFacts<DiagramEditor>
type DrawingCondition = Condition<DiagramEditor>

export const isLoaded: DrawingCondition = ({ session }) => session.value !== undefined || 'drawing.cannot.loading'

export const isWritable: DrawingCondition = (editor) => {
  if (!editor.isReadOnly.value) return true
  return editor.session.value ? 'drawing.cannot.readonly' : 'drawing.cannot.loading'
}

/** At least as many elements are selected. */
export const selects =
  (least: 1 | 2 | 3): DrawingCondition =>
  ({ selection }) =>
    selection.elements.value.length >= least || `drawing.cannot.select${least}`

/** Not all that is selected is locked. */
export const isUnlocked: DrawingCondition = ({ selection }) =>
  selection.elements.value.some(({ locked }) => !locked) || 'drawing.cannot.locked'

export const hasElements: DrawingCondition = ({ page }) =>
  (page.value?.elements.length ?? 0) > 0 || 'drawing.cannot.emptyPage'
