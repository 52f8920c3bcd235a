/** The width of a text in pixels. */
export type MeasureText = (text: string, fontSize: number, fontFamily: string, bold?: boolean) => number

/** A broken word looks worse than small letters, and other programs may have a wider font. */
const WORD_MARGIN = 1.08

/** Nobody minds where these break. */
const ADDRESS = /:\/\/|^www\.|.@./
export const hasAddress = (text: string): boolean => text.split(/\s/).some((word) => ADDRESS.test(word))

/** The lines that a text takes; nothing when a word is wider than they are, unless words may break. */
export function lineCount(
  text: string,
  room: number,
  widthOf: (text: string) => number,
  breaksWords = false,
): number | undefined {
  const space = widthOf(' ')
  let lines = 0
  for (const paragraph of text.split('\n')) {
    let used = 0
    lines++
    // Scripts without spaces may break anywhere.
    for (const word of paragraph.match(/[\u2e80-\uffef]|[^\s\u2e80-\uffef]+/g) ?? []) {
      const width = widthOf(word)
      if (width * WORD_MARGIN > room) {
        if (!(breaksWords || ADDRESS.test(word)) || room <= 0) return undefined
        lines += Math.ceil(width / room) - (used > 0 ? 0 : 1)
        used = width % room
        continue
      }
      if (used > 0 && used + space + width > room) {
        lines++
        used = 0
      }
      used += (used > 0 ? space : 0) + width
    }
  }
  return lines
}
