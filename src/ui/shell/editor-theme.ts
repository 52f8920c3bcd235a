import { computed, inject, provide } from 'vue'
import type { ComputedRef, InjectionKey } from 'vue'

/** `panel`: tighter toolbars, and docks whose tabs are the modes of their inspector. */
export type EditorTheme = 'classic' | 'panel'

const themeKey: InjectionKey<ComputedRef<EditorTheme>> = Symbol('UiEditorTheme')

/** The theme that a host chose for its editors; `classic` unless it chose one. */
export const useEditorTheme = (): ComputedRef<EditorTheme> =>
  inject(themeKey, () => computed<EditorTheme>(() => 'classic'), true)

export const provideEditorTheme = (theme: () => EditorTheme): void => provide(themeKey, computed(theme))
