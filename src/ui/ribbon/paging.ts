/** A strip that shows a few of many entries, a page at a time. Positions are indexes of entries. */
export interface Strip {
  count: number
  pageSize: number
}

/** The last page is full, so it may repeat some of the page before. */
export const lastStart = ({ count, pageSize }: Strip): number => Math.max(0, count - pageSize)

const clampStart = (strip: Strip, start: number) => Math.max(0, Math.min(start, lastStart(strip)))

export const turnPage = (strip: Strip, start: number, direction: 1 | -1): number =>
  clampStart(strip, start + direction * strip.pageSize)

/** The start of the page on which an entry stands when pages are counted from the first. */
export const pageOf = (strip: Strip, index: number): number =>
  clampStart(strip, Math.floor(index / strip.pageSize) * strip.pageSize)

/** Moves only as far as an entry needs to be seen. */
export const reveal = (strip: Strip, start: number, index: number): number =>
  index >= start && index < start + strip.pageSize ? start : pageOf(strip, index)

/** The entry that a key leads to from another one, or nothing for other keys. */
export function entryByKey(strip: Strip, index: number, key: string): number | undefined {
  const last = strip.count - 1
  const targets: Record<string, number> = {
    ArrowRight: index + 1,
    ArrowDown: index + 1,
    ArrowLeft: index - 1,
    ArrowUp: index - 1,
    Home: 0,
    End: last,
  }
  const target = targets[key]
  return target === undefined ? undefined : Math.max(0, Math.min(target, last))
}
