/*
 * Defines the review commands: panels for issues and revisions, tracking, comments, accepting and
 * rejecting, comparing, and what is exported at the end. The entries hold no state; their
 * functions are handed the editor and read its refs when they are called. A condition answers true
 * or the text key of the reason why not. Small factories such as deletion, trackedBy and settling
 * bind one choice into both the state or condition they check and the action they run, so that the
 * two can't drift apart. Comment deletions and review results are tables of their own, because
 * they are spread into an exported object and also listed as children of a menu command.
 */
import type { TextIn } from '@/ui/base'
import { isProtected } from '../info/document-info'
import type { Decision } from '../review/revisions'
import type { ChangesToSettle } from '../review/tracking'
import { isLoaded, isWritable, takesText, type WordCondition, wordCommands, type WordFacts } from './conditions'
import { panel } from './view'

/**
 * Only null and undefined mean that tracking may be switched. Whatever else the ref holds is
 * passed on as the reason, so it has to be a text that can be shown.
 */
const canSwitchTracking: WordCondition = ({ trackingFixedReason }) => trackingFixedReason.value ?? true

export const reviewCommands = wordCommands({
  'review.editor': {
    ...panel('issues', 'docx.commands.editor', 'accessibility'),
    keywords: 'spelling, grammar, accessibility',
  },
  'review.revisions': {
    ...panel('revisions', 'docx.commands.revisions', 'track-changes'),
    keywords: 'changes, revision, markup',
  },
  'review.trackChanges': {
    text: 'docx.review.trackChanges',
    fullText: 'docx.commands.trackChanges',
    keywords: 'tracking, revision',
    icon: 'track-changes',
    keys: ['Ctrl+Shift+E'],
    can: [isLoaded, isWritable, canSwitchTracking],
    isOn: ({ trackingEnabled }) => trackingEnabled.value,
    run: ({ toggleTrackChanges }) => toggleTrackChanges(),
  },
  'review.author': {
    text: 'docx.trackChanges.options.person',
    keywords: 'author, reviewer, user, initials',
    icon: 'comments',
    can: [isLoaded],
    // The void drops the value of the assignment, so run returns undefined and not true. The
    // command only raises a flag and changes nothing in the document.
    run: ({ markupOptionsOpen }) => void (markupOptionsOpen.value = true),
  },
  'review.protect': {
    text: 'docx.info.protect',
    fullText: 'docx.commands.protect',
    keywords: 'password, read-only, restrict',
    icon: 'lock',
    can: [isLoaded],
    // Shows the state of the document, although run doesn't switch it: running the command on a
    // protected document leads to the protection tab, the same as on an unprotected one.
    isOn: ({ snapshot }) => isProtected(snapshot.value.document),
    run: ({ documentInfoTab }) => void (documentInfoTab.value = 'protection'),
  },
})

/**
 * Counts every comment of the document, shown or not. With three comments that are all hidden,
 * deleting the shown ones still passes here, and the answer is left to mayDeleteComments('shown').
 */
const hasComments: WordCondition = ({ snapshot }) =>
  snapshot.value.document.comments.length > 0 || 'docx.cannot.noComments'
/**
 * The choice goes to mayDeleteComments as well as to deleteComments, so the permission asked for
 * is the one for the deletion that runs. The text is passed separately because the names differ:
 * 'shown' goes with docx.comments.deleteAllShown.
 */
const deletion = (choice: 'delete' | 'shown' | 'all', text: TextIn<'docx.comments'>): WordFacts => ({
  text: `docx.comments.${text}`,
  can: [isWritable, hasComments, ({ mayDeleteComments }) => mayDeleteComments(choice)],
  run: ({ deleteComments }) => deleteComments(choice),
})
const commentDeletions = wordCommands(
  {
    'review.deleteComment': deletion('delete', 'delete'),
    'review.deleteShownComments': deletion('shown', 'deleteAllShown'),
    'review.deleteAllComments': deletion('all', 'deleteAll'),
  },
  { isUnlisted: true },
)
/**
 * The new comment names its own conditions, and hasComments is not among them: the first comment
 * must be possible in a document that has none. Without a target, the reason depends on
 * isTextProtected, so protected text isn't reported as a missing selection.
 */
export const commentCommands = {
  ...commentDeletions,
  ...wordCommands(
    {
      'review.newComment': {
        text: 'docx.comments.new',
        icon: 'comment-add',
        keys: ['Ctrl+Alt+M'],
        can: [
          isLoaded,
          isWritable,
          ({ commentTarget, isTextProtected }) =>
            commentTarget.value !== undefined ||
            (isTextProtected.value ? 'docx.status.protectedEditBlocked' : 'docx.cannot.noSelection'),
        ],
        run: ({ openNewCommentComposer }) => openNewCommentComposer(),
      },
      'review.previousComment': {
        text: 'docx.comments.previous',
        icon: 'comment-previous',
        run: ({ navigateComment }) => navigateComment(-1),
      },
      'review.nextComment': {
        text: 'docx.comments.next',
        icon: 'comment-next',
        run: ({ navigateComment }) => navigateComment(1),
      },
      'review.deleteComments': {
        text: 'docx.comments.deletion',
        icon: 'comment-delete',
        can: [isWritable, hasComments],
        // The outer array is a list of groups, here a single one. Its order is the order in which
        // commentDeletions is written.
        children: () => [Object.values(commentDeletions)],
      },
    },
    { can: [hasComments], isUnlisted: true },
  ),
}

/**
 * The two scopes work like radio buttons: each is on only while trackingScope equals its own
 * scope. Running the one that is already on passes the same scope again and doesn't turn tracking
 * off.
 */
const trackedBy = (scope: 'everyone' | 'mine'): WordFacts => ({
  text: scope === 'mine' ? 'docx.trackChanges.justMine' : 'docx.trackChanges.forEveryone',
  can: [isWritable, canSwitchTracking],
  isOn: ({ trackingScope }) => trackingScope.value === scope,
  run: ({ trackChangesOf }) => trackChangesOf(scope),
})
/** Whose changes are tracked, and whether that can be switched. */
export const trackingCommands = wordCommands(
  {
    'review.trackEverybody': trackedBy('everyone'),
    'review.trackMine': trackedBy('mine'),
    'review.lockTracking': {
      // The text is a function because it follows the lock: docx.trackChanges.unlockTracking while
      // it is locked, docx.trackChanges.lockTracking otherwise.
      text: ({ tr, trackingLocked }) => tr(`docx.trackChanges.${trackingLocked.value ? 'un' : ''}lockTracking`),
      icon: 'lock',
      can: [isLoaded, isWritable],
      // Locking and unlocking both start by setting this flag; the lock itself isn't touched here.
      // The conditions leave out canSwitchTracking, so a reason that keeps tracking fixed doesn't
      // bar the way to the lock.
      run: ({ trackingLockOpen }) => void (trackingLockOpen.value = true),
    },
  },
  { isUnlisted: true },
)

/**
 * Looks at the shown changes only, whereas mayDecide counts all pending ones. With four pending
 * changes and none of them shown, this condition fails and the last check of mayDecide still
 * passes.
 */
const hasChanges: WordCondition = ({ shownPendingRevisions }) =>
  shownPendingRevisions.value.length > 0 || 'docx.cannot.noChanges'
/** People may be asked to suggest only. */
const mayDecide: readonly WordCondition[] = [
  takesText,
  ({ trackingLocked }) => !trackingLocked.value || 'docx.collab.status.trackingLocked',
  ({ mayDecideRevisions }) => mayDecideRevisions.value || 'docx.trackChanges.suggestOnlyHint',
  ({ pendingRevisions }) => pendingRevisions.value.length > 0 || 'docx.cannot.noChanges',
]
/**
 * The decision and the text together form the key, so 'accept' with 'AndMoveNext' gives
 * docx.trackChanges.acceptAndMoveNext. Nothing ties the text to which, so a new entry must pair
 * them correctly by hand.
 */
const settling = (
  decision: Decision,
  which: ChangesToSettle,
  text: 'AndMoveNext' | 'This' | 'AllShown' | 'All' | 'AllAndStop',
): WordFacts => ({
  text: `docx.trackChanges.${decision}${text}`,
  can: [
    ...mayDecide,
    ({ changesToSettle, decidableRevisions }) => {
      // Uses the same scope as run below. One decidable change is enough: of five changes with one
      // decidable, 'all' passes; with none decidable, it gives docx.cannot.othersChanges.
      const changes = changesToSettle(which)
      // This stands before the exception for 'next', so even that is blocked when there is nothing
      // to go to. The singular text is for 'this', which is about one change.
      if (changes.length === 0) return which === 'this' ? 'docx.cannot.noChange' : 'docx.cannot.noChanges'
      // Going on to the next one is allowed in any case.
      return which === 'next' || decidableRevisions(changes).length > 0 || 'docx.cannot.othersChanges'
    },
  ],
  run: ({ settleChanges }) => settleChanges(decision, which),
})
export const acceptCommands = wordCommands(
  {
    'review.acceptNext': settling('accept', 'next', 'AndMoveNext'),
    'review.acceptThis': settling('accept', 'this', 'This'),
    'review.acceptShown': settling('accept', 'shown', 'AllShown'),
    'review.acceptAll': settling('accept', 'all', 'All'),
    'review.acceptAllAndStop': settling('accept', 'allAndStop', 'AllAndStop'),
  },
  { isUnlisted: true },
)
export const rejectCommands = wordCommands(
  {
    'review.rejectNext': settling('reject', 'next', 'AndMoveNext'),
    'review.rejectThis': settling('reject', 'this', 'This'),
    'review.rejectShown': settling('reject', 'shown', 'AllShown'),
    'review.rejectAll': settling('reject', 'all', 'All'),
    'review.rejectAllAndStop': settling('reject', 'allAndStop', 'AllAndStop'),
  },
  { isUnlisted: true },
)

/**
 * Accept and reject ask mayDecide, which doesn't look at whether the change at hand is decidable,
 * as settling does. The two steps name no conditions and rely on hasChanges from the options,
 * since moving between changes decides nothing.
 */
export const changeCommands = wordCommands(
  {
    'review.accept': {
      text: 'docx.review.accept',
      hint: 'docx.trackChanges.acceptAndMoveNext',
      icon: 'check',
      can: mayDecide,
      run: ({ decideAndMoveNext }) => decideAndMoveNext('accept'),
    },
    'review.reject': {
      text: 'docx.review.reject',
      hint: 'docx.trackChanges.rejectAndMoveNext',
      icon: 'close',
      can: mayDecide,
      run: ({ decideAndMoveNext }) => decideAndMoveNext('reject'),
    },
    'review.previousChange': {
      text: 'docx.review.previous',
      icon: 'arrow-up',
      run: ({ navigateRevision }) => navigateRevision(-1),
    },
    'review.nextChange': {
      text: 'docx.review.next',
      icon: 'arrow-down',
      run: ({ navigateRevision }) => navigateRevision(1),
    },
  },
  { can: [hasChanges], isUnlisted: true },
)

export const compareCommands = wordCommands(
  {
    'review.compareWithOpened': {
      text: 'docx.compare.withOpened',
      icon: 'history',
      can: [isLoaded, ({ canCompareWithOpened }) => canCompareWithOpened.value || 'docx.cannot.noDifference'],
      // Names the opened state as the side to compare with; view.compare calls the same function
      // without an argument.
      run: ({ openSideBySide }) => openSideBySide({ kind: 'opened' }),
    },
    'review.markDifferences': {
      text: 'docx.compare.mark',
      icon: 'track-changes',
      run: ({ compareDialogOpen }) => void (compareDialogOpen.value = true),
    },
    'review.merge': {
      text: 'docx.merge.action',
      icon: 'merge-cells',
      can: [isLoaded, isWritable],
      run: ({ mergeDialogOpen }) => void (mergeDialogOpen.value = true),
    },
  },
  { can: [isLoaded], isUnlisted: true },
)

const cleanCopy = (retention: 'all' | 'unresolved' | 'none', text: TextIn<'docx.reviewWorkflow'>): WordFacts => ({
  text: `docx.reviewWorkflow.${text}`,
  // A failed export ends in reportFailure. Without the catch, the rejected promise would be handed
  // back to the caller of run.
  run: ({ exportCleanCopy, reportFailure }) => exportCleanCopy(retention).catch(reportFailure),
})
const report = (format: 'csv' | 'json', text: TextIn<'docx.reviewWorkflow'>): WordFacts => ({
  text: `docx.reviewWorkflow.${text}`,
  run: ({ exportReviewReport, reportFailure }) => exportReviewReport(format).catch(reportFailure),
})
/**
 * The order of these entries matters: review.finish takes them apart by position to form its
 * groups.
 */
const reviewResults = wordCommands(
  {
    'review.cleanWithAll': cleanCopy('all', 'cleanAll'),
    'review.cleanWithOpen': cleanCopy('unresolved', 'cleanUnresolved'),
    'review.cleanWithNone': cleanCopy('none', 'cleanNone'),
    'review.redline': {
      text: 'docx.reviewWorkflow.redline',
      run: ({ exportRedlineCopy, reportFailure }) => exportRedlineCopy().catch(reportFailure),
    },
    'review.reportTable': report('csv', 'reportCsv'),
    'review.reportData': report('json', 'reportJson'),
  },
  { can: [isLoaded], isUnlisted: true },
)
/** What leaves the house when a review is over. */
export const resultCommands = {
  ...reviewResults,
  ...wordCommands({
    'review.finish': {
      text: 'docx.reviewWorkflow.finish',
      icon: 'export-file',
      can: [isLoaded],
      isUnlisted: true,
      children() {
        // Six entries become groups of three, one and two: the clean copies, the redline and the
        // reports. Further reports can be added at the end, but a fourth clean copy after the
        // third would land in the redline's place.
        const [all, open, none, redline, ...reports] = Object.values(reviewResults)
        return [[all, open, none], [redline], reports]
      },
    },
  }),
}
