/*
 * Turns a table of command rows into an editor command registry. A row pairs an action on the
 * editor controller with a check that gives either true or a translated reason for refusal. The
 * checks build on one another, from write access up to selection, place in the body and citing,
 * and pass on the first refusal they meet. They read the controller's refs when called, so their
 * answers follow the state of the editor. A watcher then compares the resulting registry with the
 * one the host gave and emits an error when the two differ.
 */
import type { TextIn } from '@/ui/base'
import { type ComputedRef, watch } from 'vue'
import { type CommandRow, useCommandRows } from '@/ui/document'
import type { EditorCommandRegistry } from '@/ui/tools'
import type { DocxEditorController } from '../editor-context'

/**
 * Moving the focus to the search field is left to the caller; the edit.find row runs this function
 * as its action.
 */
export interface DocxCommandPorts {
  readonly focusDocumentSearch: () => void
}

/** The commands that palette and host list, search and run. */
export function useDocxCommands(
  editor: DocxEditorController,
  { focusDocumentSearch }: DocxCommandPorts,
): ComputedRef<EditorCommandRegistry> {
  const { tr, props } = editor
  const because = (key: TextIn<'docx.commands.unavailable'>) => tr(`docx.commands.unavailable.${key}`)
  // The result is true or a reason, and a reason is text, which is truthy as well. Callers must
  // compare with === true; a plain truth test would take a refusal for consent.
  const editable = () => !editor.readonlySurface.value || because('readOnly')
  const selected = () => {
    const can = editable()
    return can === true ? !!editor.snapshot.value.selection || because('noSelection') : can
  }
  // Only an explicit false switches references off; an undefined prop counts as on.
  const references = () => props.references !== false || because('references')
  // Asks for the feature, then write access, then the place of the caret. With references off in a
  // read-only document, the reason given is therefore the one for references.
  const withReferences = () => {
    const offered = references()
    if (offered !== true) return offered
    const can = editable()
    return can === true ? editor.isInBody.value || because('noSelection') : can
  }
  const citing = () => {
    const can = withReferences()
    return can === true ? editor.canCite.value || because('noSelection') : can
  }
  // A fixed reason of null or undefined becomes true; any other value is handed on as the reason
  // why tracking can't be switched.
  const tracking = () => {
    const can = editable()
    return can === true ? (editor.trackingFixedReason.value ?? true) : can
  }
  const always = () => true
  // Binds the panel id now but asks hasDockPanel at each check, so the answer is not frozen when
  // the rows are built.
  const panel = (id: Parameters<typeof editor.hasDockPanel>[0]) => () => editor.hasDockPanel(id) || because('panel')
  // The places in a row are id, icon, action, check, keys, search words and description key. An
  // undefined holds the place of missing keys, or the search words would slide into it; places at
  // the end can be left out.
  const rows: readonly CommandRow[] = [
    [
      'file.save',
      'save',
      () => editor.files.deliverFromUi('docx', 'save'),
      editable,
      'Ctrl+S',
      'save, document',
      'docx.commands.saveDescription',
    ],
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
      'file.versionHistory',
      'history',
      () => editor.showDock('versions'),
      panel('versions'),
      undefined,
      'versions, history, restore, recovery',
    ],
    [
      'references.bookmarks',
      'bookmark',
      () => (editor.bookmarkManagerOpen.value = true),
      references,
      undefined,
      'bookmark, anchor',
    ],
    [
      'references.citation',
      'quote',
      () => editor.openCitationBuilder(),
      citing,
      undefined,
      'citation, csl, bibliography, reference',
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
      tracking,
      'Ctrl+Shift+E',
      'tracking, revision',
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
      'view.outline',
      'table-of-contents',
      () => editor.setLeftPanelOpen(true),
      () => editor.leftPanelAvailable.value || because('panel'),
      undefined,
      'navigation, headings',
    ],
    ['view.shortcuts', 'keyboard', () => (editor.shortcutHelpOpen.value = true), always, undefined, 'keys, help'],
    ['view.compare', 'layout-comparison', () => editor.openSideBySide(), always, undefined, 'side by side, difference'],
    ['references.crossReference', 'anchor', () => editor.openCrossReferenceDialog(), withReferences],
    [
      'references.update',
      'reload',
      editor.updateFields,
      editable,
      undefined,
      'fields, table of contents, index, update all',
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
      'file.properties',
      'metadata',
      () => (editor.documentInfoTab.value = 'properties'),
      always,
      undefined,
      'author, title, metadata',
    ],
    ['view.fitWidth', 'match-width', editor.fitWidth, always],
    ['view.wholePage', 'layout', editor.wholePage, always],
  ]
  // Drops the group from the id: 'file.saveAs' gives 'docx.commands.saveAs'. Two rows with the
  // same second part would share one text key, even in different groups.
  const registry = useCommandRows(editor.frame, rows, 'docx.commands', (id) => `docx.commands.${id.split('.')[1]}`)
  watch(
    () => props.commandRegistry,
    (given) => {
      // There is nothing to report without a host registry, or when the registry in use is the
      // host's own.
      if (!given || registry.value === given) return
      // Ids in the host's list carry the prefix 'docx.' while the rows don't, so 'file.save' is
      // compared as 'docx.file.save'. The first match is the one named in the error.
      const taken = given.list({ format: 'docx' }).find(({ id }) => rows.some(([own]) => id === `docx.${own}`))
      editor.emit('error', new Error(`Editor command ${taken?.id} is already registered.`))
    },
    { immediate: true },
  )
  return registry
}
