import type { PictureNode } from '@/word/model'

/** What a comparison looks at. What it leaves out is taken from the revised document without a mark. */
export interface ComparisonScope {
  /** Shows a paragraph that stands elsewhere now as moved. */
  readonly moves: boolean
  /** Keeps comments, those that only the original has included. */
  readonly comments: boolean
  readonly formatting: boolean
  readonly caseChanges: boolean
  readonly whiteSpace: boolean
  readonly tables: boolean
  readonly headersFooters: boolean
  readonly footnotesEndnotes: boolean
  readonly textBoxes: boolean
  readonly fields: boolean
}

export const wholeScope: ComparisonScope = {
  moves: true,
  comments: true,
  formatting: true,
  caseChanges: true,
  whiteSpace: true,
  tables: true,
  headersFooters: true,
  footnotesEndnotes: true,
  textBoxes: true,
  fields: true,
}

export interface ComparisonOptions {
  /** To whom deletions are ascribed. */
  readonly originalAuthor?: string
  /** To whom insertions and changes of format are ascribed. */
  readonly revisedAuthor?: string
  /** When all changes were made, in ISO 8601. */
  readonly date?: string
  /** The least that is marked when something in it differs; words when absent. */
  readonly granularity?: 'word' | 'character' | 'paragraph'
  /** Everything that isn't named is compared. */
  readonly comparisonScope?: Partial<ComparisonScope>
  /** Equal for pictures that show the same, whatever their files call them. All count as the same when absent. */
  readonly pictureKey?: (picture: PictureNode) => string
}
