/*
 * Builds the registry of commands that work on the document as a whole, from rows handed to
 * `useCommandRows`. Each row pairs an action with a check that answers true, false or a translated
 * reason. The checks read workbook and frame when called, so they follow loading, the read-only
 * setting and the undo history.
 */
import type { TextIn } from '@/ui/base'
import type { ComputedRef } from 'vue'
import { type CommandRow, type DocumentFrameState, useCommandRows } from '@/ui/document'
import type { EditorCommandRegistry } from '@/ui/tools'
import type { WorkbookEditor } from '../editor-context'

export interface XlsxCommandPorts {
  readonly editor: Pick<WorkbookEditor, 'workbook' | 'panels' | 'i18n'>
  readonly frame: DocumentFrameState
  print(scope?: 'workbook'): void
  find(): void
}

/** The commands that palette and host list, search and run. */
export function useEditorCommands({
  editor,
  frame,
  print,
  find,
}: XlsxCommandPorts): ComputedRef<EditorCommandRegistry> {
  const { workbook, panels, i18n } = editor
  const { props, versions } = frame
  const t = (key: TextIn<'xlsx.commands'>) => i18n.value.t(`xlsx.commands.${key}`)
  // A missing session means the workbook hasn't loaded.
  const isLoaded = () => workbook.session.value !== undefined || t('unavailable.loading')
  // Read-only is tested first, so a document that is both read-only and still loading gives the
  // read-only reason.
  const isWritable = () => (props.readonly ? t('unavailable.readonly') : isLoaded())
  const can = (step: 'canUndo' | 'canRedo', reason: TextIn<'xlsx.commands'>) => () => {
    const writable = isWritable()
    // A refusal may be a text, hence the comparison with true. Only a writable workbook gets as
    // far as the history flag.
    return writable === true ? workbook.snapshot.value.history[step] || t(reason) : writable
  }
  // Order within a row: id, icon, action, check and, where there is one, the key.
  const rows: readonly CommandRow[] = [
    ['file.download', 'save', () => frame.deliver('save'), isLoaded, 'Ctrl+S'],
    ['file.print', 'print', () => print(), isLoaded, 'Ctrl+P'],
    ['file.printWorkbook', 'print', () => print('workbook'), isLoaded],
    [
      'file.versionHistory',
      'history',
      () => versions.isOpen() || versions.toggle(),
      () => props.versionAdapter !== undefined && isLoaded(),
    ],
    ['edit.undo', 'undo', () => workbook.undo(), can('canUndo', 'unavailable.noUndo'), 'Ctrl+Z'],
    ['edit.redo', 'redo', () => workbook.redo(), can('canRedo', 'unavailable.noRedo'), 'Ctrl+Y'],
    ['edit.find', 'search', find, () => (props.search ? isLoaded() : t('unavailable.search')), 'Ctrl+F'],
    ['data.names', 'metadata', () => panels.open('names'), isLoaded],
    ['data.comments', 'comments', () => panels.open('comments'), isLoaded, 'Shift+F2'],
    ['view.accessibility', 'accessibility', () => panels.open('accessibility'), isLoaded],
    ['data.regionalFormat', 'web-layout', () => panels.open('locale'), isWritable],
  ]
  // The label key takes the part after the first dot: `edit.undo` gives `xlsx.commands.undo`. Two
  // ids that differ only before the dot would share a label.
  return useCommandRows(frame, rows, 'xlsx.commands', (id) => `xlsx.commands.${id.split('.')[1]}`)
}
