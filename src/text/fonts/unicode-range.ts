/** First and last code point, both inside. */
export type CodePointRange = readonly [first: number, last: number]

/** The ranges of a CSS `unicode-range`; throws on an item that is none. */
export function parseUnicodeRange(text: string): CodePointRange[] {
  return text.split(',').map((item) => {
    const match = /^\s*U\+([0-9A-F?]{1,6})(?:-([0-9A-F?]{1,6}))?\s*$/i.exec(item)
    if (!match) throw new Error(`Invalid export font Unicode range: ${item}`)
    const [, first = '', last = first] = match
    return [Number.parseInt(first.replaceAll('?', '0'), 16), Number.parseInt(last.replaceAll('?', 'F'), 16)]
  })
}

export function isInRanges(codePoint: number, ranges: readonly CodePointRange[]): boolean {
  return ranges.some(([first, last]) => codePoint >= first && codePoint <= last)
}

/** The CSS `unicode-range` of exactly these characters, neighbours joined. */
export function unicodeRangeOf(codePoints: Iterable<number>): string {
  const ranges: [number, number][] = []
  for (const codePoint of [...new Set(codePoints)].sort((a, b) => a - b)) {
    const last = ranges.at(-1)
    if (last && codePoint === last[1] + 1) last[1] = codePoint
    else ranges.push([codePoint, codePoint])
  }
  const hex = (codePoint: number) => codePoint.toString(16).toUpperCase()
  return ranges.map(([first, last]) => `U+${hex(first)}${last > first ? `-${hex(last)}` : ''}`).join(',')
}

/** The CSS `unicode-range` of the characters in one that aren't in another. */
export function rangeWithout(range: string, others: string): string {
  const taken = parseUnicodeRange(others)
  const points = parseUnicodeRange(range).flatMap(([first, last]) =>
    Array.from({ length: last - first + 1 }, (_, index) => first + index),
  )
  return unicodeRangeOf(points.filter((point) => !isInRanges(point, taken)))
}
