import type { EditorActions, EditorActionType } from '@/presentation/model'
import type { DeckEdit } from '../edit/deck-edit'

/** What some actions do, by their type. */
export type ActionTable = {
  readonly [Type in EditorActionType]?: (edit: DeckEdit, action: EditorActions[Type]) => void
}

/** The members of an action without those that say who and where. */
export function styleFields(action: object, ...others: readonly string[]): Readonly<Record<string, unknown>> {
  const left = new Set(['type', 'slideId', 'elementId', 'elementIds', 'actorId', 'timestamp', ...others])
  return Object.fromEntries(Object.entries(action).filter(([name]) => !left.has(name)))
}
