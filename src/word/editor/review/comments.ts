/*
 * Builds what the editor offers for comments out of the current snapshot: items, filters,
 * highlights, the place for a new comment and the actions on threads. Places and order come from
 * the analyzed document, `threads` sorts by them, and lists, highlights and navigation build on
 * `threads`. Writes go mostly through the operations, whose ports share the active id and the
 * composer's range with the code here. A watcher on the selection sets the active thread as the
 * caret moves. It belongs in a component's setup, because it registers hooks for mounting.
 */
import { focusWhenThere, holdKeys, type TextKey } from '@/ui/base'
import { computed, type ComputedRef, nextTick, onMounted, ref, type Ref, shallowRef, type ShallowRef, watch } from 'vue'
import type { MenuItem } from '@/ui/menu'
import type { CommentItem, CommentParagraph, MentionProvider, MentionRange, SuggestionAction } from '@/ui/canvas'
import type { TextHighlight } from '@/word/canvas'
import {
  collectCommentAnchors,
  collectSideComments,
  type CommentReply,
  type DocxCommand,
  findParagraph,
  findTable,
  inlineLength,
  paragraphsOf,
  paragraphText,
  reviewAccessForRange,
  type TextRange,
  type WordComment,
  type WordPosition,
  type WordSelection,
} from '@/word/model'
import { commandAllowedByProtection, survivingSelection } from '@/word/session'
import { isCollapsed, isSamePosition, isTextSelection } from '../../canvas/selection/document-ranges'
import type { DocxEditorController } from '../editor-context'
import type { DocxEditorEmit, DocxUser } from '../editor-props'
import { tableSelectionParagraphs } from '../formatting/paragraph-formatting'
import { noteMark } from '../references/notes'
import {
  type CommentAnchorStatus,
  type CommentPerson,
  type DocxCommentCollaboration,
  useDocxCommentCollaboration,
} from './comment-collaboration'
import { type CommentHostOperations, createCommentOperations } from './comment-operations'
import { resolveCommentPermissions } from './comment-permissions'
import { commentBodyToRichText } from './comment-text'
import { paragraphOrder, positionOrder } from './positions'
import { asError } from '../writing/write-dispatch'

/** What shows threads beside the pages. Every document asks for it. */
export const loadCommentMargin = () => import('./DocxCommentMargin.vue')
export const loadCommentsPanel = () => import('./CommentsPanel.vue')

/** Which threads the panel shows. Empty texts leave nobody out. */
export interface CommentFilters {
  readonly author: string
  readonly assignee: string
  readonly unreadOnly: boolean
}

/** The active thread, those that are shown, or all. */
type CommentsToDelete = 'delete' | 'shown' | 'all'

type Content = readonly [
  text: string,
  parentId: string | undefined,
  richText: readonly CommentParagraph[] | undefined,
  mentions?: readonly MentionRange[],
  fields?: Readonly<Record<string, string>>,
]

/** What people say about places of the document. */
export interface DocxComments extends Pick<DocxCommentCollaboration, 'refreshCommentCollaboration'> {
  /** The thread or answer that somebody is at; empty for none. */
  readonly activeCommentId: Ref<string>
  /** The host may want none. */
  readonly commentsAvailable: ComputedRef<boolean>
  /** Threads in the order of the text, each followed by its answers. */
  readonly commentItems: ComputedRef<readonly CommentItem[]>
  /**
   * Replaced as a whole to change a filter; the ref is shallow, so writing to a key of the record
   * would not be noticed.
   */
  readonly commentFilters: ShallowRef<CommentFilters>
  /** People to choose from; empty where there is nothing to choose. */
  readonly commentFilterItems: ComputedRef<{
    readonly authors: readonly MenuItem[]
    readonly assignees: readonly MenuItem[]
  }>
  readonly hasUnreadComments: ComputedRef<boolean>
  /** What of `commentItems` the filters let through. */
  readonly filteredCommentItems: ComputedRef<readonly CommentItem[]>
  /** The people that comments can speak to; nothing without a host that knows them. */
  readonly commentMentions: ComputedRef<MentionProvider | null>
  /** The text that a new comment would stand at; nothing without a place for one. */
  readonly commentTarget: ComputedRef<TextRange | undefined>
  /** The text that comments are about. */
  readonly commentHighlights: ComputedRef<readonly TextHighlight[]>
  /** Threads stand beside the pages as cards. */
  readonly hasCommentMargin: Ref<boolean>
  /** What a new comment is about, while it is written beside the page. */
  readonly commentComposerRange: ShallowRef<TextRange | undefined>
  readonly commentHost: CommentHostOperations
  /** Opens a field for a new comment, beside the page or in the panel, with the keyboard in it. */
  openNewCommentComposer(): Promise<void>
  addComment(...content: Content): void
  /** As `addComment`, for a thread; fails when it isn't added. */
  submitNewComment(
    text: string,
    richText: readonly CommentParagraph[] | undefined,
    mentions: readonly MentionRange[] | undefined,
    fields?: Readonly<Record<string, string>>,
  ): Promise<void>
  /**
   * `isDone` counts for a thread only; an answer has no state of its own to resolve.
   */
  updateComment(item: CommentItem, text: string, isDone: boolean, richText?: readonly CommentParagraph[]): void
  removeComment(item: Pick<CommentItem, 'id'>): void
  /** True, or the text that says why not. */
  mayDeleteComments(choice: CommentsToDelete): true | TextKey
  deleteComments(choice: CommentsToDelete): Promise<void>
  settleSuggestion(item: CommentItem, action: SuggestionAction): void
  selectComment(item: Pick<CommentItem, 'id' | 'parentId'>): void
  /** The thread about a place; of several, the one about the least text. */
  commentAtPosition(position: WordPosition): WordComment | undefined
  /** The comment's place on the page was pressed. */
  activateCommentAnchor(id: string): Promise<void>
  /**
   * Goes to the next or the previous thread in the order of the text, and from one end on to the
   * other.
   */
  navigateComment(step: 1 | -1): void
  /** Goes to a thread; answers whether there is one. */
  focusComment(id: string): boolean
}

export interface CommentPorts {
  readonly user: ComputedRef<DocxUser & { readonly id: string; readonly name: string }>
  readonly emit: DocxEditorEmit
}

/** So often a comment that waits for others looks whether they have paused. */
const LOOK = 300

/**
 * Finds the composer's field whether it is a plain text area or an editable element. The two
 * selectors below tie it to the panel or the margin, so that the keyboard goes to the composer
 * that was opened even if both are on the page.
 */
const FIELD = '.qrn-kit-ui-comments-editor__composer :is(textarea, [contenteditable="true"])'
const PANEL_FIELD = `.qrn-kit-docx-comments-panel ${FIELD}`
const MARGIN_FIELD = `.qrn-kit-docx-comment-margin ${FIELD}`

let words: Intl.Segmenter | undefined

/** The word that an offset is in or at the end of. */
export function wordAtOffset(text: string, offset: number): readonly [start: number, end: number] | undefined {
  // Made at the first call and kept for later ones, as word segmentation isn't needed before and
  // building it again each time would be waste.
  words ??= new Intl.Segmenter(undefined, { granularity: 'word' })
  let before: readonly [number, number] | undefined
  // In "ab cd", offset 2 is the end of "ab", which is remembered in `before` and returned as 0 to
  // 2. Offset 3 lies at the start of "cd" and returns 3 to 5 at once. A word that begins at the
  // offset or holds it therefore wins over one that merely ends there; between two spaces there is
  // none.
  for (const { segment, index, isWordLike } of words.segment(text)) {
    if (index > offset) break
    const end = index + segment.length
    if (!isWordLike || end < offset) continue
    if (end > offset) return [index, end]
    before = [index, end]
  }
  return before
}

export function useDocxComments(editor: DocxEditorController, ports: CommentPorts): DocxComments {
  const { tr } = editor
  const activeCommentId = ref('')
  const hasCommentMargin = ref(false)
  const commentComposerRange = shallowRef<TextRange>()
  const commentFilters = shallowRef<CommentFilters>({ author: '', assignee: '', unreadOnly: false })
  // The list stays the same record while somebody types.
  const comments = computed(() => editor.snapshot.value.document.comments)
  // The place of each paragraph in the text, by its id. It is rebuilt with the analyzed document,
  // and sorting, searching by position and highlights rely on it.
  const order = computed(() => paragraphOrder(editor.analyzedDocument.value))
  const compare = computed(() => positionOrder(order.value))
  const paragraphIndex = ({ blockId }: WordPosition) => order.value.get(blockId) ?? 0
  const anchors = computed(() => collectCommentAnchors(editor.analyzedDocument.value.blocks))
  // The second collection runs only if a comment outside of headers and footers has no anchor in
  // the blocks. In other documents this stays undefined and costs no more than the check.
  const beside = computed(() => {
    const isElsewhere = comments.value.some(({ id, headerFooter }) => !headerFooter && !anchors.value.has(id))
    return isElsewhere ? collectSideComments(editor.analyzedDocument.value) : undefined
  })
  const placeOf = (id: string) => anchors.value.get(id)?.range ?? beside.value?.get(id)
  /** Files keep the place in the text alone. */
  const rangeOf = ({ id, range }: WordComment): TextRange | undefined => placeOf(id) ?? range
  // `filter` makes a new list, so that sorting doesn't reorder the one in the snapshot. Threads of
  // hidden reviewers drop out here, and with them their items, highlights and steps of navigation.
  const threads = computed(() => {
    const { hiddenReviewers } = editor.revisionMarkup.value
    return comments.value
      .filter(({ author }) => !hiddenReviewers.includes(author))
      .sort((a, b) => compare.value(rangeOf(a)?.anchor, rangeOf(b)?.anchor))
  })
  const threadOf = (id: string) =>
    comments.value.find((thread) => thread.id === id || thread.replies?.some((reply) => reply.id === id))
  function anchorStatus(id: string): CommentAnchorStatus {
    const thread = comments.value.find((comment) => comment.id === id)
    if (!thread) return 'missing'
    if (thread.headerFooter) return 'valid'
    // Asks `placeOf` and not `rangeOf`: a thread that has nothing but its stored range counts as
    // missing, though it can still be sorted and shown by that range. Comments of headers and
    // footers have left before, since they aren't looked for among these anchors.
    const range = placeOf(id)
    if (!range) return 'missing'
    const { anchor, focus } = range
    return anchor.blockId === focus.blockId && anchor.offset === focus.offset ? 'collapsed' : 'valid'
  }

  const reportCollaborationError = (error: unknown) => ports.emit('commentCollaborationError', asError(error))
  const collaboration = useDocxCommentCollaboration({
    adapter: () => editor.props.commentCollaboration,
    documentId: () => editor.props.documentId ?? editor.editorFileName.value,
    comments: () => comments.value,
    revisionAuthors: () => editor.snapshot.value.document.revisions.flatMap(({ author }) => author ?? []),
    user: ports.user,
    reportError: reportCollaborationError,
  })
  const { commentPeople: people, commentCollaborationMetadata: metadata } = collaboration
  /** Comments name their author by an actor's id or by name. */
  function identityOf(author: string): CommentPerson | undefined {
    // The user comes first, then a person whose id is the given text, and only then one with that
    // name. An id therefore wins over an equal name, and of several people with one name the first
    // known is taken.
    const { value: user } = ports.user
    if (author === user.id) return user
    return people.value.get(author) ?? [...people.value.values()].find(({ name }) => name === author)
  }
  // Somebody whom the collaboration doesn't know is shown under the id, so an assignee doesn't
  // vanish from the list.
  const personOf = (id: string): CommentPerson => people.value.get(id) ?? { id, name: id }
  const permissions = resolveCommentPermissions({
    document: () => editor.snapshot.value.document,
    hook: () => editor.props.commentActions,
    authorId: (author) => identityOf(author)?.id,
    rangeOf,
    reportError: reportCollaborationError,
  })

  // Describes a thread, or one of its answers when that is given. The thread is needed in both
  // cases, because the permissions of an answer are decided with the place and state of its
  // thread.
  const itemOf = (thread: WordComment, reply?: CommentReply): CommentItem => {
    const comment = reply ?? thread
    const richText = commentBodyToRichText(comment)
    const person = identityOf(comment.author)
    const initials = comment.initials ?? person?.initials
    const authorColor = editor.authorColors.value.get(comment.author)
    return {
      id: comment.id,
      text: comment.text,
      authorId: person?.id ?? comment.author,
      authorName: people.value.get(comment.author)?.name ?? editor.reviewerName(comment.author),
      done: comment.resolved === true,
      ...permissions.actionsFor(thread, reply),
      ...(person?.avatarUrl && { authorAvatarUrl: person.avatarUrl }),
      ...(person?.kind === 'agent' && { authorKind: 'agent' }),
      ...(initials && { initials }),
      ...(authorColor && { authorColor }),
      ...(richText && { richText }),
      ...(comment.createdAt !== undefined && !comment.undated && { date: new Date(comment.createdAt).toISOString() }),
    }
  }
  const suggestionOf = ({ id, suggestion }: WordComment): Pick<CommentItem, 'suggestion'> => {
    if (!suggestion) return {}
    const quote = (text: unknown) => `“${String(text)}”`
    // One line for each operation: a replacement of "a" by "b" shows both with an arrow between, a
    // deletion shows the text that goes, and whatever else there is counts as formatting.
    const lines = suggestion.operations.map(({ type, expectedText, replacement }) => {
      if (type === 'text.replace') return `${quote(expectedText)} → ${quote(replacement)}`
      if (type === 'text.delete') return `${tr('docx.comments.suggestion.text.delete')}: ${quote(expectedText)}`
      return tr('docx.comments.suggestion.format')
    })
    // The status settles what can be done: pending can be applied or rejected, rejected can be
    // reopened, and applied can be undone only as long as the controller still can.
    const { status } = suggestion
    return {
      suggestion: {
        summary: [suggestion.summary, ...lines].filter(Boolean).join('\n'),
        status,
        canApply: status === 'pending',
        canReject: status === 'pending',
        canReopen: status === 'rejected',
        canUndo: status === 'applied' && editor.controller.comments.canUndoSuggestion(id),
      },
    }
  }
  function itemsOf(thread: WordComment): readonly CommentItem[] {
    const known = metadata.value.get(thread.id)
    const assignees = known?.assigneeIds.map(personOf)
    const range = rangeOf(thread)
    // The thread comes first and its answers follow with its id as their parent. Within the thread
    // the later spreads win, so a place that is closed to comments takes back a `canReply` that
    // the permissions gave. A collapsed anchor is shown as valid, since it still has a place.
    return [
      {
        ...itemOf(thread),
        // Rules of the host may keep comments out of this text.
        ...(range && !canCommentRange(range) && { canReply: false }),
        ...suggestionOf(thread),
        anchorStatus: anchorStatus(thread.id) === 'missing' ? 'missing' : 'valid',
        ...(assignees?.length && { assignees: assignees.map(({ id, name }) => ({ id, label: name })) }),
        ...(known?.unreadByActorIds.includes(ports.user.value.id) && { unread: true }),
      },
      ...(thread.replies ?? []).map((reply) => ({ ...itemOf(thread, reply), parentId: thread.id })),
    ]
  }

  /** The selected text or object, else the word at the caret, else the caret's place. */
  const targetOf = ({ anchor, focus }: TextRange): TextRange => {
    // A selection stays as it is; only a caret grows to a word. In "Hello world" a caret at 7
    // becomes the range from 6 to 11, and one with no word beside it stays a caret.
    if (anchor.blockId !== focus.blockId || anchor.offset !== focus.offset) return { anchor, focus }
    const paragraph = findParagraph(editor.snapshot.value.document, anchor.blockId)
    const word = paragraph && wordAtOffset(paragraphText(paragraph), anchor.offset)
    if (!word) return { anchor, focus }
    return { anchor: { ...anchor, offset: word[0] }, focus: { ...focus, offset: word[1] } }
  }
  /** The text of cells that follow one another; of columns, that of their first row. */
  function textOfCells(selection: WordSelection): TextRange | undefined {
    const { document } = editor.snapshot.value
    const table = findTable(document, selection.anchor.blockId)
    const selected = tableSelectionParagraphs(document, selection)
    const [first] = selected
    if (!table || !first) return undefined
    const all = paragraphsOf({ blocks: [table] })
    const start = all.findIndex(({ id }) => id === first.id)
    // The last selected paragraph that still follows the first without a gap. In a table three
    // cells wide with one paragraph in each, two selected columns give the paragraphs 0, 1, 3 and
    // 4: the first two agree with the table's order, the third would have to be 2, so the range
    // ends with paragraph 1.
    const last = selected.findLast(({ id }, index) => all[start + index]?.id === id) ?? first
    return {
      anchor: { blockId: first.id, offset: 0 },
      focus: { blockId: last.id, offset: inlineLength(last.children) },
    }
  }
  // Three things can forbid a comment, and the first that does ends the check: a readonly surface,
  // the document's protection, and the review policy in force. Without a policy the first two
  // decide.
  function canCommentRange(range: TextRange): boolean {
    if (editor.readonlySurface.value) return false
    const { document } = editor.snapshot.value
    // The command is only tried against the protection and not applied, so its text may be empty.
    if (!commandAllowedByProtection(document, { type: 'comment.add', range, text: '' })) return false
    const { value: policy } = editor.reviewPolicyInForce
    return !policy || reviewAccessForRange(document.blocks, range, policy).comment
  }
  const commentsAvailable = computed(() => {
    const { comments: isWanted = true, autoHideEmptyComments } = editor.props
    // Empty comments are hidden only where nobody can write either. In a document that can be
    // edited they stay available, or there would be no way to the first one.
    return isWanted && !(autoHideEmptyComments && editor.readonlySurface.value && comments.value.length === 0)
  })
  const commentTarget = computed((): TextRange | undefined => {
    const { selection, document } = editor.snapshot.value
    if (!commentsAvailable.value || !selection) return undefined
    const note = editor.openNote.value
    const ofText = () => (selection.kind === 'table' ? textOfCells(selection) : targetOf(selection))
    // What is said about a note stands at its mark.
    const range = note ? noteMark(document, note) : ofText()
    // A place that is closed to comments counts as no place, so whatever depends on the target
    // sees a single undefined for both cases.
    return range && canCommentRange(range) ? range : undefined
  })

  /** Keeps a place in the text at its letters, whatever others write before it, until `stop` is called. */
  function follow(range: ShallowRef<TextRange | undefined>) {
    // Runs synchronously with each change, so that code which reads the range right after a write
    // already gets one that fits the new document.
    return watch(
      () => editor.snapshot.value.document,
      (now, before) => {
        // When nothing of the range survives it becomes undefined, and that is how its users learn
        // that the place is gone.
        const moved = range.value && survivingSelection(range.value, before, now, { followsText: true })
        if (range.value) range.value = moved ? { anchor: moved.anchor, focus: moved.focus } : undefined
      },
      { flush: 'sync' },
    )
  }
  // Never stopped by hand: it is set up with the component and ends with it.
  follow(commentComposerRange)

  /** The place of a new comment, once nobody else is at work there. Nothing when it's gone, or no longer wanted. */
  async function freePlace(range: TextRange): Promise<TextRange | undefined> {
    // A ref of its own, so that the place is followed during the wait even when the comment comes
    // from the panel and the composer beside the page has no range.
    const place = shallowRef<TextRange | undefined>(range)
    // Remembered at the start: only a comment from beside the page can be called off by closing
    // its composer. One from the panel has no composer range to begin with, and a missing one must
    // not end its wait.
    const isBeside = commentComposerRange.value !== undefined
    // Looks at the paragraphs of both ends and not at those between. Once the place is gone there
    // is nothing to be taken, so the loop ends and undefined is returned.
    const isTaken = () =>
      [place.value?.anchor, place.value?.focus].some((end) => end && editor.isBlockTaken.value(end.blockId))
    // Set up outside of the component's setup, so nothing would end this watcher but the call to
    // `stop` below.
    const stop = follow(place)
    try {
      while (isTaken()) {
        editor.isCommentWaiting.value = true
        // Asks again every 300 milliseconds. After each pause the composer is checked first, so
        // that a comment somebody has withdrawn isn't written late.
        await new Promise((resolve) => setTimeout(resolve, LOOK))
        if (isBeside && !commentComposerRange.value) return undefined
      }
    } finally {
      // In `finally`, because the early return from the loop must also take down the waiting sign
      // and the watcher.
      editor.isCommentWaiting.value = false
      stop()
    }
    return place.value
  }

  const operations = createCommentOperations(editor, {
    collaboration,
    user: () => ports.user.value,
    emit: ports.emit,
    admit: () => editor.props.commentThreadAdmission,
    allows: permissions.allows,
    canCommentRange,
    // A range that is given may be a bare caret and grows to its word. Without one the composer's
    // range goes before the current target: it was fixed when the composer opened, while the
    // selection may have moved since.
    target: (range) => (range ? targetOf(range) : (commentComposerRange.value ?? commentTarget.value)),
    anchorStatus,
    rangeOf,
    activate: (id) => (activeCommentId.value = id),
    activeId: () => activeCommentId.value,
  })
  function run(command: DocxCommand): boolean {
    try {
      return editor.applyChange(command) !== undefined
    } catch {
      // The status bar says why.
      return false
    }
  }
  const showPanel = async () => {
    // The dock is drawn with the next update, so callers that look for something in the panel have
    // to wait for this function.
    editor.showDock('comments')
    await nextTick()
  }
  // A thread without any place becomes active all the same, but the selection and the view stay
  // where they are.
  function revealThread(thread: WordComment) {
    activeCommentId.value = thread.id
    const range = rangeOf(thread)
    if (!range) return
    editor.setEditorSelection(range)
    void editor.revealRange(range)
  }
  // The editor's other parts are there by then.
  onMounted(collaboration.watchScope)
  // No active comment is told as undefined, not as an empty id.
  watch(activeCommentId, (id) => ports.emit('activeCommentChange', id ? { id } : undefined))

  function commentAtPosition(position: WordPosition): WordComment | undefined {
    if (threads.value.length === 0) return undefined
    const spans = threads.value.flatMap((thread) => {
      const range = rangeOf(thread)
      // Both ends belong to the range, so a caret directly before or behind the commented text
      // finds the thread too.
      if (!range || compare.value(range.anchor, position) > 0 || compare.value(position, range.focus) > 0) return []
      const blocks = paragraphIndex(range.focus) - paragraphIndex(range.anchor)
      return [{ thread, blocks, length: range.focus.offset - range.anchor.offset }]
    })
    // Paragraphs are compared before offsets, because a difference of offsets says little across
    // paragraphs: from 20 in one to 3 in the next it is -17. A thread within one paragraph thus
    // wins over one that reaches into another.
    spans.sort((a, b) => a.blocks - b.blocks || a.length - b.length)
    return spans[0]?.thread
  }
  // Whoever goes to a text sees what is said about it. A change that leaves the caret where it is, such as an answer, isn't
  // that, nor one by others that moves it while somebody writes in a comment.
  onMounted(() =>
    watch(
      () => editor.snapshot.value,
      ({ selection, revision }, before) => {
        // Runs for each new snapshot, so the cheap reasons to do nothing come first. An object or
        // cells that are selected leave the active thread alone.
        if (selection === before.selection || !isTextSelection(selection) || comments.value.length === 0) return
        // Only a change of the document can count as staying. If the revision is the same, the
        // person has moved the caret and the thread is chosen anew.
        const stays =
          revision !== before.revision &&
          isTextSelection(before.selection) &&
          (isSamePosition(selection.focus, before.selection.focus) ||
            document.activeElement?.closest('[data-comment-id]') != null)
        // Only a caret chooses a thread; a stretch of selected text keeps the active one, also the
        // one that `revealThread` has just selected. A caret with no comment around it clears it.
        if (isCollapsed(selection) && !stays) activeCommentId.value = commentAtPosition(selection.focus)?.id ?? ''
      },
    ),
  )

  const byName = (a: MenuItem, b: MenuItem) => a.label.localeCompare(b.label)
  // Each id appears once, sorted by name. The entry in front has the empty id that the filters
  // read as "everybody", and without any people the list is empty instead of holding that entry
  // alone.
  const choicesOf = (label: TextKey, ids: Iterable<string>, nameOf: (id: string) => string): readonly MenuItem[] => {
    const items = [...new Set(ids)].map((id): MenuItem => ({ id, label: nameOf(id) })).sort(byName)
    return items.length > 0 ? [{ id: '', label: tr(label) }, ...items] : []
  }
  const commentFilterItems = computed(() => {
    // Taken from the comments and not from `threads`, so authors whose markup is hidden can be
    // chosen too. One author makes two entries with "all" and the list is dropped; two authors
    // make three and it stays.
    const authors = choicesOf(
      'docx.comments.allAuthors',
      comments.value.map(({ author }) => author),
      (author) => identityOf(author)?.name ?? editor.reviewerName(author),
    )
    const assigneeIds = [...metadata.value.values()].flatMap((record) => record.assigneeIds)
    return {
      // One person and "all" are no choice.
      authors: authors.length > 2 ? authors : [],
      assignees: choicesOf('docx.comments.allAssignees', assigneeIds, (id) => personOf(id).name),
    }
  })
  const commentItems = computed(() => threads.value.flatMap(itemsOf))
  const passes = ({ id, author }: WordComment) => {
    const { author: by, assignee, unreadOnly } = commentFilters.value
    // A thread without metadata has no assignee and nobody who hasn't read it, so it drops out as
    // soon as one of these two filters is set.
    const known = metadata.value.get(id)
    return (
      // Whoever reads a thread goes on seeing it.
      id === threadOf(activeCommentId.value)?.id ||
      ((by === '' || by === author) &&
        (assignee === '' || known?.assigneeIds.includes(assignee) === true) &&
        (!unreadOnly || known?.unreadByActorIds.includes(ports.user.value.id) === true))
    )
  }

  /** All comments of a list, with their answers, may be deleted. */
  const mayDelete = (list: readonly WordComment[]) =>
    list.every((thread) => [thread, ...(thread.replies ?? [])].every(({ id }) => permissions.allows(id, 'canDelete')))
  // Reviewers are hidden by name of author, so a thread is shown exactly when its author is in
  // this list. That lets "shown" be passed to the delete command as a list of authors.
  const shownAuthors = () => [...new Set(threads.value.map(({ author }) => author))]
  function mayDeleteComments(choice: CommentsToDelete): true | TextKey {
    const active = threadOf(activeCommentId.value)
    if (choice === 'delete') {
      if (!active) return 'docx.cannot.noComment'
      return permissions.allows(active.id, 'canDelete') || 'docx.cannot.othersComments'
    }
    const authors = shownAuthors()
    // For "shown" the comments are picked by author, just as `deleteComments` does it. The two
    // have to agree, or the permission would be checked for other threads than those that go.
    const goes = choice === 'all' ? comments.value : comments.value.filter(({ author }) => authors.includes(author))
    if (goes.length === 0) return 'docx.cannot.noComments'
    // One answer that may not be deleted is enough to refuse the whole list; the caller then gets
    // the text with the reason in place of true.
    return mayDelete(goes) || 'docx.cannot.othersComments'
  }

  const commentHighlights = computed((): readonly TextHighlight[] => {
    if (threads.value.length === 0 || !editor.revisionMarkup.value.showComments) return []
    // Has to come from the same document as `order`, because the numbers from there are used as
    // indexes into this list.
    const paragraphs = paragraphsOf(editor.analyzedDocument.value)
    const active = threadOf(activeCommentId.value)?.id
    return threads.value.flatMap((thread) => {
      const { anchor, focus } = rangeOf(thread) ?? {}
      const [first, last] = [order.value.get(anchor?.blockId ?? ''), order.value.get(focus?.blockId ?? '')]
      // Resolved threads aren't marked in the text, nor those with an end in a paragraph that the
      // order doesn't know.
      if (!anchor || !focus || first === undefined || last === undefined || thread.resolved) return []
      // One highlight for each paragraph. From offset 5 in paragraph 3 to offset 2 in paragraph 5,
      // the first runs from 5 to its end, paragraph 4 is marked whole, and the last runs from 0 to
      // 2.
      return paragraphs.slice(first, last + 1).map((paragraph, index) => ({
        blockId: paragraph.id,
        start: index === 0 ? anchor.offset : 0,
        end: first + index === last ? focus.offset : paragraphText(paragraph).length,
        kind: 'comment',
        active: thread.id === active,
      }))
    })
  })

  return {
    activeCommentId,
    commentHighlights,
    commentsAvailable,
    commentTarget,
    hasCommentMargin,
    commentComposerRange,
    commentItems,
    commentFilters,
    commentFilterItems,
    hasUnreadComments: computed(() =>
      [...metadata.value.values()].some(({ unreadByActorIds }) => unreadByActorIds.includes(ports.user.value.id)),
    ),
    filteredCommentItems: computed(() => {
      // The filters judge threads only. An answer is let through with its thread, whoever wrote
      // it, so a conversation is never shown in part.
      const shown = new Set(threads.value.filter(passes).map(({ id }) => id))
      return commentItems.value.filter(({ id, parentId }) => shown.has(parentId ?? id))
    }),
    commentMentions: computed(() => {
      const provider = editor.props.commentCollaboration?.people
      // Without a directory of people from the collaboration, the host's own mentions are used, or
      // none.
      if (!provider) return editor.props.commentHost?.mentions ?? null
      return {
        resolve: (name) => {
          // Looks only among people who are known already and doesn't ask the provider. A name
          // that isn't known gives undefined.
          const person = [...people.value.values()].find((known) => known.name === name)
          return person && { label: person.name, ...(person.avatarUrl && { avatarUrl: person.avatarUrl }) }
        },
        search: async ({ query, signal }) =>
          (await provider.search(query, signal)).map(({ id, name, avatarUrl }) => ({
            kind: 'person',
            id,
            label: name,
            ...(avatarUrl && { avatarUrl }),
          })),
      }
    }),
    commentHost: operations.host,
    refreshCommentCollaboration: collaboration.refreshCommentCollaboration,
    mayDeleteComments,
    async openNewCommentComposer() {
      const { value: target } = commentTarget
      // Neither the readonly document nor a selection without a target changes anything; this
      // comes before the keys are held, so nothing has to be released.
      if (editor.readonlySurface.value || !target) return
      // The text with the comment is selected: a letter typed too early would take its place.
      const giveKeys = holdKeys()
      editor.setEditorSelection(target)
      // Read once, before the wait: the same choice must hold for what is loaded, opened and
      // focused, even if the margin comes or goes meanwhile.
      const isBeside = hasCommentMargin.value
      try {
        await (isBeside ? loadCommentMargin() : loadCommentsPanel())
      } catch (error) {
        // The keys have to be given back on this way out as well, or they would stay held after
        // the failure.
        giveKeys(false)
        return editor.reportFailure(error)
      }
      if (isBeside) commentComposerRange.value = target
      else await showPanel()
      // Panel and cards load when they are first needed, and a card has no place before the next frame.
      const field = () => editor.editorRoot.value?.querySelector<HTMLElement>(isBeside ? MARGIN_FIELD : PANEL_FIELD)
      // Beside the page the composer can be closed while its card is still loading. The wait for
      // the field then ends, so the keyboard isn't taken to a composer that nobody wants.
      const isWanted = () => !isBeside || commentComposerRange.value !== undefined
      giveKeys(await focusWhenThere(field, isWanted, { preventScroll: true }))
    },
    addComment(text, parentId, richText, mentions, fields) {
      void operations.add({
        text,
        ...(parentId !== undefined && { parentId }),
        ...(richText && { richText }),
        ...(mentions && { mentions }),
        ...(fields && { fields }),
      })
    },
    async submitNewComment(text, richText, mentions, fields) {
      // The composer's range goes first because it has followed its letters since the composer
      // opened, whereas the selection may be elsewhere by now.
      const target = commentComposerRange.value ?? commentTarget.value
      const free = target && (await freePlace(target))
      // A target that was there and is lost, or was called off during the wait, ends here. Without
      // any target from the start, `add` goes on and finds the reason itself.
      if (target && !free) throw new Error('The place of the comment is gone.')
      const id = await operations.add({
        text,
        ...(free && { range: free }),
        ...(richText && { richText }),
        ...(mentions && { mentions }),
        ...(fields && { fields }),
      })
      // What was written stays for another try.
      if (id === undefined) throw new Error('The comment could not be added. Try again.')
      // Whoever writes on doesn't mean the word that the comment is about.
      const { range } = editor.snapshot.value.document.comments.find((comment) => comment.id === id) ?? {}
      if (!range) return
      const { anchor, focus } = range
      // The end that lies later in the text, where the caret is to go. Within one paragraph a
      // range from 9 back to 4 gives 9; across paragraphs the focus is taken.
      const end = anchor.blockId === focus.blockId && anchor.offset > focus.offset ? anchor : focus
      editor.setEditorSelection({ anchor: end, focus: end })
    },
    updateComment({ id }, text, isDone, richText) {
      operations.update(id, text, isDone, richText)
    },
    removeComment({ id }) {
      operations.remove(id)
    },
    async deleteComments(choice) {
      if (editor.readonlySurface.value) return
      if (choice === 'delete') {
        const thread = threadOf(activeCommentId.value)
        // The active id is cleared only after the command went through, so a refused deletion
        // leaves the person at the thread.
        if (thread && run({ type: 'comment.delete', commentId: thread.id })) activeCommentId.value = ''
        return
      }
      const authors = shownAuthors()
      // "Shown" is the same as "all" when every author is shown, for example three of three. The
      // command then goes without a list of authors, which it needs only if some comments are to
      // stay.
      const isAll = choice === 'all' || authors.length === new Set(comments.value.map(({ author }) => author)).size
      const goes = isAll ? comments.value : comments.value.filter(({ author }) => authors.includes(author))
      const count = editor.i18n.value.number(goes.length)
      // The number in the question is that of the threads, without their answers. Nothing is
      // written until the person has agreed.
      if (!(await editor.dialogs.confirm(tr('docx.comments.deleteAllQuestion', { count })))) return
      run({ type: 'comment.deleteAll', ...(!isAll && { authors }) })
    },
    settleSuggestion({ id }, action) {
      const { comments: threadsOf } = editor.controller
      try {
        if (action === 'apply') threadsOf.applySuggestion(id)
        else if (action === 'reject') threadsOf.rejectSuggestion(id)
        else if (action === 'reopen') threadsOf.reopenSuggestion(id)
        else threadsOf.undoSuggestion(id)
      } catch (error) {
        const { code } = error as { readonly code?: string }
        // Looked up again after the failure, because the thread may be gone too; without it there
        // is nothing to open a conflict for, and the error is reported as it is.
        const thread = threadOf(id)
        // The text has become another one: the person says where the change belongs.
        const isMoved = code === 'RevisionConflict' || code === 'NotFound'
        // Only applying leads to the choice of a new place. Rejecting, reopening and undoing
        // report the same errors like any other failure.
        if (action === 'apply' && isMoved && thread) editor.openSuggestionConflict(thread, rangeOf)
        else editor.reportFailure(error)
      }
    },
    selectComment({ id }) {
      // An id that belongs to no thread still becomes the active one below, but nothing is
      // revealed or marked as read.
      const thread = threadOf(id)
      if (thread) {
        revealThread(thread)
        // By the thread's id even when an answer was chosen, since who has read what is kept for
        // each thread.
        void operations.markRead(thread.id)
      }
      // Has to come after `revealThread`, which makes the thread active: this puts the chosen
      // answer back in its place.
      activeCommentId.value = id
    },
    async activateCommentAnchor(id) {
      // An answer leads to its thread, and an id that isn't known any more clears the active
      // comment.
      activeCommentId.value = threadOf(id)?.id ?? ''
      if (!hasCommentMargin.value) await showPanel()
    },
    commentAtPosition,
    focusComment(id) {
      const thread = threadOf(id)
      if (!thread) return false
      revealThread(thread)
      // Not awaited, so that the caller gets its answer at once while the panel is still opening.
      if (!hasCommentMargin.value) void showPanel()
      return true
    },
    navigateComment(step) {
      const list = threads.value
      if (list.length === 0) return
      const current = list.findIndex(({ id }) => id === threadOf(activeCommentId.value)?.id)
      const caret = editor.snapshot.value.selection?.anchor
      // Wraps around at both ends: with five threads, a step back from the first is (0 - 1 + 5) %
      // 5, which is 4, the last.
      let next = (current + step + list.length) % list.length
      if (current < 0) {
        // No listed thread is active, so the caret decides. `after` is the first thread that
        // begins behind it: with four threads and `after` 2, forward goes to 2 and back to 1. If
        // none begins behind the caret, it is -1, and forward wraps to 0 while back takes the
        // last, 3.
        const after = caret ? list.findIndex((thread) => compare.value(rangeOf(thread)?.anchor, caret) > 0) : 0
        next = step > 0 ? Math.max(after, 0) : (after > 0 ? after : list.length) - 1
      }
      revealThread(list[next]!)
      if (!hasCommentMargin.value) void showPanel()
    },
  }
}
