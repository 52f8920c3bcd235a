/*
 * Turns the comments of the current slide into thread items and map markers, and writes additions,
 * edits and removals back as deck commands. Both lists are computed from the selected slide, so a
 * change made through `deck.run` comes back to the reader by way of the document instead of being
 * patched in here. A new comment is also passed to the host once the deck has taken it. The review
 * commands at the end work on the same `activeId` as the panel, and step through the threads of
 * the whole deck where the rest keeps to one slide.
 */
import { computed, type ComputedRef, type Ref, ref } from 'vue'
import { personInitials } from '@/ui/base'
import {
  buildCommentSubmission,
  type CommentHost,
  type CommentItem,
  createCommentThreadOperations,
  type MentionProvider,
  type MentionRange,
} from '@/ui/canvas'
import type { DocumentAuthor } from '@/ui/document'
import type { PptxComment } from '../../model'
import type { DeckBinding } from '../deck-binding'
import type { DeckSelection } from '../deck-selection'
import { focusDockField } from '../dock/dock-field'
import type { PresentationEditor } from '../editor-context'
import { deckCommands, hasSlide, isWritable } from './conditions'

/** What people say about the current slide. */
export interface SlideComments {
  /** Threads in order, each followed by its answers. */
  readonly items: ComputedRef<readonly CommentItem[]>
  /** Where threads stand on the slide. */
  readonly markers: ComputedRef<readonly PptxComment[]>
  /**
   * Adding, removing and stepping all write this. A change of slide doesn't clear it here, so it
   * can name a comment that `items` doesn't hold; look it up before acting on it.
   */
  readonly activeId: Ref<string | undefined>
  /** Whom comments can mention, if the host knows people. */
  readonly mentionProvider: ComputedRef<MentionProvider | undefined>
  /** New threads stand beside what is selected. */
  /** False when it was refused, as where others are at work. */
  add(text: string, parentId?: string, mentions?: readonly MentionRange[]): boolean
  update(id: string, text: string, isDone: boolean): void
  remove(id: string): void
}

/**
 * Serves as the inset from the slide's right edge and as the distance by which a new marker moves
 * down; half of it counts as overlapping.
 */
const STEP = 28

/**
 * These are functions so that each use reads the present author, host and name, not those at
 * setup.
 */
export interface CommentPorts {
  readonly author: () => DocumentAuthor
  readonly host: () => CommentHost<'pptx'> | undefined
  /** As the host names the presentation. */
  readonly documentId: () => string | undefined
  /**
   * Gets what the host's `commentSubmitted` throws or rejects with.
   */
  readonly onError: (error: unknown) => void
}

export function useSlideComments(
  deck: DeckBinding,
  selection: DeckSelection,
  { author, host, documentId, onError }: CommentPorts,
): SlideComments {
  const comments = computed(() => selection.slide.value?.comments ?? [])
  const markers = computed(() => comments.value.filter(({ parentId }) => parentId === undefined))
  const activeId = ref<string>()
  const items = computed(() => {
    const itemOf = ({ id, parentId, text, authorId, authorName, initials, date, done }: PptxComment): CommentItem => ({
      id,
      text,
      done: done === true,
      ...(parentId !== undefined && { parentId }),
      ...(authorId !== undefined && { authorId }),
      ...(authorName !== undefined && { authorName }),
      ...(initials !== undefined && { initials }),
      ...(date !== undefined && { date }),
      // Files number their authors, so that only names tell who somebody is.
      ...(authorName === author().name && author().avatarUrl && { authorAvatarUrl: author().avatarUrl! }),
    })
    const known = new Set(comments.value.map(({ id }) => id))
    // An answer whose parent isn't on the slide counts as a thread of its own, so that it still
    // shows in the list. Its `parentId` is dropped below for the same reason.
    const isFirst = ({ parentId }: PptxComment) => parentId === undefined || !known.has(parentId)
    return comments.value
      .filter(isFirst)
      .flatMap((first) => [
        itemOf({ ...first, parentId: undefined }),
        ...comments.value.filter(({ parentId }) => parentId === first.id).map(itemOf),
      ])
  })

  function place() {
    const [element] = selection.elements.value
    const { width = 960 } = deck.document.value?.slideSize ?? {}
    // The marker goes to the top right corner of the first selected element, kept within the
    // slide's right and top edges. On a slide 960 wide, an element at x 900 with width 100 gives
    // min(932, 1000) = 932. With nothing selected it starts at 8, 8; if a comment is already
    // there, the loop moves it to 8, 36.
    let [x, y] = element ? [Math.min(width - STEP, element.x + element.width), Math.max(0, element.y)] : [8, 8]
    while (comments.value.some((one) => Math.abs(one.x - x) < STEP / 2 && Math.abs(one.y - y) < STEP / 2)) y += STEP
    return { x, y }
  }

  async function report(comment: PptxComment, mentions: readonly MentionRange[], transactionId: string) {
    // Read before anything is awaited, so the revision is the one right after the comment was
    // added.
    const facts = { documentId: documentId() ?? '', actor: author(), revision: deck.revision.value }
    try {
      // The `await` inside the `try` catches a rejected promise as well as a direct throw. The
      // caller doesn't wait for this, so nothing else would handle a rejection.
      await host()?.commentSubmitted?.(buildCommentSubmission('pptx', comment, { ...facts, mentions, transactionId }))
    } catch (error) {
      onError(error)
    }
  }

  const operations = createCommentThreadOperations<boolean>({
    read: () => items.value,
    write(change) {
      const slideId = selection.slide.value?.id
      if (slideId === undefined) return false
      if (change.type === 'add') {
        const { text, parentId, mentions = [] } = change
        const parent = comments.value.find(({ id }) => id === parentId)
        const { name, initials = personInitials(name) } = author()
        // Ids from before the run; the comment whose id isn't among them afterwards is the new
        // one. Collecting them after the run would leave nothing to find.
        const known = new Set(comments.value.map(({ id }) => id))
        // An answer takes its parent's position.
        const at = parent ? { x: parent.x, y: parent.y } : place()
        const by = { authorName: name, initials, date: new Date().toISOString() }
        const done = deck.run(
          [{ type: 'addSlideComment', slideId, text, ...at, ...by, ...(parentId !== undefined && { parentId }) }],
          { mentions },
        )
        const added = comments.value.find(({ id }) => !known.has(id))
        activeId.value = added?.id
        if (added && done) void report(added, mentions, done.transaction.uid ?? done.transaction.id)
        // A run without a result is still a success when the deck has no message to show; only one
        // with a message is a refusal.
        return done !== undefined || deck.message.value === ''
      }
      if (change.type === 'update') {
        const { id, text, done } = change
        return deck.run([{ type: 'updateSlideComment', slideId, commentId: id, patch: { text, done } }]) !== undefined
      }
      // The order must be read before the removal, as the thread is gone from `markers`
      // afterwards. Of threads a, b, c, removing the active b chooses c, removing the active c
      // chooses b, and removing the last one left chooses none.
      const threads = markers.value.map(({ id }) => id)
      const at = threads.indexOf(change.id)
      const isDone = deck.run([{ type: 'removeSlideComment', slideId, commentId: change.id }]) !== undefined
      if (isDone && activeId.value === change.id) activeId.value = threads[at + 1] ?? threads[at - 1]
      return isDone
    },
  })

  return {
    items,
    markers,
    activeId,
    mentionProvider: computed(() => host()?.mentions),
    add: (text, parentId, mentions) => operations.add(text, parentId, undefined, mentions) === true,
    update: (id, text, isDone) => void operations.update(id, text, isDone),
    remove: (id) => void operations.remove(id),
  }
}

const threadsOf = ({ deck }: PresentationEditor) =>
  (deck.document.value?.slides ?? []).flatMap(({ id: slideId, comments = [] }) =>
    comments.filter(({ parentId }) => parentId === undefined).map(({ id }) => ({ slideId, id })),
  )
/**
 * Gives true or the key of the reason. It also guards `stepComment`, which needs at least one
 * thread.
 */
const hasComments = (editor: PresentationEditor) => threadsOf(editor).length > 0 || 'pptx.cannot.noComments'

/** Of the current slide. */
const chosenComment = ({ comments }: PresentationEditor) =>
  comments.items.value.find(({ id }) => id === comments.activeId.value)?.id

/** The next comment of the deck, on whatever slide it is. */
function stepComment(editor: PresentationEditor, by: 1 | -1) {
  const { comments, selection, regions } = editor
  const all = threadsOf(editor)
  const at = all.findIndex(({ id }) => id === comments.activeId.value)
  // Adding the length keeps the index from going negative, so stepping wraps around: of three
  // threads, going back from index 0 gives (0 - 1 + 3) % 3 = 2. Without an active thread, `at` is
  // -1 and the next one is index 0.
  const next = all[(at + by + all.length) % all.length]!
  if (next.slideId !== selection.slide.value?.id) selection.selectSlide(next.slideId)
  comments.activeId.value = next.id
  regions.dock.value = 'comments'
}

export const commentCommands = deckCommands(
  {
    'review.newComment': {
      text: 'pptx.comment.new',
      icon: 'comment-add',
      can: [isWritable, hasSlide],
      // Adds no comment yet; it opens the panel and puts the focus in its text field.
      run({ regions }) {
        regions.dock.value = 'comments'
        return focusDockField(':is(textarea, [contenteditable="true"])')
      },
    },
    'review.deleteComment': {
      text: 'pptx.comment.delete',
      icon: 'comment-delete',
      can: [isWritable, (editor) => chosenComment(editor) !== undefined || 'pptx.cannot.noComment'],
      // The assertion holds because `can` requires a chosen comment on the current slide.
      run: (editor) => editor.comments.remove(chosenComment(editor)!),
    },
    'review.previousComment': {
      text: 'pptx.comment.previous',
      icon: 'comment-previous',
      can: [hasComments],
      run: (editor) => stepComment(editor, -1),
    },
    'review.nextComment': {
      text: 'pptx.comment.next',
      icon: 'comment-next',
      can: [hasComments],
      run: (editor) => stepComment(editor, 1),
    },
  },
  { isUnlisted: true },
)
