import { computed, type ComputedRef, onScopeDispose, shallowRef, watch } from 'vue'
import type { CatalogSet, EditorI18nHolder } from '@/ui/base'
import { type Command, type CommandEditor, type CommandTable, runCommand, whyNot } from './command'
import { type CommandRegistration, EditorCommandRegistry } from './registry'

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

const isListed = <Editor>({ run, isUnlisted }: Command<Editor>) => run !== undefined && !isUnlisted
const categoryOf = (id: string) => id.split('.')[0]

/**
 * Lists all commands of the table but the unlisted ones. The key `categories` followed by the first part of a name,
 * such as "arrange", is that of the category's text.
 */
export const useListedCommands = <Editor extends CommandEditor>(
  document: ListedDocument,
  editor: Editor,
  table: CommandTable<Editor>,
  categories: string,
): ComputedRef<EditorCommandRegistry> =>
  useRegistrations(document, () => {
    const t = (key: string) => document.i18n.value.t(key)
    return Object.values(table)
      .filter(isListed)
      .map((command): CommandRegistration => {
        const { id, text, fullText, hint, icon, keys = [], keywords } = command
        const label = fullText ?? text
        return {
          descriptor: {
            id: `${document.format}.${id}`,
            label: typeof label === 'string' ? t(label) : label(editor),
            category: t(categories + categoryOf(id)),
            format: document.format,
            ...(icon && { icon }),
            ...(hint !== undefined && { description: t(hint) }),
            ...(keys[0] !== undefined && { shortcut: keys[0] }),
            ...(keywords !== undefined && { keywords: keywords.split(', ') }),
          },
          availability: () => whyNot(editor, command) ?? true,
          run: () => runCommand(editor, command),
        }
      })
  })

/** For a test: keys of texts that the commands name and no catalog has. */
export function missingCommandTexts<Editor>(
  table: CommandTable<Editor>,
  categories: string,
  ...catalogs: readonly CatalogSet[]
): readonly string[] {
  const known = new Set(catalogs.flatMap((texts) => Object.keys(texts['en-US'] ?? {})))
  return Object.values(table)
    .flatMap((command) => {
      const { id, text, fullText, hint } = command
      return [text, fullText, hint, isListed(command) ? categories + categoryOf(id) : undefined]
    })
    .filter((key) => typeof key === 'string' && !known.has(key)) as string[]
}
