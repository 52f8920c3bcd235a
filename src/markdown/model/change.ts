import type { MarkdownAction } from './actions'
import type { LineBreak } from './line-breaks'
import type { MarkdownSelection, SourceRange } from './source-range'

/** A document at one moment. */
export interface MarkdownSnapshot {
  /** The whole text, put together when it is first read: not for every letter that is typed. */
  readonly content: string
  readonly revision: number
  readonly documentId: string
  /** Of `content`, in UTF-16 units. */
  readonly length: number
  readonly lineBreak: LineBreak
}

/** What one action did. */
export interface MarkdownChange {
  readonly action: MarkdownAction
  /** The replaced range, in the text before this action. */
  readonly rangeBefore: SourceRange
  /** Where the new text lies, in the text after it. */
  readonly rangeAfter: SourceRange
  readonly insertedText: string
  readonly deletedText: string
}

export type ChangeOrigin = 'user' | 'ai' | 'api'

export interface ApplyOptions {
  /** Nothing before this can be undone any more, nor it itself. */
  readonly beginsHistory?: boolean
  /** The selection before the edit. */
  readonly selection?: Partial<MarkdownSelection>
  /** Answers what would happen, and changes nothing. */
  readonly dryRun?: boolean
  readonly expectedRevision?: number | null
  readonly origin?: ChangeOrigin
  /** Belongs to the step before: one undo takes back both. `false` is a step of its own; by default, typing goes on. */
  readonly continuesStep?: boolean
  /** When somebody typed it, as `Date.now` counts; typing on without a pause is one step. The present time by default. */
  readonly time?: number
  /** A person is typing meanwhile: undoing takes that back first, if this changes other places. */
  readonly isBesideTyping?: boolean
}

export interface ApplyAnswer {
  readonly document: MarkdownSnapshot
  readonly changes: readonly MarkdownChange[]
  readonly selection: MarkdownSelection
}
