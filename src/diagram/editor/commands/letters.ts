import { type ShallowRef, shallowRef } from 'vue'
import type { VsdxTextFormat } from '../../model'
import type { DiagramEditor } from '../editor-context'
import { perEditor } from './per-editor'

/** A part of a text that is selected while the text is typed. */
export interface SelectedLetters {
  readonly format: VsdxTextFormat
  /** Fields given as undefined fall back to what the letters would have by themselves. */
  patch(changes: VsdxTextFormat): void
}

/** Nothing while no text is typed, or all of it is meant. */
export const selectedLetters: (editor: DiagramEditor) => ShallowRef<SelectedLetters | undefined> = perEditor(() =>
  shallowRef<SelectedLetters>(),
)

/** The member of a group whose text is typed: colours and letters are chosen for it then, not for the whole group. */
export const typedMember: (
  editor: DiagramEditor,
) => ShallowRef<{ readonly elementId: string; readonly memberId: string } | undefined> = perEditor(() => shallowRef())
