import { type CommandFacts, commandTables, type Condition } from '@/ui/commands'
import type { PresentationEditor } from '../editor-context'

/** Makes tables of the presentation editor's commands. */
export const deckCommands = /* @__PURE__ */ commandTables<PresentationEditor>()

export type DeckFacts = CommandFacts<PresentationEditor>
export type DeckCondition = Condition<PresentationEditor>

export const isLoaded: DeckCondition = ({ deck }) => deck.document.value !== undefined || 'pptx.cannot.loading'

export const isWritable: DeckCondition = ({ deck }) => {
  if (deck.isEditable.value) return true
  return deck.document.value ? 'pptx.cannot.readonly' : 'pptx.cannot.loading'
}

/** While others edit it, too, nothing is kept that could be undone. */
export const keepsSteps: DeckCondition = ({ deck }) =>
  deck.session.value?.coauthoring === undefined || 'pptx.cannot.undoShared'

/** A presentation may have lost all of its slides elsewhere. */
export const hasSlide: DeckCondition = ({ selection }) => selection.slide.value !== undefined || 'pptx.cannot.noSlide'

/** At least as many elements are selected. */
export const selects =
  (least: 1 | 2 | 3): DeckCondition =>
  ({ selection }) =>
    selection.elementIds.value.length >= least || `pptx.cannot.select${least}`

/** Not all that is selected is locked. */
export const isUnlocked: DeckCondition = ({ selection }) => selection.unlocked.value.length > 0 || 'pptx.cannot.locked'
