import { computed, inject, provide } from 'vue'
import type { ComputedRef, InjectionKey } from 'vue'

/** What an ancestor does for the file commands of an editor. */
export interface EditorFileActions {
  /** Answers true when it has made the new document itself. */
  newDocument?: () => boolean | Promise<boolean>
  /** Its presence shows the Print command. */
  print?: () => void
}

const actionsKey: InjectionKey<ComputedRef<EditorFileActions>> = Symbol('UiEditorFileActions')

export const provideEditorFileActions = (actions: () => EditorFileActions): void =>
  provide(actionsKey, computed(actions))

export const useEditorFileActions = (): ComputedRef<EditorFileActions> =>
  inject(actionsKey, () => computed(() => ({})), true)
