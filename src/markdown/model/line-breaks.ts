export type LineBreak = '\n' | '\r\n' | '\r'

/** The first line break of a text, by which new lines are written; a line feed when it has none. */
export function lineBreakOf(text: string): LineBreak {
  const feed = text.indexOf('\n')
  const line = feed < 0 ? text : text.slice(0, feed)
  const carriage = line.indexOf('\r')
  if (carriage < 0) return '\n'
  return feed >= 0 && carriage === feed - 1 ? '\r\n' : '\r'
}

export function splitLines(text: string): string[] {
  return text.split(/\r\n|\r|\n/)
}

export function countLineBreaks(text: string, end = text.length): number {
  let count = 0
  for (let index = 0; index < end; index++) {
    const unit = text.charCodeAt(index)
    if (unit === 10 || (unit === 13 && text.charCodeAt(index + 1) !== 10)) count++
  }
  return count
}

/** The first character of a line, counted from 1. */
export function lineOffset(text: string, line: number): number {
  const breaks = /\r\n|\r|\n/g
  for (let passed = 1; passed < line; passed++) if (!breaks.test(text)) return text.length
  return breaks.lastIndex
}
