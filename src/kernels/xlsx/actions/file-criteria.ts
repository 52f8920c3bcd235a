/*
 * Works out which rows of one column a filter criterion from a file hides, using the cells'
 * present values. A test is built for the criterion's element, then run down the column in bands
 * that report progress. The result is a new criterion with the hidden rows and any limits written
 * into its attributes, while an element that gets no test leaves the criterion as it was.
 */
import { type ForeignCriterion, iconSymbol } from '@/spreadsheet/session/model'
import { dateFromSerial } from '@/text/numbers'
import type { Steps } from '@/kernels/frame'
import { ConditionalVisuals } from '../query/conditional-visual'
import { daysOfPeriod } from '../query/periods'
import { type Area, bandsOf, type Sheet } from '../store'
import type { ActionContext } from './context'

interface FileTest {
  readonly accepts: (row: number) => boolean
  /** Limits that the file keeps beside the criterion. */
  readonly limits?: Readonly<Record<string, string>>
}

/**
 * Applies a criterion that only files name to the cells as they are now. `area` is the filtered part of one column. What
 * isn't known here goes on hiding the same rows.
 */
export function* applyFileCriterion(
  context: ActionContext,
  sheet: Sheet,
  area: Area,
  criterion: ForeignCriterion,
): Steps<ForeignCriterion> {
  const { element } = criterion
  const test = element && testOf(context, sheet, area, element)
  if (!test) return criterion
  const hiddenRows: number[] = []
  for (const [{ top, bottom }, done] of bandsOf(area)) {
    yield done
    for (let row = top; row <= bottom; row++) if (!test.accepts(row)) hiddenRows.push(row)
  }
  return { hiddenRows, element: { ...element, attributes: { ...element.attributes, ...test.limits } } }
}

function testOf(
  { workbook, engine }: ActionContext,
  sheet: Sheet,
  area: Area,
  { name, attributes }: NonNullable<ForeignCriterion['element']>,
): FileTest | undefined {
  const { cells } = sheet
  const column = area.left
  // Blanks, texts and errors fail these tests, so their rows are hidden.
  const byNumber = (isWanted: (value: number) => boolean) => (row: number) => {
    const value = cells.value(row, column)
    return typeof value === 'number' && isWanted(value)
  }
  if (name === 'iconFilter') {
    const { iconSet = '', iconId } = attributes
    const visuals = new ConditionalVisuals({ workbook, engine })
    // Without an iconId, the rows whose cells show no icon are kept. The number of icons is read
    // from the start of the set's name: "3Arrows" gives 3.
    const wanted = iconId === undefined ? undefined : iconSymbol(iconSet, Number(iconId), Number.parseInt(iconSet, 10))
    return { accepts: (row) => visuals.visual(sheet, row, column).icon?.symbol === wanted }
  }
  if (name !== 'dynamicFilter') return undefined
  const { type = '' } = attributes
  if (type === 'aboveAverage' || type === 'belowAverage') {
    let sum = 0
    let count = 0
    for (let row = area.top; row <= area.bottom; row++) {
      const value = cells.value(row, column)
      if (typeof value !== 'number') continue
      sum += value
      count++
    }
    const average = count ? sum / count : 0
    // Values equal to the average are hidden either way: of 2, 4 and 6, 'aboveAverage' keeps only
    // 6.
    const accepts = byNumber((value) => (type === 'aboveAverage' ? value > average : value < average))
    return { accepts, limits: { val: String(average) } }
  }
  const [, part, number] = /^([MQ])(\d+)$/.exec(type) ?? []
  if (part) {
    const { dateSystem } = workbook.content.locale
    const months = part === 'M' ? 1 : 3
    const accepts = byNumber((value) => {
      const date = dateFromSerial(value, dateSystem)
      // Q2 accepts May, as 5 / 3 rounds up to 2; M5 accepts it as 5 / 1. The year plays no part.
      return date !== undefined && Math.ceil(date.month / months) === Number(number)
    })
    return { accepts }
  }
  const days = daysOfPeriod(workbook, type)
  if (!days) return undefined
  const [start, end] = days
  // The end is excluded, so a time late on the last day still counts.
  return {
    accepts: byNumber((value) => value >= start && value < end),
    limits: { val: String(start), maxVal: String(end) },
  }
}
