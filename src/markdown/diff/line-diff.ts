/*
 * Turns two texts into one list of rows, kept, added and removed lines in reading order, and
 * counts them from these rows.
 */
import { shortestEditScript } from '@/text/differences'
import { splitLines } from '../model'

export interface DiffRow {
  readonly kind: 'context' | 'insert' | 'delete'
  /** From 1; null for a line that the original doesn't have. */
  readonly originalLine: number | null
  readonly modifiedLine: number | null
  readonly text: string
}

export interface LineDiff {
  readonly rows: readonly DiffRow[]
  readonly insertions: number
  readonly deletions: number
  readonly unchanged: number
  readonly changed: boolean
}

export function diffLines(original: string, modified: string): LineDiff {
  // An empty text has no lines, so '' against 'a\nb' gives two insertions and no deletion.
  const lines = (text: string) => (text ? splitLines(text) : [])
  let originalLine = 1
  let modifiedLine = 1
  const rows = shortestEditScript(lines(original), lines(modified)).map(({ kind, text }): DiffRow => {
    if (kind === 'insert') return { kind, originalLine: null, modifiedLine: modifiedLine++, text }
    if (kind === 'delete') return { kind, originalLine: originalLine++, modifiedLine: null, text }
    return { kind: 'context', originalLine: originalLine++, modifiedLine: modifiedLine++, text }
  })
  const count = (kind: DiffRow['kind']) => rows.filter((row) => row.kind === kind).length
  const [insertions, deletions] = [count('insert'), count('delete')]
  return { rows, insertions, deletions, unchanged: count('context'), changed: insertions + deletions > 0 }
}
