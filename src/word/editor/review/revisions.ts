import { announce, type TextIn } from '@/ui/base'
import { computed, type ComputedRef, nextTick, ref, type Ref, shallowRef, watch, type WritableComputedRef } from 'vue'
import {
  authorNameAt,
  changesOfMark,
  collectCommentAnchors,
  type DocxCommand,
  findParagraph,
  inlineLength,
  inlineOffsetOf,
  inlineText,
  type ParagraphBlock,
  paragraphsOf,
  pastObjects,
  type TextRange,
  walkNodes,
  type WordDocument,
  type WordPosition,
  type WordRevision,
  type WordSelection,
} from '@/word/model'
import {
  isRevisionAuthorShown,
  type ReviewDisplayMode,
  type RevisionMarkupOptions,
  type ShownChanges,
  useRevisionMarkupOptions,
} from '@/word/render'
import type { DocxEditorController } from '../editor-context'
import { tableSelectionParagraphs } from '../formatting/paragraph-formatting'
import { paragraphOrder, positionOrder } from './positions'
import { type DocxReviewPermissions, useDocxReviewPermissions } from './review-permissions'
import {
  changesByStyle,
  inTextOrder,
  pageWithRunning,
  type RevisionPlace,
  revisionPlaces,
  revisionsAt,
} from './revision-places'
import {
  describeRevisions,
  type RevisionSpan,
  revisionSpans,
  revisionSummary,
  revisionTextRange,
} from './revision-texts'

export type Decision = 'accept' | 'reject'

/** The tracked changes of the document, how they are shown, and what somebody decides about them. */
export interface DocxRevisions extends DocxReviewPermissions {
  readonly revisionDisplayMode: Ref<ReviewDisplayMode>
  /** The person's own; the browser keeps them. */
  readonly revisionMarkup: WritableComputedRef<RevisionMarkupOptions>
  /** The change that was chosen last; empty for none. */
  readonly activeRevisionId: Ref<string>
  /** The chosen change while the caret stands at it because it can't be selected, as deleted text and rows can't. */
  readonly markedRevisionId: ComputedRef<string | undefined>
  readonly pendingRevisions: ComputedRef<readonly WordRevision[]>
  /** Those that the options let be seen. */
  readonly shownPendingRevisions: ComputedRef<readonly WordRevision[]>
  readonly revisionAtSelection: ComputedRef<WordRevision | undefined>
  readonly revisionDecisionsAvailable: ComputedRef<boolean>
  reviewerName(author: string | undefined): string
  selectRevision(revision: WordRevision): void
  activateRevision(id: string): void
  /** One further, or one back, from the shown change or from the caret, round the ends. */
  navigateRevision(step: 1 | -1): void
  decideRevisions(decision: Decision, revisionIds: readonly string[]): Promise<boolean>
  /** Asks first, with what it is about, and leaves out what this person may not decide. */
  decideMany(
    decision: Decision,
    revisions: readonly WordRevision[],
    /** What is done in the same step. */
    further?: readonly DocxCommand[],
  ): Promise<boolean>
  /** Why nothing can be decided, where people may wonder. */
  readonly decisionDenial: ComputedRef<string | undefined>
  /** Settles the change at the caret and goes on to the next one; without one at the caret it only goes there. */
  decideAndMoveNext(decision: Decision): Promise<void>
}

const categoryOf = ({ type }: WordRevision) => (type === 'format' ? 'format' : 'insertDelete')

export function useDocxRevisions(
  editor: Pick<
    DocxEditorController,
    | 'tr'
    | 'snapshot'
    | 'canvasDocumentKey'
    | 'readonlySurface'
    | 'isTextProtected'
    | 'setEditorSelection'
    | 'laidOutDocument'
    | 'revealRange'
    | 'revealRunningRevision'
    | 'dispatchConfirmingUnmarked'
    | 'trackingLocked'
    | 'controller'
    | 'props'
    | 'dialogs'
    | 'i18n'
    | 'showClipboardStatus'
  >,
): DocxRevisions {
  const revisionDisplayMode = ref<ReviewDisplayMode>('all')
  const ownChoice = shallowRef<ShownChanges>()
  const revisionMarkup = useRevisionMarkupOptions(ownChoice)
  watch([editor.canvasDocumentKey, () => editor.snapshot.value.document.settings.revisionView], ([, view]) => {
    revisionDisplayMode.value = view?.markup === false ? 'none' : 'all'
    ownChoice.value = view && {
      showComments: view.comments !== false,
      showInsertionsDeletions: view.insDel !== false,
      showFormatting: view.formatting !== false,
    }
  })
  const activeRevisionId = ref('')

  // The list stays the same record while somebody types, and with it all that is made of it.
  const revisions = computed(() => editor.snapshot.value.document.revisions)
  const pendingRevisions = computed(() => revisions.value.filter(({ status }) => status === 'pending'))
  const shownPendingRevisions = computed(() =>
    pendingRevisions.value.filter((revision) =>
      isRevisionAuthorShown(revisionMarkup.value, revision.author, categoryOf(revision)),
    ),
  )

  /** What was selected to show the active change. While it is, that change is meant and no other. */
  const shownSelection = shallowRef<WordSelection>()
  const isActiveShown = computed(() => {
    const { selection } = editor.snapshot.value
    const { value: shown } = shownSelection
    const isSame = (one: WordPosition, other: WordPosition) =>
      one.blockId === other.blockId && one.offset === other.offset
    return !!shown && !!selection && isSame(selection.anchor, shown.anchor) && isSame(selection.focus, shown.focus)
  })
  const markedRevisionId = computed(() => {
    const { anchor, focus } = shownSelection.value ?? {}
    return isActiveShown.value && anchor?.offset === focus?.offset ? activeRevisionId.value : undefined
  })
  const revisionAtSelection = computed(() => {
    const { document, selection } = editor.snapshot.value
    const pending = pendingRevisions.value
    if (!selection || pending.length === 0) return undefined
    const active = pending.find(({ id }) => id === activeRevisionId.value)
    if (selection.kind === 'table') {
      const cells = tableSelectionParagraphs(document, selection).map((one) => revisionsAt(document, one, pending))
      const isInCells = ({ id }: WordRevision) => cells.some(({ inText, whole }) => inText.has(id) || whole.has(id))
      return active && isInCells(active) ? active : inTextOrder(document, pending).find(isInCells)
    }
    const { anchor, focus } = selection
    const paragraph = findParagraph(document, anchor.blockId)
    if (!paragraph) return undefined
    if (active && isActiveShown.value) return active
    const goesOn = () => positionOrder(paragraphOrder(document))(anchor, focus) < 0
    const end = focus.blockId === anchor.blockId ? focus.offset : goesOn() ? inlineLength(paragraph.children) : 0
    const [from, to] = [Math.min(anchor.offset, end), Math.max(anchor.offset, end)]
    const { inText, whole } = revisionsAt(document, paragraph, pending)
    const spansOf = ({ id }: WordRevision) => (inText.has(id) ? revisionSpans(paragraph, id) : [])
    const touches = (revision: WordRevision) => spansOf(revision).some(({ start, end }) => start <= to && end >= from)
    const overlaps = (revision: WordRevision) => spansOf(revision).some(({ start, end }) => start < to && end > from)
    if (active && overlaps(active)) return active
    // A caret in a change, or text chosen there, means this one, not what ends beside it or holds the paragraph.
    const meant = pending.find(overlaps)
    if (meant) return meant
    if (active && (whole.has(active.id) || touches(active))) return active
    // Whoever clicks on the last letter of a change has the caret behind it, where the next one may begin.
    const endsHere = (revision: WordRevision) =>
      spansOf(revision).some(({ start, end }) => start < from && end === from)
    return pending.find(endsHere) ?? pending.find(touches) ?? pending.find(({ id }) => whole.has(id))
  })

  const permissions = useDocxReviewPermissions(editor)
  const { mayDecideRevisions } = permissions
  const decisionsBarred = () => editor.isTextProtected.value || editor.trackingLocked.value || !mayDecideRevisions.value

  /** Where people see it: for a change in a header or footer that's the first page that has it. */
  function shownPlace({ id }: WordRevision): (RevisionPlace & { readonly pageId?: string }) | undefined {
    const { document } = editor.snapshot.value
    const place = revisionPlaces(document).get(id)
    const pages = editor.laidOutDocument.value?.pages
    const page = place?.running && pages && pageWithRunning(document, place.running, pages)
    return page ? { ...place, ...page } : place
  }
  function selectRevision(revision: WordRevision) {
    const { id, blockId: knownBlockId } = revision
    const { document } = editor.snapshot.value
    const place = shownPlace(revision)
    const paragraph = findParagraph(document, place?.blockId ?? knownBlockId ?? '')
    activeRevisionId.value = id
    shownSelection.value = undefined
    if (!paragraph) return
    const { pageId, noteBlockId } = place ?? {}
    const { start, end } = rangeIn(paragraph, revision, place)
    const { id: blockId } = paragraph
    const range = {
      anchor: { blockId, offset: start },
      focus: end > start ? endOf(paragraph, id, end) : { blockId, offset: end },
    }
    shownSelection.value = range
    editor.setEditorSelection(range)
    if (pageId !== undefined) void editor.revealRunningRevision(id, pageId, blockId)
    else if (noteBlockId === undefined) void editor.revealRange(newTextBehind(paragraph, revision) ?? range)
    else {
      const beginning = { blockId: noteBlockId, offset: 0 }
      void editor.revealRange({ anchor: beginning, focus: beginning }, blockId)
    }
  }
  /** The text that it changed, or the caret's place for what can't be selected from the body. */
  function rangeIn(paragraph: ParagraphBlock, { id }: WordRevision, place: RevisionPlace | undefined): RevisionSpan {
    const at = (offset: number) => ({ start: offset, end: offset })
    if (place?.running) return at(0)
    if (place?.referenceId !== undefined) return at(inlineOffsetOf(paragraph.children, place.referenceId) ?? 0)
    const isEnd = changesOfMark(paragraph.markRevision).some((mark) => mark.id === id)
    return revisionTextRange(paragraph, id) ?? at(isEnd ? inlineLength(paragraph.children) : 0)
  }
  /** Where the text of a change ends that goes on in the paragraphs below, with whose ends it came. */
  function endOf(paragraph: ParagraphBlock, id: string, offset: number): WordPosition {
    const paragraphs = paragraphsOf(editor.snapshot.value.document)
    let end = { blockId: paragraph.id, offset }
    const goesOn = (one: ParagraphBlock | undefined) => changesOfMark(one?.markRevision).some((mark) => mark.id === id)
    for (let index = paragraphs.indexOf(paragraph); goesOn(paragraphs[index]); index++) {
      const next = paragraphs[index + 1]
      const text = next && revisionTextRange(next, id)
      if (!next || (text ? text.start > 0 : inlineLength(next.children) > 0)) break
      end = { blockId: next.id, offset: text?.end ?? 0 }
    }
    return end
  }
  /** A new paragraph begins with the end of the one before it, which may stand on another page. */
  function newTextBehind(paragraph: ParagraphBlock, { id }: WordRevision): TextRange | undefined {
    if (revisionTextRange(paragraph, id)) return undefined
    const paragraphs = paragraphsOf(editor.snapshot.value.document)
    const next = paragraphs[paragraphs.indexOf(paragraph) + 1]
    const text = next && revisionTextRange(next, id)
    if (!text) return undefined
    return { anchor: { blockId: next.id, offset: text.start }, focus: { blockId: next.id, offset: text.end } }
  }
  /** The caret stays silent: what became of the text, and how many changes there are, is only seen. */
  function goTo(list: readonly WordRevision[], index: number) {
    const revision = list[index]!
    selectRevision(revision)
    const { document } = editor.snapshot.value
    const { label, text } = revisionSummary(document, revision, describeRevisions(document, editor.tr), editor.tr)
    const what = [label, text].filter(Boolean).join(': ')
    announce(editor.tr('docx.revisions.said', { what, number: index + 1, count: list.length }))
  }
  function shownInOrder(): readonly WordRevision[] {
    const { document } = editor.snapshot.value
    const list = inTextOrder(document, shownPendingRevisions.value)
    const places = list.map(shownPlace)
    if (!places.some((place) => place?.pageId)) return list
    const order = paragraphOrder(document)
    const ranks = new Map(list.map(({ id }, index) => [id, order.get(places[index]?.blockId ?? '') ?? order.size]))
    return list.toSorted((a, b) => ranks.get(a.id)! - ranks.get(b.id)!)
  }
  /** The first change that begins at the caret or behind it, as an index of `list`; its length when there is none. */
  function firstFromCaret(list: readonly WordRevision[]): number {
    const { document, selection } = editor.snapshot.value
    if (!selection) return 0
    const [cell] = selection.kind === 'table' ? tableSelectionParagraphs(document, selection) : []
    const { blockId, offset } = cell ? { blockId: cell.id, offset: 0 } : selection.focus
    const written = findParagraph(document, blockId)
    // A text begins behind the boxes that are bound to it, whose changes come first.
    const caret = { blockId, offset: written ? pastObjects(written, offset, -1) : offset }
    const compare = positionOrder(paragraphOrder(document))
    const startOf = (revision: WordRevision): WordPosition | undefined => {
      const place = shownPlace(revision)
      const paragraph = findParagraph(document, place?.blockId ?? '')
      return paragraph && { blockId: paragraph.id, offset: rangeIn(paragraph, revision, place).start }
    }
    const index = list.findIndex((revision) => compare(startOf(revision), caret) >= 0)
    return index < 0 ? list.length : index
  }

  async function decideRevisions(
    decision: Decision,
    revisionIds: readonly string[],
    further: readonly DocxCommand[] = [],
  ): Promise<boolean> {
    if (decisionsBarred() || revisionIds.length === 0) return false
    return editor.dispatchConfirmingUnmarked([{ type: `revision.${decision}`, revisionIds }, ...further])
  }
  /** With the other halves of moves, which are decided together. */
  function withWholeMoves(revisions: readonly WordRevision[]): readonly WordRevision[] {
    const moves = new Set(revisions.flatMap(({ move }) => move?.name ?? []))
    if (moves.size === 0) return revisions
    const chosen = new Set(revisions)
    return pendingRevisions.value.filter((one) => chosen.has(one) || (one.move && moves.has(one.move.name)))
  }

  const reviewerName = (author: string | undefined) =>
    (author && (authorNameAt(editor.snapshot.value.document.authorIdentities, author) ?? author)) ||
    editor.tr('docx.revisions.unknownReviewer')

  /** How many of which kind, by whom, and how many comments stand in the same paragraphs. */
  function describeBatch(revisions: readonly WordRevision[]): string {
    const t = (key: TextIn<'docx.trackChanges'>, values: Readonly<Record<string, unknown>>) =>
      editor.tr(`docx.trackChanges.${key}`, values)
    const number = (value: number) => editor.i18n.value.number(value)
    const kinds = (['insert', 'delete', 'format'] as const).flatMap((type) => {
      const count = revisions.filter((one) => one.type === type).length
      return count > 0 ? [t(`batch.${type}`, { count: number(count) })] : []
    })
    const { document } = editor.snapshot.value
    const places = revisionPlaces(document)
    const blockIds = new Set(revisions.flatMap(({ id }) => places.get(id)?.blockId ?? []))
    const anchors = collectCommentAnchors(document.blocks)
    const comments = document.comments.filter(({ id }) => {
      const range = anchors.get(id)?.range
      return range && (blockIds.has(range.anchor.blockId) || blockIds.has(range.focus.blockId))
    }).length
    const authors = [...new Set(revisions.map(({ author }) => reviewerName(author)))].join(', ')
    const touched = comments > 0 ? [t('batch.comments', { count: number(comments) })] : []
    return [...kinds, t('batch.authors', { authors }), ...touched].join(' · ')
  }
  /** Those that still say what they said in an earlier document: others may be writing while somebody is asked. */
  function unchanged(revisions: readonly WordRevision[], before: WordDocument): readonly WordRevision[] {
    const [was, is] = [before, editor.snapshot.value.document].map((document) => {
      const texts = new Map(document.revisions.map(({ id }) => [id, [] as string[]]))
      for (const { children } of paragraphsOf(document)) {
        walkNodes(children, (node) => {
          if (node.type === 'revision') texts.get(node.revisionId)?.push(inlineText(node.children))
        })
      }
      const described = describeRevisions(document, editor.tr)
      return (id: string) => texts.has(id) && [described.get(id), ...texts.get(id)!].join('\n')
    })
    return revisions.filter(({ id }) => is!(id) !== false && is!(id) === was!(id))
  }

  async function decideMany(
    decision: Decision,
    given: readonly WordRevision[],
    further?: readonly DocxCommand[],
  ): Promise<boolean> {
    let revisions = decisionsBarred() ? [] : withWholeMoves(permissions.decidableRevisions(given))
    const { revision, document } = editor.snapshot.value
    if (revisions.length > 1) {
      const count = editor.i18n.value.number(revisions.length)
      const title = editor.tr(`docx.trackChanges.${decision}Question`, { count })
      if (!(await editor.dialogs.confirm(describeBatch(revisions), { title }))) return false
      if (editor.snapshot.value.revision !== revision) revisions = unchanged(revisions, document)
      if (revisions.length === 0) {
        editor.showClipboardStatus(editor.tr('docx.trackChanges.batch.changed'), 'warning')
        return false
      }
    }
    return decideRevisions(
      decision,
      revisions.map(({ id }) => id),
      further,
    )
  }

  return {
    ...permissions,
    decideMany,
    decisionDenial: computed(() =>
      mayDecideRevisions.value ? undefined : editor.tr('docx.trackChanges.suggestOnlyHint'),
    ),
    revisionDisplayMode,
    revisionMarkup,
    activeRevisionId,
    markedRevisionId,
    pendingRevisions,
    shownPendingRevisions,
    revisionAtSelection,
    revisionDecisionsAvailable: computed(() => !decisionsBarred() && pendingRevisions.value.length > 0),
    reviewerName,
    selectRevision,
    activateRevision(id) {
      const isPending = pendingRevisions.value.some((revision) => revision.id === id)
      if (isPending) activeRevisionId.value = id
      const { document, selection } = editor.snapshot.value
      const isRunning = isPending && revisionPlaces(document).get(id)?.running !== undefined
      // The selection stays in the body while a header or footer is clicked.
      if (isRunning) shownSelection.value = selection ?? undefined
      else if (!isPending) shownSelection.value = undefined
    },
    navigateRevision(step) {
      const list = shownInOrder()
      if (list.length === 0) return
      // A change without a place in the text is shown without a selection.
      const isShown = isActiveShown.value || !shownSelection.value
      const index = isShown ? list.findIndex(({ id }) => id === activeRevisionId.value) : -1
      const next = index < 0 ? firstFromCaret(list) - (step > 0 ? 0 : 1) : index + step
      goTo(list, (next + list.length) % list.length)
    },
    decideRevisions,
    async decideAndMoveNext(decision) {
      const current = revisionAtSelection.value
      const before = shownInOrder()
      const ids = current ? changesByStyle(editor.snapshot.value.document, current) : []
      const index = before.findIndex(({ id }) => ids.includes(id))
      if (!current || index < 0) {
        if (before.length > 0) goTo(before, firstFromCaret(before) % before.length)
        return
      }
      if (!(await decideRevisions(decision, ids))) return
      await nextTick()
      const list = shownInOrder()
      // Others that were decided with it, such as the first half of a move, may have stood before it.
      const left = new Set(list.map(({ id }) => id))
      const next = before.slice(0, index).filter(({ id }) => left.has(id)).length
      if (list.length > 0) goTo(list, Math.min(next, list.length - 1))
    },
  }
}
