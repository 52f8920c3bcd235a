/*
 * Decides whether a tracked change is seen, and with which mark and colour. A node is first
 * reduced to one of five kinds; the view, the shown categories, the hidden reviewers and the
 * balloons are then asked in that order, and the first that settles the matter ends the search. A
 * change that passes them all takes its mark and colour from the preferences, where a colour may
 * in turn depend on the author.
 */
import type { RevisionNode } from '@/word/model'
import { personColor } from '@/ui/base'
import {
  defaultRevisionMarkup,
  type MarkColor,
  markColors,
  type MarkName,
  type RevisionMarkupOptions,
} from './markup-options'

export interface ReviewDisplayContext {
  readonly preferences: RevisionMarkupOptions
  /** Names of authors to CSS colours; others get one by their name. */
  readonly authorColors: ReadonlyMap<string, string>
  readonly commentColors?: Readonly<Record<string, string>>
}

export const defaultReviewDisplay: ReviewDisplayContext = {
  preferences: defaultRevisionMarkup(),
  authorColors: new Map(),
}

export type RevisionKind = 'insert' | 'delete' | 'moveFrom' | 'moveTo' | 'format'

export interface RevisionVisibility {
  readonly visible: boolean
  readonly mark: MarkName | null
  readonly color?: string
  /** What stood there before a change of format is shown. */
  readonly previous?: boolean
}

/**
 * A move is a deletion at the old place and an insertion at the new one, so changeType tells its
 * two ends apart. A change of format stays one even when move is set.
 */
export function revisionKind({ changeType, move }: Pick<RevisionNode, 'changeType' | 'move'>): RevisionKind {
  if (!move || changeType === 'format') return changeType
  return changeType === 'delete' ? 'moveFrom' : 'moveTo'
}

/** Whether changes of a person are marked at all. */
export function isRevisionAuthorShown(
  { hiddenReviewers, showFormatting, showInsertionsDeletions }: RevisionMarkupOptions,
  author: string | undefined,
  category: 'insertDelete' | 'format',
): boolean {
  const isCategoryShown = category === 'format' ? showFormatting : showInsertionsDeletions
  // A change without an author, or with an empty name, can't be hidden by reviewer; it depends on
  // its category alone.
  return isCategoryShown && !(author && hiddenReviewers.includes(author))
}

export function reviewColor(
  name: MarkColor,
  author: string | undefined,
  { authorColors }: ReviewDisplayContext,
): string {
  // Of the colour names only "byAuthor" has no value, so the author matters just there: "red"
  // gives #d13438 for everyone. A missing author is looked up as the empty name.
  return markColors[name] ?? authorColors.get(author ?? '') ?? personColor(author ?? '')
}

/** Changes are marked in the text, with those that were deleted or without. */
export const isMarkedView = (view: string): boolean => view === 'all' || view === 'markup'

/**
 * Ties each kind to its two fields in the preferences. The constant types let revisionVisibility
 * read a mark and a colour through these keys without a cast.
 */
const MARKS = {
  insert: ['insertionMark', 'insertionColor'],
  delete: ['deletionMark', 'deletionColor'],
  moveFrom: ['movedFromMark', 'movedFromColor'],
  moveTo: ['movedToMark', 'movedToColor'],
  format: ['formattingMark', 'formattingColor'],
} as const

/** Whether a tracked change is seen, and how it is marked. */
export function revisionVisibility(
  kind: RevisionKind,
  author: string | undefined,
  view: string,
  context: ReviewDisplayContext,
): RevisionVisibility {
  const isRemoval = kind === 'delete' || kind === 'moveFrom'
  // The state before the changes: inserted text and the new place of a move are gone, removed text
  // stands unmarked. Preferences and hidden reviewers have no say here.
  if (view === 'original') {
    if (kind === 'insert' || kind === 'moveTo') return { visible: false, mark: null }
    return { visible: true, mark: null, ...(kind === 'format' && { previous: true }) }
  }
  // The state with the changes accepted. It also holds for changes that aren't to be marked, so a
  // deletion by a hidden reviewer disappears from the text instead of standing there unmarked.
  const neutral = { visible: !isRemoval, mark: null }
  const { preferences } = context
  const category = kind === 'format' ? 'format' : 'insertDelete'
  if (!isMarkedView(view) || !isRevisionAuthorShown(preferences, author, category)) return neutral
  if (isRemoval && preferences.balloons === 'balloons') return { visible: false, mark: null }
  const [markKey, colorKey] = MARKS[kind]
  const mark = preferences[markKey]
  // "none" leaves the text in place without a mark, even deleted text, while "hidden" takes it
  // out, even inserted text.
  if (mark === 'none') return { visible: true, mark: null }
  if (mark === 'hidden') return { visible: false, mark: null }
  return { visible: true, mark, color: reviewColor(preferences[colorKey], author, context) }
}
