/** First letters of the alphabets that variables of formulas are written in, and where these stand. */
const ALPHABETS: readonly (readonly [first: string, last: string, italic: number])[] = [
  ['A', 'Z', 0x1d434],
  ['a', 'z', 0x1d44e],
  ['Α', 'Ω', 0x1d6e2],
  ['α', 'ω', 0x1d6fc],
]
const OTHERS: Readonly<Record<string, string>> = {
  h: 'ℎ',
  ı: '𝚤',
  ȷ: '𝚥',
  ϴ: '𝛳',
  '∇': '𝛻',
  '∂': '𝜕',
  ϵ: '𝜖',
  ϑ: '𝜗',
  ϰ: '𝜘',
  ϕ: '𝜙',
  ϱ: '𝜚',
  ϖ: '𝜛',
}

/** The slanted letter that a single letter of a formula shows as; nothing for longer names and other characters. */
export function inMathItalics(text: string): string | undefined {
  if (text.length !== 1) return undefined
  if (Object.hasOwn(OTHERS, text)) return OTHERS[text]
  const alphabet = ALPHABETS.find(([first, last]) => text >= first && text <= last)
  return alphabet && String.fromCodePoint(alphabet[2] + text.charCodeAt(0) - alphabet[0].charCodeAt(0))
}
