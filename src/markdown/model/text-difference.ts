/** What differs between two texts, as one stretch that cuts no line break. */
export function smallestChange(before: string, after: string): { start: number; end: number; insert: string } {
  const shorter = Math.min(before.length, after.length)
  let start = commonLength(shorter, (from, to) => before.slice(from, to) === after.slice(from, to))
  if (start > 0 && before[start - 1] === '\r' && (before[start] === '\n' || after[start] === '\n')) start--
  const fromEnd = (text: string, from: number, to: number) => text.slice(text.length - to, text.length - from)
  let tail = commonLength(shorter - start, (from, to) => fromEnd(before, from, to) === fromEnd(after, from, to))
  const isCut = (text: string) => text[text.length - tail] === '\n' && text[text.length - tail - 1] === '\r'
  if (tail > 0 && (isCut(before) || isCut(after))) tail--
  return { start, end: before.length - tail, insert: after.slice(start, after.length - tail) }
}

/** Where a step leads: to the caret after it, or to what it changes, if that lies on other lines. */
export function placeOfStep(before: string, after: string, caret: number): number {
  const change = smallestChange(before, after)
  const { insert } = change
  let { start, end } = change
  // Among equal signs, such as line breaks, the step may as well have been made nearer to the caret.
  const isAlike = () => before[end - 1] === before[start - 1] && after[start + insert.length - 1] === before[start - 1]
  for (; start > caret && isAlike(); end--) start--
  const [from, to] = caret < start ? [caret, start] : [start + insert.length, caret]
  return after.slice(from, to).includes('\n') ? start : caret
}

/** The greatest length up to `limit` for which both are equal. Compared in blocks, which engines do quickly. */
function commonLength(limit: number, areEqual: (from: number, to: number) => boolean): number {
  let done = 0
  for (let block = 1 << 16; block >= 1; block >>= 1) {
    while (done + block <= limit && areEqual(done, done + block)) done += block
  }
  return done
}
