/*
 * Turns the comments stored on the current page and its elements into a threaded list and marks on
 * the page, and writes changes back as editor transactions. Reading is all computed from the page
 * and the selection, so an edit made through the editor's run comes back through the same values
 * instead of being patched in. The one piece of state held here is the active comment id, which
 * adding, opening, stepping and deleting share. The commands at the end work on that id, and
 * stepping alone looks across pages, so it has to switch page before it opens a comment.
 */
import { computed, type ComputedRef, type Ref, ref } from 'vue'
import { focusWhenThere, personInitials } from '@/ui/base'
import { buildCommentSubmission, type CommentItem, createCommentThreadOperations, type MentionRange } from '@/ui/canvas'
import type { VsdxComment, VsdxElement } from '../../model'
import type { DiagramEditor } from '../editor-context'
import { drawingCommands, isWritable } from './conditions'
import { perEditor } from './per-editor'

/** Where the comments of an element are marked on the page. */
export interface ElementCommentMarker {
  readonly elementId: string
  readonly name: string | undefined
  /** The first one that is still open, else the first one. */
  readonly comment: VsdxComment
  /**
   * Counts answers and resolved comments too.
   */
  readonly count: number
  readonly allResolved: boolean
  /** Page pixels of the mark's corner. */
  readonly left: number
  readonly top: number
}

/** What people say about the current page and what stands on it. */
export interface DrawingComments {
  /** Those of the selected element if it has any, else all of the page. Threads in order, each followed by its answers. */
  readonly commentEditorItems: ComputedRef<readonly CommentItem[]>
  /**
   * Covers the whole page, even while the list is narrowed to a selected element.
   */
  readonly count: ComputedRef<number>
  readonly markers: ComputedRef<readonly ElementCommentMarker[]>
  readonly activeId: Ref<string | undefined>
  /** New threads are about the selected element, else about the page. */
  /** False when it was refused, as where others are at work. */
  add(text: string, parentId?: string, mentions?: readonly MentionRange[]): boolean
  update(id: string, text: string, isDone: boolean): void
  remove(id: string): void
  /** Makes the comment the current one, and selects what it is about. */
  open(id: string): void
  openOf(elementId: string): void
}

interface Owned {
  readonly comment: VsdxComment
  /** None for comments on the page itself. */
  readonly elementId?: string
}

/**
 * Taken off both coordinates, so that the mark is centred on its anchor point instead of hanging
 * from it.
 */
const HALF_MARKER = 9

export const drawingComments = perEditor((editor): DrawingComments => {
  const activeId = ref<string>()
  const ownedBy = ({ id: elementId, comments = [] }: VsdxElement): Owned[] =>
    comments.map((comment) => ({ comment, elementId }))
  // Comments on the page itself come first, then those of the elements in page order. Without a
  // page the list is empty.
  const all = computed((): readonly Owned[] => {
    const { value: page } = editor.page
    if (!page) return []
    return [...(page.comments ?? []).map((comment) => ({ comment })), ...page.elements.flatMap(ownedBy)]
  })
  // Only the first selected element counts. If it has no comments, the list falls back to the
  // whole page instead of going empty.
  const shown = computed(() => {
    const [element] = editor.selection.elements.value
    return element?.comments?.length ? ownedBy(element) : all.value
  })
  const commentEditorItems = computed(() => {
    const itemOf = ({ id, parentId, text, author, createdAt, resolved }: VsdxComment): CommentItem => ({
      id,
      text,
      authorName: author,
      initials: personInitials(author),
      date: createdAt,
      done: resolved === true,
      ...(parentId !== undefined && { parentId }),
    })
    const comments = shown.value.map(({ comment }) => comment)
    // An answer whose parent isn't in the list is shown as a thread of its own, with its parentId
    // removed. With a, b answering a, and c answering a missing x, the result is a, b, c, where a
    // and c are threads.
    const known = new Set(comments.map(({ id }) => id))
    return comments
      .filter(({ parentId }) => parentId === undefined || !known.has(parentId))
      .flatMap((first) => [
        itemOf({ ...first, parentId: undefined }),
        ...comments.filter(({ parentId }) => parentId === first.id).map(itemOf),
      ])
  })
  // Searches the current page only, so a comment on another page has no owner until that page is
  // open.
  const ownerOf = (commentId: string | undefined) => all.value.find(({ comment }) => comment.id === commentId)
  // Leaves the elementId key out for a comment on the page itself, so the spread adds nothing to
  // the operation.
  const target = (owner: Owned | undefined) => (owner?.elementId === undefined ? {} : { elementId: owner.elementId })

  const operations = createCommentThreadOperations<boolean>({
    read: () => commentEditorItems.value,
    write(change) {
      const pageId = editor.page.value?.id
      if (pageId === undefined) return false
      if (change.type === 'add') {
        const { text, parentId, mentions = [] } = change
        const [element] = editor.selection.elements.value
        // An answer goes where its parent is, whatever is selected now. Only a new thread follows
        // the selection.
        const place = parentId !== undefined ? target(ownerOf(parentId)) : element ? { elementId: element.id } : {}
        const comment: VsdxComment = {
          id: newCommentId(new Set(all.value.map((one) => one.comment.id))),
          author: editor.author.value.name,
          createdAt: new Date().toISOString(),
          text,
          ...(parentId !== undefined && { parentId }),
        }
        const result = editor.run([{ type: 'comment.add', pageId, ...place, comment }])
        // A refused or empty transaction must stop here, before the active comment changes and the
        // host hears of a comment that wasn't stored.
        if (!result || result.noop) return false
        // An answer makes its thread active, not itself, since stepping finds its place by thread
        // ids.
        activeId.value = parentId ?? comment.id
        const { documentId, commentSubmitted } = editor.host
        const { revision, transactionId = crypto.randomUUID() } = result
        const facts = { documentId: documentId.value, mentions, actor: editor.author.value, revision, transactionId }
        commentSubmitted(buildCommentSubmission('vsdx', comment, facts))
        return true
      }
      if (change.type === 'update') {
        const { id: commentId, text, done } = change
        const changes = { text, resolved: done }
        const place = target(ownerOf(commentId))
        // Unlike adding, a transaction that changed nothing still counts as success here.
        return editor.run([{ type: 'comment.update', pageId, ...place, commentId, changes }]) !== undefined
      }
      // Answers go with their thread.
      const { id: commentId } = change
      return editor.run([{ type: 'comment.delete', pageId, ...target(ownerOf(commentId)), commentId }]) !== undefined
    },
  })

  const comments: DrawingComments = {
    commentEditorItems,
    count: computed(() => all.value.length),
    markers: computed(() =>
      (editor.page.value?.elements ?? []).flatMap(({ id, name, kind, hidden, comments: own = [], ...box }) => {
        if (hidden || !own.length) return []
        // A connector is marked at the middle of its box, anything else at the top right corner.
        // For a box at 100, 50 that is 40 wide and 20 high, left and top are 111, 51 for a
        // connector and 131, 41 otherwise.
        const isLine = kind === 'connector'
        return [
          {
            elementId: id,
            name,
            comment: own.find(({ resolved }) => !resolved) ?? own[0]!,
            count: own.length,
            allResolved: own.every(({ resolved }) => resolved),
            left: box.x + box.width / (isLine ? 2 : 1) - HALF_MARKER,
            top: box.y + (isLine ? box.height / 2 : 0) - HALF_MARKER,
          },
        ]
      }),
    ),
    activeId,
    // Anything but true, including no result at all, is reported as a refusal.
    add: (text, parentId, mentions) => operations.add(text, parentId, undefined, mentions) === true,
    update: (id, text, isDone) => void operations.update(id, text, isDone),
    remove: (id) => void operations.remove(id),
    open(id) {
      activeId.value = id
      // An id that isn't on this page is treated like a page comment: the selection is cleared.
      const elementId = ownerOf(id)?.elementId
      // The list would only show what is said about the selected element.
      if (elementId === undefined) editor.selection.clear()
      else if (editor.selection.elements.value[0]?.id !== elementId) editor.selection.select([elementId])
    },
    openOf(elementId) {
      const own = all.value.filter((one) => one.elementId === elementId).map(({ comment }) => comment)
      // The same choice as for the marker, so a mark opens the comment it shows.
      const wanted = own.find(({ resolved }) => !resolved) ?? own[0]
      editor.dock.right.value = 'comments'
      if (wanted) comments.open(wanted.id)
    },
  }
  return comments
})

/** Opens the field for a new comment, whose panel loads with its first use. */
export async function startComment({ dock }: DiagramEditor): Promise<void> {
  dock.right.value = 'comments'
  await focusWhenThere(
    () => {
      // The offsetParent of a field inside a hidden container is null, which is how fields that
      // aren't displayed are passed over.
      const fields = document.querySelectorAll<HTMLElement>(
        '.qrn-kit-vsdx-dock :is(textarea, [contenteditable="true"])',
      )
      // Other drawings may be open behind this one.
      return Array.from(fields).find((one) => one.offsetParent)
    },
    () => dock.right.value === 'comments',
  )
}

/**
 * Shared by all editors in this module, so two comments made in the same millisecond still get
 * different ids.
 */
let made = 0
function newCommentId(taken: ReadonlySet<string>): string {
  const id = `comment-${Date.now().toString(36)}-${++made}`
  // The retry ends because each call raises the counter, giving a new suffix.
  return taken.has(id) ? newCommentId(taken) : id
}

/** The threads of all pages, in the order of the drawing. */
const threads = ({ pages }: DiagramEditor) =>
  pages.value.flatMap((page) => {
    // Page comments before element comments, the same order as in the list, so stepping runs down
    // it.
    const all = [...(page.comments ?? []), ...page.elements.flatMap((element) => element.comments ?? [])]
    return all.filter(({ parentId }) => parentId === undefined).map(({ id }) => ({ pageId: page.id, id }))
  })

function stepComment(editor: DiagramEditor, by: 1 | -1): void {
  const comments = drawingComments(editor)
  const all = threads(editor)
  const at = all.findIndex(({ id }) => id === comments.activeId.value)
  // Wraps at both ends: with three threads, going back from index 0 gives (0 - 1 + 3) % 3 = 2.
  // When the active comment is no thread here, forward starts at the first and back at the last.
  // With no threads both give undefined.
  const next = all[at < 0 ? (by > 0 ? 0 : all.length - 1) : (at + by + all.length) % all.length]
  if (!next) return
  // The page must change first, because open looks for the comment's element on the current page
  // only.
  if (next.pageId !== editor.page.value?.id) editor.openPage(next.pageId)
  comments.open(next.id)
  editor.dock.right.value = 'comments'
}

/**
 * Gives true, or the key of the message that says why not.
 */
const hasComments = (editor: DiagramEditor) => threads(editor).length > 0 || 'drawing.cannot.noComments'
export const commentCommands = drawingCommands(
  {
    'review.newComment': { text: 'drawing.comment.new', icon: 'comment-add', can: [isWritable], run: startComment },
    'review.deleteComment': {
      text: 'drawing.comment.delete',
      icon: 'comment-delete',
      can: [
        isWritable,
        (editor) => {
          const { commentEditorItems, activeId } = drawingComments(editor)
          // Looks in the list as shown, so an active comment that the selection has filtered out
          // can't be deleted.
          return commentEditorItems.value.some(({ id }) => id === activeId.value) || 'drawing.cannot.noComment'
        },
      ],
      run(editor) {
        const { activeId, remove } = drawingComments(editor)
        // The id is set here as long as the condition above was checked first, since undefined
        // matches no item.
        remove(activeId.value!)
      },
    },
    'review.previousComment': {
      text: 'drawing.comment.previous',
      icon: 'comment-previous',
      can: [hasComments],
      run: (editor) => stepComment(editor, -1),
    },
    'review.nextComment': {
      text: 'drawing.comment.next',
      icon: 'comment-next',
      can: [hasComments],
      run: (editor) => stepComment(editor, 1),
    },
  },
  { isUnlisted: true },
)
