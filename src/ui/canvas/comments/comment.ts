import type { MentionRange } from './rich-text'
import type { CommentParagraph } from './rich-text'

/** A comment, or an answer to one. A thread is its first comment followed by the answers. */
export interface CommentItem {
  readonly id: string
  /** The first comment of the thread; absent for that one itself. */
  readonly parentId?: string
  readonly text: string
  readonly richText?: readonly CommentParagraph[]
  /** Resolved; what counts is the thread's first comment. */
  readonly done?: boolean
  /** Only an explicit false forbids. */
  readonly canEdit?: boolean
  readonly canDelete?: boolean
  /** Of the thread: its first comment says it. */
  readonly canReply?: boolean
  readonly canResolve?: boolean
  readonly authorId?: string
  readonly authorName?: string
  readonly initials?: string
  readonly authorAvatarUrl?: string
  /** A CSS colour, where the document gives its authors some. Otherwise it follows from their name. */
  readonly authorColor?: string
  /** "agent" for a connected application. */
  readonly authorKind?: string
  /** ISO 8601. */
  readonly date?: string
  readonly mentions?: readonly MentionRange[]
  readonly assignees?: readonly { readonly id?: string; readonly label: string }[]
  readonly unread?: boolean
  /** Anything but "valid" says that the commented place is gone. */
  readonly anchorStatus?: string
  readonly suggestion?: CommentSuggestion
}

/** A change that the comment proposes. */
export interface CommentSuggestion {
  /** A line for each part. */
  readonly summary: string
  readonly status: 'pending' | 'applied' | 'rejected'
  readonly canApply?: boolean
  readonly canReject?: boolean
  readonly canReopen?: boolean
  readonly canUndo?: boolean
}
export type SuggestionAction = 'apply' | 'reject' | 'reopen' | 'undo'

/** A choice that belongs to a new comment, such as its category. */
export interface ComposerField {
  readonly id: string
  readonly label: string
  readonly options: readonly { readonly value: string; readonly label: string; readonly disabled?: boolean }[]
  readonly placeholder?: string
}

/** What somebody wrote. */
export interface CommentDraft {
  readonly text: string
  readonly richText?: readonly CommentParagraph[]
  readonly mentions?: readonly MentionRange[]
}

/** The first comment of the thread that an item belongs to. */
export function threadRootOf<Item extends Pick<CommentItem, 'id' | 'parentId'>>(
  item: Item,
  items: readonly Item[],
): Item | undefined {
  const seen = new Set<string>()
  let root: Item | undefined = item
  while (root?.parentId !== undefined && !seen.has(root.id)) {
    seen.add(root.id)
    const { parentId }: Item = root
    root = items.find(({ id }) => id === parentId)
  }
  return root?.parentId === undefined ? root : undefined
}
