/*
 * Sums up, for each heading of an outline, what a review policy lets people do with the paragraphs
 * below it. The policy is first resolved to the strongest access of each paragraph, and then each
 * heading's stretch of paragraphs is tallied by the three kinds that an outline shows. The dot and
 * the text are both drawn from that tally, so they depend on the counts and not on the policy.
 */
import type { TextKey } from '@/ui/base'
import { paragraphsOf, resolveReviewZones, type ReviewAccess, type ReviewPolicy, type WordDocument } from '@/word/model'

/** What may be done with a paragraph, as an outline says it. */
export type SeenAccess = 'edit' | 'comment' | 'readonly'

export interface HeadingAccess {
  readonly access: SeenAccess | 'mixed'
  /** Paragraphs under the heading, its own included. */
  readonly counts: Readonly<Record<SeenAccess, number>>
}

const KINDS = ['edit', 'comment', 'readonly'] as const
/**
 * Ordered from weakest to strongest; the index decides which range wins where several cover one
 * paragraph.
 */
const RANKS: readonly ReviewAccess[] = ['comment', 'resolve', 'suggest', 'edit']
const SEEN: Readonly<Record<ReviewAccess, SeenAccess>> = {
  comment: 'comment',
  resolve: 'readonly',
  suggest: 'edit',
  edit: 'edit',
}

interface Heading {
  readonly id: string
  readonly blockId: string
  readonly level: number
}

/** What a review allows under each heading, up to the next one of its level or above. */
export function accessByHeading(
  document: WordDocument,
  headings: readonly Heading[],
  policy: ReviewPolicy,
): ReadonlyMap<string, HeadingAccess> {
  const access = new Map<string, ReviewAccess>()
  const partly = new Set<string>()
  for (const range of resolveReviewZones(policy, document).ranges) {
    if (range.textRange) partly.add(range.textRange.blockId)
    for (const id of range.blockIds ?? []) {
      const known = access.get(id)
      // The order of the ranges doesn't matter: a paragraph under both "comment" and "suggest"
      // ends as "suggest".
      if (!known || RANKS.indexOf(known) < RANKS.indexOf(range.access)) access.set(id, range.access)
    }
  }
  const paragraphs = paragraphsOf(document)
  const places = new Map(paragraphs.map(({ id }, index) => [id, index]))
  const found = new Map<string, HeadingAccess>()
  for (const [index, { id, blockId, level }] of headings.entries()) {
    const start = places.get(blockId)
    if (start === undefined) continue
    const next = headings.slice(index + 1).find((one) => one.level <= level)
    const counts = { edit: 0, comment: 0, readonly: 0 }
    // Without a next heading the end is undefined, and the slice runs to the last paragraph.
    // Paragraphs under a subheading count for its parent too.
    for (const { id: paragraphId } of paragraphs.slice(start, next && places.get(next.blockId))) {
      const given = access.get(paragraphId)
      const seen = given ? SEEN[given] : 'readonly'
      counts[seen]++
      // A paragraph with a range inside it counts twice, as its own kind and as read-only, so the
      // sum can exceed the number of paragraphs and the heading turns "mixed".
      if (partly.has(paragraphId) && seen !== 'readonly') counts.readonly++
    }
    const present = KINDS.filter((kind) => counts[kind] > 0)
    found.set(id, { access: present.length > 1 ? 'mixed' : (present[0] ?? 'readonly'), counts })
  }
  return found
}

const COLORS: Readonly<Record<SeenAccess, string>> = { edit: '#047857', comment: '#1d4ed8', readonly: '#64748b' }

/** The background of the dot that tells it: one part for each kind. */
export function accessDot({ counts }: HeadingAccess): string {
  const present = KINDS.filter((kind) => counts[kind] > 0)
  // Each kind gets an equal part whatever its count. Two kinds give "0% 50%" and "50% 100%"; the
  // shared position makes a hard edge instead of a blend.
  const stops = (present.length ? present : (['readonly'] as const)).map((kind, index, all) => {
    const at = (place: number) => `${(100 * place) / all.length}%`
    return `${COLORS[kind]} ${at(index)} ${at(index + 1)}`
  })
  return `linear-gradient(90deg, ${stops.join(', ')})`
}

type Translate = (key: TextKey, parameters?: Readonly<Record<string, unknown>>) => string

export function accessText({ access, counts }: HeadingAccess, tr: Translate): string {
  if (access !== 'mixed') return tr(`docx.zones.${access}`)
  const parts = KINDS.filter((kind) => counts[kind] > 0).map((kind) => {
    const count = counts[kind]
    return `${tr(`docx.zones.${kind}`)} · ${tr(`docx.zones.${count === 1 ? 'paragraph' : 'paragraphs'}`, { count })}`
  })
  return `${tr('docx.zones.mixed')}：${parts.join('；')}`
}
