import { computed, type ComputedRef, nextTick, ref, type Ref, shallowRef, type WritableComputedRef } from 'vue'
import { authorNameAt, findParagraph, inlineOffsetOf, type WordPosition, type WordRevision } from '@/word/model'
import {
  isRevisionAuthorShown,
  type ReviewDisplayMode,
  type RevisionMarkupOptions,
  useRevisionMarkupOptions,
} from '@/word/render'
import type { DocxEditorController } from '../editor-context'
import { inTextOrder, revisionPlaces, revisionsAt } from './revision-places'
import { revisionTextRange } from './revision-texts'

export type Decision = 'accept' | 'reject'

/** The tracked changes of the document, how they are shown, and what somebody decides about them. */
export interface DocxRevisions {
  readonly revisionDisplayMode: Ref<ReviewDisplayMode>
  /** The person's own; the browser keeps them. */
  readonly revisionMarkup: WritableComputedRef<RevisionMarkupOptions>
  /** The change that was chosen last; empty for none. */
  readonly activeRevisionId: Ref<string>
  readonly pendingRevisions: ComputedRef<readonly WordRevision[]>
  /** Those that the options let be seen. */
  readonly shownPendingRevisions: ComputedRef<readonly WordRevision[]>
  readonly revisionAtSelection: ComputedRef<WordRevision | undefined>
  readonly revisionDecisionsAvailable: ComputedRef<boolean>
  reviewerName(author: string | undefined): string
  selectRevision(revision: WordRevision): void
  activateRevision(id: string): void
  /** One further, or one back, round the ends. */
  navigateRevision(step: 1 | -1): void
  decideRevisions(decision: Decision, revisionIds: readonly string[]): Promise<boolean>
  /** Settles the change at the caret and goes on to the next one; without one at the caret it goes to the first. */
  decideAndMoveNext(decision: Decision): Promise<void>
}

const categoryOf = ({ type }: WordRevision) => (type === 'format' ? 'format' : 'insertDelete')

export function useDocxRevisions(
  editor: Pick<
    DocxEditorController,
    | 'tr'
    | 'snapshot'
    | 'readonlySurface'
    | 'setEditorSelection'
    | 'revealBlock'
    | 'dispatchConfirmingUnmarked'
    | 'trackingLocked'
  >,
): DocxRevisions {
  const revisionDisplayMode = ref<ReviewDisplayMode>('all')
  const revisionMarkup = useRevisionMarkupOptions(ref(undefined))
  const activeRevisionId = ref('')

  // The list stays the same record while somebody types, and with it all that is made of it.
  const revisions = computed(() => editor.snapshot.value.document.revisions)
  const pendingRevisions = computed(() => revisions.value.filter(({ status }) => status === 'pending'))
  const shownPendingRevisions = computed(() =>
    pendingRevisions.value.filter((revision) =>
      isRevisionAuthorShown(revisionMarkup.value, revision.author, categoryOf(revision)),
    ),
  )

  /** Where the caret was put for a change that has no text of its own there, such as one in a note or header. */
  const chosenPlace = shallowRef<WordPosition>()
  const revisionAtSelection = computed(() => {
    const { document, selection } = editor.snapshot.value
    const pending = pendingRevisions.value
    if (!selection || pending.length === 0) return undefined
    const { anchor, focus } = selection
    const paragraph = findParagraph(document, anchor.blockId)
    if (!paragraph) return undefined
    const active = pending.find(({ id }) => id === activeRevisionId.value)
    const { value: chosen } = chosenPlace
    if (active && chosen?.blockId === anchor.blockId && chosen.offset === anchor.offset) return active
    const end = focus.blockId === anchor.blockId ? focus.offset : anchor.offset
    const [from, to] = [Math.min(anchor.offset, end), Math.max(anchor.offset, end)]
    const { inText, whole } = revisionsAt(document, paragraph, pending)
    const touches = ({ id }: WordRevision) => {
      const range = inText.has(id) ? revisionTextRange(paragraph, id) : undefined
      return range !== undefined && range.start <= to && range.end >= from
    }
    if (active && (whole.has(active.id) || touches(active))) return active
    return pending.find(touches) ?? pending.find(({ id }) => whole.has(id))
  })

  const decisionsBarred = () => editor.readonlySurface.value || editor.trackingLocked.value

  function selectRevision({ id, blockId }: WordRevision) {
    const { document } = editor.snapshot.value
    const place = revisionPlaces(document).get(id)
    const paragraph = findParagraph(document, place?.blockId ?? blockId ?? '')
    activeRevisionId.value = id
    chosenPlace.value = undefined
    if (!paragraph) return
    const { referenceId } = place ?? {}
    const mark = referenceId === undefined ? undefined : inlineOffsetOf(paragraph.children, referenceId)
    const own = place && !place.isRunning ? revisionTextRange(paragraph, id) : undefined
    const { start, end } = own ?? { start: mark ?? 0, end: mark === undefined ? 0 : mark + 1 }
    const at = { blockId: paragraph.id }
    if (!own) chosenPlace.value = { ...at, offset: start }
    editor.setEditorSelection({ anchor: { ...at, offset: start }, focus: { ...at, offset: end } })
    void editor.revealBlock(paragraph.id)
  }
  const shownInOrder = () => inTextOrder(editor.snapshot.value.document, shownPendingRevisions.value)

  async function decideRevisions(decision: Decision, revisionIds: readonly string[]): Promise<boolean> {
    if (decisionsBarred() || revisionIds.length === 0) return false
    return editor.dispatchConfirmingUnmarked({ type: `revision.${decision}`, revisionIds })
  }

  return {
    revisionDisplayMode,
    revisionMarkup,
    activeRevisionId,
    pendingRevisions,
    shownPendingRevisions,
    revisionAtSelection,
    revisionDecisionsAvailable: computed(() => !decisionsBarred() && pendingRevisions.value.length > 0),
    reviewerName: (author) =>
      (author && (authorNameAt(editor.snapshot.value.document.authorIdentities, author) ?? author)) ||
      editor.tr('docx.revisions.unknownReviewer'),
    selectRevision,
    activateRevision(id) {
      if (pendingRevisions.value.some((revision) => revision.id === id)) activeRevisionId.value = id
    },
    navigateRevision(step) {
      const list = shownInOrder()
      if (list.length === 0) return
      const index = nearest(list, revisionAtSelection.value?.id ?? activeRevisionId.value)
      const next = index < 0 ? (step > 0 ? 0 : list.length - 1) : (index + step + list.length) % list.length
      selectRevision(list[next]!)
    },
    decideRevisions,
    async decideAndMoveNext(decision) {
      const current = revisionAtSelection.value
      const before = shownInOrder()
      const index = before.findIndex(({ id }) => id === current?.id)
      if (!current || index < 0) {
        const [first] = before
        if (first) selectRevision(first)
        return
      }
      if (!(await decideRevisions(decision, [current.id]))) return
      await nextTick()
      const list = shownInOrder()
      const next = list[index] ?? list.at(-1)
      if (next) selectRevision(next)
    },
  }
}

const nearest = (list: readonly WordRevision[], id: string) => list.findIndex((revision) => revision.id === id)
