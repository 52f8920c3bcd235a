import { computed, type ComputedRef, nextTick, ref, type Ref, type WritableComputedRef } from 'vue'
import { authorNameAt, findParagraph, type WordRevision } from '@/word/model'
import {
  isRevisionAuthorShown,
  type ReviewDisplayMode,
  type RevisionMarkupOptions,
  useRevisionMarkupOptions,
} from '@/word/render'
import type { DocxEditorController } from '../editor-context'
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

  const revisionAtSelection = computed(() => {
    const { document, selection } = editor.snapshot.value
    if (!selection || pendingRevisions.value.length === 0) return undefined
    const { anchor, focus } = selection
    const here = pendingRevisions.value.filter(({ blockId }) => blockId === anchor.blockId)
    const paragraph = here.length ? findParagraph(document, anchor.blockId) : undefined
    if (!paragraph) return undefined
    const end = focus.blockId === anchor.blockId ? focus.offset : anchor.offset
    const [from, to] = [Math.min(anchor.offset, end), Math.max(anchor.offset, end)]
    const isWhole = ({ paragraphMark, paragraphFormat }: WordRevision) => paragraphMark || paragraphFormat
    const touches = (revision: WordRevision) => {
      const range = revisionTextRange(paragraph, revision.id)
      return range !== undefined && range.start <= to && range.end >= from
    }
    const active = here.find(({ id }) => id === activeRevisionId.value)
    if (active && (isWhole(active) || touches(active))) return active
    return here.find((revision) => !isWhole(revision) && touches(revision)) ?? here.find(isWhole)
  })

  const decisionsBarred = () => editor.readonlySurface.value || editor.trackingLocked.value

  function selectRevision({ id, blockId }: WordRevision) {
    activeRevisionId.value = id
    const paragraph = blockId ? findParagraph(editor.snapshot.value.document, blockId) : undefined
    if (!paragraph) return void (blockId && editor.revealBlock(blockId))
    const { start, end } = revisionTextRange(paragraph, id) ?? { start: 0, end: 0 }
    const place = { blockId: paragraph.id }
    editor.setEditorSelection({ anchor: { ...place, offset: start }, focus: { ...place, offset: end } })
    void editor.revealBlock(paragraph.id)
  }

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
      const list = shownPendingRevisions.value
      if (list.length === 0) return
      const index = nearest(list, revisionAtSelection.value?.id ?? activeRevisionId.value)
      const next = index < 0 ? (step > 0 ? 0 : list.length - 1) : (index + step + list.length) % list.length
      selectRevision(list[next]!)
    },
    decideRevisions,
    async decideAndMoveNext(decision) {
      const current = revisionAtSelection.value
      const index = shownPendingRevisions.value.findIndex(({ id }) => id === current?.id)
      if (!current || index < 0) {
        const [first] = shownPendingRevisions.value
        if (first) selectRevision(first)
        return
      }
      if (!(await decideRevisions(decision, [current.id]))) return
      await nextTick()
      const list = shownPendingRevisions.value
      const next = list[index] ?? list.at(-1)
      if (next) selectRevision(next)
    },
  }
}

const nearest = (list: readonly WordRevision[], id: string) => list.findIndex((revision) => revision.id === id)
