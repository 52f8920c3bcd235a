import { onScopeDispose, watch } from 'vue'
import type { IconName } from '@/ui/base'
import { type CommandAvailability, EditorCommandRegistry } from '@/ui/tools'
import { group, ungroup } from './commands/arrange'
import { addPage } from './commands/pages'
import type { DiagramEditor } from './editor-context'

interface Ports {
  readonly editor: DiagramEditor
  readonly save: () => unknown
  readonly find: () => unknown
}

type Row = readonly [
  id: string,
  icon: IconName,
  run: () => unknown,
  canRun: () => CommandAvailability,
  shortcut?: string,
]

/** What can be found by typing, in a registry of its own and in the language of the moment. */
export function usePaletteCommands({ editor, save, find }: Ports): EditorCommandRegistry {
  const { selection, view, stage, i18n } = editor
  const t = (key: string) => i18n.value.t(`vsdx.palette.${key}`)
  const isLoaded = () => editor.session.value !== undefined || t('loading')
  const isWritable = () => (editor.isReadOnly.value ? (editor.session.value ? t('readonly') : t('loading')) : true)
  const hasElements = () => {
    const writable = isWritable()
    return writable === true ? selection.elementIds.value.length > 0 || t('selectFirst') : writable
  }
  const rows: readonly Row[] = [
    ['file.save', 'save', save, isLoaded, 'Ctrl+S'],
    ['file.print', 'print', () => editor.print(), isLoaded, 'Ctrl+P'],
    ['edit.undo', 'undo', editor.undo, isWritable, 'Ctrl+Z'],
    ['edit.redo', 'redo', editor.redo, isWritable, 'Ctrl+Y'],
    ['edit.find', 'search', find, isLoaded, 'Ctrl+F'],
    ['edit.selectAll', 'pane-selection', selection.selectAll, isLoaded, 'Ctrl+A'],
    ['arrange.group', 'group', () => group(editor), hasElements, 'Ctrl+G'],
    ['arrange.ungroup', 'ungroup', () => ungroup(editor), hasElements, 'Ctrl+Shift+G'],
    ['insert.page', 'plus', () => addPage(editor), isWritable],
    ['insert.connector', 'connector-elbow', () => (editor.tool.value = 'connector'), isWritable, 'Ctrl+3'],
    ['insert.text', 'text-box', () => (editor.tool.value = 'text'), isWritable, 'Ctrl+2'],
    ['view.fitPage', 'zoom-selection', stage.fitPage, isLoaded],
    ['view.gallery', 'sorter-view', () => (view.mode.value = 'gallery'), isLoaded],
  ]
  const registry = new EditorCommandRegistry()
  let removals: readonly (() => void)[] = []
  const removeAll = () => {
    for (const remove of removals) remove()
    removals = []
  }
  watch(
    i18n,
    () => {
      removeAll()
      removals = rows.map(([id, icon, run, availability, shortcut]) =>
        registry.register({
          descriptor: {
            id: `vsdx.${id}`,
            label: t(id),
            category: t(`category.${id.split('.')[0]}`),
            format: 'vsdx',
            icon,
            ...(shortcut && { shortcut }),
          },
          availability,
          run,
        }),
      )
    },
    { immediate: true },
  )
  onScopeDispose(removeAll)
  return registry
}
