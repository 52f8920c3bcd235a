/** Latin letters, digits, signs and blanks as wide as Japanese and Chinese characters, as input methods write them. */
export const widen = (text: string): string =>
  text.replace(/[ -~]/g, (letter) => (letter === ' ' ? '\u3000' : String.fromCharCode(letter.charCodeAt(0) + 0xfee0)))

/** The same in their usual width. */
export const narrow = (text: string): string =>
  text.replace(/[\uff01-\uff5e\u3000]/g, (letter) =>
    letter === '\u3000' ? ' ' : String.fromCharCode(letter.charCodeAt(0) - 0xfee0),
  )
