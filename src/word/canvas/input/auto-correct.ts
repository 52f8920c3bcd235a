/** What a typed ending becomes when a space follows. The first match wins. */
const REPLACEMENTS: readonly (readonly [typed: string, symbol: string])[] = [
  ['(c)', '©'],
  ['(r)', '®'],
  ['(tm)', '™'],
  ['--', '—'],
]

export function autoCorrection(before: string): { readonly length: number; readonly symbol: string } | undefined {
  const text = before.slice(-8).toLocaleLowerCase()
  const found = REPLACEMENTS.find(([typed]) => text.endsWith(typed))
  return found && { length: found[0].length, symbol: found[1] }
}

const OPENS_AFTER = /(^|[\s([{\u2014-])$/

/** Straight quotation marks as printers set them; other text as it is. */
export function smartQuote(text: string, before: string): string {
  const opens = OPENS_AFTER.test(before)
  if (text === '"') return opens ? '\u201C' : '\u201D'
  if (text === "'") return opens ? '\u2018' : '\u2019'
  return text
}

/** A marker alone at the beginning of a paragraph, with a space after it, begins a list. */
export const typedListMarkers: Readonly<Record<string, string>> = {
  '*': 'preset-bullet-filled',
  '+': 'preset-bullet-filled',
  '-': 'preset-bullet-dash',
  '1)': 'preset-number-decimal-paren',
  '1.': 'preset-number-decimal-dot',
  'a.': 'preset-number-lower-letter',
  'A.': 'preset-number-upper-letter',
  'i.': 'preset-number-lower-roman',
  'I.': 'preset-number-upper-roman',
}
