/** How a cell is written that `said` something else before; nothing for our own way. */
export type CellWriter = (
  before: { readonly content: string; readonly said: string },
  says: string,
) => string | undefined

/** The cells of a line with the blanks around them; nothing for one without bars at both ends. */
const cellsOf = (line: string): readonly string[] | undefined =>
  /^\|.*\|$/.test(line) ? line.slice(1, -1).split(/(?<!\\)\|/) : undefined

/** Takes up all of the room between two bars. */
function separator(written: string, width: number, hasBlanks: boolean): string {
  const [start, end] = [written.startsWith(':') ? ':' : '', written.endsWith(':') ? ':' : '']
  const line = start + '-'.repeat(width - start.length - end.length - (hasBlanks ? 2 : 0)) + end
  return hasBlanks ? ` ${line} ` : line
}

type Side = 'left' | 'right' | 'centre'

/** In places of a letter. */
type Measure = (text: string) => number
const inLetters: Measure = ({ length }) => length
const WIDE =
  /[\p{Emoji_Presentation}\u1100-\u115F\u2E80-\uA4CF\uAC00-\uD7A3\uF900-\uFAFF\uFE30-\uFE6F\uFF00-\uFF60\uFFE0-\uFFE6]/u
/** Emoji and Chinese, Japanese and Korean letters take two places, and what belongs to the letter before it none. */
const inPlaces: Measure = (text) =>
  Array.from(text, (letter) => (/[\p{M}\u200D]/u.test(letter) ? 0 : WIDE.test(letter) ? 2 : 1)).reduce(
    (sum: number, width) => sum + width,
    0,
  )

function padded(cell: string, width: number, side: Side, measure: Measure): string {
  const room = width - 2 - measure(cell)
  const before = { left: 0, centre: Math.floor(room / 2), right: room }[side]
  return ` ${' '.repeat(before)}${cell}${' '.repeat(room - before)} `
}

/** On which side most words of a column stand, by the blanks around them. */
function sideOf(cells: readonly string[], width: number, measure: Measure): Side {
  const count = (side: Side) => cells.filter((cell) => cell === padded(cell.trim(), width, side, measure)).length
  return (['left', 'centre', 'right'] as const).toSorted((one, other) => count(other) - count(one))[0]!
}

const trimmedCells = (line: string): readonly string[] =>
  line
    .trim()
    .replaceAll(/^\||(?<!\\)\|$/g, '')
    .split(/(?<!\\)\|/)
    .map((cell) => cell.trim())

/** Where bars don't stand below each other, lines that say the same stay as they are. */
function withLinesOf(old: string, written: string): string {
  const lines = old.split(/\r?\n/).map((line) => line.trimStart())
  const saysOf = (line: string, index: number) =>
    trimmedCells(line)
      .map((cell) => (index === 1 ? cell.replace(/-+/, '-') : `${cell} `))
      // Nor do the blanks behind the name of a setting say anything.
      .map((cell) => cell.replace(/^([^\s:|]+:)\s+/, '$1 '))
      .join('|')
  const known = new Map(lines.map((line, index) => [saysOf(line, index), line]))
  const [isClose, isSeparatorClose] = lines.map((line) => !/\s\||\|\s/.test(line.trimEnd()))
  return written
    .split('\n')
    .map((line, index) => {
      const same = known.get(saysOf(line, index))
      if (same !== undefined) return same
      return (index === 1 ? isSeparatorClose : isClose) && cellsOf(line) ? `|${trimmedCells(line).join('|')}|` : line
    })
    .join('\n')
}

/** Where each part stood before. One that says something new stands for what was in its place, if none came or went. */
function formerPlaces(before: readonly string[], after: readonly string[]): readonly (number | undefined)[] {
  const [shorter, more] = [Math.min(before.length, after.length), before.length - after.length]
  let start = 0
  while (start < shorter && before[start] === after[start]) start++
  let end = after.length
  while (end > start && end + more > start && before[end + more - 1] === after[end - 1]) end--
  const between = new Map<string, number[]>()
  for (let at = start; at < end + more; at++) {
    const places = between.get(before[at]!)
    if (places) places.push(at)
    else between.set(before[at]!, [at])
  }
  const places = after.map((part, at) => (at < start ? at : at >= end ? at + more : between.get(part)?.shift()))
  const taken = new Set(places)
  return places.map((place, at) => place ?? (more === 0 && !taken.has(at) ? at : undefined))
}

/**
 * The lines of a table that is written anew, in which rows and cells that say what they `said` are spelled as they were.
 * Cells beyond those of the header, which no page shows, stay at the ends of their rows.
 */
function withSpellingOf(
  old: readonly string[],
  said: readonly string[],
  written: readonly string[],
  writeCell: CellWriter,
) {
  const shown = trimmedCells(said[0]!).length
  // What stands below the header is no row.
  const places = formerPlaces(said.with(1, ''), written.with(1, ''))
  return written.map((line, at) => {
    const place = places[at]
    if (place === undefined) return line
    if (line === said[place] && (at === place || Math.min(at, place) > 1)) return old[place]!
    const [before, spelled, cells] = [trimmedCells(said[place]!), trimmedCells(old[place]!), trimmedCells(line)]
    const from = formerPlaces(before, cells)
    const own = cells.map((cell, index) => {
      const [words, content = ''] = [before[from[index] ?? -1], spelled[from[index] ?? -1]]
      if (words === cell) return content
      return (words !== undefined && writeCell({ content, said: words }, cell)) || cell
    })
    return `| ${[...own, ...(at > 1 ? spelled.slice(shown) : [])].join(' | ')} |`
  })
}

/**
 * A table that is written anew where it `said` something else, laid out as it was: where the bars of its old lines stood
 * below each other, they do so again. Columns only become wider, so that lines which say the same stay as they are.
 */
export function withColumnsOf(old: string, says: string, said: string, writeCell: CellWriter): string {
  const [oldLines, saidLines] = [old.split(/\r?\n/).map((line) => line.trimStart()), said.split('\n')]
  const isTable = says.startsWith('|') && oldLines.length === saidLines.length
  const written = isTable ? withSpellingOf(oldLines, saidLines, says.split('\n'), writeCell).join('\n') : says
  const before = old.split(/\r?\n/).map((line) => cellsOf(line) ?? [])
  const measure = [inLetters, inPlaces].find((one) =>
    before.every(
      (cells) => cells.length === before[0]!.length && cells.every((cell, at) => one(cell) === one(before[0]![at]!)),
    ),
  )
  if (!measure || before[0]!.length === 0 || before.length < 2) return withLinesOf(old, written)
  const widths = before[0]!.map(measure)

  const rows = written.split('\n').map((line) => cellsOf(line)!.map((cell) => cell.trim()))
  const isSameCount = rows[0]!.length === widths.length
  const hasBlanks = before[1]![0]!.startsWith(' ')
  const columns = rows[0]!.map((_, at) => {
    const texts = rows.map((cells, index) => (index === 1 ? (hasBlanks ? '---' : '-') : cells[at]!))
    const width = Math.max(...texts.map((text) => measure(text) + 2), (isSameCount && widths[at]) || 0)
    const written = before.map((cells) => cells[at]!).toSpliced(1, 1)
    return { width, side: isSameCount ? sideOf(written, widths[at]!, measure) : 'left' }
  })
  const lines = rows.map((cells, index) =>
    cells.map((cell, at) => {
      const { width, side } = columns[at]!
      return index === 1 ? separator(cell, width, hasBlanks) : padded(cell, width, side, measure)
    }),
  )
  const table = lines.map((cells) => `|${cells.join('|')}|`).join('\n')
  // Where no column is wider, lines that say the same stay, however their blanks stand.
  return isSameCount && columns.every(({ width }, at) => width === widths[at]) ? withLinesOf(old, table) : table
}
