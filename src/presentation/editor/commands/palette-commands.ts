import { onScopeDispose, watch } from 'vue'
import type { IconName } from '@/ui/base'
import { type CommandAvailability, type CommandRegistration, EditorCommandRegistry } from '@/ui/tools'
import type { PresentationEditor } from '../editor-context'

interface Ports {
  readonly editor: PresentationEditor
  readonly undo: () => unknown
  readonly redo: () => unknown
  readonly save: () => unknown
  readonly print: () => unknown
  readonly find: () => unknown
}

type Row = readonly [
  id: string,
  label: string,
  icon: IconName,
  run: () => unknown,
  canRun: () => CommandAvailability,
  shortcut?: string,
]

/** What can be found by typing. The names are those of the ribbon. */
export function buildPaletteCommands({ editor, undo, redo, save, print, find }: Ports): CommandRegistration[] {
  const { deck, selection, slides, arrange, insert, regions, panels, i18n } = editor
  const t = (key: string) => i18n.value.t(`pptx.${key}`)
  const isLoaded = () => deck.document.value !== undefined || t('palette.loading')
  const isWritable = () =>
    deck.isEditable.value ? true : deck.session.value ? t('palette.readonly') : t('palette.loading')
  const hasElements = () => (arrange.isPossible.value ? true : t('palette.selectFirst'))
  const rows: readonly Row[] = [
    ['file.save', 'palette.save', 'save', save, isLoaded, 'Ctrl+S'],
    ['file.print', 'palette.print', 'print', print, isLoaded, 'Ctrl+P'],
    ['file.properties', 'palette.properties', 'metadata', () => (panels.open.value = 'properties'), isLoaded],
    ['edit.undo', 'palette.undo', 'undo', undo, isWritable, 'Ctrl+Z'],
    ['edit.redo', 'palette.redo', 'redo', redo, isWritable, 'Ctrl+Y'],
    ['edit.find', 'find.label', 'search', find, isLoaded, 'Ctrl+F'],
    ['edit.duplicate', 'command.duplicate', 'duplicate', arrange.duplicate, hasElements, 'Ctrl+D'],
    ['edit.link', 'link.title', 'link-action', () => (panels.open.value = 'link'), hasElements, 'Ctrl+K'],
    ['slides.new', 'slide.new', 'new-slide', () => slides.add(), isWritable, 'Ctrl+M'],
    ['slides.duplicate', 'slide.duplicate', 'duplicate', slides.duplicate, isWritable],
    ['slides.delete', 'slide.delete', 'trash', slides.remove, isWritable],
    ['slides.reset', 'slide.reset', 'reset-slide', slides.reset, isWritable],
    ['show.start', 'show.start', 'slide-first', () => editor.present({ fromStart: true }), isLoaded, 'F5'],
    ['show.current', 'show.current', 'slide', () => editor.present(), isLoaded, 'Shift+F5'],
    ['show.presenter', 'show.presenter', 'notes', () => editor.present({ isPresenter: true }), isLoaded, 'Alt+F5'],
    ['view.slides', 'view.slides', 'pane-slide', () => (regions.rail.value = !regions.rail.value), isLoaded],
    ['view.notes', 'view.notes', 'notes', () => (regions.notes.value = !regions.notes.value), isLoaded],
    ['view.sorter', 'view.sorter', 'sorter-view', () => (regions.isSorting.value = true), isLoaded],
    ['view.comments', 'dock.comments', 'comments', () => (regions.dock.value = 'comments'), isLoaded],
    ['view.format', 'dock.format', 'pane-shape', () => (regions.dock.value = 'format'), isLoaded],
    ['view.objects', 'dock.objects', 'pane-selection', () => (regions.dock.value = 'objects'), isLoaded],
    [
      'insert.smartArt',
      'smartArt.insert',
      'layout-hierarchy',
      () => insert.smartArt('default', t('smartArt.newItem')),
      isWritable,
    ],
    ['arrange.all', 'palette.selectAll', 'pane-selection', selection.selectAll, isLoaded, 'Ctrl+A'],
  ]
  return rows.map(([id, label, icon, run, availability, shortcut]) => ({
    descriptor: {
      id: `pptx.${id}`,
      label: t(label),
      category: t(`palette.category.${id.split('.')[0]}`),
      format: 'pptx',
      icon,
      ...(shortcut && { shortcut }),
    },
    availability,
    run,
  }))
}

/** The commands in a registry of their own or the host's, in the language of the moment. */
export function usePaletteCommands(ports: Ports, shared?: EditorCommandRegistry): EditorCommandRegistry {
  const registry = shared ?? new EditorCommandRegistry()
  let removals: readonly (() => void)[] = []
  const removeAll = () => {
    for (const remove of removals) remove()
    removals = []
  }
  watch(
    ports.editor.i18n,
    () => {
      removeAll()
      removals = buildPaletteCommands(ports).map((command) => registry.register(command))
    },
    { immediate: true },
  )
  onScopeDispose(removeAll)
  return registry
}
