/** Where a word begins, from a position on; -1 where it doesn't stand. */
export function indexOfWord(bytes: Uint8Array, word: string, from = 0, to = bytes.length): number {
  const first = word.charCodeAt(0)
  // The whole word must end by `to`; a match that would reach past it doesn't count.
  for (let at = bytes.indexOf(first, from); at >= 0 && at + word.length <= to; at = bytes.indexOf(first, at + 1)) {
    let index = 1
    while (index < word.length && bytes[at + index] === word.charCodeAt(index)) index++
    if (index === word.length) return at
  }
  return -1
}

/**
 * Searches from the end. A word cut off there can't match, since reading past the array gives
 * undefined.
 */
export function lastIndexOfWord(bytes: Uint8Array, word: string): number {
  const first = word.charCodeAt(0)
  // Stops at 0, because a start of -1 would mean the last byte and search again.
  for (let at = bytes.lastIndexOf(first); at >= 0; at = at ? bytes.lastIndexOf(first, at - 1) : -1) {
    let index = 1
    while (index < word.length && bytes[at + index] === word.charCodeAt(index)) index++
    if (index === word.length) return at
  }
  return -1
}

export const hexOf = (bytes: Uint8Array): string => {
  let text = ''
  // Two digits for each byte: 10 gives "0a".
  for (const byte of bytes) text += byte.toString(16).padStart(2, '0')
  return text
}
