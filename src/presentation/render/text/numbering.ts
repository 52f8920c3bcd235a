/*
 * Turns the list settings of a text's paragraphs into printed labels such as "3." or "(b)".
 * Paragraphs are walked in document order, because each number depends on the counters that
 * earlier ones left in a shared map. Entries for ended lists are dropped first, then the next
 * number is stored and formatted by its scheme. The map lives for one call of autoNumberLabels, so
 * counts don't carry over to another text.
 */
import { romanNumeral } from '@/text/numerals'
import type { PptxParagraph } from '../../model'

/** A, B … Z, AA, AB. */
export function alphaNumeral(number: number): string {
  let rest = Math.max(1, Math.trunc(number))
  let letters = ''
  while (rest > 0) {
    // There is no digit for zero, so one is taken off before each division: 28 becomes 27, giving
    // B and a rest of 1, which becomes 0 and gives A, so "AB".
    rest -= 1
    letters = String.fromCodePoint(65 + (rest % 26)) + letters
    rest = Math.floor(rest / 26)
  }
  return letters
}

export function formatAutoNumber(number: number, scheme: string): string {
  const name = scheme.toLowerCase()
  const roman = () => romanNumeral(Math.max(1, Math.trunc(number)))
  // Schemes are matched by parts of their name: "alphaLcParenR" turns 3 into "c)". An unknown one
  // gets digits and a full stop.
  const numeral = name.includes('alphauc')
    ? alphaNumeral(number)
    : name.includes('alphalc')
      ? alphaNumeral(number).toLowerCase()
      : name.includes('romanuc')
        ? roman()
        : name.includes('romanlc')
          ? roman().toLowerCase()
          : String(number)
  if (name.includes('plain')) return numeral
  if (name.includes('parenboth')) return `(${numeral})`
  if (name.includes('parenr')) return `${numeral})`
  return numeral + (name.includes('minus') ? '-' : '.')
}

/** The last number by level and scheme. */
export type NumberCounters = Map<string, number>

export function nextAutoNumberLabel(
  { autoNumber, autoNumberStart, level = 0 }: Pick<PptxParagraph, 'autoNumber' | 'autoNumberStart' | 'level'>,
  counters: NumberCounters,
): string | undefined {
  if (!autoNumber) return undefined
  const key = `${level}:${autoNumber}`
  // A given start beats the count and is stored, so a following paragraph without one gets start +
  // 1.
  const number = autoNumberStart ?? (counters.get(key) ?? 0) + 1
  counters.set(key, number)
  return formatAutoNumber(number, autoNumber)
}

/** Paragraphs without content show neither bullet nor number. */
export const showsBullet = ({ bullet, runs }: Pick<PptxParagraph, 'bullet' | 'runs'>): boolean =>
  bullet === true && runs.some(({ text, math }) => text !== '' || math !== undefined)

/**
 * The numbers of a text's paragraphs. A start given for the first of a list counts on: paragraphs that repeat it
 * continue instead of beginning anew.
 */
export function autoNumberLabels(paragraphs: readonly PptxParagraph[]): (string | undefined)[] {
  const counters: NumberCounters = new Map()
  return paragraphs.map((paragraph, i) => {
    if (!showsBullet(paragraph)) {
      if (paragraph.runs.some(({ text }) => text !== '')) forget(counters, paragraph.level ?? 0)
      return undefined
    }
    const { level = 0, autoNumber, autoNumberStart } = paragraph
    forget(counters, level + 1)
    // Deeper items are skipped, so a sublist doesn't interrupt its parent list.
    const before = paragraphs.slice(0, i).findLast((one) => (one.level ?? 0) <= level && showsBullet(one))
    const isContinued =
      before !== undefined &&
      (before.level ?? 0) === level &&
      before.autoNumber === autoNumber &&
      before.autoNumberStart === autoNumberStart &&
      counters.has(`${level}:${autoNumber}`)
    // Leaving out the start lets the counter run: three paragraphs that each start at 5 become 5,
    // 6, 7.
    return nextAutoNumberLabel(isContinued ? { level, autoNumber } : paragraph, counters)
  })
}

/** Lists begin anew after text of a higher level. */
function forget(counters: NumberCounters, fromLevel: number): void {
  for (const key of counters.keys()) if (Number.parseInt(key, 10) >= fromLevel) counters.delete(key)
}
