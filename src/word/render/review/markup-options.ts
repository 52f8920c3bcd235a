/** How tracked changes are marked on the pages. Each person's choice; the document only decides what is shown. */

export const markNames = [
  'none',
  'hidden',
  'colorOnly',
  'bold',
  'italic',
  'underline',
  'doubleUnderline',
  'strikethrough',
  'doubleStrikethrough',
  'caret',
  'pound',
] as const
export type MarkName = (typeof markNames)[number]

/** Colours by name. "byAuthor" gives each person one, "auto" is that of the text. */
export const markColors = {
  byAuthor: undefined,
  auto: 'currentColor',
  black: '#000000',
  blue: '#0000ff',
  turquoise: '#00b7c3',
  brightGreen: '#00b050',
  pink: '#e3008c',
  red: '#d13438',
  yellow: '#c19c00',
  darkBlue: '#00188f',
  teal: '#008272',
  green: '#107c10',
  violet: '#5c2d91',
  darkRed: '#a4262c',
  darkYellow: '#986f0b',
  gray: '#605e5c',
} as const
export type MarkColor = keyof typeof markColors

export const cellColors = {
  none: undefined,
  pink: '#fde7f3',
  lightBlue: '#deecf9',
  lightYellow: '#fff9c4',
  lightPurple: '#ece3f5',
  lightOrange: '#ffe8d1',
  lightGreen: '#dff6dd',
  gray: '#edebe9',
} as const
export type CellColor = keyof typeof cellColors

export interface RevisionMarkupOptions {
  readonly showComments: boolean
  readonly showInsertionsDeletions: boolean
  readonly showFormatting: boolean
  /** What stands beside the page: all changes, none, or those of formats and comments. */
  readonly balloons: 'balloons' | 'inline' | 'formatting'
  readonly hiddenReviewers: readonly string[]
  readonly insertionMark: MarkName
  readonly insertionColor: MarkColor
  readonly deletionMark: MarkName
  readonly deletionColor: MarkColor
  readonly changedLines: 'none' | 'left' | 'right' | 'outside'
  readonly changedLinesColor: MarkColor
  readonly movedFromMark: MarkName
  readonly movedFromColor: MarkColor
  readonly movedToMark: MarkName
  readonly movedToColor: MarkColor
  readonly insertedCellColor: CellColor
  readonly deletedCellColor: CellColor
  readonly mergedCellColor: CellColor
  readonly splitCellColor: CellColor
  readonly formattingMark: MarkName
  readonly formattingColor: MarkColor
  /** 1 to 6. */
  readonly balloonWidthIn: number
  readonly balloonUnit: 'in' | 'cm'
  readonly balloonMargin: 'right' | 'left'
  readonly showConnectingLines: boolean
  readonly trackingScope: 'everyone' | 'mine'
  readonly personalTrackingEnabled: boolean
  readonly reviewingPane: 'vertical' | 'horizontal'
  readonly printMarkup: boolean
  readonly userName: string
  readonly userInitials: string
}

/**
 * A function rather than a constant, so each caller gets a new object with a hiddenReviewers list
 * of its own. normalizeRevisionMarkup walks the keys of this object, so a field that is left out
 * here would also be lost from stored options.
 */
export const defaultRevisionMarkup = (): RevisionMarkupOptions => ({
  showComments: true,
  showInsertionsDeletions: true,
  showFormatting: true,
  balloons: 'formatting',
  hiddenReviewers: [],
  insertionMark: 'underline',
  insertionColor: 'byAuthor',
  deletionMark: 'strikethrough',
  deletionColor: 'byAuthor',
  changedLines: 'outside',
  changedLinesColor: 'auto',
  movedFromMark: 'doubleStrikethrough',
  movedFromColor: 'green',
  movedToMark: 'doubleUnderline',
  movedToColor: 'green',
  insertedCellColor: 'lightBlue',
  deletedCellColor: 'pink',
  mergedCellColor: 'lightYellow',
  splitCellColor: 'lightOrange',
  formattingMark: 'none',
  formattingColor: 'byAuthor',
  balloonWidthIn: 3.7,
  balloonUnit: 'in',
  balloonMargin: 'right',
  showConnectingLines: true,
  trackingScope: 'everyone',
  personalTrackingEnabled: true,
  reviewingPane: 'vertical',
  printMarkup: true,
  userName: '',
  userInitials: '',
})

/**
 * Both lists come from the keys of their tables, so a colour added to a table is accepted from
 * storage without a change here.
 */
const colorNames = Object.keys(markColors)
const cellColorNames = Object.keys(cellColors)

/**
 * Fields with a closed set of words that no ending of their name gives away. A new field of this
 * sort must be listed here as well as in the interface, or normalizeRevisionMarkup takes it for
 * free text and accepts any string.
 */
const CHOICES: Readonly<Record<string, readonly string[]>> = {
  balloons: ['balloons', 'inline', 'formatting'],
  changedLines: ['none', 'left', 'right', 'outside'],
  balloonUnit: ['in', 'cm'],
  balloonMargin: ['right', 'left'],
  trackingScope: ['everyone', 'mine'],
  reviewingPane: ['vertical', 'horizontal'],
}

/**
 * The longer ending has to be tested first: "insertedCellColor" also ends in "Color", and its
 * default "lightBlue" is a key of cellColors but not of markColors. Undefined means that the field
 * has no fixed choices.
 */
const choicesOf = (key: string): readonly string[] | undefined =>
  CHOICES[key] ??
  (key.endsWith('Mark')
    ? markNames
    : key.endsWith('CellColor')
      ? cellColorNames
      : key.endsWith('Color')
        ? colorNames
        : undefined)

/**
 * Longest lengths of free texts, counted as slice counts them: initials of twelve letters keep the
 * first nine. A text field without an entry is kept whole, because slice with an undefined end
 * runs to the end.
 */
const LONGEST: Readonly<Record<string, number>> = { userName: 255, userInitials: 9 }

/** Complete options out of whatever was stored; each field that isn't valid takes its default. */
export function normalizeRevisionMarkup(value: unknown): RevisionMarkupOptions {
  // A fresh copy that is filled in place and returned. Since the loop goes over the keys of the
  // defaults, unknown keys in the stored value are dropped and missing ones keep their default.
  const defaults: Record<string, unknown> = { ...defaultRevisionMarkup() }
  if (typeof value !== 'object' || value === null) return defaults as unknown as RevisionMarkupOptions
  const given = value as Readonly<Record<string, unknown>>
  for (const [key, fallback] of Object.entries(defaults)) {
    const choices = choicesOf(key)
    const found = given[key]
    // The type of the default picks out the yes-or-no fields, two fields go by name, then come
    // those with fixed choices, and what remains is text. In hiddenReviewers, entries that aren't
    // strings are left out and the rest of the list is kept.
    if (typeof fallback === 'boolean') defaults[key] = typeof found === 'boolean' ? found : fallback
    else if (key === 'hiddenReviewers')
      defaults[key] = Array.isArray(found) ? found.filter((name) => typeof name === 'string') : fallback
    else if (key === 'balloonWidthIn') {
      // Kept to hundredths: 2.456 becomes 245.6, then 246, then 2.46. The range is tested on the
      // number before rounding, so 6.004 falls back to the default although it would round to 6. A
      // missing field gives NaN, which fails both comparisons.
      const width = Math.round(Number(found) * 100) / 100
      defaults[key] = found !== null && Number(found) >= 1 && Number(found) <= 6 ? width : fallback
    } else if (choices) defaults[key] = choices.includes(found as string) ? found : fallback
    else defaults[key] = typeof found === 'string' ? found.slice(0, LONGEST[key]) : fallback
  }
  return defaults as unknown as RevisionMarkupOptions
}
