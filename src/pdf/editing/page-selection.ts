/** The pages that a text such as "2-5,8" names, in order and each once. */
export function parsePdfPageSelection(text: string, pageCount: number): number[] {
  if (!Number.isSafeInteger(pageCount) || pageCount < 1) throw new Error('Invalid PDF page count.')
  const pages = new Set<number>()
  // An empty text still gives one empty part, which the pattern refuses, as it does the gap in
  // "1,,2".
  for (const part of text.split(/[,，]/)) {
    const match = /^\s*([0-9]+)(?:\s*[-–]\s*([0-9]+))?\s*$/.exec(part)
    if (!match) throw new Error('Enter page numbers or ranges, for example 2-5,8.')
    const first = Number(match[1])
    const last = Number(match[2] ?? match[1])
    // Checked before the loop, so that a huge number can't fill the set.
    if (first < 1 || last < first || last > pageCount) {
      throw new Error(`Pages must be between 1 and ${pageCount}, with ascending ranges.`)
    }
    for (let page = first; page <= last; page++) pages.add(page)
  }
  // A set keeps insertion order: "8, 2-5" arrives as 8, 2, 3, 4, 5.
  return [...pages].toSorted((a, b) => a - b)
}
