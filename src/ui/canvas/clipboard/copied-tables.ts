import { type CopiedLine, joined, type LinePart, partsOf } from './copied-line'

/** The lines from `start` to before `end` are a table. */
export interface CopiedTable {
  readonly start: number
  readonly end: number
  readonly rows: readonly (readonly string[])[]
}

interface Span {
  readonly left: number
  readonly right: number
}

interface Row {
  /** Their places among the lines. */
  readonly lines: readonly number[]
  readonly parts: readonly LinePart[]
}

const meet = (one: Span, other: Span) => one.left < other.right && other.left < one.right

function columnsOf(parts: readonly Span[]): Span[] {
  const columns: { left: number; right: number }[] = []
  for (const { left, right } of parts.toSorted((a, b) => a.left - b.left)) {
    const last = columns.at(-1)
    if (last && left < last.right) last.right = Math.max(last.right, right)
    else columns.push({ left, right })
  }
  return columns
}

/** Letters of lines that follow one another may touch. */
function isBeside(one: LinePart, other: LinePart): boolean {
  const shared = Math.min(one.top + one.height, other.top + other.height) - Math.max(one.top, other.top)
  return shared > 0.15 * Math.min(one.height, other.height)
}

const areBeside = (row: Row, other: Row) => row.parts.some((part) => other.parts.some((one) => isBeside(part, one)))
const topOf = ({ parts }: Row) => Math.min(...parts.map(({ top }) => top))

function rowOf(lines: readonly CopiedLine[], own: readonly number[]): Row {
  const places = own.toSorted((a, b) => a - b)
  return { lines: places, parts: places.flatMap((place) => partsOf(lines[place]!)) }
}

/** What stands beside something belongs to its row, also in the middle of a cell with several lines. */
function bandsOf(lines: readonly CopiedLine[], start: number, end: number): Row[] {
  let rows: Row[] = []
  for (let index = start; index < end; index++) {
    const own = rowOf(lines, [index])
    const near = rows.filter((row) => areBeside(row, own))
    const band = rowOf(lines, [...near.flatMap((row) => row.lines), index])
    // Something tall may stand beside several rows.
    const ofRows = band.lines.filter((line) => lines[line]!.isRow).map((line) => rowOf(lines, [line]))
    const isOne = ofRows.every((one) => ofRows.every((other) => areBeside(one, other)))
    rows = isOne ? [...rows.filter((row) => !near.includes(row)), band] : [...rows, own]
  }
  return rows.toSorted((a, b) => topOf(a) - topOf(b))
}

/**
 * Whether all that stands in a band goes on in a cell above, where its first word found no room: in a row whose lines are
 * closer than rows, or, where rows are as close, in some of its cells and within a sentence.
 */
function goesOn(row: Row, band: Row, columns: readonly Span[], rowStep: number): boolean {
  // The other cells may stand beside the last line.
  const isAlone = columnsOf(row.parts).length === 1
  let isWrapped = false
  let isClose = true
  let isWithinSentence = columnsOf(band.parts).length < columnsOf(row.parts).length
  for (const column of columns) {
    const [next] = band.parts.filter((part) => meet(part, column)).toSorted((a, b) => a.top - b.top)
    if (!next) continue
    const above = row.parts.filter((part) => meet(part, column)).toSorted((a, b) => b.top - a.top)[0]
    if (!above && isAlone) continue
    const step = above ? next.top - above.top : Infinity
    if (!above || step > 1.9 * above.height) return false
    const words = next.text.trim()
    const first = (words.split(/\s/)[0]!.length / words.length) * (next.right - next.left)
    if (above.right + first < column.right - 0.75 * above.height) return false
    isWrapped ||= /\S\s+\S/.test(above.text)
    isClose &&= step < 0.92 * rowStep
    isWithinSentence &&= /^[\p{Ll}(]/u.test(words)
  }
  return isWrapped && (isClose || isWithinSentence)
}

function rowsOf(lines: readonly CopiedLine[], start: number, end: number): Row[] {
  const bands = bandsOf(lines, start, end)
  const columns = columnsOf(bands.flatMap(({ parts }) => parts))
  const isRow = ({ lines: own }: Row) => own.some((line) => lines[line]!.isRow)
  const stepsWhere = (isMeant: (above: Row) => boolean) =>
    bands.flatMap((band, index) => {
      const above = bands[index - 1]
      return above && isRow(band) && isMeant(above) ? [topOf(band) - topOf(above)] : []
    })
  // A line between rows may belong to the one below.
  const ofRows = stepsWhere(isRow)
  const steps = ofRows.length > 0 ? ofRows : stepsWhere(() => true)
  const rowStep = Math.min(...steps)
  const rows: Row[] = []
  for (const band of bands) {
    const last = rows.at(-1)
    if (last && goesOn(last, band, columns, rowStep))
      rows[rows.length - 1] = rowOf(lines, [...last.lines, ...band.lines])
    else rows.push(band)
  }
  return rows
}

/** The lines around a row that may belong to its table: none reaches from one column into another. */
function reachOf(lines: readonly CopiedLine[], row: number, from: number): readonly [start: number, end: number] {
  let columns = columnsOf(partsOf(lines[row]!))
  let bottom = 0
  const fits = (line: CopiedLine) =>
    partsOf(line).every((part) => columns.filter((column) => meet(column, part)).length < 2)
  /** Above rows. */
  let room = 0
  const isNear = ({ box }: CopiedLine) => box.top - bottom < Math.max(1.5 * box.height, 1.1 * room)
  let end = row
  for (; end < lines.length; end++) {
    const line = lines[end]!
    if (end > row && !line.isRow && !(isNear(line) && fits(line))) break
    if (end > row && line.isRow) room = Math.max(room, line.box.top - bottom)
    columns = columnsOf([...columns, ...partsOf(line)])
    bottom = Math.max(bottom, ...partsOf(line).map(({ top, height }) => top + height))
  }
  // Cells with several lines may come before the others of the first row.
  const { top, height } = lines[row]!.box
  const isBefore = ({ box }: CopiedLine) => box.top > top - 4 * height && box.top < top + height
  let start = row
  while (start > from && isBefore(lines[start - 1]!) && fits(lines[start - 1]!)) start--
  return [start, end]
}

/** Tables among the lines of a page, in their order. Cells may have several lines. */
export function tablesIn(lines: readonly CopiedLine[]): CopiedTable[] {
  const tables: CopiedTable[] = []
  const isTaken = (line: number) => tables.some(({ start, end }) => line >= start && line < end)
  let run: Row[] = []
  const finish = () => {
    const count = run.flatMap((row) => row.lines.filter((line) => lines[line]!.isRow)).length
    if (run.length > 1 && count > 1) tables.push(tableOf(run))
    run = []
  }
  const add = (row: Row) => {
    if (run.length > 0 && run.at(-1)!.lines.at(-1)! !== row.lines[0]! - 1) finish()
    run.push(row)
  }
  for (let index = 0; index < lines.length; index++) {
    if (!lines[index]!.isRow) continue
    const [start, end] = reachOf(lines, index, Math.max(0, ...tables.map((table) => table.end)))
    for (const row of rowsOf(lines, start, end)) {
      // Text in columns is read one column after the other.
      const isInTurn = row.lines.at(-1)! - row.lines[0]! === row.lines.length - 1
      if (isInTurn && columnsOf(row.parts).length > 1) add(row)
      else finish()
    }
    finish()
    // Where cells can't be told apart, each line is a row.
    for (let line = start; line < end; line++) if (lines[line]!.isRow && !isTaken(line)) add(rowOf(lines, [line]))
    finish()
    index = end - 1
  }
  return tables.toSorted((a, b) => a.start - b.start)
}

const columnAt = (columns: readonly Span[], { left }: Span) => columns.findLast((one) => one.left <= left)

/** Headings on the left and figures on the right of a column needn't meet anywhere. */
function withHeadings(columns: readonly Span[], rows: readonly Row[]): readonly Span[] {
  const [head, ...others] = rows.map(({ parts }) => new Set(parts.map((part) => columnAt(columns, part))))
  const isHeading = (column: Span) => head!.has(column) && !others.some((row) => row.has(column))
  const whole: Span[] = []
  let last: Span | undefined
  for (const column of columns) {
    const belongs = last && (isHeading(last) ? !head!.has(column) : !head!.has(last) && isHeading(column))
    if (belongs) whole.push({ left: whole.pop()!.left, right: column.right })
    else whole.push(column)
    last = belongs ? undefined : column
  }
  return whole
}

function tableOf(rows: readonly Row[]): CopiedTable {
  const columns = withHeadings(columnsOf(rows.flatMap(({ parts }) => parts)), rows)
  const lines = rows.flatMap((row) => row.lines)
  const textIn = ({ parts }: Row, column: Span) => {
    let last: LinePart | undefined
    let text = ''
    for (const part of parts.filter((one) => columnAt(columns, one) === column)) {
      text = !last ? part.text.trim() : isBeside(last, part) ? `${text} ${part.text.trim()}` : joined(text, part.text)
      last = part
    }
    return text.trim()
  }
  return {
    start: Math.min(...lines),
    end: Math.max(...lines) + 1,
    rows: rows.map((row) => columns.map((column) => textIn(row, column))),
  }
}
