/*
 * Answers questions about formulas: how one gets its value, what it refers to, what depends on it,
 * which ones end in errors or run in circles, and where a text is found. Reads of one cell check
 * first that it holds a formula or follow references outwards from it, layer by layer. Reads of a
 * whole workbook page their answers with from and limit and tell where the next page starts. The
 * engine supplies formula texts, steps and references, while values come from the cells as they
 * are stored.
 */
import type { CellPlace } from '../calculation'
import { areaName, cellName } from '../package/references'
import { cellValueOf } from '../records/cell-records'
import { CellError, formatScalar, type SheetArea, WHOLE_SHEET } from '../store'
import { findMatches, type SearchOptions } from './search'
import { cellOf, invalid, type Paging, sheetOf, type WorkbookView } from './workbook-view'

interface CellRead {
  readonly sheet: string
  readonly address: string
}

const MOST_STEPS = 200
/**
 * Bounds the items of a trace, and also how much is gathered for one area before trace sorts out
 * repeats.
 */
const MOST_TRACED = 10_000

/**
 * Finds the cell that a read names and throws when it has no formula, so callers can use the text
 * and place without a check. A formula number of 0 or less means that there is none.
 */
function formulaAt(view: WorkbookView, { sheet: reference, address }: CellRead) {
  const sheet = sheetOf(view, reference)
  const { row, column } = cellOf(address)
  const formula = sheet.cells.formula(row, column)
  if (formula <= 0) throw invalid(`There is no formula in ${cellName(row, column)}`)
  return { sheet, row, column, text: view.engine.text(formula, row, column), place: { sheet: sheet.key, row, column } }
}

export const formulaReads = {
  'formula.evaluate'(view: WorkbookView, read: CellRead) {
    const { sheet, row, column, text, place } = formulaAt(view, read)
    const value = sheet.cells.value(row, column)
    return {
      formula: text,
      value: cellValueOf(value),
      displayValue: formatScalar(view.workbook, value, sheet.cells.style(row, column)),
      steps: view.engine
        .steps(place, MOST_STEPS)
        .map((step) => ({ expression: step.expression, value: cellValueOf(step.value) })),
    }
  },

  'formula.explain'(view: WorkbookView, read: CellRead) {
    const { sheet, row, column, text, place } = formulaAt(view, read)
    const { functions, references } = view.engine.describe(place)
    return {
      formula: text,
      functions,
      references: references.map(({ text: written, area }) => ({
        text: written,
        sheetId: `sheet-${area.sheet}`,
        range: areaName(area),
      })),
      value: cellValueOf(sheet.cells.value(row, column)),
    }
  },

  'formula.precedents.get': (view: WorkbookView, read: CellRead & { recursive?: boolean }) =>
    trace(view, read, (area) => {
      const found: SheetArea[] = []
      const sheet = view.workbook.sheet(area.sheet)
      // A reference may be a whole range, so the precedents of each formula in it are gathered. A
      // sheet that doesn't exist gives none. The check inside the callback stops gathering but not
      // the walk; one formula may still carry the list past the cap, and trace holds the items to
      // it.
      sheet?.cells.forEachIn(area, (row, column) => {
        if (sheet.cells.formula(row, column) > 0 && found.length < MOST_TRACED) {
          found.push(...view.engine.precedents({ sheet: area.sheet, row, column }))
        }
      })
      return found
    }),

  'formula.dependents.get': (view: WorkbookView, read: CellRead & { recursive?: boolean }) =>
    trace(view, read, (area) =>
      view.engine
        .dependents(area, MOST_TRACED)
        .map(({ sheet, row, column }) => ({ sheet, top: row, left: column, bottom: row, right: column })),
    ),

  'formula.errors.get'(
    view: WorkbookView,
    {
      sheet: reference,
      from = 0,
      limit = Infinity,
      maxScannedCells = Infinity,
    }: Paging & { sheet?: string; maxScannedCells?: number },
  ) {
    const sheets = reference === undefined ? view.workbook.content.sheets : [sheetOf(view, reference)]
    const items: object[] = []
    // Counts errors over all sheets, including those before from, so that pages run on from one
    // sheet to the next.
    let found = 0
    let scannedCells = 0
    let truncated = false
    for (const sheet of sheets) {
      sheet.cells.forEachIn(WHOLE_SHEET, (row, column) => {
        // Once truncated, the remaining calls return at once, for later sheets too. The counter
        // has then gone one past the most allowed, which is why the answer takes the smaller of
        // the two.
        if (truncated || ++scannedCells > maxScannedCells) {
          truncated = true
          return
        }
        const formula = sheet.cells.formula(row, column)
        // Leaves out errors that stand in a cell without a formula.
        const value = formula > 0 ? sheet.cells.value(row, column) : null
        if (!(value instanceof CellError) || found++ < from) return
        // Truncated is set only when one more error turns up after a full page, so a page that
        // ends with the last error isn't marked. With from 10 and 5 items, the next page starts at
        // 15.
        if (items.length >= limit) {
          truncated = true
          return
        }
        items.push({
          sheetId: `sheet-${sheet.key}`,
          sheetName: sheet.name,
          address: cellName(row, column),
          formula: view.engine.text(formula, row, column),
          value: value.text,
        })
      })
    }
    return {
      items,
      scannedCells: Math.min(scannedCells, maxScannedCells),
      truncated,
      ...(truncated ? { nextFrom: from + items.length } : {}),
    }
  },

  'workbook.find'(
    view: WorkbookView,
    { query, options = {}, from = 0, limit = Infinity }: Paging & { query: string; options?: SearchOptions },
  ) {
    const items: object[] = []
    let total = 0
    // Runs through all matches even after the page is full, because the total must count them all.
    for (const match of findMatches(view.workbook, query, options, (...cell) => view.engine.text(...cell))) {
      if (total >= from && items.length < limit) {
        const { sheet, row, column, field, text } = match
        items.push({
          sheetId: `sheet-${sheet.key}`,
          sheetName: sheet.name,
          address: cellName(row, column),
          field,
          text,
        })
      }
      total++
    }
    // From 20 with 10 items of 35 in total, the next page starts at 30; at or past the total
    // nothing is left.
    const next = from + items.length
    return { items, total, ...(next < total ? { truncated: true, nextFrom: next } : { truncated: false }) }
  },
}

/** Follows references from a cell, nearest first, each area once. */
function trace(
  view: WorkbookView,
  { sheet: reference, address, recursive = false }: CellRead & { recursive?: boolean },
  next: (area: SheetArea) => readonly SheetArea[],
) {
  const sheet = sheetOf(view, reference)
  const { row, column } = cellOf(address)
  const seen = new Set<string>()
  const items: object[] = []
  // Each round handles the areas of one depth and collects the next: if A1 refers to B1 and B1 to
  // C1, they get depths 1 and 2. As an area enters a layer only once, circular references come to
  // an end.
  let layer: readonly SheetArea[] = [{ sheet: sheet.key, top: row, left: column, bottom: row, right: column }]
  seen.add(`${sheet.key} ${cellName(row, column)}`)
  for (let depth = 1; layer.length && items.length < MOST_TRACED; depth++) {
    const found: SheetArea[] = []
    for (const area of layer) {
      for (const one of next(area)) {
        // The sheet's key is in front, as the same address on two sheets is two places. A cell and
        // a range around it have different names, so both can be listed.
        const key = `${one.sheet} ${areaName(one)}`
        const name = view.workbook.sheet(one.sheet)?.name
        // References to a sheet that doesn't exist are neither listed nor followed.
        if (seen.has(key) || name === undefined || items.length >= MOST_TRACED) continue
        seen.add(key)
        found.push(one)
        items.push({ sheetId: `sheet-${one.sheet}`, sheetName: name, range: areaName(one), depth })
      }
    }
    // Without recursive the next layer is empty, which ends the loop after the direct references.
    layer = recursive ? found : []
  }
  return { items, truncated: items.length >= MOST_TRACED }
}

export function circularReferences({ workbook, engine }: WorkbookView) {
  return engine.cycles().flatMap((cycle) => {
    const sheets = new Map<number, CellPlace[]>()
    // Groups the cells of a cycle by sheet in the order they come, so a cycle through two sheets
    // gives two entries, each with its own addresses.
    for (const place of cycle) sheets.set(place.sheet, [...(sheets.get(place.sheet) ?? []), place])
    return Array.from(sheets, ([key, places]) => ({
      sheetId: `sheet-${key}`,
      sheetName: workbook.sheet(key)?.name ?? '',
      addresses: places.map(({ row, column }) => cellName(row, column)),
    }))
  })
}
