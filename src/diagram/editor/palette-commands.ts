/*
 * Builds the rows of the command palette for one diagram editor and hands them to
 * `useCommandRows`. A row joins an id, an icon, an action, a test of whether it can run now and,
 * for some, a shortcut. The tests return true or a translated reason, and read the editor's state
 * when they are called, so they follow loading and read-only mode.
 */
import type { TextIn } from '@/ui/base'
import type { ComputedRef } from 'vue'
import { type CommandRow, type DocumentFrameState, useCommandRows } from '@/ui/document'
import type { EditorCommandRegistry } from '@/ui/tools'
import { canUngroup, group, ungroup } from './commands/arrange'
import { addPage } from './commands/pages'
import type { DiagramEditor } from './editor-context'

/** What can be found by typing. */
export function usePaletteCommands(
  editor: DiagramEditor,
  frame: DocumentFrameState,
  find: () => unknown,
): ComputedRef<EditorCommandRegistry> {
  const { selection, view, stage, i18n } = editor
  const t = (key: TextIn<'vsdx.palette'>) => i18n.value.t(`vsdx.palette.${key}`)
  const isLoaded = () => editor.session.value !== undefined || t('loading')
  // While read-only, a missing session counts as still loading; the read-only text is for a
  // drawing that is there.
  const isWritable = () => (editor.isReadOnly.value ? (editor.session.value ? t('readonly') : t('loading')) : true)
  /** Possible when the drawing can be changed and the test holds; else the text says why not. */
  const when = (test: () => boolean, reason: TextIn<'vsdx.palette'>) => () => {
    // The general obstacle comes first: in a read-only drawing, "Ungroup" says so rather than that
    // there is no group.
    const writable = isWritable()
    return writable === true ? test() || t(reason) : writable
  }
  // Saving, finding and viewing need a loaded drawing; rows that change it need a writable one.
  const rows: readonly CommandRow[] = [
    ['file.save', 'save', () => frame.deliver('save'), isLoaded, 'Ctrl+S'],
    ['file.print', 'print', () => editor.print(), isLoaded, 'Ctrl+P'],
    ['edit.undo', 'undo', editor.undo, when(() => frame.history.canUndo(), 'noUndo'), 'Ctrl+Z'],
    ['edit.redo', 'redo', editor.redo, when(() => frame.history.canRedo(), 'noRedo'), 'Ctrl+Y'],
    ['edit.find', 'search', find, isLoaded, 'Ctrl+F'],
    ['edit.selectAll', 'pane-selection', selection.selectAll, isLoaded, 'Ctrl+A'],
    [
      'arrange.group',
      'group',
      () => group(editor),
      when(() => selection.elementIds.value.length > 1, 'selectTwo'),
      'Ctrl+G',
    ],
    ['arrange.ungroup', 'ungroup', () => ungroup(editor), when(() => canUngroup(editor), 'noGroup'), 'Ctrl+Shift+G'],
    ['insert.page', 'plus', () => addPage(editor), isWritable],
    ['insert.connector', 'connector-elbow', () => (editor.tool.value = 'connector'), isWritable, 'Ctrl+3'],
    ['insert.text', 'text-box', () => (editor.tool.value = 'text'), isWritable, 'Ctrl+2'],
    ['view.fitPage', 'zoom-selection', stage.fitPage, isLoaded],
    ['view.gallery', 'sorter-view', () => (view.mode.value = 'gallery'), isLoaded],
  ]
  return useCommandRows(frame, rows, 'vsdx.palette')
}
