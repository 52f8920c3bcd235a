/** Signs of scripts that run from right to left, their digits excepted. */
export const RIGHT_TO_LEFT =
  /[\u0590-\u065F\u066D-\u06EF\u06FA-\u08FF\uFB1D-\uFDFF\uFE70-\uFEFC\u{10800}-\u{10FFF}\u{1E800}-\u{1EFFF}]/u

const LETTER = /\p{L}/u
const DIGIT = /\p{Nd}/u

/** The first letter of a text, which tells its direction. */
export const firstLetter = (text: string): string | undefined => LETTER.exec(text)?.[0]

/** Lines of Arabic and Hebrew begin with such names, too. */
const LATIN = /\p{Script=Latin}/u

/** Whether a paragraph that begins with a text runs from right to left; nothing when its first letter doesn't tell. */
export function beginsRightToLeft(text: string): boolean | undefined {
  const letter = firstLetter(text)
  return letter === undefined || LATIN.test(letter) ? undefined : RIGHT_TO_LEFT.test(letter)
}

/** Whether a text's first letter and most others run from right to left; nothing where they disagree. */
export function directionOf(text: string): boolean | undefined {
  const isRightToLeft = beginsRightToLeft(text)
  const letters = text.match(/\p{L}/gu) ?? []
  const isMostly = 2 * letters.filter((letter) => RIGHT_TO_LEFT.test(letter)).length > letters.length
  return isMostly === isRightToLeft ? isRightToLeft : undefined
}

/** Names and titles may stand in a line that runs from right to left. A whole sentence would have its stop at the wrong end. */
export const isLatinSentence = (line: string): boolean =>
  !RIGHT_TO_LEFT.test(line) && /\p{L}.*\s.*\s.*[.!?…]["”’)]?\s*$/u.test(line)

const BRACKETS = ['()', '[]', '{}', '«»']

/** Where the bracket stands in a text that a sign written behind it closes. */
export function openingBracket(before: string, sign: string): number | undefined {
  const [opens, closes] = BRACKETS.find((pair) => pair[1] === sign) ?? []
  if (opens === undefined) return undefined
  let open = 1
  for (let at = before.length - 1; at >= 0; at--) {
    if (before[at] === closes) open++
    else if (before[at] === opens && --open === 0) return at
  }
  return undefined
}

/** Signs that stand at both ends of what they belong to. */
const QUOTE = /["'\p{Pi}\p{Pf}]/u

/**
 * Whether words with signs at their ends keep them there among text from right to left, as `exec()`, `C++` and `.NET` do.
 * Stops go along with the text around, and so do brackets and quotes that begin or end in it. `before` is what stands there.
 */
export function keepsItsSigns(words: string, before: string): boolean {
  const text = words.trimStart().replace(/[\s.,:;!?…]+$/u, '')
  if (RIGHT_TO_LEFT.test(text) || !LETTER.test(text)) return false
  const [first = '', last = ''] = [text[0], text.at(-1)]
  const isSign = (character: string) => /[^\p{L}\p{M}\p{N}\s,:;!?…–—-]/u.test(character)
  const begins = BRACKETS.some(([opens]) => opens === first)
    ? Array.from(text, (_, at) => openingBracket(text.slice(0, at), text[at]!)).includes(0)
    : isSign(first) && !/^.\s/u.test(text) && (!QUOTE.test(first) || QUOTE.test(text.slice(1)))
  const ends = BRACKETS.some(([, closes]) => closes === last)
    ? openingBracket(text.slice(0, -1), last) !== undefined || openingBracket(before, last) === undefined
    : isSign(last) &&
      !BRACKETS.some(([opens]) => opens === last) &&
      (!QUOTE.test(last) || QUOTE.test(text.slice(0, -1)))
  return begins || ends
}

/** Numbers with signs between them, as a range or a phone number. */
const NUMBERS = /\p{Nd}[^\p{L}\p{Nd}]+\p{Nd}/u

/**
 * The pieces of a line from right to left that run the other way with the signs in them, out of those that `isForeign`
 * says are in a language from left to right. `withNumbers`: so do numbers without letters.
 */
export function foreignPieces<Piece extends { readonly text: string }>(
  pieces: readonly Piece[],
  isForeign: (piece: Piece) => boolean,
  withNumbers: boolean,
): ReadonlySet<Piece> {
  const found = new Set<Piece>()
  let before = ''
  let together: Piece[] = []
  const close = () => {
    const text = together.map((piece) => piece.text).join('')
    const isNumber = withNumbers && !LETTER.test(text) && NUMBERS.test(text)
    if (isNumber || keepsItsSigns(text, before)) for (const piece of together) found.add(piece)
    before += text
    together = []
  }
  for (const piece of pieces) {
    if (isForeign(piece) && !RIGHT_TO_LEFT.test(piece.text)) together.push(piece)
    else {
      close()
      before += piece.text
    }
  }
  close()
  return found
}

/** A piece of a text whose letters and marks run one way. `end` counts UTF-16 units of the whole text. */
export interface DirectedStretch {
  readonly end: number
  readonly isRightToLeft: boolean
}

/** The way of a letter; nothing for digits and marks. */
const wayOf = (character: string): boolean | undefined =>
  RIGHT_TO_LEFT.test(character) ? true : LETTER.test(character) ? false : undefined

/** The ways of brackets that belong together, by their places: a name keeps its own unless the line goes on in them. */
function bracketWays(text: string, isRightToLeft: boolean): ReadonlyMap<number, boolean> {
  const ways = new Map<number, boolean>()
  for (let end = 0; end < text.length; end++) {
    const start = openingBracket(text.slice(0, end), text[end]!)
    if (start === undefined) continue
    const inside = Array.from(text.slice(start, end), wayOf)
    const before = Array.from(text.slice(0, start), wayOf).findLast((way) => way !== undefined) ?? isRightToLeft
    // Digits alone go with the letters before them, as the year behind a name does.
    if (inside.every((way) => way === undefined) && !DIGIT.test(text.slice(start, end))) continue
    const way = inside.includes(isRightToLeft) ? isRightToLeft : before
    for (const at of [start, end]) ways.set(at, way)
  }
  return ways
}

/**
 * The ways in which a paragraph's text runs. Digits go with the letters before them; marks and spaces between two ways go
 * the paragraph's own.
 */
export function directedStretches(text: string, isRightToLeft: boolean): readonly DirectedStretch[] {
  if (!RIGHT_TO_LEFT.test(text)) return [{ end: text.length, isRightToLeft: false }]
  const stretches: DirectedStretch[] = []
  const add = (end: number, way: boolean) => {
    if (stretches.at(-1)?.isRightToLeft === way) stretches.pop()
    stretches.push({ end, isRightToLeft: way })
  }
  const brackets = bracketWays(text, isRightToLeft)
  /** Up to where the ways are known, and the way there; that of the last letter. */
  let [known, last, letters, offset] = [0, isRightToLeft, isRightToLeft, 0]
  for (const character of text) {
    const end = offset + character.length
    const own = wayOf(character)
    letters = own ?? letters
    const way =
      own ?? brackets.get(offset) ?? (DIGIT.test(character) ? letters : character === '\t' ? isRightToLeft : undefined)
    if (way !== undefined) {
      if (known < offset) add(offset, way === last ? way : isRightToLeft)
      add(end, way)
      known = end
      last = way
    }
    offset = end
  }
  if (known < text.length) add(text.length, isRightToLeft)
  return stretches
}

/** Signs that stand the other way round among letters from right to left. */
export const MIRRORED: Readonly<Record<string, string>> = {
  '(': ')',
  ')': '(',
  '[': ']',
  ']': '[',
  '{': '}',
  '}': '{',
  '<': '>',
  '>': '<',
  '«': '»',
  '»': '«',
}

/** Numbers run from left to right within words from right to left, with the signs that belong to them; in Arabic these are fewer. */
export const numbersIn = (text: string): RegExp =>
  /\p{Script=Arabic}/u.test(text) ? /\p{Nd}+(?:[.,:/]\p{Nd}+)*/gu : /[#$€£₪%°]*\p{Nd}+(?:[.,:/+-]\p{Nd}+)*[$€£₪%‰°]*/gu
