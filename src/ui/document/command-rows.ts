import { computed, type ComputedRef, onScopeDispose, shallowRef, watch } from 'vue'
import type { IconName } from '@/ui/base'
import { type CommandAvailability, EditorCommandRegistry } from '@/ui/tools'
import type { DocumentFrameState } from './document-frame'

export type CommandRow = readonly [
  /** Without the format: "file.save". The first part is its category. */
  id: string,
  icon: IconName,
  run: () => unknown,
  canRun: () => CommandAvailability,
  shortcut?: string,
  /** Other words by which people look for it, parted by commas. */
  keywords?: string,
  /** The key of a text that says more than the label. */
  description?: string,
]

/**
 * The commands that people and hosts list, search and run, in the language of the moment. They stand in the host's
 * registry; in one of the editor's own when there is none, or when another document has its commands of the same names
 * there, so that nobody's commands reach the wrong document. `area` is the first part of the keys of their texts.
 */
export function useCommandRows(
  { props, i18n, format }: Pick<DocumentFrameState, 'props' | 'i18n' | 'format'>,
  rows: readonly CommandRow[],
  area: string,
  labelKey = (id: string) => `${area}.${id}`,
): ComputedRef<EditorCommandRegistry> {
  const own = new EditorCommandRegistry()
  const registry = shallowRef(own)
  let removals: (() => void)[] = []
  function removeAll() {
    for (const remove of removals) remove()
    removals = []
  }
  function register([id, icon, run, availability, shortcut, keywords, description]: CommandRow) {
    const descriptor = {
      id: `${format}.${id}`,
      label: i18n.value.t(labelKey(id)),
      category: i18n.value.t(`${area}.category.${id.split('.')[0]}`),
      format,
      icon,
      ...(description && { description: i18n.value.t(description) }),
      ...(shortcut && { shortcut }),
      ...(keywords && { keywords: keywords.split(', ') }),
    }
    removals.push(registry.value.register({ descriptor, availability, run }))
  }
  watch(
    [() => props.commandRegistry, i18n],
    ([given]) => {
      removeAll()
      const isTaken = given?.list({ format }).some(({ id }) => rows.some(([own]) => id === `${format}.${own}`))
      registry.value = given && !isTaken ? given : own
      rows.forEach(register)
    },
    { immediate: true },
  )
  onScopeDispose(removeAll)
  return computed(() => registry.value)
}
