/** The letters of a mathematical alphabet: where its capital and small A stand, and those that stand elsewhere. */
interface Alphabet {
  readonly capital: number
  readonly small: number
  readonly digit?: number
  readonly elsewhere?: Readonly<Record<string, string>>
}

/** Alphabets by the command that asks for them. */
const alphabets: Readonly<Record<string, Alphabet>> = {
  mathcal: {
    capital: 0x1d49c,
    small: 0x1d4b6,
    elsewhere: { B: 'ℬ', E: 'ℰ', F: 'ℱ', H: 'ℋ', I: 'ℐ', L: 'ℒ', M: 'ℳ', R: 'ℛ', e: 'ℯ', g: 'ℊ', o: 'ℴ' },
  },
  mathfrak: {
    capital: 0x1d504,
    small: 0x1d51e,
    elsewhere: { C: 'ℭ', H: 'ℌ', I: 'ℑ', R: 'ℜ', Z: 'ℨ' },
  },
  mathbb: {
    capital: 0x1d538,
    small: 0x1d552,
    digit: 0x1d7d8,
    elsewhere: { C: 'ℂ', H: 'ℍ', N: 'ℕ', P: 'ℙ', Q: 'ℚ', R: 'ℝ', Z: 'ℤ' },
  },
  mathsf: { capital: 0x1d5a0, small: 0x1d5ba, digit: 0x1d7e2 },
  mathtt: { capital: 0x1d670, small: 0x1d68a, digit: 0x1d7f6 },
}

export function isAlphabetCommand(name: string): boolean {
  return Object.hasOwn(alphabets, name)
}

/** The text in the letters of the alphabet: "R" under `mathbb` is "ℝ". Other characters stay. */
export function inMathAlphabet(text: string, command: string): string {
  const { capital, small, digit, elsewhere = {} } = alphabets[command]!
  return text.replace(/[A-Za-z0-9]/g, (character) => {
    if (elsewhere[character]) return elsewhere[character]
    const [first, start] = character <= '9' ? ['0', digit] : character <= 'Z' ? ['A', capital] : ['a', small]
    return start === undefined ? character : String.fromCodePoint(start + character.charCodeAt(0) - first.charCodeAt(0))
  })
}
