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

/** What the letters are that are typed next, while the caret stands in a text. */
export interface NextLetters {
  readonly format: VsdxTextFormat
  choose(changes: VsdxTextFormat): void
}

/** Nothing while no text is typed, or a part of it is selected. Only emphasis is chosen so: else the whole text is meant. */
export const nextLetters: (editor: DiagramEditor) => ShallowRef<NextLetters | undefined> = perEditor(() =>
  shallowRef<NextLetters>(),
)

/** The member of a group whose text is typed: colours and letters are chosen for it then, not for the whole group. */
export const typedMember: (
  editor: DiagramEditor,
) => ShallowRef<{ readonly elementId: string; readonly memberId: string } | undefined> = perEditor(() => shallowRef())
