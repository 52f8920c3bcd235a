import type { ParagraphFormat, TabStop } from '../records/format'

/** How much of a text's width stands left of a tab stop. */
export function tabAlignmentFraction(alignment: TabStop['alignment'] | string): number {
  if (alignment === 'center') return 0.5
  return alignment === 'right' || alignment === 'end' ? 1 : 0
}

/** Where text at a tab stop starts, without running over the line's end. */
export function alignedTabStart(position: number, textWidth: number, availableWidth: number, fraction: number): number {
  return fraction === 0 ? position : Math.min(position - textWidth * fraction, availableWidth - textWidth)
}

const TOLERANCE = 0.01

/** The tab stop that follows a position, in points: one of the paragraph's own, else the hanging indent, else a default. */
export function nextTabStop(
  format: ParagraphFormat,
  position: number,
  interval: number,
  firstLineHangs = (format.firstLineIndentPt ?? 0) < 0,
): TabStop {
  let next: TabStop | undefined
  for (const stop of format.tabStops ?? []) {
    if (stop.alignment === 'clear' || stop.alignment === 'bar' || stop.positionPt <= position + TOLERANCE) continue
    if (!next || stop.positionPt < next.positionPt) next = stop
  }
  if (next) return next
  const indent = format.leftIndentPt ?? 0
  const hangs = firstLineHangs && indent > position + TOLERANCE
  const positionPt = hangs ? indent : (Math.floor(position / interval) + 1) * interval
  return { positionPt, alignment: 'left', leader: 'none' }
}

const twentieths = (stop: TabStop) => Math.round(stop.positionPt * 20)

/** Own tab stops laid over inherited ones, sorted; "clear" takes the one at its place away. */
export function mergeTabStops(inherited: readonly TabStop[] = [], own: readonly TabStop[] = []): TabStop[] {
  const stops = new Map<number, TabStop>()
  for (const stop of [...inherited, ...own]) {
    if (stop.alignment === 'clear') stops.delete(twentieths(stop))
    else stops.set(twentieths(stop), stop)
  }
  return [...stops.values()].sort((a, b) => a.positionPt - b.positionPt)
}

/**
 * Own tab stops with which a new tab leads to `target`. Stops in its way go, save those that the `before` tabs in front
 * of it use, unless all are needed otherwise.
 */
export function tabStopsTo(
  target: TabStop,
  { inherited = [], own = [] }: { inherited?: readonly TabStop[] | undefined; own?: readonly TabStop[] | undefined },
  before: number,
  keepsAll: boolean,
): TabStop[] {
  const stops = mergeTabStops(inherited, own).filter(({ alignment }) => alignment !== 'bar')
  const isThere = stops.some(({ positionPt }) => Math.abs(positionPt - target.positionPt) <= 0.5)
  const inTheWay = keepsAll ? [] : stops.filter(({ positionPt }) => positionPt < target.positionPt - 0.5).slice(before)
  const cleared = inTheWay
    .filter((stop) => inherited.some((one) => twentieths(one) === twentieths(stop)))
    .map(({ positionPt }): TabStop => ({ positionPt, alignment: 'clear' }))
  const kept = own.filter((one) => !inTheWay.some((stop) => twentieths(one) === twentieths(stop)))
  return [...kept, ...cleared, ...(isThere ? [] : [target])].sort((a, b) => a.positionPt - b.positionPt)
}
