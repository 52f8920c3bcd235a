import type { RenderChart, RenderSeries } from '../model/render-chart'

/** Beyond this many places, single days can't be told apart on a chart. */
const MOST_PLACES = 4000

/**
 * A chart over dates with a place for each day, month or year between them, so that points stand as far apart as their
 * dates. Charts that need no such places come back as they are.
 */
export function withDateGaps(chart: RenderChart): RenderChart {
  const { axes, series } = chart
  const categories = series.find((one) => one.categories?.length)?.categories
  if (!axes?.date || axes.category || !categories || categories.length < 2) return chart
  const days = categories.map((text) => (text.trim() === '' ? NaN : Number(text)))
  if (!days.every((day) => Number.isFinite(day) && day >= 0)) return chart
  const unit = axes.date.baseUnit ?? unitOf(days)
  const places = days.map((day) => placeOf(day, unit))
  const first = Math.min(...places)
  const count = Math.max(...places) - first + 1
  const isEven = places.every((place, index) => place === first + index)
  if (isEven || count > MOST_PLACES || new Set(places).size < places.length) return chart

  const indexOf = new Map(places.map((place, index) => [place - first, index]))
  const spread = <Value, Gap>(list: readonly Value[], gap: (place: number) => Gap) =>
    Array.from({ length: count }, (_, place) => list[indexOf.get(place) ?? -1] ?? gap(place))
  const all = spread(categories, (place) => String(dayOf(first + place, unit)))
  const moved = <Item extends { readonly index: number }>(items: readonly Item[] | undefined) =>
    items?.map((item) => ({ ...item, index: (places[item.index] ?? first) - first }))
  const hasBlanks = series.some(({ values }) => values.some((value) => value === null))
  return {
    ...chart,
    // The places between the dates are no gaps in the data.
    ...(!(hasBlanks && chart.displayBlanksAs === 'zero') && { displayBlanksAs: 'span' }),
    series: series.map((one): RenderSeries => {
      const dataPoints = moved(one.dataPoints)
      const overrides = moved(one.dataLabels?.overrides)
      return {
        ...one,
        values: spread(one.values, () => null),
        categories: all,
        ...(dataPoints && { dataPoints }),
        ...(overrides && { dataLabels: { ...one.dataLabels, overrides } }),
      }
    }),
  }
}

const DAY = 86_400_000
const EPOCH = Date.UTC(1899, 11, 30)
const dateOf = (day: number) => new Date(EPOCH + Math.floor(day) * DAY)

type Unit = 'days' | 'months' | 'years'

/** Dates that all fall on the same day of their months count months. */
function unitOf(days: readonly number[]): Unit {
  const dates = days.map(dateOf)
  const isSame = (part: (date: Date) => number) => dates.every((date) => part(date) === part(dates[0]!))
  if (!isSame((date) => date.getUTCDate())) return 'days'
  return isSame((date) => date.getUTCMonth()) ? 'years' : 'months'
}

function placeOf(day: number, unit: Unit): number {
  const date = dateOf(day)
  if (unit === 'days') return Math.floor(day)
  return unit === 'years' ? date.getUTCFullYear() : date.getUTCFullYear() * 12 + date.getUTCMonth()
}

function dayOf(place: number, unit: Unit): number {
  if (unit === 'days') return place
  const date = unit === 'years' ? Date.UTC(place, 0, 1) : Date.UTC(Math.floor(place / 12), place % 12, 1)
  return Math.round((date - EPOCH) / DAY)
}
