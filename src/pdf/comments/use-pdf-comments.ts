/*
 * Keeps the state of the comments panel and turns each change into an edit of the PDF's
 * annotations. A change runs from the thread operations through store to write, which edits the
 * current bytes, has the viewer apply them and then reads the comments back from the new model. A
 * new comment first gets an anchor from the selection, a click or the margin, and the keyboard is
 * held until the composer can take it. After each long wait the code compares a generation
 * counter, and in write the document as well, so that work begun for an earlier document doesn't
 * touch the present state.
 */
import { holdKeys, type TextKey } from '@/ui/base'
import { computed, nextTick, onScopeDispose, ref, type Ref, shallowRef, watch } from 'vue'
import {
  buildCommentSubmission,
  type CommentHost,
  type CommentItem,
  type CommentWrite,
  createCommentThreadOperations,
  type MentionRange,
} from '@/ui/canvas'
import type { FontResolver } from '@/text/fonts'
import type { PdfBox } from '../document/box'
import type { PdfViewerDocument } from '../document/open-document'
import type { PdfEditingModel } from '../editing/model'
import { editPdfDocument } from '../editing/operations'
import type { PdfAnnotationEdit, PdfComment } from '../editing/records'
import { toPdfCommentItems } from './comment-items'

export interface PdfSelection {
  readonly pageNumber: number
  readonly text: string
  readonly bbox?: PdfBox
}

/** With the lines that it covers. */
export interface PdfMarkedText extends PdfSelection {
  readonly rects: readonly PdfBox[]
}

export interface PdfCommentAuthor {
  readonly id?: string
  readonly name: string
}

/** Where a new thread goes. */
export interface PdfCommentAnchor {
  readonly pageNumber: number
  readonly rect: PdfBox
  readonly rects?: readonly PdfBox[]
  /** The text that it's about; empty for a mere place. */
  readonly quote: string
}

/**
 * The getters are called at the moment of use, so a changed user, host or document needs no new
 * instance. Read inside a computed value, they also make it follow the refs behind them.
 */
export interface PdfCommentsPorts {
  readonly document: Readonly<Ref<PdfViewerDocument | undefined>>
  readonly model: () => PdfEditingModel | undefined
  readonly editable: () => boolean
  readonly fontResolver: () => FontResolver | undefined
  readonly currentUser: () => PdfCommentAuthor | undefined
  readonly host: () => CommentHost<'pdf'> | undefined
  readonly documentId: () => string | undefined
  /** Told what the host failed at. */
  readonly onError: (error: unknown) => void
  readonly selection: () => PdfMarkedText | undefined
  readonly page: () => number
  /** What of that page is in view starts there, as a part of its height. */
  readonly top: () => number
  readonly reveal: (page: number, rects: readonly PdfBox[]) => void
  readonly revision: () => number
  /** The file with what was typed into its form. */
  readonly bytes: () => Promise<Uint8Array>
  /** Shows the changed file. `before` is the file that it was made of. */
  readonly apply: (bytes: Uint8Array, before: Uint8Array, baseRevision: number) => Promise<PdfViewerDocument>
  readonly text: (key: TextKey) => string
}

/** What the host hears of a new comment besides the comment itself. A second try carries the same. */
interface Submission {
  readonly text: string
  readonly mentions: readonly MentionRange[]
  readonly transactionId: string
}

/**
 * Holds all that write needs to run the same change again, with the typed text for display.
 */
interface Failure {
  readonly message: string
  readonly edits: readonly PdfAnnotationEdit[]
  readonly selectedId: string
  readonly submission?: Submission
  /** What would be lost. */
  readonly text: string
}

export type PdfComments = ReturnType<typeof usePdfComments>

/** Letters of a marked text that its comment remembers. */
export const longestQuote = 2048
/**
 * Side of the sign for a mere place, as a share of the page's width and of its height; it is a
 * true square only on a square page.
 */
const pointSize = 0.025
/**
 * If low exceeded high, high would win, so callers keep the range from turning over.
 */
const clamp = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value))

/** Files have comments as they were written. Answers keep that order. */
const inReadingOrder = (comments: readonly PdfComment[]): readonly PdfComment[] =>
  comments.toSorted((a, b) =>
    a.parentId !== undefined || b.parentId !== undefined
      ? Number(a.parentId !== undefined) - Number(b.parentId !== undefined)
      : a.pageNumber - b.pageNumber || a.rect.y - b.rect.y || a.rect.x - b.rect.x,
  )

/** Comments are annotations of the document: each change writes new bytes, which the viewer takes over. */
export function usePdfComments(ports: PdfCommentsPorts) {
  const open = ref(false)
  const requested = ref(false)
  const busy = ref(false)
  const activeId = ref('')
  const anchor = shallowRef<PdfCommentAnchor>()
  const composer = shallowRef<{ focusComposer(): void | Promise<void> }>()
  const failure = shallowRef<Failure>()
  let lastPoint: PdfCommentAnchor | undefined
  /** The document whose composer should have the keyboard, and what was typed for it meanwhile. */
  let awaited: { readonly document: PdfViewerDocument; readonly giveKeys: ReturnType<typeof holdKeys> } | undefined
  // Raised by reset. Async work notes it at the start and gives up its effects if it has changed.
  let generation = 0

  const annotations = computed((): readonly PdfComment[] => ports.model()?.annotations.value ?? [])
  // Links are annotations too but no comments, so they are dropped before ordering.
  const comments = computed(() => inReadingOrder(annotations.value.filter(({ type }) => type !== 'Link')))
  const anchors = computed(() => comments.value.filter(({ parentId }) => parentId === undefined))
  const currentUser = computed((): PdfCommentAuthor => ports.currentUser() ?? { name: ports.text('pdf.author') })
  const items = computed(() => toPdfCommentItems(comments.value, ports.text('pdf.author'), !ports.editable()))
  const activeRoot = computed(() => {
    let root = comments.value.find(({ id }) => id === activeId.value)
    while (root?.parentId) {
      const { parentId }: PdfComment = root
      root = comments.value.find(({ id }) => id === parentId)
    }
    return root
  })

  function show(isOpen = !open.value) {
    // Closing leaves this set; only reset clears it, so it tells whether the panel was asked for
    // since then.
    if (isOpen) requested.value = true
    open.value = isOpen
  }

  function selectedWords(): PdfCommentAnchor | undefined {
    const { bbox, pageNumber, rects, text } = ports.selection() ?? {}
    // A selection counts only if its box has an area and its text isn't blank.
    if (!pageNumber || !bbox?.width || !bbox.height || !text?.trim()) return undefined
    return { pageNumber, rect: bbox, ...(rects && { rects }), quote: text.slice(0, longestQuote) }
  }
  /** Where somebody has clicked, or in the margin, also one of 1 cm, so that the sign covers no words. */
  function clickedPlace(): PdfCommentAnchor {
    // A remembered click counts only while its page is still the current one.
    if (lastPoint?.pageNumber === ports.page()) return lastPoint
    // Keeps the whole sign on the page: with the top at 0.99 the sum 1.015 is cut to 0.975, and
    // the sign ends at the lower edge.
    const y = clamp(ports.top() + pointSize, 0, 1 - pointSize)
    return { pageNumber: ports.page(), rect: { x: 0.965, y, width: pointSize, height: pointSize }, quote: '' }
  }

  // Chooses the anchor, opens the panel and hands the keyboard to the composer. Nothing is written
  // to the file yet; that happens when the text is added.
  async function newComment(): Promise<void> {
    const document = ports.document.value
    if (!ports.editable() || !document || busy.value) return
    // Whoever selects words only after beginning means those.
    const words = selectedWords()
    // Without newly selected words an anchor already chosen stays, so calling this again doesn't
    // move a comment that has been begun.
    if (words || !anchor.value) {
      const { pageNumber, rect, rects, quote } = words ?? clickedPlace()
      // Stopping at 0.999 leaves room for the least size of 0.001, so the size ranges below can't
      // turn over. An x of 1.2 becomes 0.999, and the width about 0.001.
      const [x, y] = [clamp(rect.x, 0, 0.999), clamp(rect.y, 0, 0.999)]
      const size = { width: clamp(rect.width, 0.001, 1 - x), height: clamp(rect.height, 0.001, 1 - y) }
      anchor.value = { pageNumber, rect: { x, y, ...size }, quote, ...(rects && { rects }) }
      ports.reveal(pageNumber, [anchor.value.rect])
    }
    // Taken before the first wait, so that letters typed while the panel is still loading aren't
    // lost to something else.
    const giveKeys = holdKeys()
    const run = generation
    show(true)
    await ports.model()?.ready()
    await nextTick()
    // A reset came in between, so the keys are given up instead of being kept for a composer of
    // the earlier document.
    if (run !== generation) return giveKeys(false)
    // An earlier call may still be waiting for the composer. There is room for one hold, so the
    // older one ends first.
    awaited?.giveKeys()
    awaited = { document, giveKeys }
    await focusComposer()
  }
  async function focusComposer() {
    // Called from newComment and from the watcher, since either the composer or the request may
    // come first. Whichever call finds both does the work.
    if (!composer.value || !awaited) return
    const { document, giveKeys } = awaited
    // Cleared before the wait below, so that a second call can't use the same hold twice.
    awaited = undefined
    // If the panel was closed or another document shown meanwhile, the composer isn't focused and
    // the keys are released as unwanted.
    const isWanted = open.value && ports.document.value === document
    if (isWanted) await composer.value.focusComposer()
    giveKeys(isWanted)
  }
  // The panel loads when somebody first needs it.
  watch(composer, focusComposer, { flush: 'post' })

  function select({ id }: Pick<CommentItem, 'id'>) {
    activeId.value = id
    show(true)
    // Read after activeId is set, so it is already the root of the new choice; an answer thus
    // reveals the place of its thread.
    const root = activeRoot.value
    if (root) ports.reveal(root.pageNumber, [root.rect])
  }

  function navigate(step: -1 | 1) {
    const roots = anchors.value
    if (!roots.length) return
    const current = roots.findIndex(({ id }) => id === activeRoot.value?.id)
    // Wraps at both ends: with three threads, one step back from the first gives (0 - 1 + 3) % 3 =
    // 2. With none active, forward starts at the first and back at the last.
    const next = current < 0 ? (step < 0 ? roots.length - 1 : 0) : (current + step + roots.length) % roots.length
    select(roots[next]!)
  }

  // Carries out one change from reading the bytes to selecting the result. Errors on the way end
  // in `failure` instead of rejecting, and a call made while another is busy does nothing.
  async function write(
    edits: readonly PdfAnnotationEdit[],
    selectedId: string,
    submission?: Submission,
  ): Promise<void> {
    const document = ports.document.value
    if (!document || !ports.editable() || busy.value) return
    const run = generation
    // Noted before the edit, so that apply learns which revision the new bytes were made from.
    const baseRevision = ports.revision()
    // The ids from before the edit, by which the new comment is found afterwards, as the caller
    // doesn't know its id.
    const before = new Set(comments.value.map(({ id }) => id))
    busy.value = true
    failure.value = undefined
    try {
      const fontResolver = ports.fontResolver()
      const original = await ports.bytes()
      const edited = await editPdfDocument(
        original,
        { annotations: edits },
        {
          ...(fontResolver && { fontResolver }),
          ...(document.password !== undefined && { password: document.password }),
        },
      )
      const bytes = new Uint8Array(await edited.arrayBuffer())
      // Checked before apply, so that an edited copy of one document never replaces another. The
      // message shows only if no reset came meanwhile, because the catch below stays silent after
      // one.
      if (run !== generation || ports.document.value !== document)
        throw new Error(ports.text('pdf.commentsDocumentChanged'))
      const next = await ports.apply(bytes, original, baseRevision)
      // Applying may bring a new model, and its annotations have to be read before the new id can
      // be looked for.
      await ports.model()?.ready()
      if (run !== generation || ports.document.value !== next) return
      const newest = comments.value.findLast(({ id }) => !before.has(id))
      activeId.value = newest?.id ?? selectedId
      // Only a new thread uses up the anchor. An answer leaves the place of a thread begun
      // elsewhere.
      if (newest && !newest.parentId) anchor.value = undefined
      // Not awaited: the change is already in the document, and a slow host must not keep the
      // panel busy.
      if (newest && submission) void tellHost(newest, submission)
    } catch (error) {
      if (run !== generation) return
      // Gathers the words of added and updated comments; removals have none to lose.
      const text = edits.flatMap((edit) => ('contents' in edit && edit.contents ? [edit.contents] : [])).join('\n')
      failure.value = {
        message: error instanceof Error ? error.message : String(error),
        edits,
        selectedId,
        text,
        ...(submission && { submission }),
      }
    } finally {
      // After a reset the flag may already belong to a later write, so an outdated run leaves it
      // alone.
      if (run === generation) busy.value = false
    }
  }

  async function tellHost({ id, parentId }: PdfComment, { text, ...submission }: Submission): Promise<void> {
    // A user without an id is reported under the name.
    const { name, id: userId = name } = currentUser.value
    const facts = {
      ...submission,
      documentId: ports.documentId()?.trim() ?? '',
      actor: { id: userId, name },
      revision: ports.revision(),
    }
    // The await inside the try catches a rejected promise as well as a direct throw. Either goes
    // to onError, and the comment stays.
    try {
      const comment = { id, text, ...(parentId !== undefined && { parentId }) }
      await ports.host()?.commentSubmitted?.(buildCommentSubmission('pdf', comment, facts))
    } catch (error) {
      ports.onError(error)
    }
  }

  function store(change: CommentWrite): Promise<void> | undefined {
    // The empty id clears the selection, since what was selected may be gone.
    if (change.type === 'delete') {
      return write(
        change.ids.map((id) => ({ operation: 'remove', id })),
        '',
      )
    }
    if (change.type === 'update') {
      const { id, text: contents, done } = change
      // The done state is written only for a root whose state really changes. Otherwise a mere
      // change of words would name the current user as the one who settled it.
      const isSettled = anchors.value.some((root) => root.id === id && root.done !== done)
      const state = isSettled && { done, doneBy: currentUser.value.name }
      return write([{ operation: 'update', id, contents, ...state }], id)
    }
    const { text: contents, parentId, mentions } = change
    const parent = comments.value.find(({ id }) => id === parentId)
    // An answer takes the place and the quote of its parent. If the named parent isn't found there
    // is no place, and nothing is written, rather than a new thread at the anchor.
    const place = parent
      ? { pageNumber: parent.pageNumber, rect: parent.rect, rects: undefined, quote: parent.subject }
      : parentId === undefined
        ? anchor.value
        : undefined
    if (!place || !contents) return undefined
    const { pageNumber, rect, rects, quote } = place
    // A new thread with a quote becomes a highlight over the marked lines; a mere place or an
    // answer becomes a text note.
    const edit: PdfAnnotationEdit = {
      operation: 'add',
      pageNumber,
      type: !parent && quote ? 'Highlight' : 'Text',
      contents,
      author: currentUser.value.name,
      rect: { ...rect },
      ...(rects && { rects }),
      subject: quote,
      done: false,
      ...(parentId !== undefined && { parentId }),
    }
    // The transaction id is made here, outside write, so that a retry after a failure sends the
    // same one.
    return write([edit], parentId ?? '', { text: contents, mentions, transactionId: crypto.randomUUID() })
  }

  const threads = createCommentThreadOperations({
    read: () => comments.value.map((comment) => ({ ...comment, text: comment.contents, ...permissionsOf(comment) })),
    canAdd: ports.editable,
    write: store,
  })

  // Returns to the state without a document; it also runs when the owning scope ends. Raising the
  // generation first makes edits and focus requests under way harmless to what follows.
  function reset() {
    generation++
    // The composer won't come any more: what is typed next is for something else.
    awaited?.giveKeys(false)
    awaited = undefined
    open.value = requested.value = busy.value = false
    activeId.value = ''
    anchor.value = failure.value = lastPoint = undefined
  }
  onScopeDispose(reset)

  return {
    open,
    requested,
    busy,
    activeId,
    anchor,
    composer,
    failure,
    annotations: comments,
    anchors,
    items,
    activeRoot,
    currentUser,
    mentionProvider: computed(() => ports.host()?.mentions),
    loading: computed(() => ports.model()?.loading.value ?? false),
    readError: computed(() => ports.model()?.snapshotError.value ?? ''),
    newComment,
    show,
    select,
    navigate,
    add: threads.add,
    update: ({ id }: CommentItem, text: string, done: boolean) => threads.update(id, text, done),
    remove: ({ id }: CommentItem) => threads.remove(id),
    // Repeats the stored edits as they were. The old failure is cleared only once write gets past
    // its own checks, so a retry refused while busy keeps it.
    retry() {
      if (!failure.value) return undefined
      const { edits, selectedId, submission } = failure.value
      return write(edits, selectedId, submission)
    },
    reset,

    /** Remembers where on a page somebody has clicked. */
    capturePoint({ button, target, clientX, clientY }: PointerEvent) {
      const element = target as Element
      // Only the main button sets a place, and clicks on controls within a page aren't meant as
      // one.
      if (button !== 0 || element.closest('button, input, textarea, select')) return
      const page = element.closest<HTMLElement>('.qrn-kit-pdf-page-canvas')
      const box = page?.getBoundingClientRect()
      // A page without an area would make the divisions below meaningless.
      if (!page || !box?.width || !box.height) return
      // At most 0.97, so that the sign of 0.025 ends at 0.995 and stays on the page.
      const x = clamp((clientX - box.left) / box.width, 0, 0.97)
      const y = clamp((clientY - box.top) / box.height, 0, 0.97)
      const rect = { x, y, width: pointSize, height: pointSize }
      lastPoint = { pageNumber: Number(page.dataset.pageNumber), rect, quote: '' }
    },

    /** Ctrl or Cmd with Alt and M. */
    handleKeydown(event: KeyboardEvent): boolean {
      const isShortcut = (event.ctrlKey || event.metaKey) && event.altKey && event.key.toLowerCase() === 'm'
      // Keys that belong to an input method's composition are left alone. True means that the
      // event was consumed, even if newComment then declines because a write is busy.
      if (!isShortcut || event.isComposing || !ports.editable()) return false
      event.preventDefault()
      event.stopPropagation()
      void newComment()
      return true
    },
  }
}

/**
 * All four rights follow the annotation's own flag; the items shown in the panel also weigh the
 * thread and the readonly state.
 */
const permissionsOf = ({ editable }: PdfComment) => ({
  canEdit: editable,
  canDelete: editable,
  canReply: editable,
  canResolve: editable,
})
