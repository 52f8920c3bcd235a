import { computed, onScopeDispose, watch, type ComputedRef } from 'vue'
import type { EditorI18nHolder, IconName } from '@/ui/base'
import type { CommandAvailability, CommandRegistration, EditorCommandContext, EditorCommandRegistry } from '@/ui/tools'
import type { DataPanelId } from '../panels/data-panels'
import type { WorkbookBinding } from '../workbook-binding'

export interface XlsxCommandPorts {
  readonly workbook: WorkbookBinding
  readonly i18n: EditorI18nHolder
  readonly documentId: () => string | undefined
  readonly fileName: () => string
  readonly isReadonly: () => boolean
  readonly hasSearch: () => boolean
  readonly hasVersions: () => boolean
  readonly save: () => unknown
  readonly print: () => void
  readonly printWorkbook: () => void
  readonly openVersionHistory: () => void
  readonly focusWorkbookSearch: () => void
  readonly openPanel: (id: DataPanelId) => void
}

type Row = readonly [
  id: string,
  icon: IconName,
  run: () => unknown,
  availability: () => CommandAvailability,
  shortcut?: string,
]

/** The commands that palette and host list, search and run. */
export function buildXlsxEditorCommands(ports: XlsxCommandPorts): CommandRegistration[] {
  const { workbook, i18n } = ports
  const t = (key: string) => i18n.value.t(`xlsx.commands.${key}`)
  const isLoaded = () => workbook.session.value !== undefined || t('unavailable.loading')
  const isWritable = () => (ports.isReadonly() ? t('unavailable.readonly') : isLoaded())
  const can = (step: 'canUndo' | 'canRedo', reason: string) => () => {
    const writable = isWritable()
    return writable === true ? workbook.snapshot.value.history[step] || t(reason) : writable
  }
  const rows: readonly Row[] = [
    ['file.download', 'save', ports.save, isLoaded, 'Ctrl+S'],
    ['file.print', 'print', ports.print, isLoaded, 'Ctrl+P'],
    ['file.printWorkbook', 'print', ports.printWorkbook, isLoaded],
    ['file.versionHistory', 'history', ports.openVersionHistory, () => ports.hasVersions() && isLoaded()],
    ['edit.undo', 'undo', () => workbook.undo(), can('canUndo', 'unavailable.noUndo'), 'Ctrl+Z'],
    ['edit.redo', 'redo', () => workbook.redo(), can('canRedo', 'unavailable.noRedo'), 'Ctrl+Y'],
    [
      'edit.find',
      'search',
      ports.focusWorkbookSearch,
      () => (ports.hasSearch() ? isLoaded() : t('unavailable.search')),
      'Ctrl+F',
    ],
    ['data.names', 'metadata', () => ports.openPanel('names'), isLoaded],
    ['data.comments', 'comments', () => ports.openPanel('comments'), isLoaded, 'Shift+F2'],
    ['view.accessibility', 'accessibility', () => ports.openPanel('accessibility'), isLoaded],
    ['data.regionalFormat', 'web-layout', () => ports.openPanel('locale'), isWritable],
  ]
  return rows.map(([id, icon, run, availability, shortcut]) => {
    const [category, name] = id.split('.')
    return {
      descriptor: {
        id: `xlsx.${id}`,
        label: t(name!),
        category: t(`category.${category}`),
        format: 'xlsx',
        icon,
        ...(shortcut && { shortcut }),
      },
      availability,
      run,
    }
  })
}

/** Keeps the editor's commands in a registry, in the language of the moment, and answers what they are run with. */
export function useEditorCommands(
  registry: () => EditorCommandRegistry,
  ports: XlsxCommandPorts,
): ComputedRef<EditorCommandContext> {
  const { workbook, i18n } = ports
  let unregister: readonly (() => void)[] = []
  const removeAll = () => {
    for (const remove of unregister) remove()
    unregister = []
  }
  watch(
    [registry, i18n],
    ([target]) => {
      removeAll()
      unregister = buildXlsxEditorCommands(ports).map((command) => target.register(command))
    },
    { immediate: true },
  )
  onScopeDispose(removeAll)
  return computed(() => {
    const { revision, selection } = workbook.snapshot.value
    const documentId = ports.documentId()?.trim() || ports.fileName()
    return { documentId, format: 'xlsx', readonly: ports.isReadonly(), revision, selection }
  })
}
