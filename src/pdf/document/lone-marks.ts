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

/** Text as others can read it: letters together with the marks that surely belong to them. */
export const withWholeLetters = (text: string): string =>
  text
    .replaceAll(above, (all: string, lone = '', letter = '', first = '', capital = '') =>
      joined(all, lone || first, letter || capital),
    )
    .replaceAll(below, (all: string, letter: string, lone: string) => joined(all, lone, letter))
