/*
 * Builds the presentation editor's command table and hands it to useCommandRows, which returns it
 * as a computed registry. Each row ties an id to a label key, an icon, an action and a test of
 * whether the action is possible now. The tests are functions that read the editor's refs when
 * called, and most answer either true or a translated reason for refusing. Labels travel beside
 * the rows in a map, because CommandRow has no place for them.
 */
import type { TextIn } from '@/ui/base'
import type { ComputedRef } from 'vue'
import { type CommandRow, type DocumentFrameState, useCommandRows } from '@/ui/document'
import type { EditorCommandRegistry } from '@/ui/tools'
import type { PresentationEditor } from '../editor-context'

interface Ports {
  readonly editor: PresentationEditor
  readonly frame: DocumentFrameState
  readonly undo: () => unknown
  readonly redo: () => unknown
  readonly print: () => unknown
  readonly find: () => unknown
}

/**
 * CommandRow with a label key put in second place. The remaining positions are inferred from
 * CommandRow, so a change to its shape shows up as a type error in the rows below.
 */
type LabelledRow = CommandRow extends readonly [infer Id, ...infer Rest] ? readonly [Id, label: string, ...Rest] : never

/** What can be found by typing. The names are those of the ribbon. */
export function usePaletteCommands({
  editor,
  frame,
  undo,
  redo,
  print,
  find,
}: Ports): ComputedRef<EditorCommandRegistry> {
  const { deck, selection, slides, arrange, insert, regions, panels, i18n } = editor
  // Reads i18n.value at each call, so a reason asked for after a change of language comes in the
  // new one.
  const t = (key: TextIn<'pptx'>) => i18n.value.t(`pptx.${key}`)
  const isLoaded = () => deck.document.value !== undefined || t('palette.loading')
  // Three outcomes: true when editable, the read-only text when a session exists but cannot be
  // edited, and the loading text when there is no session yet.
  const isWritable = () =>
    deck.isEditable.value ? true : deck.session.value ? t('palette.readonly') : t('palette.loading')
  /** Possible when the presentation can be changed and the test holds; else the text says why not. */
  const when = (test: () => boolean, reason: TextIn<'pptx.palette'>) => () => {
    // Compared with true below because a refusal is a non-empty text and would count as truthy.
    // With no session, undo therefore answers with the loading text and never reaches canUndo.
    const writable = isWritable()
    return writable === true ? test() || t(`palette.${reason}`) : writable
  }
  const hasElements = () => (arrange.isPossible.value ? true : t('palette.selectFirst'))
  // Order within a row: id, label key below pptx, icon, action, test, optional shortcut. Ids must
  // be unique, since the label map keeps only the last entry for an id.
  const rows: readonly LabelledRow[] = [
    ['file.save', 'palette.save', 'save', () => frame.deliver('save'), isLoaded, 'Ctrl+S'],
    ['file.print', 'palette.print', 'print', print, isLoaded, 'Ctrl+P'],
    ['file.properties', 'palette.properties', 'metadata', () => (panels.open.value = 'properties'), isLoaded],
    [
      'file.versionHistory',
      'dock.versions',
      'history',
      () => (regions.dock.value = 'versions'),
      () => editor.versions.value !== undefined,
    ],
    ['edit.undo', 'palette.undo', 'undo', undo, when(() => frame.history.canUndo(), 'noUndo'), 'Ctrl+Z'],
    ['edit.redo', 'palette.redo', 'redo', redo, when(() => frame.history.canRedo(), 'noRedo'), 'Ctrl+Y'],
    ['edit.find', 'find.label', 'search', find, isLoaded, 'Ctrl+F'],
    ['edit.duplicate', 'command.duplicate', 'duplicate', arrange.duplicate, hasElements, 'Ctrl+D'],
    ['edit.link', 'link.title', 'link-action', () => (panels.open.value = 'link'), hasElements, 'Ctrl+K'],
    ['slides.new', 'slide.new', 'new-slide', () => slides.add(), isWritable, 'Ctrl+M'],
    ['slides.duplicate', 'slide.duplicate', 'duplicate', slides.duplicate, isWritable],
    ['slides.delete', 'slide.delete', 'trash', slides.remove, when(() => slides.canRemove.value, 'lastSlide')],
    ['slides.reset', 'slide.reset', 'reset-slide', slides.reset, isWritable],
    ['show.start', 'show.start', 'slide-first', () => editor.present({ fromStart: true }), isLoaded, 'F5'],
    ['show.current', 'show.current', 'slide', () => editor.present(), isLoaded, 'Shift+F5'],
    ['show.presenter', 'show.presenter', 'notes', () => editor.present({ isPresenter: true }), isLoaded, 'Alt+F5'],
    ['view.slides', 'view.slides', 'pane-slide', () => (regions.rail.value = !regions.rail.value), isLoaded],
    ['view.notes', 'view.notes', 'notes', () => (regions.notes.value = !regions.notes.value), isLoaded],
    ['view.sorter', 'view.sorter', 'sorter-view', () => (regions.isSorting.value = true), isLoaded],
    ['view.comments', 'dock.comments', 'comments', () => (regions.dock.value = 'comments'), isLoaded],
    ['view.inspector', 'dock.format', 'pane-shape', () => (regions.dock.value = 'format'), isWritable],
    ['view.objects', 'dock.objects', 'pane-selection', () => (regions.dock.value = 'objects'), isWritable],
    [
      'insert.smartArt',
      'smartArt.insert',
      'layout-hierarchy',
      () => insert.smartArt('default', t('smartArt.newItem')),
      isWritable,
    ],
    ['arrange.all', 'palette.selectAll', 'pane-selection', selection.selectAll, isLoaded, 'Ctrl+A'],
  ]
  // Full keys, since labels come from several groups: edit.find gives pptx.find.label, not a key
  // below pptx.palette.
  const labels = new Map(rows.map(([id, label]) => [id, `pptx.${label}`]))
  return useCommandRows(
    frame,
    rows.map(([id, , ...rest]): CommandRow => [id, ...rest]),
    'pptx.palette',
    (id) => labels.get(id)!,
  )
}
