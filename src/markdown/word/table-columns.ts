/** The cells of a line with the blanks around them; nothing for one without bars at both ends. */
const cellsOf = (line: string): readonly string[] | undefined =>
  /^\|.*\|$/.test(line) ? line.slice(1, -1).split(/(?<!\\)\|/) : undefined

/** Takes up all of the room between two bars. */
function separator(written: string, width: number, hasBlanks: boolean): string {
  const [start, end] = [written.startsWith(':') ? ':' : '', written.endsWith(':') ? ':' : '']
  const line = start + '-'.repeat(width - start.length - end.length - (hasBlanks ? 2 : 0)) + end
  return hasBlanks ? ` ${line} ` : line
}

/**
 * A table that is written anew, laid out as it was: where the bars of its old lines stood below each other, they do so
 * again. Columns only become wider, so that lines which say the same stay as they are.
 */
export function withColumnsOf(old: string, written: string): string {
  const before = old.split(/\r?\n/).map((line) => cellsOf(line) ?? [])
  const widths = before[0]!.map(({ length }) => length)
  const isInLine = (cells: readonly string[]) =>
    cells.length === widths.length && cells.every(({ length }, at) => length === widths[at])
  if (widths.length === 0 || before.length < 2 || !before.every(isInLine)) return written

  const rows = written.split('\n').map((line) => cellsOf(line)!.map((cell) => cell.trim()))
  const isSameCount = rows[0]!.length === widths.length
  const hasBlanks = before[1]![0]!.startsWith(' ')
  const columns = rows[0]!.map((_, at) => {
    const texts = rows.map((cells, index) => (index === 1 ? (hasBlanks ? '---' : '-') : cells[at]!))
    const width = Math.max(...texts.map(({ length }) => length + 2), (isSameCount && widths[at]) || 0)
    return { width, isRight: isSameCount && before.some((cells) => /^ {2,}\S.* $/.test(cells[at]!)) }
  })
  const lines = rows.map((cells, index) =>
    cells.map((cell, at) => {
      const { width, isRight } = columns[at]!
      if (index === 1) return separator(cell, width, hasBlanks)
      return isRight ? `${cell.padStart(width - 1)} ` : ` ${cell.padEnd(width - 1)}`
    }),
  )
  return lines.map((cells) => `|${cells.join('|')}|`).join('\n')
}
