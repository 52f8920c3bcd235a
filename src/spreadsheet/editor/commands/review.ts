/*
 * Declares the commands for comments, notes, protection and checks of the workbook. Most entries
 * open a panel, some with a `kind` that tells it what to show. Stepping through annotations and
 * deleting them act directly, on the active cell and the sheet as they are when the command runs.
 * The entries for stepping share one factory, which differs only by kind and direction.
 */
import type { IconName } from '@/ui/base'
import type { WorkbookEditor } from '../editor-context'
import { adjacentAnnotation, type AnnotationKind, annotationAddresses } from './annotations'
import { hasCells, isLoaded, isWritable, opens, workbookCommands, type WorkbookFacts } from './conditions'

/**
 * Replies carry a parentId and are left out, so this holds only the comments that start a thread
 * at the active cell. The delete command uses it both as its condition and for its actions, so the
 * two can't disagree.
 */
const commentsHere = ({ workbook, selection }: WorkbookEditor) =>
  workbook.sheet.value.threadedComments.filter(
    ({ address, parentId }) => !parentId && address === selection.activeAddress.value,
  )

/**
 * Builds one entry for stepping. The text names only the direction, while the hint adds the kind:
 * 'note' with -1 gives xlsx.review.previous and xlsx.review.previousNote.
 */
const going = (kind: AnnotationKind, step: 1 | -1, icon: IconName): WorkbookFacts => ({
  text: step < 0 ? 'xlsx.review.previous' : 'xlsx.review.next',
  hint: `xlsx.review.${step < 0 ? 'previous' : 'next'}${kind === 'comment' ? 'Comment' : 'Note'}`,
  icon,
  can: [
    isLoaded,
    ({ workbook }) =>
      annotationAddresses(workbook.sheet.value, kind).length > 0 ||
      (kind === 'comment' ? 'xlsx.cannot.noComments' : 'xlsx.cannot.noNotes'),
  ],
  run({ workbook, selection }) {
    // The addresses are collected anew on every run, so annotations added or deleted in the
    // meantime count.
    const address = adjacentAnnotation(annotationAddresses(workbook.sheet.value, kind), selection.active.value, step)
    // Without an address to go to, the selection stays where it is.
    if (address) selection.focusRange(address)
  },
})

/** Comments, protection, and what helps to check the whole workbook. */
export const reviewCommands = {
  ...workbookCommands({
    'data.comments': {
      // Depends on the state of the workbook, so it is a function: where nothing can be edited,
      // the entry offers to show comments instead of adding one. Its only condition is isLoaded,
      // which lets it open there too.
      text: ({ i18n, workbook }) =>
        i18n.value.t(workbook.isEditable.value ? 'xlsx.review.comment' : 'xlsx.review.showComments'),
      fullText: 'xlsx.commands.comments',
      icon: 'comments',
      keys: ['Shift+F2'],
      can: [isLoaded],
      run: opens('comments'),
    },
    'view.accessibility': {
      text: 'xlsx.commands.accessibility',
      icon: 'accessibility',
      can: [isLoaded],
      run: opens('accessibility'),
    },
    'data.regionalFormat': {
      text: 'xlsx.commands.regionalFormat',
      icon: 'regional-format',
      can: [isWritable],
      run: opens('locale'),
    },
  }),
  ...workbookCommands(
    {
      'insert.comment': { text: 'xlsx.review.comment', icon: 'comment-add', run: opens('comments') },
      'insert.note': { text: 'xlsx.review.note', icon: 'notes', run: opens('comments', { kind: 'note' }) },
      'review.notes': {
        text: 'xlsx.review.note',
        icon: 'notes',
        can: [isLoaded],
        run: opens('comments', { kind: 'note' }),
      },
      'review.previousComment': going('comment', -1, 'comment-previous'),
      'review.nextComment': going('comment', 1, 'comment-next'),
      'review.deleteComments': {
        text: 'xlsx.review.delete',
        hint: 'xlsx.review.deleteComments',
        icon: 'comment-delete',
        can: [hasCells, (editor) => commentsHere(editor).length > 0 || 'xlsx.cannot.noCommentHere'],
        // Every thread at the cell goes into a single `apply`, and the condition above keeps the
        // list from being empty.
        run: (editor) =>
          editor.workbook.apply(
            commentsHere(editor).map(({ id }) => ({ type: 'comment.delete', comment: id }) as const),
          ),
      },
      'review.previousNote': going('note', -1, 'chevron-left'),
      'review.nextNote': going('note', 1, 'chevron-right'),
      'review.deleteNote': {
        text: 'xlsx.review.delete',
        hint: 'xlsx.review.deleteNote',
        icon: 'trash',
        can: [hasCells, ({ selection }) => selection.activeCell.value.note !== undefined || 'xlsx.cannot.noNoteHere'],
        // The action names a cell but carries no text, which is how the note is taken away.
        run: ({ workbook, selection }) =>
          workbook.apply([
            { type: 'note.set', sheet: workbook.sheet.value.id, address: selection.activeAddress.value },
          ]),
      },
      'review.protection': {
        // The text says what can be done next, so a protected sheet offers to lift the protection.
        // A sheet without protection data counts as unprotected.
        text: ({ workbook, i18n }) =>
          i18n.value.t(
            workbook.sheet.value.protection?.enabled ? 'xlsx.review.unprotectSheet' : 'xlsx.review.protectSheet',
          ),
        icon: 'lock',
        isOn: ({ workbook }) => workbook.sheet.value.protection?.enabled === true,
        run: opens('protection'),
      },
      'review.protectWorkbook': {
        text: 'xlsx.review.protectWorkbook',
        icon: 'workbook-lock',
        // Reads the protection of the workbook, which is separate from that of the active sheet.
        // Both entries open the same panel, and the kind tells them apart.
        isOn: ({ workbook }) => workbook.snapshot.value.workbook.protection?.enabled === true,
        run: opens('protection', { kind: 'workbook' }),
      },
      'review.statistics': { text: 'xlsx.review.statistics', icon: 'info', can: [isLoaded], run: opens('statistics') },
    },
    { can: [hasCells], isUnlisted: true },
  ),
}
