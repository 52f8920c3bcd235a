/*
 * Gives `everyWrite` a prepared workbook, a list of sample changes and a way to describe the
 * result. `examples` first builds a sheet with data, a table, a chart, drawings, a pivot table and
 * more, keeping the ids it gets back, and then returns commands that refer to those ids.
 * `describe` reads the sheets back through the same kind of commands and strips what differs
 * between sessions. The set-up has to finish before the list is made, because later commands need
 * the ids of earlier ones.
 */
import type { AiCommandInput } from '@/core/ai'
import {
  type Application,
  everyWrite,
  type Example,
  picturePath,
  withoutFields,
} from '../../../../tools/documents/connected-application'
import { createXlsxArtifactPlugin } from '../format'
import { fromBack } from '../model'

/**
 * The last row repeats the first row of data, so `range.removeDuplicates` has one to remove. Rome
 * stands in three rows and Oslo in one, which gives the filter and the pivot table something to
 * tell apart.
 */
const ROWS = [
  ['Name', 'City', 'Age', 'Sum'],
  ['Ann', 'Rome', 30, 3],
  ['Bob', 'Oslo', 40, 4],
  ['Cid', 'Rome', 50, 5],
  ['Ann', 'Rome', 30, 3],
].map((row) => row.map((value) => ({ value })))

/** A sheet with one of everything, and a call for each change. */
async function examples({ read, write }: Application): Promise<readonly Example[]> {
  // The work goes into a sheet of its own, and its id is what `at` adds to commands. Commands that
  // name their sheet in other fields, such as `sourceSheet`, are written out instead.
  const { createdIds: sheets } = await write({ type: 'sheet.add' })
  const sheet: string = sheets[0]
  const at = (type: string, fields: object = {}): AiCommandInput => ({ type, sheet, ...fields })
  const cell = (address: string, content: object) => at('cell.set', { address, cell: content })
  // F2 becomes 60 and F3 becomes 120, the sum of 30, 40 and 50. Goal seek and the solver need such
  // formulas: F2 reaches 100 when C2 is 50. The copy in G1:H5 is there for the first table, so
  // that A1:D5 stays free for the examples that filter it or make another table of it.
  await write(
    at('range.setCells', { range: 'A1:D5', cells: ROWS }),
    at('range.setCells', { range: 'G1:H5', cells: ROWS.map((row) => row.slice(0, 2)) }),
    cell('F2', { formula: '=C2*2' }),
    cell('F3', { formula: '=SUM(C2:C4)' }),
  )
  // Gives back the first created id alone, so a call should create one object whose id is needed
  // later.
  const make = async (...commands: readonly AiCommandInput[]): Promise<string> =>
    (await write(...commands)).createdIds[0]
  const table = await make(at('table.create', { range: 'G1:H5', options: { name: 'People' } }))
  const chart = await make(at('chart.create', { range: 'A1:C5', options: { type: 'column' } }))
  const comment = await make(at('comment.add', { address: 'B2', text: 'Which?' }))
  // This shape stays outside the group made below, because later examples change it, delete it, or
  // group it with a new one. That new one is called by its name, "Fourth", as its id isn't known
  // before its batch runs.
  const shape = await make(at('drawing.shape.add', { options: { shapeType: 'rectangle', text: 'One' } }))
  const other = await make(at('drawing.shape.add', { options: { shapeType: 'ellipse', text: 'Two' } }))
  const third = await make(at('drawing.shape.add', { options: { shapeType: 'ellipse', text: 'Three' } }))
  const group = await make(at('drawing.group', { drawings: [other, third] }))
  // The output starts at K1, to the right of the data and the table. Summed by city, the ages are
  // 110 for Rome (30 + 50 + 30) and 40 for Oslo. The refresh example sets C2 to 31 first, so that
  // there is a change to pick up: Rome then comes to 111.
  const pivotTable = await make({
    type: 'pivot.create',
    sourceSheet: sheet,
    sourceRange: 'A1:D5',
    destinationSheet: sheet,
    destinationAddress: 'K1',
    options: { name: 'Ages', rowFields: ['City'], valueFields: [{ sourceColumn: 'Age', aggregation: 'sum' }] },
  })
  // A slicer belongs to a pivot table, so this needs the id from the step before.
  const slicer = await make({ type: 'slicer.create', pivotTable, sourceColumn: 'City', options: { title: 'City' } })
  // Later examples change, apply or delete what is made here, and find it by name or id: the
  // scenario "Old", the style "Loud", the name "AllAges" and the solver model "m". Renaming one
  // here means renaming it there. The model lets C2 rise to 100, so F3 can reach 190 at most, with
  // 40 and 50 in the other two cells.
  await write(
    at('whatIf.scenario.create', { name: 'Old', values: { C2: 99 } }),
    at('conditionalFormatting.add', {
      ranges: ['C2:C5'],
      rule: { type: 'expression', formula: 'C2>35', style: { font: { bold: true } } },
    }),
    at('dataValidation.set', {
      ranges: ['D2:D5'],
      validation: { type: 'whole', operator: 'greaterThan', formula1: '0' },
    }),
    at('hyperlink.set', { address: 'A2', hyperlink: { location: 'A1', display: 'Ann' } }),
    { type: 'name.define', name: 'AllAges', formula: `=C2:C5` },
    { type: 'cellStyle.upsert', style: { name: 'Loud', style: { font: { bold: true } } } },
    at('row.outline.group', { index: 1, count: 2 }),
    at('column.outline.group', { index: 1, count: 2 }),
    at('print.area.set', { ranges: ['A1:D5'] }),
    {
      type: 'solver.model.set',
      model: {
        id: 'm',
        sheet,
        objectiveCell: 'F3',
        objective: 'max',
        changingCells: ['C2'],
        constraints: [{ cell: 'C2', operator: '<=', value: 100 }],
      },
    },
  )
  const link = await make({ type: 'externalLink.create', target: 'prices.xlsx', options: { sheetNames: ['Prices'] } })
  // The rule was added within a larger batch whose created ids aren't kept, so its id is read back
  // for the example that updates it.
  const { items: rules } = await read(at('conditionalFormats.list'))
  const scenario = 'Old'
  // Columns count from the left edge of the range, beginning with 0, so 1 is City. The filter
  // leaves sheet rows 2, 4 and 5 and hides row 3. It is kept apart because the examples that clear
  // or remove a filter have to apply one first.
  const filter = at('filter.apply', { range: 'A1:D5', column: 1, criteria: { values: ['Rome'] }, hasHeader: true })
  // Indexes begin with 0, so these are sheet rows 2 and 3, or columns B and C when used for that
  // axis. They match the outline groups made above, which is why the examples can ungroup them and
  // collapse at index 3, right behind the group. M13 lies at index 12 on both axes, so one cell
  // gives either move something to carry.
  const rows = { index: 1, count: 2 }
  // An entry is one command, or a list whose earlier commands prepare the last one, such as
  // merging cells before unmerging them. Entries don't build on each other: `sheet.delete` stands
  // before many that use the same sheet, so an entry counts on the workbook as prepared above, not
  // on what the entry before it left.
  return [
    cell('A2', { value: 'Dan' }),
    at('cell.richText.set', { address: 'A3', runs: [{ text: 'B', font: { bold: true } }, { text: 'ob' }] }),
    at('range.setCells', { range: 'A8:B8', cells: [[{ value: 1 }, { formula: '=A8+1' }]] }),
    at('range.clear', { range: 'A2:B3', applyTo: 'all' }),
    { type: 'range.copy', sourceSheet: sheet, sourceRange: 'A1:B3', targetSheet: sheet, targetRange: 'A10' },
    { type: 'range.move', sourceSheet: sheet, sourceRange: 'A1:B3', targetSheet: sheet, targetAddress: 'A10' },
    at('range.fill', { sourceRange: 'C2:C3', targetRange: 'C2:C9', options: { mode: 'series' } }),
    at('range.insertCells', { range: 'A2:B2', shift: 'down' }),
    at('range.deleteCells', { range: 'A2:B2', shift: 'up' }),
    at('range.sort', { range: 'A1:D5', keys: [{ column: 2, direction: 'descending' }], hasHeader: true }),
    at('range.removeDuplicates', { range: 'A1:D5', columns: [0, 1], hasHeader: true }),
    { type: 'workbook.replace', query: 'Rome', replacement: 'Roma', options: { sheet } },
    at('hyperlink.set', { address: 'A3', hyperlink: { location: 'B1', tooltip: 'There' } }),
    at('note.set', { address: 'A3', note: 'See below' }),
    at('range.format', { range: 'A1:D1', style: { font: { bold: true, color: '#FF0000' }, fill: '#FFFF00' } }),
    at('range.borders', { range: 'A1:D5', options: { preset: 'all', style: 'thin', color: '#000000' } }),
    at('range.merge', { range: 'A7:B8' }),
    [at('range.merge', { range: 'A7:B8' }), at('range.unmerge', { range: 'A7:B8' })],
    at('range.cellStyle.apply', { range: 'A1:B1', name: 'Loud' }),
    { type: 'cellStyle.upsert', style: { name: 'Quiet', style: { font: { italic: true } } } },
    { type: 'cellStyle.delete', name: 'Loud' },
    { type: 'workbook.theme.set', theme: { name: 'Own', colors: { accent1: '#123456' } } },
    { type: 'sheet.add' },
    at('sheet.activate'),
    at('sheet.duplicate'),
    at('sheet.rename', { name: 'Renamed' }),
    at('sheet.reorder', { index: 0 }),
    at('sheet.delete'),
    at('sheet.visibility.set', { visibility: 'hidden' }),
    at('sheet.freezePanes.set', { rows: 1, columns: 0 }),
    at('sheet.tabColor.set', { color: '#00FF00' }),
    at('sheet.view.set', { view: { showGridLines: false } }),
    ...(['row', 'column'] as const).flatMap((axis) => [
      at(`${axis}.insert`, rows),
      at(`${axis}.delete`, rows),
      [cell('M13', { value: 1 }), at(`${axis}.move`, { index: 12, count: 1, destination: 14 })],
      at(`${axis}.visibility.set`, { ...rows, hidden: true }),
      at(`${axis}.${axis === 'row' ? 'height' : 'width'}.set`, { ...rows, size: 33 }),
      [at(`${axis}.${axis === 'row' ? 'height' : 'width'}.set`, { ...rows, size: 33 }), at(`${axis}.autofit`, rows)],
      at(`${axis}.outline.group`, { index: 6, count: 2 }),
      at(`${axis}.outline.ungroup`, rows),
      at(`${axis}.outline.collapse`, { index: 3, collapsed: true }),
      at(`${axis}.outline.showLevel`, { level: 1 }),
      at(`${axis}.outline.clear`),
    ]),
    filter,
    [filter, at('filter.clear', { column: 1 })],
    [filter, at('filter.remove')],
    at('table.create', { range: 'A1:D5', options: { name: 'Others' } }),
    { type: 'table.update', table, patch: { name: 'Folk' } },
    { type: 'table.style.set', table, showRowStripes: false, showFirstColumn: true },
    { type: 'table.delete', table },
    { type: 'name.define', name: 'Ages', formula: '=1+1' },
    { type: 'name.delete', name: 'AllAges' },
    at('dataValidation.set', { ranges: ['B2:B5'], validation: { type: 'list', formula1: '"Rome,Oslo"' } }),
    at('dataValidation.remove', { ranges: ['D2:D5'] }),
    at('conditionalFormatting.add', {
      ranges: ['C2:C5'],
      rule: { type: 'cellIs', operator: 'greaterThan', formula1: '40', style: { fill: '#FF0000' } },
    }),
    { type: 'conditionalFormatting.update', rule: rules[0]?.id ?? rules[0]?.ruleId, patch: { formula: 'C2>45' } },
    at('conditionalFormatting.remove', { ranges: ['C2:C5'] }),
    at('comment.add', { address: 'C2', text: 'Old?' }),
    at('comment.update', { comment, text: 'Who?' }),
    at('comment.resolve', { comment, resolved: true }),
    at('comment.delete', { comment }),
    at('page.setup.set', { setup: { orientation: 'landscape' } }),
    at('page.margins.set', { margins: { top: 2 } }),
    at('headerFooter.set', { value: { oddHeader: '&CPage &P' } }),
    at('print.options.set', { options: { printGridLines: true } }),
    at('print.area.set', { ranges: ['A1:B5'] }),
    at('print.area.clear'),
    at('print.titles.set', { rows: '1:1' }),
    at('pageBreaks.set', { axis: 'row', breaks: [3] }),
    at('protection.range.set', { range: 'A1:B2', locked: false }),
    at('protection.sheet.set', { options: { sort: true } }),
    [at('protection.sheet.set'), at('protection.sheet.clear')],
    { type: 'protection.workbook.set', options: { lockStructure: true } },
    [{ type: 'protection.workbook.set' }, { type: 'protection.workbook.clear' }],
    { type: 'locale.set', settings: { locale: 'de-DE', currency: 'EUR' } },
    { type: 'calculation.set', settings: { mode: 'manual' } },
    { type: 'externalLink.create', target: 'others.xlsx' },
    { type: 'externalLink.update', link, patch: { target: 'more.xlsx' } },
    { type: 'externalLink.delete', link },
    at('chart.create', { range: 'A1:C5', options: { type: 'line', title: 'Ages' } }),
    at('chart.update', { chart, patch: { title: 'New' } }),
    at('chart.delete', { chart }),
    at('drawing.shape.add', { options: { shapeType: 'rectangle', text: 'New', style: { fill: '#FF0000' } } }),
    at('drawing.image.add', { path: picturePath(), options: { name: 'Dot' } }),
    at('drawing.update', { drawing: shape, patch: { text: 'Changed' } }),
    at('drawing.delete', { drawing: shape }),
    [at('drawing.shape.add', { options: { name: 'Fourth' } }), at('drawing.group', { drawings: [shape, 'Fourth'] })],
    at('drawing.ungroup', { group }),
    {
      type: 'pivot.create',
      sourceSheet: sheet,
      sourceRange: 'A1:D5',
      destinationSheet: sheet,
      destinationAddress: 'K20',
      options: { name: 'Sums', rowFields: ['Name'], valueFields: [{ sourceColumn: 'Sum', aggregation: 'sum' }] },
    },
    { type: 'pivot.update', pivotTable, patch: { rowFields: ['Name'] } },
    [cell('C2', { value: 31 }), { type: 'pivot.refresh', pivotTable }],
    { type: 'pivot.delete', pivotTable, clearOutput: true },
    { type: 'pivot.chart.create', pivotTable, options: { type: 'column', title: 'Ages' } },
    { type: 'slicer.create', pivotTable, sourceColumn: 'Name' },
    { type: 'slicer.update', slicer, patch: { selectedItems: ['Rome'] } },
    { type: 'whatIf.goalSeek', options: { sheet, setCell: 'F2', targetValue: 100, changingCell: 'C2' } },
    at('whatIf.scenario.create', { name: 'New', values: { C3: 1 } }),
    at('whatIf.scenario.apply', { scenario }),
    at('whatIf.scenario.delete', { scenario }),
    {
      type: 'whatIf.dataTable.create',
      options: { sheet, formulaCell: 'F2', destination: 'A12', columnInputCell: 'C2', columnValues: [1, 2] },
    },
    {
      type: 'solver.model.set',
      model: { id: 'n', sheet, objectiveCell: 'F3', objective: 'min', changingCells: ['C3'], constraints: [] },
    },
    { type: 'solver.solve', model: 'm' },
  ]
}

/** Ids are the session's own, layers count as an order only, and how a chart's cells lie is concluded from ranges. */
const OWN =
  /^id$|Ids?$|^(?:layer|pivotTable|seriesIn|sourceRange|firstRowAsHeaders|firstColumnAsCategories|sourceColumn|rowCount|columnCount)$/

/**
 * Put before ".list", these make the types of the reads, so they have to be spelled as those types
 * are. An object of a kind that isn't named here shows up in the description only if another read
 * tells of it.
 */
const LISTS = ['charts', 'tables', 'comments', 'drawings', 'conditionalFormats', 'dataValidations', 'pivots', 'names']

/** What readers see of all sheets. */
async function describe({ read }: Application): Promise<unknown> {
  // Sheets are taken from the workbook itself rather than from the set-up, so those that an
  // example adds, duplicates or renames are described too, in the order in which the context gives
  // them.
  const { sheets } = await read({ type: 'context.get' })
  const seen: unknown[] = []
  for (const { name } of sheets as readonly { readonly name: string }[]) {
    // Cells are read from A1:Z40. The prepared data and the places that the examples write to
    // begin within this area, and an example that writes beyond it needs a larger one to be seen.
    const of = (type: string, fields: object = {}) => read({ type, sheet: name, ...fields })
    const { cells } = await of('range.get', { range: 'A1:Z40', fields: ['value', 'formula', 'text', 'style'] })
    const lists = []
    for (const list of LISTS) lists.push(await of(`${list}.list`))
    // What the time of day or chance gives isn't the same twice.
    const contents = cells.map((row: readonly { readonly formula?: string }[]) =>
      row.map(({ formula, ...content }) => formula ?? content),
    )
    const sheet = await of('sheet.get')
    // `OWN` removes the layer numbers below, which would lose what lies above what. The names in
    // their common order, charts and drawings together, keep it.
    const layers = fromBack(sheet.charts, sheet.drawings).map((object) => object.name)
    // Fields are removed from the whole record at once, so ids go from the sheet as well as from
    // the lists. Names stay, and tell objects apart.
    seen.push(withoutFields({ name, sheet, layers, contents, lists }, OWN))
  }
  return seen
}

/**
 * `content.transfer.insert` is excepted because the list above holds no call of it. A new kind of
 * write needs an example there or a place in this list.
 */
export const documents = everyWrite({
  extensions: ['xlsx'],
  kernels: ['xlsx-kernel'],
  plugin: createXlsxArtifactPlugin,
  examples,
  describe,
  except: ['content.transfer.insert'],
})
