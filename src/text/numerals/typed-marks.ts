export const romanValue = (text: string) => {
  const values = [...text.toLowerCase()].map((digit) => ({ i: 1, v: 5, x: 10, l: 50, c: 100, d: 500, m: 1000 })[digit]!)
  return values.reduce((sum, value, index) => sum + (value < (values[index + 1] ?? 0) ? -value : value), 0)
}

function numbersIn(text: string): readonly number[] {
  if (/^\d/.test(text)) return [Number(text)]
  const letter = text.length === 1 ? [text.toLowerCase().charCodeAt(0) - 96] : []
  return /^[ivxlcdm]+$/i.test(text) ? [...letter, romanValue(text)] : letter
}

/** A mark at the beginning of a line of plain text. The numbers before its last one tell how deep it stands. */
const TYPED_MARK = /^( *)(?:[•▪◦●■○*-] |[(]?((?:\d{1,3}\.)*)(\d{1,3}|[a-z]|[ivxlcdm]{2,7})(?:[.)]|(?<=\.\d+)) )/i

/**
 * Plain text for a place in a list, which counts its items itself: those of a copied list come without their marks, with `inner`
 * before them for each inner level. Numbers that don't count belong to the words.
 */
export function withoutTypedMarks(text: string, inner = '\t'): string {
  const lines = text.split('\n')
  const marks = lines.map((line) => TYPED_MARK.exec(line))
  if (lines.some((line, index) => index > 0 && line.trim() && !marks[index])) return text
  /** What the last number of each level may mean: an "i" is a letter or a number. */
  const last: (readonly number[] | undefined)[] = []
  const levels: number[] = []
  for (const [, room = '', outer = '', number] of marks.filter((mark) => mark !== null)) {
    const level = Math.floor(room.length / 4) + outer.split('.').length - 1
    const values = number === undefined ? undefined : numbersIn(number)
    const before = last[level]
    if (values && before && !values.some((value) => before.includes(value - 1))) return text
    last.length = Math.min(last.length, level)
    last[level] = values
    levels.push(level)
  }
  if (levels.length < 2) return text
  const least = Math.min(...levels)
  return lines
    .map((line, index) =>
      marks[index] ? inner.repeat(levels.shift()! - least) + line.slice(marks[index][0].length) : line,
    )
    .join('\n')
}
