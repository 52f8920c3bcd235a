import type { PdfTextItem } from './text-blocks'

/** Many papers write a letter and the mark above or below it as two signs. */
export const loneMarks: Readonly<Record<string, string>> = {
  '\u0300': '`',
  '\u0301': '´',
  '\u0302': 'ˆ',
  '\u0303': '˜',
  '\u0304': '¯',
  '\u0306': '˘',
  '\u0307': '˙',
  '\u0308': '¨',
  '\u030a': '˚',
  '\u030b': '˝',
  '\u030c': 'ˇ',
  '\u0327': '¸',
  '\u0328': '˛',
}
/** Letters without the dot that gives way to a mark. */
export const dotless: Readonly<Record<string, string>> = { i: 'ı', j: 'ȷ' }

/** Those that hardly stand for anything else, in front of their letter. Behind a space only capitals surely begin a word. */
const above = /(?<=\p{L})([¨ˆ˜˚˝])(\p{Ll})|(?<!\S)([¨˚])(\p{Lu})/gu
const below = /(\p{L})(¸)/gu
const marks = new Map(Object.entries(loneMarks).map(([mark, lone]) => [lone, mark]))

function joined(all: string, lone: string, letter: string): string {
  const dotted = Object.keys(dotless).find((name) => dotless[name] === letter) ?? letter
  const whole = (dotted + marks.get(lone)!).normalize('NFC')
  return whole.length === 1 ? whole : all
}

/** Some programs draw Arabic vowels so far from their letter that the renderer sees a gap. */
const gapBeforeVowel = /(?<=\p{Script=Arabic}) (?=[\u064B-\u0652\u0670])/gu

/** Text as others can read it: letters together with the marks that surely belong to them. */
const withWholeLetters = (text: string): string =>
  text
    .replaceAll(above, (all: string, lone = '', letter = '', first = '', capital = '') =>
      joined(all, lone || first, letter || capital),
    )
    .replaceAll(below, (all: string, letter: string, lone: string) => joined(all, lone, letter))
    .replaceAll(gapBeforeVowel, '')

/** A mark that is drawn over the letter behind it ends one piece of text, and the letter begins the next. */
function joinPieces<Item extends PdfTextItem>(before: Item, after: Item): readonly [Item, Item] | undefined {
  const [lone, letter] = [before.str.at(-1) ?? '', after.str[0] ?? '']
  if (before.hasEOL || !marks.has(lone) || !/\p{L}/u.test(letter)) return undefined
  const whole = joined('', lone, letter)
  const [a = 1, b = 0, , , x = 0, y = 0] = before.transform
  const size = Math.hypot(a, b) || 1
  const [across, down] = [after.transform[4]! - x, after.transform[5]! - y]
  const width = (across * a + down * b) / size
  const isOverLetter =
    width >= 0 && before.width - width > 0.1 * size && Math.abs(down * a - across * b) < 0.1 * size ** 2
  if (!whole || !isOverLetter) return undefined
  return [
    { ...before, str: before.str.slice(0, -1), width },
    { ...after, str: whole + after.str.slice(1) },
  ]
}

/** Pieces of text with whole letters, in one piece or between two. */
export function joinLoneMarks<Item extends PdfTextItem>(items: readonly Item[]): Item[] {
  const result = items.map((item) => ({ ...item, str: withWholeLetters(item.str) }))
  for (const [index, item] of result.entries()) {
    const next = result[index + 1]
    const pieces = next && joinPieces(item, next)
    if (pieces) result.splice(index, 2, ...pieces)
  }
  return result
}
