/*
 * Turns loose offsets into ranges in two ways: the clamp functions repair what they get, while the
 * require functions throw an error that names the path. The latter don't know the text's length,
 * so an offset beyond its end passes them.
 */
import { invalidArgument } from './error'

/** Offsets into the Markdown source in UTF-16 units, the end exclusive. */
export interface SourceRange {
  readonly start: number
  readonly end: number
}

export interface MarkdownSelection extends SourceRange {
  readonly direction: 'none' | 'forward' | 'backward'
}

export const noSelection: MarkdownSelection = { start: 0, end: 0, direction: 'none' }

/** Inside the text, and the right way round. */
export function clampRange({ start, end }: SourceRange, length: number): SourceRange {
  // NaN and both infinities become 0, not the length. With length 10, 3.7 gives 3 and 12 gives 10.
  const inside = (offset: number) => (Number.isFinite(offset) ? Math.min(Math.max(Math.trunc(offset), 0), length) : 0)
  const [first, last] = [inside(start), inside(end)]
  return first <= last ? { start: first, end: last } : { start: last, end: first }
}

export function clampSelection(selection: Partial<MarkdownSelection>, length: number): MarkdownSelection {
  // Without an end the selection is a caret: a start of 5 alone, in a text of length 3, gives 3 to
  // 3.
  const { start = 0, end = start, direction } = selection
  const isDirected = direction === 'forward' || direction === 'backward'
  return { ...clampRange({ start, end }, length), direction: isDirected ? direction : 'none' }
}

export function requireOffset(value: unknown, path: string): number {
  // False for anything but a number, so the string "3" is refused too.
  if (Number.isSafeInteger(value) && (value as number) >= 0) return value as number
  throw invalidArgument(`${path} must be a non-negative integer offset.`, { path })
}

export function requireRange(value: unknown, path: string): SourceRange {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    throw invalidArgument(`${path} must be a record of start and end.`, { path })
  }
  const { start, end } = value as Partial<Record<keyof SourceRange, unknown>>
  const range = { start: requireOffset(start, `${path}.start`), end: requireOffset(end, `${path}.end`) }
  // Equal ends pass: an empty range is valid.
  if (range.end >= range.start) return range
  throw invalidArgument(`${path} must not end before it starts.`, { path })
}
