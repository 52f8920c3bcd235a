export interface PptxThemeFont {
  readonly latin?: string
  readonly ea?: string
  readonly cs?: string
  /** Typefaces by script, such as "Hans". */
  readonly scripts?: Readonly<Record<string, string>>
}

export interface PptxTheme {
  readonly name?: string
  /** Hexadecimal colours by scheme name: "accent1", and those that the colour map gives, such as "tx1". */
  readonly colors: Readonly<Record<string, string>>
  readonly majorFont?: PptxThemeFont
  readonly minorFont?: PptxThemeFont
  /** The markup of the theme's fills, lines and effects. */
  readonly formatScheme?: string
}
