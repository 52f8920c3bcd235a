import type { XmlElement } from '@/ooxml'
import { attributeOf, childOf, descendantsOf, findIn, numberIn, toFlag, toNumber } from './chart-xml'

/** No file holds more points than this in one chart; a count beyond it is a fault. */
const MOST_POINTS = 1_000_000

/** Leaves out what isn't there. */
export function present<Record extends object>(
  record: Record,
): { [Key in keyof Record]: Exclude<Record[Key], undefined> } {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as never
}

/** The text of a title or of a series' name, typed or taken from a cell. */
export function chartText(owner: XmlElement | undefined): string | undefined {
  const paragraphs = descendantsOf(owner, 'a:p')
  const runs = (paragraph: XmlElement) => descendantsOf(paragraph, 'a:t').map(({ text }) => text)
  const typed = paragraphs.map((paragraph) => runs(paragraph).join('')).join('\n')
  const text = typed.trim() || findIn(childOf(owner, 'tx') ?? owner, 'v')?.text?.trim()
  return text || undefined
}

/** Titles without a text are named by office programs, as are charts of one series whose title wasn't taken away. */
export function chartTitle(
  chart: XmlElement | undefined,
  series: readonly { readonly name?: string }[],
): string | undefined {
  const title = childOf(chart, 'title')
  const only = series.length === 1 ? series[0]!.name : undefined
  if (title) return chartText(title) ?? (only || 'Chart Title')
  return toFlag(childOf(chart, 'autoTitleDeleted')) === false ? only : undefined
}

export interface CachedPoints {
  /** As the file says. */
  readonly count: number
  readonly points: ReadonlyMap<number, string>
}

/** The values that the part keeps of its cells. Of several levels, the innermost. */
export function cachedPoints(owner: XmlElement | undefined): CachedPoints {
  const count = Math.min(MOST_POINTS, numberIn(owner, 'ptCount') ?? 0)
  const points = new Map<number, string>()
  for (const point of descendantsOf(findIn(owner, 'lvl') ?? owner, 'pt')) {
    const index = toNumber(attributeOf(point, 'idx')) ?? -1
    if (Number.isInteger(index) && index >= 0 && index < MOST_POINTS) {
      points.set(index, findIn(point, 'v')?.text ?? '')
    }
  }
  return { count, points }
}

/** A blank is `null`. */
export const cachedNumbers = (owner: XmlElement | undefined): (number | null)[] =>
  cachedList(cachedPoints(owner)).map((text) => toNumber(text) ?? null)
export const cachedTexts = (owner: XmlElement | undefined): string[] =>
  cachedList(cachedPoints(owner)).map((text) => text ?? '')

function cachedList({ count, points }: CachedPoints): (string | undefined)[] {
  let length = count
  for (const index of points.keys()) length = Math.max(length, index + 1)
  return Array.from({ length }, (_, index) => points.get(index))
}
