const wide =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\u3000-\u303F\uFF01-\uFF60\p{Emoji_Presentation}]/u
const narrow = /[ijlftrI.,:;|!'()[\]{}/\\ ]/
const broad = /[mwMWQOGDHNU@%&]/

/** About as wide as a system font draws the text, without a page to measure it on. */
export function textWidth(text: string, fontSize: number): number {
  let width = 0
  for (const character of text) {
    if (wide.test(character)) width += 1
    else if (narrow.test(character)) width += 0.32
    else width += broad.test(character) ? 0.78 : 0.56
  }
  return width * fontSize
}

/** Breaks a label between words; a word that is too long is cut. */
export function wrapLabel(text: string, limit: number): string[] {
  const lines = ['']
  for (const word of text.split(/\s+/)) {
    const last = lines.at(-1)!
    if (last && last.length + 1 + word.length <= limit) lines[lines.length - 1] = `${last} ${word}`
    else {
      const pieces = word.match(new RegExp(`.{1,${limit}}`, 'gu')) ?? ['']
      lines.splice(last ? lines.length : lines.length - 1, last ? 0 : 1, ...pieces)
    }
  }
  return lines
}
