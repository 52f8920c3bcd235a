/** A text as it came from a file, with what is needed to write it back the same way. */
export interface DecodedText {
  /** Without the mark. */
  readonly text: string
  /** Lower-case name, such as "utf-8" or "gb18030". */
  readonly encoding: string
  readonly hasByteOrderMark: boolean
}
