/** A place in the text: a paragraph and the offset units before it. */
export interface WordPosition {
  readonly blockId: string
  readonly offset: number
  /**
   * Breaks of pages and columns take no room in offsets: how many of those at this place stand before it. Unless given, it
   * is the beginning of the text that follows them.
   */
  readonly breaks?: number
  /** Where a content control ends: the place is behind it. Unless given, what is typed there goes on in the control. */
  readonly isBehindControl?: true
  /** Where a content control begins: the place is in it. Unless given, what is typed there stands before it. */
  readonly isInControl?: true
}

/** Two places in any order. */
export interface TextRange {
  readonly anchor: WordPosition
  readonly focus: WordPosition
}

export interface WordSelection extends TextRange {
  /** "text" when absent. The anchor of a table selection names the table. */
  readonly kind?: 'text' | 'table' | 'object'
  /** The selected objects, or the selected table, rows and cells. */
  readonly objectIds?: readonly string[]
}
