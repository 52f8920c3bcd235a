import { computed, type ComputedRef } from 'vue'
import { paragraphsOf, resolveReviewZones, type ReviewPolicy, type WordDocument, type WordRevision } from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { revisionPlaces, revisionsAt } from './revision-places'

/** What a host's rules for the review leave to this person. Without rules everything is free. */
export interface DocxReviewPermissions {
  readonly reviewPolicyInForce: ComputedRef<ReviewPolicy | undefined>
  /** Everything that is changed is a tracked change, whatever the document says. */
  readonly isTrackingRequired: ComputedRef<boolean>
  /** Whether this person may decide any tracked change; those who only suggest may not. */
  readonly mayDecideRevisions: ComputedRef<boolean>
  decidableRevisions(revisions: readonly WordRevision[]): readonly WordRevision[]
}

/** Paragraphs in which tracked changes may be decided. To be allowed to suggest there forbids it. */
function decidableParagraphs({ ranges }: ReviewPolicy): ReadonlySet<string> {
  const idsOf = (...levels: readonly string[]) =>
    ranges.flatMap(({ access, blockIds = [], textRange }) => (!textRange && levels.includes(access) ? blockIds : []))
  const suggested = new Set(idsOf('suggest'))
  return new Set([...idsOf('resolve').filter((id) => !suggested.has(id)), ...idsOf('edit')])
}

/** Those changes that lie wholly in such paragraphs, moves with both their halves. Headers and notes belong to nobody's range. */
export function decidableByPolicy(
  document: WordDocument,
  policy: ReviewPolicy,
  revisions: readonly WordRevision[],
): readonly WordRevision[] {
  const allowed = decidableParagraphs(policy)
  const moves = new Set(revisions.flatMap(({ move }) => move?.name ?? []))
  const halves = document.revisions.filter(({ move }) => move && moves.has(move.name))
  const barred = new Set<string>()
  for (const paragraph of paragraphsOf(document)) {
    if (allowed.has(paragraph.id)) continue
    const { inText, whole } = revisionsAt(document, paragraph, [...revisions, ...halves])
    for (const id of [...inText, ...whole]) barred.add(id)
  }
  const places = revisionPlaces(document)
  const isFree = ({ id }: WordRevision) => {
    const place = places.get(id)
    return place && !place.running && place.referenceId === undefined && !barred.has(id)
  }
  const heldMoves = new Set(halves.filter((one) => !isFree(one)).map(({ move }) => move!.name))
  return revisions.filter((one) => isFree(one) && !(one.move && heldMoves.has(one.move.name)))
}

export function useDocxReviewPermissions(
  editor: Pick<DocxEditorController, 'controller' | 'props' | 'snapshot' | 'readonlySurface'>,
): DocxReviewPermissions {
  const reviewPolicyInForce = computed(() => {
    const { zones, reviewPolicy } = editor.props
    // Its ranges move with the text.
    const { document } = editor.snapshot.value
    const policy = zones || reviewPolicy ? editor.controller.getReviewPolicy() : undefined
    return policy && resolveReviewZones(policy, document)
  })
  return {
    reviewPolicyInForce,
    isTrackingRequired: computed(() => reviewPolicyInForce.value !== undefined && !editor.readonlySurface.value),
    mayDecideRevisions: computed(() => {
      const { value: policy } = reviewPolicyInForce
      return !policy || decidableParagraphs(policy).size > 0
    }),
    decidableRevisions(revisions) {
      const { value: policy } = reviewPolicyInForce
      return policy ? decidableByPolicy(editor.snapshot.value.document, policy, revisions) : revisions
    },
  }
}
