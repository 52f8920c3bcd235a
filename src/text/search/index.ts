const [apostrophes, quotationMarks] = [`['\u2018\u2019]`, `["\u201c\u201d\u201e]`]

/**
 * The pattern that finds words as they stand, for all searches. Editors set straight marks as printers do while one writes:
 * who looks for a word types the straight one again.
 */
export const patternOfWords = (words: string): string =>
  words
    .replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')
    .replace(/['\u2018\u2019]/g, apostrophes)
    .replace(/["\u201c\u201d\u201e]/g, quotationMarks)
