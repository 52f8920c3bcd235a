/*
 * Checks what the grid shows over its cells: the selections of other participants, the pressed
 * items of slicers, and the formats, colours and fonts of charts. The chart tests mostly run a
 * real session: they apply actions, read the chart from a new snapshot and pass it with its
 * current cell values to `sheetChartDrawing`. The others call the functions directly on small
 * literals.
 */
import { expect, test } from 'vitest'
import { type ChartRecord, createDefaultWorkbookState, createWorksheetState } from '../../../session'
import { sessionOf } from '../../../session/session.fixture'
import { participantPresence, remotePresence } from '../presence'
import { fontsOfObject } from './object-fonts'
import { sheetChartDrawing } from './sheet-chart-drawing'
import { isSlicerItemPressed, toggleSlicerItem, withNewItems } from './slicer-items'

test('the areas of others are shown on their sheet', () => {
  // The number 4 in a selection has to match the id `sheet-4`, and the merge makes B2 stand for
  // B2:C3.
  const sheet = { ...createWorksheetState('Sheet1', { merges: ['B2:C3'] }), id: 'sheet-4' }
  const person = (selection: object) => ({ participantId: 'ada', displayName: 'Ada', color: '#123456', selection })
  const shown = (selection: { sheetId: number; ranges?: string[]; active?: string }) =>
    participantPresence([{ ...person(selection), selection }], sheet).map(({ range, isActive }) => [
      range.end.row,
      range.end.column,
      isActive,
    ])
  // Rows and columns count from 0, so A1:A9 ends at [8, 0]. The unreadable range is dropped, and
  // the active cell comes last, grown to the end of its merge at [2, 2].
  expect(shown({ sheetId: 4, ranges: ['A1:A9', 'nonsense!'], active: 'B2' })).toEqual([
    [8, 0, false],
    [2, 2, true],
  ])
  expect(shown({ sheetId: 5, active: 'B2' })).toEqual([])

  const presence = { participantId: 'ada', sheetId: 'sheet-4', range: 'B2' }
  const collaboration = {
    participants: [{ id: 'ada', name: 'Ada', color: '' }],
    presence: [presence, { ...presence, status: 'offline' }, { ...presence, participantId: 'nobody' }],
  }
  // One of three entries remains: the offline one and the one whose participant isn't listed are
  // left out. The empty colour is replaced by a default.
  expect(remotePresence({ ...createDefaultWorkbookState('w'), collaboration }, sheet)).toMatchObject([
    { name: 'Ada', color: '#C239B3' },
  ])
})

test('a slicer without a selection lets everything through', () => {
  // The number 1 and the text '1' are different items.
  const items = ['A', 1, '1']
  // An empty selection means that all items are on, so switching '1' off has to list the other
  // two.
  expect(toggleSlicerItem('1', [], items)).toEqual(['A', 1])
  // Switching the last missing item on gives the empty selection again, not a list of all three.
  expect(toggleSlicerItem('1', ['A', 1], items)).toEqual([])
  // B is new and joins the selection, while '1' was known before and stays off.
  expect(withNewItems(['A', 1], items, ['B', ...items])).toEqual(['A', 1, 'B'])
  expect(items.map((item) => isSlicerItemPressed(item, ['1']))).toEqual([false, false, true])
  expect(isSlicerItemPressed(null, [])).toBe(true)
})

test('the axis and the labels of a chart write numbers as the cells do, also after these got another format', () => {
  const money = { numberFormat: '"$"#,##0' }
  const session = sessionOf({
    A1: 'Rent',
    A2: 'Power',
    B1: { value: 900, style: money },
    B2: { value: 80, style: money },
  })
  const sheet = session.getSnapshot().workbook.worksheets[0]!.id
  const apply = (action: object) => session.apply({ actions: [action as never] }, {})
  // Reads the snapshot again on each call, so every check sees the chart and the cells after the
  // latest action.
  const formats = () => {
    const [chart] = session.getSnapshot().workbook.worksheets[0]!.charts
    const { series } = session.view.getChartData(sheet, chart!.id)
    const { axes, dataLabels } = sheetChartDrawing(chart!, series)
    return [axes?.value?.numberFormat, dataLabels?.numberFormat, axes?.secondaryValue?.numberFormat]
  }
  apply({ type: 'chart.create', sheet, range: 'A1:B2', options: { type: 'column', showDataLabels: true } })
  expect(formats()).toEqual(['"$"#,##0', '"$"#,##0', undefined])
  apply({ type: 'range.format', sheet, range: 'B1:B2', style: { numberFormat: '0.0%' } })
  // The chart itself wasn't touched: its formats are taken from the cells each time it is drawn.
  expect(formats()).toEqual(['0.0%', '0.0%', undefined])
  // Points stand at numbers in both directions.
  const cells = [
    [900, 8],
    [80, 5],
  ].map((line) => line.map((value) => ({ value })))
  apply({ type: 'range.setCells', sheet, range: 'B1:C2', cells })
  // The column chart has to go first, because `formats` looks only at the first chart of the
  // sheet.
  apply({ type: 'chart.delete', sheet, chart: session.getSnapshot().workbook.worksheets[0]!.charts[0]!.id })
  apply({ type: 'chart.create', sheet, range: 'B1:C2', options: { type: 'scatter' } })
  // Only column B was given 0.0%, and the new cells bring values alone. The format on the
  // secondary axis therefore comes from B, while C has none to give to the value axis.
  expect(formats()).toEqual([undefined, undefined, '0.0%'])
})

test('labels that are switched on have the letters of the axis', () => {
  const session = sessionOf({ A1: 'Rent', B1: 900 })
  const sheet = session.getSnapshot().workbook.worksheets[0]!.id
  const apply = (action: object) => session.apply({ actions: [action as never] }, {})
  const chart = () => session.getSnapshot().workbook.worksheets[0]!.charts[0]!
  apply({ type: 'chart.create', sheet, range: 'A1:B1' })
  apply({ type: 'chart.update', sheet, chart: chart().id, patch: { showDataLabels: true } })
  const { axes, dataLabels } = sheetChartDrawing(chart(), session.view.getChartData(sheet, chart().id).series)
  // Without this check, two missing text styles would pass as equal on the next line.
  expect(dataLabels!.textStyle).toMatchObject({ fontSize: 10 })
  expect(dataLabels!.textStyle).toEqual(axes!.value!.textStyle)
})

test('a colour of its own gives a line that colour, and columns no edges', () => {
  const session = sessionOf({ A1: 'Rent', B1: 900 })
  const sheet = session.getSnapshot().workbook.worksheets[0]!.id
  for (const type of ['column', 'line'] as const) {
    const options = { type, style: { palette: ['#EC5753'] } }
    session.apply({ actions: [{ type: 'chart.create', sheet, range: 'A1:B1', options }] }, {})
  }
  // Both charts stay on the sheet in the order they were made, so the column chart's pair comes
  // first.
  const drawn = session.getSnapshot().workbook.worksheets[0]!.charts.map((chart) => {
    const [series] = sheetChartDrawing(chart, session.view.getChartData(sheet, chart.id).series).series
    return [series!.color, series!.line?.color]
  })
  // The palette's first colour goes to the only series of each chart. A filled column takes it
  // without a line colour, a line chart takes it for both.
  expect(drawn).toEqual([
    ['#EC5753', undefined],
    ['#EC5753', '#EC5753'],
  ])
})

test('charts ask for the fonts of their titles', () => {
  const chart = { title: 'Rent', series: [], look: { titleStyle: { fontFamily: 'Lato' } } } as unknown as ChartRecord
  // The empty object matches any font, so the first entry only has to exist. The array must still
  // have exactly three entries, the last with the family from the look's title style.
  expect(fontsOfObject(chart).map(({ font }) => font)).toMatchObject([{}, { bold: true }, { family: 'Lato' }])
})
