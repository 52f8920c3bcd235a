import { isUnseen, signsOf } from '@/pdf/model'
import { directedStretches, firstLetter, MIRRORED, numbersIn, RIGHT_TO_LEFT } from '@/text/scripts'

/**
 * Letters as they are drawn, from left to right. PDF files hold drawn signs, not text: letters that join
 * take their presentation forms, and text from right to left stands the other way round.
 */
export interface DrawnCharacter {
  /** What the font is asked for. */
  readonly character: string
  /** What it means, for searching and copying. */
  readonly text: string
}

/** First presentation form of each letter, and how many it has: alone, at the end, at the beginning, in the middle. */
const forms = new Map<number, readonly [number, number]>()
const add = (first: number, form: number, counts: string) => {
  for (const [index, count] of [...counts].entries()) {
    forms.set(first + index, [form, Number(count)])
    form += Number(count)
  }
}
add(0x621, 0xfe80, '12222424244444222244444444')
add(0x641, 0xfed1, '4444444224')
for (const [code, form, count] of [
  [0x67e, 0xfb56, 4],
  [0x686, 0xfb7a, 4],
  [0x698, 0xfb8a, 2],
  [0x6a9, 0xfb8e, 4],
  [0x6af, 0xfb92, 4],
  [0x6cc, 0xfbfc, 4],
] as const) {
  forms.set(code, [form, count])
}
/** Lam and the letter after it are one sign. */
const lamLigatures: Readonly<Record<string, number>> = {
  '\u0622': 0xfef5,
  '\u0623': 0xfef7,
  '\u0625': 0xfef9,
  '\u0627': 0xfefb,
}

const isMark = (character: string) => /\p{Mn}/u.test(character)

function joined(characters: readonly string[], has: (character: string) => boolean): DrawnCharacter[] {
  const joinsNext = (character: string | undefined) =>
    (forms.get(character?.codePointAt(0) ?? 0)?.[1] ?? 0) === 4 || character === '\u0640'
  const joinsBefore = (character: string | undefined) =>
    (forms.get(character?.codePointAt(0) ?? 0)?.[1] ?? 0) > 1 || character === '\u0640'
  const result: DrawnCharacter[] = []
  const neighbour = (index: number, step: number) => {
    let at = index + step
    while (characters[at] !== undefined && isMark(characters[at]!)) at += step
    return characters[at]
  }
  for (let index = 0; index < characters.length; index++) {
    const character = characters[index]!
    const entry = forms.get(character.codePointAt(0)!)
    if (!entry) {
      result.push({ character, text: character })
      continue
    }
    const isJoined = joinsNext(neighbour(index, -1))
    const next = characters[index + 1]
    const ligature = character === '\u0644' && next ? lamLigatures[next] : undefined
    if (ligature !== undefined) {
      const sign = String.fromCharCode(ligature + (isJoined ? 1 : 0))
      if (has(sign)) {
        result.push({ character: sign, text: character + next! })
        index++
        continue
      }
    }
    const [form, count] = entry
    const goesOn = count === 4 && joinsBefore(neighbour(index, 1))
    const place = (isJoined && count > 1 ? 1 : 0) + (goesOn ? 2 : 0)
    const sign = String.fromCharCode(form + place)
    result.push({ character: has(sign) ? sign : character, text: character })
  }
  return result
}

/** Signs that are read from right to left, as they are drawn. */
function fromRight(signs: readonly DrawnCharacter[]): DrawnCharacter[] {
  const text = signs.map((sign) => sign.text).join('')
  const numbers = Array.from(text.matchAll(numbersIn(text)), ({ 0: { length }, index }) => [index, index + length])
  const pieces: DrawnCharacter[][] = []
  let offset = 0
  for (const sign of signs) {
    const start = numbers.find(([from, to]) => offset >= from! && offset < to!)?.[0]
    if (start !== undefined && offset > start) pieces.at(-1)!.push(sign)
    else pieces.push([{ ...sign, character: MIRRORED[sign.character] ?? sign.character }])
    offset += sign.text.length
  }
  return pieces.toReversed().flat()
}

export const startsFromRight = (text: string): boolean => RIGHT_TO_LEFT.test(firstLetter(text) ?? '')

/** Most fonts have one kind of blank, and draw boxes for others. */
const withPlainBlanks = (line: string) => line.replaceAll('\t', '    ').replaceAll(/[^\S\u3000]/g, ' ')

/** One line as it is drawn; its paragraph may begin on the other side. */
export function drawnCharacters(
  text: string,
  has: (character: string) => boolean,
  isFromRight = startsFromRight(text),
): DrawnCharacter[] {
  const line = withPlainBlanks(text)
  const characters = signsOf(line)
  const isSeen = ({ character }: DrawnCharacter) => /\s/.test(character) || !isUnseen(character)
  if (!RIGHT_TO_LEFT.test(line)) return characters.map((character) => ({ character, text: character })).filter(isSeen)
  const drawn = joined(characters, has)
  let [next, offset] = [0, 0]
  const stretches = directedStretches(line, isFromRight).map(({ end, isRightToLeft }) => {
    const first = next
    while (offset < end && next < drawn.length) offset += drawn[next++]!.text.length
    const signs = drawn.slice(first, next)
    return isRightToLeft ? fromRight(signs) : signs
  })
  return (isFromRight ? stretches.toReversed() : stretches).flat().filter(isSeen)
}
