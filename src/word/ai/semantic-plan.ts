import type { AiCommandInput } from '@/core/ai'
import type { DocxCommand, WordDocument } from '@/word/model'

type Fields = Readonly<Record<string, unknown>>

/** What a command comes to that says what it wants rather than how: the changes, and what to tell of them. */
export interface SemanticPlan {
  readonly commands: readonly DocxCommand[]
  readonly result: Fields
  /** Adds to the result what only the changed document tells. */
  readonly finalize?: (document: WordDocument) => Fields
}

/** Reads the document and changes nothing. */
export type SemanticPlanner = (document: WordDocument, command: AiCommandInput) => SemanticPlan | Promise<SemanticPlan>

export interface SkippedPlace {
  readonly blockId: string
  readonly start: number
  readonly text: string
  readonly reason: string
}

const MOST_SKIPPED = 50

/** Places that a change has left alone, and how many there were. */
export const skippedFields = (skipped: readonly SkippedPlace[]): Fields =>
  skipped.length > 0 ? { skipped: skipped.slice(0, MOST_SKIPPED), skippedTotal: skipped.length } : {}
