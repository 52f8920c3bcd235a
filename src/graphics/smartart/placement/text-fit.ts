/** The width of a text in pixels. */
export type MeasureText = (text: string, fontSize: number, fontFamily: string, bold?: boolean) => number

/** About how wide letters of common fonts are, as a share of their size. */
export function widthEstimate(text: string): number {
  let width = 0
  for (const letter of text) {
    if (/[\u1100-\ufaff\uff00-\uffef]|[\u{20000}-\u{3ffff}]/u.test(letter)) width += 1
    else if (/[iljtfI.,:;'!|\s]/.test(letter)) width += 0.29
    else if (/[mwMW@%]/.test(letter)) width += 0.86
    else width += /[A-Z\d]/.test(letter) ? 0.62 : 0.52
  }
  return width
}

/** The lines that a text takes; nothing when a word is wider than they are. */
export function lineCount(text: string, room: number, widthOf: (text: string) => number): number | undefined {
  const space = widthOf(' ')
  let lines = 0
  for (const paragraph of text.split('\n')) {
    let used = 0
    lines++
    // Scripts without spaces may break anywhere.
    for (const word of paragraph.match(/[\u2e80-\uffef]|[^\s\u2e80-\uffef]+/g) ?? []) {
      const width = widthOf(word)
      if (width > room) return undefined
      if (used > 0 && used + space + width > room) {
        lines++
        used = 0
      }
      used += (used > 0 ? space : 0) + width
    }
  }
  return lines
}
