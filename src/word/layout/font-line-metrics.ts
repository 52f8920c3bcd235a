/**
 * The height of one line of a loaded face, set solid, as a multiple of the font size; nothing when the face isn't known.
 * `family` is a family key. A new function means that fonts have changed: layout compares providers by identity.
 */
export interface FontLineMetrics {
  (family: string, weight: 400 | 700, italic: boolean): number | undefined
  /** The family that has an ideograph which the face itself lacks, where the fonts at hand tell. */
  readonly alternate?: (family: string, weight: 400 | 700, italic: boolean, character: string) => string | undefined
}
