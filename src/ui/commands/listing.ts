import { computed, type ComputedRef, onScopeDispose, type ShallowRef, shallowRef, watch } from 'vue'
import { type EditorI18nHolder, type TextIn, useEditorI18n } from '@/ui/base'
import { type Command, type CommandEditor, type CommandTable, commandText, runCommand, whyNot } from './command'
import { type CommandRegistration, EditorCommandRegistry } from './registry'
import { paletteTexts } from './texts'

/** The open document whose commands are listed; the frame of an editor is one. */
export interface ListedDocument {
  readonly props: { readonly commandRegistry?: EditorCommandRegistry }
  readonly i18n: EditorI18nHolder
  /** The first part of the names that hosts know. */
  readonly format: string
  /** Gives those that are found when somebody searches for them, though neither people nor hosts have them in a list. */
  readonly unlisted?: ShallowRef<(() => EditorCommandRegistry) | undefined>
}

/**
 * The commands that people and hosts list, search and run, in the language of the moment. They stand in the host's
 * registry; in one of the editor's own when there is none, or when another document has its commands of the same names
 * there, so that nobody's commands reach the wrong document.
 */
function useRegistrations(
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

/** What the command is called where no group or menu says what it is about. */
const fullTextOf = <Editor extends CommandEditor>(editor: Editor, command: Command<Editor>): string =>
  command.fullText ? editor.i18n.value.t(command.fullText) : commandText(editor, command)
const categoryOf = (own: EditorI18nHolder, { id }: { readonly id: string }): string =>
  own.value.t(`commandPalette.category.${id.split('.')[0] as TextIn<'commandPalette.category'>}`)

/** Lists all commands of the table but the unlisted ones, which are only found by their names. */
export function useListedCommands<Editor extends CommandEditor>(
  document: ListedDocument,
  editor: Editor,
  table: CommandTable<Editor>,
): ComputedRef<EditorCommandRegistry> {
  const { i18n, format, unlisted } = document
  const own = useEditorI18n(paletteTexts)
  const registrationOf = (command: Command<Editor>): CommandRegistration => {
    const { id, hint, icon, keys = [], keywords } = command
    return {
      descriptor: {
        id: `${format}.${id}`,
        label: fullTextOf(editor, command),
        category: categoryOf(own, command),
        format,
        ...(icon && { icon }),
        ...(hint && { description: i18n.value.t(hint) }),
        ...(keys[0] && { shortcut: keys[0] }),
        ...(keywords && { keywords: keywords.split(', ') }),
      },
      availability: () => whyNot(editor, command) ?? true,
      run: () => runCommand(editor, command),
    }
  }
  const runnable = Object.values<Command<Editor>>(table).filter(({ run }) => run)
  if (unlisted) {
    const found = computed(() => {
      const registry = new EditorCommandRegistry()
      for (const command of runnable) {
        // Texts that depend on what is selected make sense in its menus only.
        const hasName = command.fullText !== undefined || typeof command.text === 'string'
        if (command.isUnlisted && hasName) registry.register(registrationOf(command))
      }
      return registry
    })
    unlisted.value = () => found.value
  }
  return useRegistrations(document, () => runnable.filter(({ isUnlisted }) => !isUnlisted).map(registrationOf))
}

/** Keys and what they do, for people to read. */
export interface KeyGroup {
  readonly title: string
  readonly keys: readonly { readonly text: string; readonly keys: readonly string[] }[]
}

/** All keys of the commands, by category. Call it in the set-up of a component. */
export function useKeyList<Editor extends CommandEditor>(
  editor: Editor,
  table: CommandTable<Editor>,
): ComputedRef<readonly KeyGroup[]> {
  const own = useEditorI18n(paletteTexts)
  return computed(() => {
    const groups = new Map<string, KeyGroup['keys']>()
    for (const command of Object.values(table)) {
      const title = categoryOf(own, command)
      const { keys = [] } = command
      if (keys.length > 0)
        groups.set(title, [...(groups.get(title) ?? []), { text: fullTextOf(editor, command), keys }])
    }
    return [...groups].map(([title, keys]) => ({ title, keys }))
  })
}
