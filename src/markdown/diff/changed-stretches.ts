/*
 * Turns a line diff into what a reader sees: the changed rows with a few unchanged ones around
 * them, and a count in place of the rest. Rows are first flagged as shown or not, then cut into
 * runs of equal flags, and in the shown runs deleted lines are paired with inserted ones to mark
 * the words that differ.
 */
import { longData } from '../model'
import type { DiffRow, LineDiff } from './line-diff'
import { diffWords, type CharacterRange } from './token-diff'

/** A stretch of the diff as it is shown: rows, or a count of lines that are the same and left out. */
export type DiffStretch =
  | { readonly kind: 'rows'; readonly rows: readonly MarkedRow[] }
  | { readonly kind: 'same'; readonly lines: number }

export interface MarkedRow extends DiffRow {
  readonly pieces: readonly { readonly text: string; readonly changed: boolean }[]
}

/** So many unchanged lines stand around each change. */
const contextLines = 3

export function changedStretches({ rows }: LineDiff): DiffStretch[] {
  const shown = new Uint8Array(rows.length)
  for (const [index, { kind }] of rows.entries()) {
    // A change in row 5 shows rows 2 to 8. The start is held at 0 because fill counts a negative
    // one from the end; an end past the last row does no harm.
    if (kind !== 'context') shown.fill(1, Math.max(0, index - contextLines), index + contextLines + 1)
  }
  const stretches: DiffStretch[] = []
  for (let start = 0; start < rows.length;) {
    let end = start
    // The first row equals itself, so a run has at least one row and the outer loop moves on.
    while (end < rows.length && shown[end] === shown[start]) end++
    stretches.push(
      shown[start] ? { kind: 'rows', rows: markWords(rows.slice(start, end)) } : { kind: 'same', lines: end - start },
    )
    start = end
  }
  return stretches
}

/** The long data of pictures would fill hundreds of rows. */
function withShortData(row: DiffRow): DiffRow {
  const data = longData(row.text)
  if (!data.length) return row
  let [text, at] = ['', 0]
  for (const { start, end } of data) {
    text += `${row.text.slice(at, start)}…`
    at = end
  }
  return { ...row, text: text + row.text.slice(at) }
}

/** Where lines replace others, the words that differ are marked. */
function markWords(given: readonly DiffRow[]): MarkedRow[] {
  // Shortened before the words are compared, since the ranges that come back must fit the text
  // that is cut.
  const rows = given.map(withShortData)
  const marked = rows.map((row): MarkedRow => ({ ...row, pieces: [{ text: row.text, changed: false }] }))
  for (let index = 0; index < rows.length; index++) {
    const deleted = stretchOf(rows, index, 'delete')
    const inserted = stretchOf(rows, index + deleted, 'insert')
    // With two deleted rows at 4 and 5 and three inserted at 6 to 8, the pairs are 4 with 6 and 5
    // with 7. Row 8 has no partner and stays one unmarked piece.
    for (let pair = 0; pair < Math.min(deleted, inserted); pair++) {
      const [before, after] = [index + pair, index + deleted + pair]
      const words = diffWords(rows[before]!.text, rows[after]!.text)
      if (!words) continue
      marked[before] = { ...rows[before]!, pieces: cut(rows[before]!.text, words.deleted) }
      marked[after] = { ...rows[after]!, pieces: cut(rows[after]!.text, words.inserted) }
    }
    // Jumps to the last row of the block, and the loop adds one more: from 4 by 4 to 8, then on to
    // 9. For an unchanged row the sum would be -1 and the loop would stand still, hence the 0.
    index += Math.max(deleted + inserted - 1, 0)
  }
  return marked
}

function stretchOf(rows: readonly DiffRow[], start: number, kind: DiffRow['kind']): number {
  let end = start
  while (rows[end]?.kind === kind) end++
  return end - start
}

/**
 * The ranges must be in order and may not overlap; the pieces then join up to the whole text
 * again. A change from 0 to 3 in old wall gives old as changed and the rest as unchanged.
 */
function cut(text: string, changes: readonly CharacterRange[]): MarkedRow['pieces'] {
  const pieces: { text: string; changed: boolean }[] = []
  let offset = 0
  for (const { start, end } of changes) {
    if (start > offset) pieces.push({ text: text.slice(offset, start), changed: false })
    pieces.push({ text: text.slice(start, end), changed: true })
    offset = end
  }
  if (offset < text.length) pieces.push({ text: text.slice(offset), changed: false })
  return pieces
}
