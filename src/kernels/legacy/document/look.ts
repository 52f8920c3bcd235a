/** What a file's numbers for fonts and colours mean. */
export interface Fonts {
  /** As the value of an attribute. */
  nameOf(number: number | undefined): string | undefined
}

export interface Colors {
  /** Six digits; nothing for the automatic colour. */
  hex(number: number | undefined): string | undefined
}
