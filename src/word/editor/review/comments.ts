import { computed, type ComputedRef, nextTick, ref, type Ref } from 'vue'
import type { CommentItem, CommentParagraph, SuggestionAction } from '@/ui/canvas'
import {
  collectCommentAnchors,
  type CommentReply,
  type DocxCommand,
  findParagraph,
  paragraphsOf,
  paragraphText,
  type TextRange,
  type WordComment,
  type WordPosition,
} from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { commentBodyToRichText, richTextToCommentBody } from './comment-text'

/** What people say about places of the document. */
export interface DocxComments {
  /** The thread or answer that somebody is at; empty for none. */
  readonly activeCommentId: Ref<string>
  /** Threads in the order of the text, each followed by its answers. */
  readonly commentItems: ComputedRef<readonly CommentItem[]>
  /** The text that a new comment would stand at; nothing without a place for one. */
  readonly commentTarget: ComputedRef<TextRange | undefined>
  /** Opens the panel with the keyboard in the field for a new comment. */
  openNewCommentComposer(): Promise<void>
  addComment(text: string, parentId: string | undefined, richText: readonly CommentParagraph[] | undefined): void
  updateComment(item: CommentItem, text: string, isDone: boolean, richText?: readonly CommentParagraph[]): void
  removeComment(item: Pick<CommentItem, 'id'>): void
  removeAllComments(): Promise<void>
  settleSuggestion(item: CommentItem, action: SuggestionAction): void
  selectComment(item: Pick<CommentItem, 'id' | 'parentId'>): void
  /** The comment's place on the page was pressed. */
  activateCommentAnchor(id: string): Promise<void>
  navigateComment(step: 1 | -1): void
}

const COMPOSER = '.qrn-kit-docx-comments-panel'

let words: Intl.Segmenter | undefined

/** The word that an offset is in or at the end of. */
export function wordAtOffset(text: string, offset: number): readonly [start: number, end: number] | undefined {
  words ??= new Intl.Segmenter(undefined, { granularity: 'word' })
  let before: readonly [number, number] | undefined
  for (const { segment, index, isWordLike } of words.segment(text)) {
    if (index > offset) break
    const end = index + segment.length
    if (!isWordLike || end < offset) continue
    if (end > offset) return [index, end]
    before = [index, end]
  }
  return before
}

export function useDocxComments(editor: DocxEditorController): DocxComments {
  const { tr } = editor
  const activeCommentId = ref('')
  // The list stays the same record while somebody types.
  const comments = computed(() => editor.snapshot.value.document.comments)
  const order = computed(() => new Map(paragraphsOf(editor.analyzedDocument.value).map(({ id }, index) => [id, index])))
  /** Below 0 when the first place comes first; places outside of the text come last. */
  const compare = (a: WordPosition | undefined, b: WordPosition | undefined) => {
    const indexOf = (place: WordPosition | undefined) =>
      order.value.get(place?.blockId ?? '') ?? Number.MAX_SAFE_INTEGER
    return indexOf(a) - indexOf(b) || (a?.offset ?? 0) - (b?.offset ?? 0)
  }
  const anchors = computed(() => collectCommentAnchors(editor.analyzedDocument.value.blocks))
  /** Files keep the place in the text alone. */
  const rangeOf = ({ id, range }: WordComment): TextRange | undefined => anchors.value.get(id)?.range ?? range
  const threads = computed(() => {
    const { hiddenReviewers } = editor.revisionMarkup.value
    return comments.value
      .filter(({ author }) => !hiddenReviewers.includes(author))
      .sort((a, b) => compare(rangeOf(a)?.anchor, rangeOf(b)?.anchor))
  })
  const threadOf = (id: string) =>
    comments.value.find((thread) => thread.id === id || thread.replies?.some((reply) => reply.id === id))

  const itemOf = (comment: CommentReply): CommentItem => {
    const richText = commentBodyToRichText(comment)
    return {
      id: comment.id,
      text: comment.text,
      authorId: comment.author,
      authorName: editor.reviewerName(comment.author),
      done: comment.resolved === true,
      ...(comment.initials && { initials: comment.initials }),
      ...(richText && { richText }),
      ...(comment.createdAt !== undefined && !comment.undated && { date: new Date(comment.createdAt).toISOString() }),
    }
  }
  const suggestionOf = ({ id, suggestion }: WordComment): Pick<CommentItem, 'suggestion'> => {
    if (!suggestion) return {}
    const quote = (text: unknown) => `“${String(text)}”`
    const lines = suggestion.operations.map(({ type, expectedText, replacement }) => {
      if (type === 'text.replace') return `${quote(expectedText)} → ${quote(replacement)}`
      if (type === 'text.delete') return `${tr('docx.comments.suggestion.text.delete')}: ${quote(expectedText)}`
      return tr('docx.comments.suggestion.format')
    })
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

  const commentTarget = computed((): TextRange | undefined => {
    const { document, selection } = editor.snapshot.value
    if (!selection || (selection.kind ?? 'text') !== 'text') return undefined
    const { anchor, focus } = selection
    if (anchor.blockId !== focus.blockId || anchor.offset !== focus.offset) return { anchor, focus }
    const paragraph = findParagraph(document, anchor.blockId)
    const word = paragraph && wordAtOffset(paragraphText(paragraph), anchor.offset)
    if (!word) return undefined
    return { anchor: { ...anchor, offset: word[0] }, focus: { ...focus, offset: word[1] } }
  })

  function run(command: DocxCommand): boolean {
    try {
      return editor.dispatchLegacyCommand(command) !== undefined
    } catch {
      // The status bar says why.
      return false
    }
  }
  const showPanel = async () => {
    editor.showDock('comments')
    await nextTick()
  }
  function revealThread(thread: WordComment) {
    activeCommentId.value = thread.id
    const range = rangeOf(thread)
    if (!range) return
    editor.setEditorSelection(range)
    void editor.revealBlock(range.anchor.blockId)
  }

  return {
    activeCommentId,
    commentTarget,
    commentItems: computed(() =>
      threads.value.flatMap((thread) => [
        {
          ...itemOf(thread),
          ...suggestionOf(thread),
          anchorStatus: thread.headerFooter || anchors.value.has(thread.id) ? 'valid' : 'missing',
        },
        ...(thread.replies ?? []).map((reply) => ({ ...itemOf(reply), parentId: thread.id, canReply: false })),
      ]),
    ),
    async openNewCommentComposer() {
      if (editor.readonlySurface.value || !commentTarget.value) return
      editor.setEditorSelection(commentTarget.value)
      await showPanel()
      const focus = () => {
        const field = editor.editorRoot.value?.querySelector<HTMLElement>(
          `${COMPOSER} .qrn-kit-ui-comments-editor__composer :is(textarea, [contenteditable="true"])`,
        )
        field?.focus()
        return field !== null && field !== undefined
      }
      // The panel loads when it is first opened.
      for (let frame = 0; frame < 60 && !focus(); frame++) await new Promise(requestAnimationFrame)
    },
    addComment(text, parentId, richText) {
      if (!text.trim()) return
      const content = { text, ...(richText && { body: richTextToCommentBody(richText) }) }
      const thread = parentId ? threadOf(parentId) : undefined
      if (thread) run({ type: 'comment.reply', commentId: thread.id, ...content })
      else if (commentTarget.value) {
        const known = new Set(comments.value.map(({ id }) => id))
        if (!run({ type: 'comment.add', range: commentTarget.value, ...content })) return
        activeCommentId.value = comments.value.find(({ id }) => !known.has(id))?.id ?? ''
      }
    },
    updateComment({ id, text: before, parentId, richText: shown }, text, isDone, richText) {
      const thread = threadOf(id)
      if (!thread) return
      const comment = thread.id === id ? thread : thread.replies!.find((reply) => reply.id === id)!
      const isChanged = text !== before || (richText && JSON.stringify(richText) !== JSON.stringify(shown))
      if (text.trim() && isChanged) {
        const body = richText && richTextToCommentBody(richText, comment.body)
        run({ type: 'comment.edit', commentId: id, text: text.trim(), ...(body && { body }) })
      }
      if (!parentId && isDone !== (thread.resolved === true)) {
        run({ type: 'comment.resolve', commentId: id, resolved: isDone })
      }
    },
    removeComment({ id }) {
      const thread = threadOf(id)
      if (thread && run({ type: 'comment.delete', commentId: id }) && activeCommentId.value === id) {
        activeCommentId.value = thread.id === id ? '' : thread.id
      }
    },
    async removeAllComments() {
      const count = editor.editorI18n.value.number(comments.value.length)
      if (await editor.dialogs.confirm(tr('docx.comments.deleteAllQuestion', { count }))) {
        run({ type: 'comment.deleteAll' })
      }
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
        const thread = threadOf(id)
        // The text has become another one: the person says where the change belongs.
        const isMoved = code === 'RevisionConflict' || code === 'NotFound'
        if (action === 'apply' && isMoved && thread) editor.openSuggestionConflict(thread, rangeOf(thread))
        else editor.reportFailure(error)
      }
    },
    selectComment({ id }) {
      const thread = threadOf(id)
      if (thread) revealThread(thread)
      activeCommentId.value = id
    },
    async activateCommentAnchor(id) {
      activeCommentId.value = threadOf(id)?.id ?? ''
      await showPanel()
    },
    navigateComment(step) {
      const list = threads.value
      if (list.length === 0) return
      const current = list.findIndex(({ id }) => id === threadOf(activeCommentId.value)?.id)
      const caret = editor.snapshot.value.selection?.anchor
      let next = (current + step + list.length) % list.length
      if (current < 0) {
        const after = caret ? list.findIndex((thread) => compare(rangeOf(thread)?.anchor, caret) > 0) : 0
        next = step > 0 ? Math.max(after, 0) : (after > 0 ? after : list.length) - 1
      }
      revealThread(list[next]!)
    },
  }
}
