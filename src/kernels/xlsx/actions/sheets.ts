/*
 * Answers the actions that add, delete, copy, rename, reorder, show, hide and set up the sheets of
 * a workbook. Sheets are told apart by a numeric key, but formulas refer to them by name, so
 * deleting, renaming and reordering first send a change through followChange and only then alter
 * the sheet list. Checks that can refuse come before those changes. A copy is made either from a
 * sheet as it stands or, in addCopied, from a state that was taken earlier; both ways give it
 * names that are still free and then turn its references to itself.
 */
import { type ChartRecord, type CopiedSheet, isFiltered } from '@/spreadsheet/session/model'
import { finish, type Steps } from '@/kernels/frame'
import { adoptName, adoptSheet, adoptTables } from '../records/adopt-record'
import type { Sheet, SheetTable } from '../store'
import { copyComments } from './comments'
import { type ActionContext, type ActionHandlers } from './context'
import { filterRows } from './filters'
import { dropLooseSlicers, followChange, followOnSheet } from './follow-change'
import { copyPivots } from './pivots'
import { isValidName } from './tables'

/**
 * Bounds the number that takeKey accepts for a sheet, not how many sheets a workbook may hold.
 */
const MOST_SHEETS = 4294967295

export const sheetHandlers: ActionHandlers = {
  'sheet.add'({ sheetId }, context) {
    const { sheets } = context.workbook.content
    const key = takeKey(context, sheetId)
    let number = 1
    // Takes the lowest free number: beside "Sheet1" and "Sheet3" the new one is "Sheet2". Case
    // doesn't count, so "sheet1" blocks "Sheet1" too.
    while (findByName(context, `Sheet${number}`)) number++
    const sheet = context.workbook.createSheet(key, `Sheet${number}`)
    context.workbook.change({ sheets: [...sheets, sheet] })
    // All sheets go onto the same paper.
    const { paperSize } = sheets[0]!.settings.pageSetup ?? {}
    // The rest of the first sheet's page setup stays behind.
    if (paperSize) context.set(sheet, { pageSetup: { paperSize } })
    context.created.add(`sheet-${key}`)
    return 1
  },

  'sheet.delete'({ sheet: reference }, context) {
    const sheet = context.sheet(reference)
    refuseLastVisible(context, sheet)
    // Read while the sheet is still listed, because nextVisible looks for a neighbour from its
    // position.
    const { sheets, activeSheet, names } = context.workbook.content
    finish(followChange(context, { type: 'deleteSheet', name: sheet.name }, -1, (row, column) => [row, column]))
    // Read again, since following the change may have replaced sheets in the content; the list
    // from above would bring back their old state.
    const left = context.workbook.content.sheets.filter(({ key }) => key !== sheet.key)
    context.workbook.change({
      sheets: left,
      ...(names.some((name) => name.sheet === sheet.key)
        ? { names: context.workbook.content.names.filter((name) => name.sheet !== sheet.key) }
        : {}),
      ...(activeSheet === sheet.key ? { activeSheet: nextVisible(sheets, sheet).key } : {}),
    })
    dropLooseSlicers(context)
    context.deleted.add(`sheet-${sheet.key}`)
    return 1
  },

  'sheet.duplicate'({ sheet: reference, sheetId, copied }, context) {
    const source = context.sheet(reference)
    const key = takeKey(context, sheetId)
    // Hands back a generator, whose steps run only when the caller goes through them.
    if (copied) return addCopied(context, source, key, copied)
    context.workbook.keep()
    // Lends the copy its key, name and owner; the cells come from a fork of the source's.
    const blank = context.workbook.createSheet(key, copyName(context, source.name))
    const fresh = <T extends { readonly id: string }>(list: readonly T[], prefix: string): T[] =>
      list.map((item) => ({ ...item, id: context.newId(prefix) }))
    const { settings } = source
    const tables: SheetTable[] = []
    for (const table of source.tables) {
      // The tables made so far are passed along because the workbook doesn't hold them yet. With
      // "Sales" and "Sales1" on the sheet, the first becomes "Sales2" and the second "Sales3"
      // instead of "Sales2" again.
      tables.push({ ...table, id: context.newId('table'), name: tableName(context, table.name, tables) })
    }
    // copyIds only tells copyCharts which pivot table stands for which; the rest goes into the
    // settings, last, so that it replaces what was spread from the source.
    const { copyIds, ...pivots } = copyPivots(context, source, key, tables)
    // Whatever isn't named here is shared with the source. The copy is visible even if the source
    // is hidden.
    const copy: Sheet = {
      ...source,
      owner: blank.owner,
      key,
      name: blank.name,
      cells: source.cells.fork(blank.owner),
      tables,
      settings: {
        ...settings,
        visibility: 'visible',
        charts: copyCharts(context, source, blank.name, copyIds),
        drawings: fresh(settings.drawings, 'drawing'),
        dataValidations: fresh(settings.dataValidations, 'validation'),
        conditionalFormatting: fresh(settings.conditionalFormatting, 'cf'),
        threadedComments: copyComments(settings.threadedComments, key),
        ...pivots,
      },
    }
    const { sheets, names } = context.workbook.content
    const position = sheets.findIndex((sheet) => sheet.key === source.key) + 1
    const isCopied = { type: 'renameSheet', from: source.name, to: copy.name } as const
    // Names of cells on the sheet mean those of the copy there, also names of the whole workbook.
    const ownNames = names.flatMap((name) => {
      const isOwn = name.sheet === source.key
      // Doubles as a test: if the renaming leaves the formula as it was, the name doesn't mention
      // the sheet and needs no copy.
      const { formula } = context.engine.adjustSource(name.source, { sheet: key, row: 0, column: 0 }, isCopied)
      // A name of the sheet itself goes before one of the whole workbook. Copying both would put
      // the same name on the copy twice.
      const isHidden = names.some(
        (one) => one.sheet === source.key && one.name.toLowerCase() === name.name.toLowerCase(),
      )
      // Names that belong to other sheets are left out, even if they point here.
      const isMeant = isOwn || (name.sheet === undefined && formula !== name.source && !isHidden)
      return isMeant ? { ...name, sheet: key, source: formula } : []
    })
    context.workbook.change({
      sheets: [...sheets.slice(0, position), copy, ...sheets.slice(position)],
      names: [...names, ...ownNames],
    })
    // What the sheet says about its own tables, the copy says about its own.
    source.tables.forEach(({ name }, index) => {
      // Runs after the copy has joined the workbook, where its key can be found. Both table lists
      // have the same order, so the index pairs them.
      finish(followOnSheet(context, key, { type: 'renameTable', from: name, to: copy.tables[index]!.name }))
    })
    context.workbook.sheetOrigins.set(key, { key: source.key, moves: context.workbook.content.moves })
    context.created.add(`sheet-${key}`)
    return 1
  },

  'sheet.rename'({ sheet: reference, name }, context) {
    const sheet = context.sheet(reference)
    // Compares exactly, so that changing "data" to "Data" still counts as a renaming; checkName
    // lets it pass because the sheet it finds is this one.
    if (name === sheet.name) return 0
    checkName(context, name, sheet)
    context.edit(reference)
    // Formulas are read by the old name until all of them say the new one.
    finish(
      followChange(context, { type: 'renameSheet', from: sheet.name, to: name }, -1, (row, column) => [row, column]),
    )
    // Asks for the sheet by key again instead of using the one from above, which following the
    // change may have replaced.
    context.workbook.edit(sheet.key).name = name
    context.workbook.change({ sheets: [...context.workbook.content.sheets] })
    return 1
  },

  'sheet.reorder'({ sheet: reference, index }, context) {
    const sheet = context.sheet(reference)
    const others = context.workbook.content.sheets.filter(({ key }) => key !== sheet.key)
    // The index counts places without the sheet itself: moving A to 2 in A, B, C, D gives B, C, A,
    // D. A larger index than there are others means the end.
    const order = others.toSpliced(Math.min(index, others.length), 0, sheet).map(({ name }) => name)
    finish(followChange(context, { type: 'moveSheet', name: sheet.name, order }, -1, (row, column) => [row, column]))
    const { sheets } = context.workbook.content
    // Names are enough to find the sheets again, as no two are alike and this change renames none.
    context.workbook.change({ sheets: order.map((name) => sheets.find((one) => one.name === name)!) })
    context.affected.add(`sheet-${sheet.key}`)
    return 1
  },

  'sheet.activate'({ sheet: reference }, context) {
    const sheet = context.sheet(reference)
    if (!isVisible(sheet)) throw new Error('A hidden sheet can’t be shown: unhide it first')
    context.workbook.change({ activeSheet: sheet.key })
    return 1
  },

  'sheet.visibility.set'({ sheet: reference, visibility }, context) {
    const sheet = context.sheet(reference)
    if (visibility === sheet.settings.visibility) return 0
    if (visibility !== 'visible') refuseLastVisible(context, sheet)
    context.set(context.edit(reference), { visibility })
    const { activeSheet, sheets } = context.workbook.content
    // The sheet is still in the list and already hidden, so nextVisible can start from its place.
    if (visibility !== 'visible' && activeSheet === sheet.key) {
      context.workbook.change({ activeSheet: nextVisible(sheets, sheet).key })
    }
    return 1
  },

  'sheet.freezePanes.set'({ sheet, rows, columns }, context) {
    // Parts of rows and columns are dropped: 2.7 rows freeze 2. The first shown cell is reset
    // along with them.
    context.set(context.edit(sheet), {
      frozenRows: Math.floor(rows),
      frozenColumns: Math.floor(columns),
      firstShownCell: undefined,
    })
    return 1
  },

  'sheet.tabColor.set'({ sheet, color }, context) {
    context.set(context.edit(sheet), { tabColor: color })
    return 1
  },

  'sheet.view.set'({ sheet, view }, context) {
    context.set(context.edit(sheet), view)
    return 1
  },
}

/** Puts a copy behind a sheet. Others may have taken the names that it was made with. */
function* addCopied(
  context: ActionContext,
  before: Sheet,
  key: number,
  { sheet: state, names: ownNames, charts }: CopiedSheet,
): Steps<number> {
  const { workbook } = context
  const { sheets, names } = workbook.content
  const name = findByName(context, state.name) ? copyName(context, state.name) : state.name
  const position = sheets.findIndex((sheet) => sheet.key === before.key) + 1
  // Collected before the copy joins, or its own tables would all count as taken.
  const taken = new Set(sheets.flatMap(({ tables }) => tables.map((table) => table.name.toLowerCase())))
  workbook.change({ sheets: sheets.toSpliced(position, 0, workbook.createSheet(key, name)) })
  const copy = workbook.edit(key)
  copy.tables = adoptTables(state)
  workbook.change({ names: [...names, ...ownNames.map((one) => adoptName(context, one, key))] })
  for (const [id, origin] of Object.entries(charts)) {
    // Leads to the first chart of a chain: if B was copied from A, a copy of B notes A as its
    // origin.
    workbook.chartOrigins.set(id, workbook.chartOrigins.get(origin) ?? origin)
  }
  // A wished number may have belonged to an earlier sheet, whose origin must not pass to this one.
  workbook.sheetOrigins.delete(key)
  adoptSheet(context, copy, state)
  // Must come after adoptSheet, since the adopted content still uses the name from the state.
  if (name !== state.name) yield* followOnSheet(context, key, { type: 'renameSheet', from: state.name, to: name })
  for (const { id, name: from } of copy.tables.filter((table) => taken.has(table.name.toLowerCase()))) {
    // No others are needed here: the copy's tables are in the workbook already, and each new name
    // is written back before the next one is sought.
    const to = tableName(context, from, [])
    const edited = workbook.edit(key)
    edited.tables = edited.tables.map((table) => (table.id === id ? { ...table, name: to } : table))
    yield* followOnSheet(context, key, { type: 'renameTable', from, to })
  }
  if (isFiltered(state)) yield* filterRows(context, workbook.edit(key))
  context.created.add(`sheet-${key}`)
  return 1
}

/** Charts over cells of their own sheet show those of the copy. */
function copyCharts(
  { workbook, engine, newId }: ActionContext,
  sheet: Sheet,
  name: string,
  /** Pivot tables of the copy by those that it copies. */
  pivots: ReadonlyMap<string, string>,
): ChartRecord[] {
  const change = { type: 'renameSheet', from: sheet.name, to: name } as const
  // Sources are read as if they stood in the first cell of the copied sheet.
  const place = { sheet: sheet.key, row: 0, column: 0 }
  const follow = <T extends string | undefined>(source: T) =>
    source && engine.adjustSource(source, place, change).formula
  return sheet.settings.charts.map((chart) => {
    const id = newId('chart')
    workbook.chartOrigins.set(id, workbook.chartOrigins.get(chart.id) ?? chart.id)
    // Taken out so that the copy never keeps the source's pivot table; it gets one only where
    // pivots has a counterpart.
    const { pivotTable: known = '', ...plain } = chart
    const pivotTable = pivots.get(known)
    return {
      ...plain,
      id,
      ...(pivotTable && { pivotTable }),
      ...(chart.sourceRange ? { sourceRange: follow(chart.sourceRange) } : {}),
      series: chart.series.map((series) => ({
        ...series,
        valuesSource: follow(series.valuesSource),
        ...(series.nameSource ? { nameSource: follow(series.nameSource) } : {}),
        ...(series.categoriesSource ? { categoriesSource: follow(series.categoriesSource) } : {}),
        ...(series.xValuesSource ? { xValuesSource: follow(series.xValuesSource) } : {}),
        ...(series.bubbleSizesSource ? { bubbleSizesSource: follow(series.bubbleSizesSource) } : {}),
      })),
    } as ChartRecord
  })
}

const isVisible = (sheet: Sheet) => sheet.settings.visibility === 'visible'

/** The visible sheet that shows once another one is gone: the one behind it, else the last before it. */
function nextVisible(sheets: readonly Sheet[], { key }: Sheet): Sheet {
  const position = sheets.findIndex((sheet) => sheet.key === key)
  // With C gone from A, B, C, D the order of search is D, B, A. Callers must have made sure that
  // another visible sheet exists, as refuseLastVisible does.
  return [...sheets.slice(position + 1), ...sheets.slice(0, position).reverse()].find(isVisible)!
}

function refuseLastVisible({ workbook }: ActionContext, sheet: Sheet): void {
  // Looks at the other sheets only, so it can be asked before the sheet is hidden or deleted.
  if (!workbook.content.sheets.some((other) => other.key !== sheet.key && isVisible(other))) {
    throw new Error('A workbook must keep at least one visible sheet')
  }
}

/** The sheet's number in the file. Without a wish it is one that the workbook has never used. */
function takeKey(context: ActionContext, wish: number | undefined): number {
  if (wish === undefined) return context.newSheetKey()
  if (!Number.isInteger(wish) || wish < 1 || wish > MOST_SHEETS) throw new Error(`Invalid sheet number: ${wish}`)
  // Only sheets that are there now count, so the number of a deleted one can be wished for again.
  if (context.workbook.sheet(wish)) throw new Error(`The sheet number ${wish} is taken`)
  return wish
}

/**
 * Ignores case, which makes names that differ only in case collide wherever a free name is sought.
 */
const findByName = ({ workbook }: ActionContext, name: string) =>
  workbook.content.sheets.find((sheet) => sheet.name.toLowerCase() === name.toLowerCase())

function checkName(context: ActionContext, name: string, sheet: Sheet): void {
  if (!name || name.length > 31) throw new Error('A sheet name has 1 to 31 characters')
  if (/[\\/?*:[\]]/.test(name)) throw new Error('A sheet name can’t contain \\ / ? * : [ or ]')
  if (name.startsWith("'") || name.endsWith("'")) throw new Error('A sheet name can’t begin or end with an apostrophe')
  // Only the whole word is refused, in any case: "History 2" passes.
  if (/^history$/i.test(name)) throw new Error('Other programs keep the sheet name "History" for themselves')
  const other = findByName(context, name)
  if (other && other.key !== sheet.key) throw new Error(`There is already a sheet named "${other.name}"`)
}

function copyName(context: ActionContext, name: string): string {
  // A copy of "Data (2)" thus becomes "Data (3)" and not "Data (2) (2)".
  const base = name.replace(/ \(\d+\)$/, '')
  for (let number = 2; ; number++) {
    const end = ` (${number})`
    // Shortens the base to keep within 31 characters: " (2)" leaves room for 27 of them, " (10)"
    // for 26.
    const next = base.slice(0, 31 - end.length) + end
    if (!findByName(context, next)) return next
  }
}

function tableName({ workbook }: ActionContext, name: string, others: readonly SheetTable[]): string {
  const taken = new Set(
    [...workbook.content.sheets.flatMap(({ tables }) => tables), ...others].map((table) => table.name.toLowerCase()),
  )
  // Tables and defined names must not share a name, as formulas use both as bare words.
  for (const { name: defined } of workbook.content.names) taken.add(defined.toLowerCase())
  // Digits at the end are replaced, not extended: "Sales2024" leads to "Sales2" if that is free.
  const word = name.replace(/\d+$/, '')
  // "Jan2" is a cell.
  const base = isValidName(`${word}2`) ? word : `${word}_`
  for (let number = 2; ; number++) if (!taken.has(`${base}${number}`.toLowerCase())) return `${base}${number}`
}
