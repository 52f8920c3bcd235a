import { expect, test } from 'vitest'
import { change, workbookOf } from '../workbook.fixture'

const sheet = 'sheet-1'

test.each([
  ['another series', { sourceRange: 'A1:D3' }, 3],
  ['fewer series', { sourceRange: 'A1:B3' }, 1],
  ['the categories as a series', { firstColumnAsCategories: false }, 3],
  ['its series in rows', { seriesIn: 'rows' as const }, 2],
])('a chart that gets %s is drawn with all of them', (_, patch, count) => {
  const workbook = workbookOf({
    A1: 'x',
    B1: 'a',
    C1: 'b',
    D1: 'c',
    A2: 'p',
    B2: 1,
    C2: 2,
    D2: 3,
    A3: 'q',
    B3: 4,
    C3: 5,
    D3: 6,
  })
  change(workbook, { type: 'chart.create', sheet, range: 'A1:C3' })
  const chartOf = () => workbook.introduce().model.worksheets[0]!.charts[0]!
  const before = chartOf()
  change(workbook, { type: 'chart.update', sheet, chart: before.id, patch })
  const { series, look } = chartOf()
  expect([series.length, look!.series.length]).toEqual([count, count])
  expect(look!.series[0]).toEqual(before.look!.series[0])
})
