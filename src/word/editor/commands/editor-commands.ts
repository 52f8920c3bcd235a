import { computed, type ComputedRef, onScopeDispose, watch } from 'vue'
import type { IconName } from '@/ui/base'
import { type CommandAvailability, type CommandRegistration, EditorCommandRegistry } from '@/ui/tools'
import type { DocxEditorController } from '../editor-context'

export interface DocxCommandPorts {
  readonly focusDocumentSearch: () => void
}

type Row = readonly [
  id: string,
  icon: IconName,
  run: () => unknown,
  availability: () => CommandAvailability,
  shortcut?: string,
  /** Other words by which people look for it, parted by commas. */
  keywords?: string,
]

/** The commands that palette and host list, search and run. */
export function createDocxEditorCommands(
  editor: DocxEditorController,
  { focusDocumentSearch }: DocxCommandPorts,
): CommandRegistration[] {
  const { tr, props } = editor
  const because = (key: string) => tr(`docx.commands.unavailable.${key}`)
  const editable = () => !editor.readonlySurface.value || because('readOnly')
  const selected = () => {
    const can = editable()
    return can === true ? !!editor.snapshot.value.selection || because('noSelection') : can
  }
  const withReferences = () => (props.references === false ? because('references') : selected())
  const always = () => true
  const panel = (id: Parameters<typeof editor.hasDockPanel>[0]) => () => editor.hasDockPanel(id) || because('panel')
  const rows: readonly Row[] = [
    ['file.save', 'save', () => editor.files.deliverFromUi('docx', 'save'), editable, 'Ctrl+S', 'save, document'],
    [
      'file.saveAs',
      'save-as',
      () => editor.files.deliverFromUi('docx', 'save-as'),
      editable,
      undefined,
      'download, copy, save as',
    ],
    ['file.print', 'print', editor.print, always, 'Ctrl+P', 'paper, pdf'],
    [
      'file.versionHistory',
      'history',
      () => editor.showDock('versions'),
      panel('versions'),
      undefined,
      'versions, history, restore, recovery',
    ],
    [
      'edit.undo',
      'undo',
      editor.historyTarget.undo,
      () => editor.historyTarget.canUndo() || because('noUndo'),
      'Ctrl+Z',
    ],
    [
      'edit.redo',
      'redo',
      editor.historyTarget.redo,
      () => editor.historyTarget.canRedo() || because('noRedo'),
      'Ctrl+Y',
    ],
    ['edit.find', 'search', focusDocumentSearch, () => props.search !== false || because('panel'), 'Ctrl+F'],
    ['format.paragraph', 'paragraph', editor.openParagraphDialog, selected, undefined, 'indent, spacing, tabs, list'],
    ['format.styles', 'font', () => editor.showDock('styles'), panel('styles'), undefined, 'styles pane, heading'],
    [
      'references.bookmarks',
      'bookmark',
      () => (editor.bookmarkManagerOpen.value = true),
      withReferences,
      undefined,
      'bookmark, anchor',
    ],
    ['references.crossReference', 'anchor', () => editor.openCrossReferenceDialog(), withReferences],
    [
      'references.citation',
      'quote',
      () => editor.openCitationBuilder(),
      withReferences,
      undefined,
      'citation, csl, bibliography, reference',
    ],
    ['references.update', 'reload', editor.updateFields, editable, undefined, 'fields, table of contents, index'],
    [
      'review.revisions',
      'track-changes',
      () => editor.showDock('revisions'),
      panel('revisions'),
      undefined,
      'changes, revision, markup',
    ],
    [
      'review.trackChanges',
      'track-changes',
      () => editor.toggleTrackChanges(),
      editable,
      'Ctrl+Shift+E',
      'tracking, revision',
    ],
    [
      'review.protect',
      'lock',
      () => (editor.documentInfoTab.value = 'protection'),
      always,
      undefined,
      'password, read-only, restrict',
    ],
    [
      'review.editor',
      'accessibility',
      () => editor.showDock('issues'),
      panel('issues'),
      undefined,
      'spelling, grammar, accessibility',
    ],
    [
      'file.properties',
      'metadata',
      () => (editor.documentInfoTab.value = 'properties'),
      always,
      undefined,
      'author, title, metadata',
    ],
    ['view.comments', 'comments', () => editor.showDock('comments'), panel('comments')],
    [
      'view.contentControls',
      'content-control',
      () => editor.showDock('content-controls'),
      panel('content-controls'),
      undefined,
      'cc, content control, tag',
    ],
    [
      'view.compare',
      'contrast',
      () => editor.showDock('compare'),
      panel('compare'),
      undefined,
      'side by side, difference',
    ],
    ['view.shortcuts', 'keyboard', () => (editor.shortcutHelpOpen.value = true), always, undefined, 'keys, help'],
    [
      'view.outline',
      'table-of-contents',
      () => editor.setLeftPanelOpen(true),
      () => editor.leftPanelAvailable.value || because('panel'),
      undefined,
      'navigation, headings',
    ],
    ['view.fitWidth', 'match-width', editor.fitWidth, always],
    ['view.wholePage', 'layout', editor.wholePage, always],
  ]
  return rows.map(([id, icon, run, availability, shortcut, keywords]) => {
    const [category, name] = id.split('.')
    return {
      descriptor: {
        id: `docx.${id}`,
        label: tr(`docx.commands.${name}`),
        category: tr(`docx.commands.category.${category}`),
        format: 'docx',
        icon,
        ...(shortcut && { shortcut }),
        ...(keywords && { keywords: keywords.split(', ') }),
      },
      availability,
      run,
    }
  })
}

/** Keeps the editor's commands in its registry, in the language of the moment. */
export function useDocxCommands(
  editor: DocxEditorController,
  ports: DocxCommandPorts,
): ComputedRef<EditorCommandRegistry> {
  const { props } = editor
  const own = new EditorCommandRegistry()
  const commandRegistry = computed(() => props.commandRegistry ?? own)
  let unregister: (() => void)[] = []
  const removeAll = () => {
    for (const remove of unregister) remove()
    unregister = []
  }
  watch(
    [commandRegistry, editor.editorI18n],
    ([registry]) => {
      removeAll()
      try {
        for (const command of createDocxEditorCommands(editor, ports)) unregister.push(registry.register(command))
      } catch (error) {
        removeAll()
        editor.reportFailure(error)
      }
    },
    { immediate: true },
  )
  onScopeDispose(removeAll)
  return commandRegistry
}
