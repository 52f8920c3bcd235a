import { computed, type ComputedRef, onScopeDispose, shallowRef, watch } from 'vue'
import { type EditorI18nHolder, type TextIn, useEditorI18n } from '@/ui/base'
import { type CommandEditor, type CommandTable, commandText, runCommand, whyNot } from './command'
import { type CommandRegistration, EditorCommandRegistry } from './registry'
import { paletteTexts } from './texts'

/** The open document whose commands are listed; the frame of an editor is one. */
export interface ListedDocument {
  readonly props: { readonly commandRegistry?: EditorCommandRegistry }
  readonly i18n: EditorI18nHolder
  /** The first part of the names that hosts know. */
  readonly format: string
}

/**
 * The commands that people and hosts list, search and run, in the language of the moment. They stand in the host's
 * registry; in one of the editor's own when there is none, or when another document has its commands of the same names
 * there, so that nobody's commands reach the wrong document.
 */
export function useRegistrations(
  { props, i18n, format }: ListedDocument,
  registrations: () => readonly CommandRegistration[],
): ComputedRef<EditorCommandRegistry> {
  const own = new EditorCommandRegistry()
  const registry = shallowRef(own)
  let removals: readonly (() => void)[] = []
  const removeAll = () => removals.forEach((remove) => remove())
  watch(
    [() => props.commandRegistry, i18n],
    ([given]) => {
      removeAll()
      const wanted = registrations()
      const taken = new Set(given?.list({ format }).map(({ id }) => id))
      registry.value = given && !wanted.some(({ descriptor }) => taken.has(descriptor.id)) ? given : own
      removals = wanted.map((one) => registry.value.register(one))
    },
    { immediate: true },
  )
  onScopeDispose(removeAll)
  return computed(() => registry.value)
}

/** Lists all commands of the table but the unlisted ones. */
export function useListedCommands<Editor extends CommandEditor>(
  document: ListedDocument,
  editor: Editor,
  table: CommandTable<Editor>,
): ComputedRef<EditorCommandRegistry> {
  const { i18n, format } = document
  const own = useEditorI18n(paletteTexts)
  return useRegistrations(document, () =>
    Object.values(table)
      .filter(({ run, isUnlisted }) => run && !isUnlisted)
      .map((command): CommandRegistration => {
        const { id, fullText, hint, icon, keys = [], keywords } = command
        const category = id.split('.')[0] as TextIn<'commandPalette.category'>
        return {
          descriptor: {
            id: `${format}.${id}`,
            label: fullText ? i18n.value.t(fullText) : commandText(editor, command),
            category: own.value.t(`commandPalette.category.${category}`),
            format,
            ...(icon && { icon }),
            ...(hint && { description: i18n.value.t(hint) }),
            ...(keys[0] && { shortcut: keys[0] }),
            ...(keywords && { keywords: keywords.split(', ') }),
          },
          availability: () => whyNot(editor, command) ?? true,
          run: () => runCommand(editor, command),
        }
      }),
  )
}
