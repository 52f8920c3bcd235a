/** The width of a usual letter, as a share of its size. */
const LETTER = 0.52

/** Chinese, Japanese and Korean letters and marks are as wide as they are high. */
const WIDE =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\p{Script=Bopomofo}\u3000-\u303f\uff01-\uff60\uffe0-\uffe6\p{Emoji_Presentation}]/gu
const MARKS = /\p{M}/gu

/** How many usual letters take the room of a text. */
export function letterCount(text: string): number {
  const wide = text.match(WIDE)
  const marks = text.match(MARKS)?.length ?? 0
  if (!wide) return text.length - marks
  return text.length - marks - wide.join('').length + wide.length / LETTER
}

/** How wide a text of a chart is drawn, in the unit of its size. All that makes room for texts goes by it. */
export const textWidth = (text: string, size: number, isBold = false): number =>
  letterCount(text) * size * (isBold ? 0.58 : LETTER)

/** As many usual letters as stand in a room. */
export const lettersIn = (room: number, size: number): number => room / (size * LETTER)

export const widestOf = (texts: readonly string[], size: number): number =>
  Math.max(0, ...texts.map((text) => textWidth(text, size)))

/** The beginning of a text that is longer than so many usual letters. */
export function truncateChartText(text: string, most: number, end = '...'): string {
  if (letterCount(text) <= most) return text
  const kept: string[] = []
  let count = 0
  for (const letter of text) {
    count += letterCount(letter)
    if (kept.length > 0 && count > most - end.length) break
    kept.push(letter)
  }
  return `${kept.join('').trimEnd()}${end}`
}
