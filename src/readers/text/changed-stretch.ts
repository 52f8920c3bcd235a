import type { Text } from '@codemirror/state'

/** A stretch of text that takes the place of another, in UTF-16 units; line breaks are "\n". */
export interface TextChange {
  readonly from: number
  readonly to: number
  readonly insert: string
}

const blockLength = 4096

/** The smallest single change that makes one document of the other; nothing when they are equal. */
export function changedStretch(before: Text, after: Text): TextChange | undefined {
  const shorter = Math.min(before.length, after.length)
  let prefix = equalUnits(shorter, (from, to) => [before.sliceString(from, to), after.sliceString(from, to)])
  if (prefix === shorter && before.length === after.length) return undefined
  if (prefix > 0 && prefix < before.length && isLowSurrogate(before, prefix)) prefix--

  let suffix = equalUnits(shorter - prefix, (from, to) => [
    reversed(before.sliceString(before.length - to, before.length - from)),
    reversed(after.sliceString(after.length - to, after.length - from)),
  ])
  if (suffix > 0 && isHighSurrogate(before, before.length - suffix - 1)) suffix--
  return {
    from: prefix,
    to: before.length - suffix,
    insert: after.sliceString(prefix, after.length - suffix),
  }
}

/** How many units are equal from the start, read in blocks. */
function equalUnits(limit: number, read: (from: number, to: number) => [string, string]): number {
  for (let from = 0; from < limit; from += blockLength) {
    const [a, b] = read(from, Math.min(from + blockLength, limit))
    if (a === b) continue
    let equal = 0
    while (a.charCodeAt(equal) === b.charCodeAt(equal)) equal++
    return from + equal
  }
  return limit
}

/** By units, not by characters: only their order of comparison matters. */
function reversed(text: string): string {
  return text.split('').reverse().join('')
}

function isLowSurrogate(text: Text, at: number): boolean {
  return /[\udc00-\udfff]/.test(text.sliceString(at, at + 1))
}

function isHighSurrogate(text: Text, at: number): boolean {
  return at >= 0 && /[\ud800-\udbff]/.test(text.sliceString(at, at + 1))
}
