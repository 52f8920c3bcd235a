/*
 * Checks what becomes of drawings and charts on their way into a sheet and out of it. Most tests
 * hand a drawing to `pastedDrawingActions` and compare the actions that come back, which change
 * nothing by themselves. Where the outcome in the workbook matters, a session applies them and its
 * snapshot is read, for some charts once more after the workbook was exported and opened again.
 * The last two tests go the other way, from records of a sheet to the portable object for other
 * editors. Comparisons with `toMatchObject` look only at the members they name.
 */
import { expect, test } from 'vitest'
import { ChartEdit, newChartMarkup, newExtendedMarkup, withOwnValues } from '@/graphics/charts'
import { type DrawingElement, drawingmlCustomGeometryXml } from '@/graphics/shapes'
import { type ChartRecord, type DrawingRecord, type SpreadsheetActionOf, XlsxKernelSession } from '../../session'
import { newKernel, sessionOf } from '../../session/session.fixture'
import { sheetChartDrawing } from '../grid/objects/sheet-chart-drawing'
import { pastedDrawingActions } from './pasted-drawing'
import { objectHtml, portableObject } from './portable-object'

test('lines keep their heads, and their box has room for them', () => {
  const line = {
    id: 'a',
    kind: 'connector',
    x: 10,
    y: 20,
    width: 100,
    height: 0,
    stroke: '#112233',
    endArrow: 'triangle',
  }
  const elements = [line as DrawingElement]
  const place = { row: 0, column: 0 }
  const [action] = pastedDrawingActions({ kind: 'office-drawing', version: 1, elements }, 'Sheet1', place, () => place)
  // The geometry counts 100 units to a pixel: 100 by 7 pixels become 10,000 by 700. A level line
  // has no height of its own, so the 7 pixels are room for its head. The line is the path without
  // a fill. The head is the second path, with its tip at the right end, and takes its fill from
  // the stroke.
  expect(action).toMatchObject({
    options: {
      anchor: { width: 100, height: 7 },
      customGeometry: {
        width: 10_000,
        height: 700,
        paths: [{ fill: 'none' }, { commands: [{ x: 10_000 }, {}, {}, {}] }],
      },
      style: { fillEnabled: true, fill: '#112233', lineColor: '#112233' },
    },
  })
})

test('the head of an upright line points down, whatever small step is before it', () => {
  // The route begins 0.2 pixels beside the box, at 10.2 instead of 10. A head that took its
  // direction from that small step would point sideways.
  const bends = [
    { x: 10.2, y: 0 },
    { x: 10.2, y: 90 },
  ]
  const look = { kind: 'connector', connectorType: 'elbow', endArrow: 'triangle' } as const
  const line: DrawingElement = { id: 'a', ...look, x: 10, y: 0, width: 0.4, height: 90, routePoints: bends }
  const place = { row: 0, column: 0 }
  const drawing = { kind: 'office-drawing', version: 1, elements: [line] } as const
  const [action] = pastedDrawingActions(drawing, 'Sheet1', place, () => place)
  const { customGeometry } = (action as SpreadsheetActionOf<'drawing.shape.add'>).options!
  // Commands without a `y` are left out, which leaves the tip and the two wings. Both wings have
  // to lie 7 pixels above the tip; if the head pointed sideways, they would lie on either side of
  // it.
  const [tip, ...wings] = customGeometry!.paths![1]!.commands.flatMap((one) => ('y' in one ? one.y : []))
  expect(wings.map((y) => Math.round((tip! - y) / 100))).toEqual([7, 7])
})

test('round shapes have outlines that files can hold', () => {
  const shape = { id: 'a', kind: 'shape', shapeType: 'roundRect', x: 0, y: 0, width: 40, height: 20 } as DrawingElement
  const place = { row: 0, column: 0 }
  const drawing = { kind: 'office-drawing', version: 1, elements: [shape] } as const
  const [action] = pastedDrawingActions(drawing, 'Sheet1', place, () => place)
  const { customGeometry } = (action as SpreadsheetActionOf<'drawing.shape.add'>).options!
  // It is the markup written for the file that is checked here, where the round corners have to
  // arrive as cubic curves.
  expect(drawingmlCustomGeometryXml(customGeometry!)).toContain('<a:cubicBezTo>')
})

test('words that keep clear of a label at the side of their shape still do', () => {
  const textMargins = { left: 70, top: 48, right: 70, bottom: 16 }
  const look = { shapeType: 'rect', fill: '#ffffff', text: 'Newts', textMargins }
  const shape = { id: 'a', kind: 'shape', x: 0, y: 0, width: 400, height: 100, ...look } as DrawingElement
  const place = { row: 0, column: 0 }
  const drawing = { kind: 'office-drawing', version: 1, elements: [shape] } as const
  const options = pastedDrawingActions(drawing, 'Sheet1', place, () => place).map(
    (action) => (action as SpreadsheetActionOf<'drawing.shape.add'>).options!,
  )
  // One shape becomes two: the first keeps the fill and has no words, the second has the words and
  // no fill. The box of the words can thus be smaller than the shape that is seen.
  expect(options.map(({ text, style }) => [text, style!.fillEnabled])).toEqual([
    [undefined, true],
    ['Newts', false],
  ])
  // The margins leave the words the room from 48 to 84, which is 100 less 16. The box reaches 4
  // pixels further above and below, so it begins at 44 and is 44 high.
  expect(options[1]!.anchor).toMatchObject({ offsetY: 44, height: 44 })
  expect(options[1]!.groupId).toBe(options[0]!.groupId)
})

test('the parts of a drawing move together, shapes beside one another by themselves', () => {
  const box = { kind: 'shape', shapeType: 'rect', y: 0, width: 10, height: 10 }
  const shapes = [
    { ...box, id: 'a', x: 0 },
    { ...box, id: 'b', x: 50 },
  ] as DrawingElement[]
  // The line runs from the right side of the first box, at 10, to the left side of the second, at
  // 50. With it the three are one drawing, without it the boxes stay apart.
  const line = { id: 'c', kind: 'connector', x: 10, y: 5, width: 40, height: 0 } as DrawingElement
  const place = { row: 0, column: 0 }
  const groups = (elements: readonly DrawingElement[]) =>
    pastedDrawingActions({ kind: 'office-drawing', version: 1, elements }, 'Sheet1', place, () => place).map((action) =>
      action.type === 'drawing.shape.add' ? action.options?.groupId : undefined,
    )
  expect(groups(shapes)).toEqual([undefined, undefined])
  const [first, ...others] = groups([...shapes, line])
  // This has to be checked on its own, as three shapes without a group would pass the next
  // comparison, too.
  expect(first).toBeTruthy()
  expect(others).toEqual([first, first])
})

test('what reaches over the side of its diagram stays beside the rest, and turned shapes have room above', () => {
  const box = { kind: 'shape', shapeType: 'rect', y: 0, width: 60, height: 10 }
  const shapes = [
    { ...box, id: 'a', x: -30, rotation: 270 },
    { ...box, id: 'b', x: 20 },
  ] as DrawingElement[]
  const diagrams = [{ id: 'd', x: 5, y: 0, width: 100, height: 50, shapes }] as never
  const place = { row: 0, column: 0 }
  const drawing = { kind: 'office-drawing', version: 1, elements: [], diagrams } as const
  // The first shape begins furthest left and gets offset 0; the second begins 50 pixels further
  // right, from -30 to 20. Turned by 270 degrees, the first is 60 high around its middle at 5, so
  // it reaches from -25 to 35 and needs 25 pixels above.
  const anchors = [{ offsetX: 0, offsetY: 25 }, { offsetX: 50 }].map((anchor) => ({ options: { anchor } }))
  expect(pastedDrawingActions(drawing, 'Sheet1', place, () => place)).toMatchObject(anchors)
})

test('shapes that come with a chart leave its numbers uncovered', () => {
  const box = { id: 'a', x: 0, y: 0, width: 40, height: 20 }
  const series = [{ name: 'Fares', categories: ['May', 'June'], values: [4, 5] }]
  const charts = [{ ...box, id: 'c', markup: newChartMarkup({ type: 'column', series }) }]
  const elements = [{ ...box, kind: 'shape', shapeType: 'rect' } as DrawingElement]
  let row = 0
  // Each call gives a place ten rows further down, so the row in an anchor tells which call it
  // came from.
  const free = () => ({ row: 10 * row++, column: 0 })
  const drawing = { kind: 'office-drawing', version: 1, elements, charts } as const
  const actions = pastedDrawingActions(drawing, 'Sheet1', { row: 0, column: 0 }, free)
  // The shape has row 10, the answer to the second call, although its action is the first in the
  // list. The numbers of the chart take A1:B3: a row of headers and one for each of the two
  // months.
  expect(actions).toMatchObject([{ options: { anchor: { row: 10 } } }, { range: 'A1:B3' }, { type: 'chart.create' }])
})

test('a chart without names of its series has no row for them', () => {
  const named = newChartMarkup({ type: 'column', series: [{ categories: ['North', 'South'], values: [4, 5] }] })
  // Takes the name of the series out of the markup. The pattern stops at the first closing tag,
  // and its `s` flag lets it run over line breaks.
  const markup = named.replace(/<c:tx>.*?<\/c:tx>/s, '')
  const charts = [{ id: 'c', x: 0, y: 0, width: 40, height: 20, markup }]
  const place = { row: 0, column: 0 }
  const drawing = { kind: 'office-drawing', version: 1, elements: [], charts } as const
  const cells = [
    [{ value: 'North' }, { value: 4 }],
    [{ value: 'South' }, { value: 5 }],
  ]
  // Two rows are written instead of three, and the chart has to be told that the first is no
  // header, or North would be lost as a value.
  expect(pastedDrawingActions(drawing, 'Sheet1', place, () => place)).toMatchObject([
    { range: 'A1:B2', cells },
    { range: 'A1:B2', options: { firstRowAsHeaders: false } },
  ])
})

test('the slices of a pie keep their colours, and the names and shares at them', () => {
  const dataPoints = ['#C00000', '#006600'].map((color, index) => ({ index, color }))
  const dataLabels = { showCategoryName: true, showPercent: true }
  const markup = newChartMarkup({ type: 'pie', series: [{ name: 'Birds', values: [1, 3], dataPoints }], dataLabels })
  const charts = [{ id: 'a', name: 'Chart', x: 0, y: 0, width: 300, height: 200, markup }]
  const place = { row: 0, column: 0 }
  const drawing = { kind: 'office-drawing', version: 1, elements: [], charts } as const
  const session = sessionOf({})
  session.apply({ actions: pastedDrawingActions(drawing, 'sheet-1', place, () => place) })
  const [{ style, look }] = session.getSnapshot().workbook.worksheets[0]!.charts as [ChartRecord]
  // The colours of the single slices arrive as the palette of the chart. `showValue` was never
  // asked for, and has to be false, so that the slices don't show their numbers beside the shares.
  expect([style!.palette, look!.dataLabels]).toMatchObject([
    ['#C00000', '#006600'],
    { ...dataLabels, showValue: false },
  ])
})

test('a chart keeps its ground with the letters on it, and its values are written as they were', () => {
  const markupOf = (isLinked: boolean, grouping?: string) => {
    // A linked format is one that the axis takes from the cells, an unlinked one is its own.
    const value = { numberFormat: '0%', numberFormatSourceLinked: isLinked }
    const category = { tickLabelPosition: 'none' }
    const series = [{ name: 'Full', categories: ['May', 'June'], values: [0.4, 0.5] }]
    const drawn = {
      type: 'column',
      chartFill: '#14213d',
      axes: { category, value },
      series,
      ...(grouping && { grouping }),
    }
    const chart = new ChartEdit(newChartMarkup(drawn))
    chart.setTextColor('#ffffff')
    return chart.markup
  }
  const place = { row: 0, column: 0 }
  const pasted = (isLinked: boolean, grouping?: string) => {
    const charts = [{ id: 'c', x: 0, y: 0, width: 40, height: 40, markup: markupOf(isLinked, grouping) }]
    const drawing = { kind: 'office-drawing', version: 1, elements: [], charts } as const
    const session = sessionOf({})
    session.apply({ actions: pastedDrawingActions(drawing, 'sheet-1', place, () => place) })
    const { cells, charts: made } = session.getSnapshot().workbook.worksheets[0]!
    const [{ style, look }] = made as [ChartRecord]
    // Stands in the helper so that it holds for each of the variants below.
    expect(look!.axes!.category!.tickLabelPosition).toBe('none')
    return [style?.background, style?.textColor, look!.axes!.value!.numberFormat, cells.B2?.style?.numberFormat]
  }
  // When linked, the format goes to the cells, B2 being the first value, and the axis says
  // `General`. When not, the axis keeps `0%` and the cells get no format.
  expect(pasted(true)).toEqual(['#14213D', '#FFFFFF', 'General', '0%'])
  expect(pasted(false)).toEqual(['#14213D', '#FFFFFF', '0%', undefined])
  // Shares of a stack say nothing about the values.
  expect(pasted(true, 'percentStacked').at(-1)).toBeUndefined()
})

/** A workbook into which the chart was pasted, and the same once it was saved and opened again. */
async function withPastedChart(markup: string) {
  const charts = [{ id: 'c', x: 0, y: 0, width: 400, height: 300, markup }]
  const place = { row: 0, column: 0 }
  const drawing = { kind: 'office-drawing', version: 1, elements: [], charts } as const
  const session = sessionOf({})
  session.apply({ actions: pastedDrawingActions(drawing, 'sheet-1', place, () => place) })
  // The second session has a kernel of its own, so what it knows of the chart can only come from
  // the exported bytes.
  return [session, XlsxKernelSession.open(newKernel(), new Uint8Array(await session.exportXlsx()))]
}

test('a waterfall stays one, with its totals and its cells, also in the file', async () => {
  const sources = { categories: 'S!A2:A4', values: 'S!B2:B4' }
  const series = [{ name: 'Cheese', values: [], subtotals: [2], sources }]
  const names = { categories: ['Cellar', 'Sold', 'Left'], values: [100, -40, 60] }
  // The sources point to a sheet `S` that the workbook doesn't get, so the markup has to bring its
  // names and values along. The total is the point at index 2: 100 less 40 leaves 60.
  const markup = withOwnValues(newExtendedMarkup({ title: 'Wheels', series }), [names])
  for (const one of await withPastedChart(markup)) {
    const [chart] = one.getSnapshot().workbook.worksheets[0]!.charts as [ChartRecord]
    expect(chart).toMatchObject({ type: 'waterfall', look: { series: [{ subtotals: [2] }] } })
    expect(one.view.getChartData('sheet-1', chart.id).series).toMatchObject([{ name: 'Cheese', ...names }])
  }
})

test.each(['sunburst', 'treemap'])('a %s stays one, with its branches, also in the file', async (type) => {
  // An empty text writes no point but still counts among the three, as a branch is named only at
  // its first leaf.
  const level = (texts: readonly string[]) =>
    `<cx:lvl ptCount="3">${texts.map((text, idx) => (text ? `<cx:pt idx="${idx}">${text}</cx:pt>` : '')).join('')}</cx:lvl>`
  const markup = newExtendedMarkup({ type, series: [{ values: [], sources: { categories: 'S!A1', values: 'S!C1' } }] })
    .replace('<cx:f>S!A1</cx:f>', level(['Oak', 'Ash', 'Perch']) + level(['Tree', '', 'Fish']))
    .replace('<cx:f>S!C1</cx:f>', level(['5', '2', '4']))
  for (const one of await withPastedChart(markup)) {
    const [chart] = one.getSnapshot().workbook.worksheets[0]!.charts as [ChartRecord]
    expect(chart.type).toBe(type)
    const { series } = sheetChartDrawing(chart, one.view.getChartData('sheet-1', chart.id).series)
    const [trees] = series
    // The series of a sunburst are its rings, and the inner one has the sums of the branches: 5
    // and 2 make 7 for Tree, 4 stay for Fish. Those of a treemap are its branches, so the first
    // has the leaves of Tree.
    expect([series.length, trees!.categories, trees!.values]).toEqual(
      type === 'sunburst' ? [2, ['Tree', 'Fish'], [7, 4]] : [2, ['Oak', 'Ash'], [5, 2]],
    )
  }
})

test('a shape has the look of most of its letters', () => {
  const [bold, plain] = [
    { bold: true, color: '#ff0000' },
    { bold: false, color: '#000000' },
  ]
  const textRuns = [
    { text: 'Ferry:', format: bold },
    { text: ' runs until the ice comes', format: plain },
  ]
  const text = textRuns.map((run) => run.text).join('')
  // `textFormat` is the bold look, too, so only counting the letters of the runs leads to the
  // plain one: 25 letters against 6.
  const shape = { id: 'a', kind: 'shape', x: 0, y: 0, width: 40, height: 20, text, textRuns, textFormat: bold }
  const drawing = { kind: 'office-drawing', version: 1, elements: [shape as DrawingElement] } as const
  const place = { row: 0, column: 0 }
  const [action] = pastedDrawingActions(drawing, 'Sheet1', place, () => place)
  const { style } = (action as SpreadsheetActionOf<'drawing.shape.add'>).options!
  expect(style).toMatchObject({ textColor: '#000000' })
  expect(style).not.toHaveProperty('bold')
})

test('a gap that is made of high empty lines has as many usual ones as fill it', () => {
  const format = { fontSizePt: 10 }
  const gap = { text: '\n', format: { fontSizePt: 15 } }
  // Between the first two words stand two empty lines of 15 points. These 30 points are three
  // lines of 10, so one line break is added there, while the gap before the last word has the
  // usual size and stays.
  const textRuns = [{ text: 'above', format }, gap, gap, { text: '\nbelow\n\nend', format }]
  const text = textRuns.map((run) => run.text).join('')
  const shape = { id: 'a', kind: 'shape', x: 0, y: 0, width: 40, height: 20, text, textRuns }
  const drawing = { kind: 'office-drawing', version: 1, elements: [shape as DrawingElement] } as const
  const place = { row: 0, column: 0 }
  const actions = pastedDrawingActions(drawing, 'Sheet1', place, () => place)
  expect(actions).toMatchObject([{ options: { text: 'above\n\n\n\nbelow\n\nend' } }])
})

test('small labels leave all their room to their words, also in the next editor', () => {
  const shape = (width: number, height: number) => {
    const anchor = { row: 0, column: 0, width, height }
    return { record: { id: 'a', type: 'shape', name: 'a', text: 'Yes', anchor } as DrawingRecord, x: 0, y: 0 }
  }
  const { elements } = portableObject([shape(24, 14), shape(100, 50)])!
  // Without margins of its own, the larger shape leaves them to the editor that reads it. The
  // small one has to say 0 for all four sides.
  expect(elements.map(({ textMargins }) => textMargins)).toEqual([{ left: 0, right: 0, top: 0, bottom: 0 }, undefined])
})

test('of a cropped picture other editors get what is seen', () => {
  const data = 'data:image/png;base64,AA=='
  const anchor = { row: 0, column: 0, width: 100, height: 50 }
  // A quarter is cut off at the left and the right and half at the top, so the 100 by 50 pixels
  // that are seen are half of each side. The whole picture is 200 by 100, moved left by 50 and up
  // by 50.
  const style = { crop: { left: 0.25, right: 0.25, top: 0.5 } }
  const members = [{ record: { id: 'a', type: 'image', name: 'a', data, anchor, style } as DrawingRecord, x: 0, y: 0 }]
  const [element] = portableObject(members)!.elements
  // The source is a data URL whose part after the comma is Base64; decoded, it is markup that
  // holds the whole original picture and shows a part of it.
  const part = atob(element!.src!.split(',')[1]!)
  expect(part).toContain(`<image href="${data}" x="-50" y="-50" width="200" height="100"`)
  expect(objectHtml(members)).toContain(element!.src!)
})
