/*
 * Drives a workbook through the editor's own selection, typing and clipboard code without a
 * window, and describes what it holds in a form that can be compared. `open` binds the bytes
 * inside an effect scope, recalculates, and returns functions that all work on that one binding
 * until `close` stops the scope. Some of them tell the content, some offer cells to type into and
 * ranges to move, and `edit` applies an action drawn by chance.
 */
import { computed, effectScope } from 'vue'
import {
  describer,
  type Dice,
  type Hands,
  keptByHands,
  type Piece,
  type TextPlace,
} from '../../../tools/documents/hands'
import { onlyTransfer } from '../../../tools/documents/transfer'
import {
  cellAt,
  type CellBlock,
  cellBlocksOf,
  type CellRecord,
  cellsIn,
  formatCellAddress,
  formatRangeAddress,
  parseRangeAddress,
  type SpreadsheetAction,
  type WorkbookSelection,
  type WorksheetState,
} from '../session'
import { layoutColumns, layoutRows } from '../session/render'
import { useGridClipboard } from './clipboard/grid-clipboard'
import { editableText } from './formula/cell-input'
import { useGridSelection } from './grid/grid-selection'
import { expandForMerges, lastUsedCell } from './grid/sheet-areas'
import type { GridView } from './grid/grid-view'
import { useCellEditing } from './grid/typing/cell-editing'
import { useCellEntries } from './grid/typing/cell-entries'
import { bindWorkbook } from './workbook-binding.fixture'

/**
 * The joined string is split at blanks, so the first part has to end with one, or `zoom` and
 * `rowHeights` would become a single name.
 */
const OWN = new Set(
  (
    'id sourceSheetId firstShownCell rowCount columnCount colorSource fillSource scheme zoom ' +
    // What follows from the cells: heights of rows, names of columns in tables, how far a formula's result reaches.
    'rowHeights columns pivotTables formulaRange dynamicArray'
  ).split(' '),
)
/** Another result each time. */
const UNSETTLED = /\b(?:RAND|RANDBETWEEN|RANDARRAY|NOW|TODAY|CELL|INFO|OFFSET|INDIRECT)\(/i
/** Cells of each kind on each sheet that are looked at before the proof takes its share. */
const MOST_CELLS = 12

const nothing = () => undefined

/**
 * Gives undefined for a workbook that can't be edited, and throws the error that the binding
 * reported while opening.
 */
async function open(bytes: Uint8Array<ArrayBuffer>): Promise<Hands | undefined> {
  // Holds the computed values and watchers that the composables set up, so that `close` can stop
  // them together.
  const scope = effectScope()
  let failure: Error | undefined
  const editor = scope.run(() => {
    const workbook = bindWorkbook((error) => void (failure = error))
    // Without a window nothing has to be brought into view.
    const { sheet } = workbook
    // Stands in for the grid with these members only. If a composable starts to read another one
    // from the view, it has to be added here, as the cast hides its absence from the type checker.
    const view = {
      reveal: nothing,
      scrollTo: nothing,
      returnTo: nothing,
      scroll: { left: 0, top: 0 },
      filteredOutRows: computed(() => []),
      geometry: computed(() => ({ rows: layoutRows(sheet.value, [], new Map()), columns: layoutColumns(sheet.value) })),
    } as unknown as GridView
    const selection = useGridSelection(workbook, view)
    const entries = useCellEntries(workbook, nothing, nothing)
    const editing = useCellEditing(workbook, view, selection, entries, { refusal: (reason) => reason ?? 'refused' })
    // A notice that a person would read becomes an error here, so that a refusal doesn't pass for
    // success.
    const clipboard = useGridClipboard(workbook, selection, (notice) => {
      if (notice) throw new Error(notice)
    })
    return { workbook, editing, clipboard }
  })!
  const { workbook, editing, clipboard } = editor
  await workbook.open(new Blob([bytes]))
  if (failure) throw failure
  if (!workbook.isEditable.value) return undefined
  // Files hold the results of other programs.
  workbook.recalculate()
  // Cut and paste share this one, so paste receives what cut has put there.
  const transfer = onlyTransfer()
  // A function and not a value: each call reads the latest snapshot, so edits made in between are
  // seen.
  const state = () => workbook.snapshot.value.workbook
  const locale = () => state().locale ?? {}

  const { describe, join } = describer({ own: OWN, isPiece: ({ text }) => text !== undefined })
  /** What cells hold, as people type it; the results of formulas stand apart. */
  const textAndLook = (cell: CellRecord) => {
    const { style = {}, hyperlink, note, formula, formulaType, richText } = cell
    // What these cells show follows from another cell, so they aren't told on their own.
    if (formulaType === 'spill' || formulaType === 'dataTable') return undefined
    const { numberFormat, quotePrefix, font = {}, ...look } = style
    // For a formula, family, size and colour don't count, but the rest of the font does: one in
    // red bold type is told as bold.
    const { family: _, size: __, color: ___, ...emphasis } = font
    const text = editableText(cell, locale())
    // Functions are written in capitals, and a date brings its format, with which the sheet's own font is written down.
    const content =
      formula === undefined
        ? { numberFormat, font, ...(text && { quotePrefix }), text }
        : { font: emphasis, text: text.toUpperCase() }
    // Later entries win, so the runs of a rich text take the place of the plain text that
    // `content` has brought.
    return describe({ ...look, hyperlink, note, ...content, ...(richText && { text: undefined, runs: richText }) })
  }
  // The result of a formula stands in `cachedValue`; `value` counts only for cells without a
  // formula.
  const valueOf = ({ value, cachedValue, formula }: CellRecord) => (formula === undefined ? value : cachedValue)
  // Tells the cells block by block and remembers the answer for each block object. After an edit
  // only blocks that are new objects are told again, which relies on blocks not being changed in
  // place.
  function eachBlock(tell: (cell: CellRecord) => unknown) {
    const known = new WeakMap<CellBlock, unknown>()
    return ({ cells }: WorksheetState) =>
      (cellBlocksOf(cells) ?? []).map((block) => {
        // Gaps stay in the list, so that each block keeps its index.
        if (!block) return undefined
        let told = known.get(block)
        if (told === undefined) {
          // Rows are counted from 0 to 255 within the block, so the keys made below are places in
          // it and not addresses on the sheet.
          const rows = Array.from({ length: 256 }, (_, row) => row).filter((row) => block.columns(row).length > 0)
          const entries = rows.flatMap((row) =>
            block.columns(row).map((column) => [`${row}:${column}`, tell(block.cell(row, column)!)] as const),
          )
          // `null` stands for a block that was looked at and found empty. With `undefined`, which
          // the map gives for an unknown block, it would be walked again each time.
          known.set(block, (told = entries.length > 0 ? Object.fromEntries(entries) : null))
        }
        return told ?? undefined
      })
  }
  const texts = eachBlock(textAndLook)
  const values = eachBlock(valueOf)
  // Functions of macros have only the results that are in the file.
  const isSettled =
    !state().hasVbaProject &&
    !state().worksheets.some(({ cells }) => {
      // The first such formula settles the question for the whole workbook. The name must be
      // complete and followed by its bracket: `=now()` counts, `=NOWHERE(1)` doesn't.
      for (const { cell } of cellsIn(cells)) if (cell.formula && UNSETTLED.test(cell.formula)) return true
      return false
    })
  const content = () => {
    const { worksheets, definedNames, chartSheets } = state()
    const sheets = worksheets.map((sheet) => {
      const { cells: _, conditionalFormatting, dataValidations, merges, ...rest } = sheet
      // Rules and merges are told apart from the rest, because their order, and for rules the way
      // their ranges are cut, can differ while the same cells are covered.
      const rules = { formats: rulesOf(conditionalFormatting), inputs: rulesOf(dataValidations) }
      return { ...(describe(rest) as object), ...rules, merges: merges.toSorted(), cells: texts(sheet) }
    })
    return { sheets, names: describe(definedNames), charts: describe(chartSheets) }
  }
  // Undefined where a recalculation may bring other results, as those can't be compared.
  const results = () => (isSettled ? state().worksheets.map(values) : undefined)

  // The order matters: a formula counts as one whatever its result is. Plain cells go by the type
  // of their value, so 5 is a `number`.
  const kindOf = ({ formula, richText, value }: CellRecord) =>
    formula !== undefined ? 'formula' : richText?.length ? 'text in several looks' : typeof value

  function cellPlaces({ id: sheetId, name, cells, tables }: WorksheetState): TextPlace[] {
    // Formulas follow the names of a table's columns.
    const headings = tables.map(({ range }) => parseRangeAddress(range))
    const isHeading = (row: number, column: number) =>
      headings.some(({ start, end }) => row === start.row && column >= start.column && column <= end.column)
    const counts = new Map<string, number>()
    const found: TextPlace[] = []
    for (const { row, column, cell } of cellsIn(cells)) {
      const kind = kindOf(cell)
      const count = (counts.get(kind) ?? 0) + 1
      // Counted before the checks below, so cells that are passed over use up the share of their
      // kind too. If the first 12 plain texts of a sheet are headings, it offers no plain text at
      // all.
      counts.set(kind, count)
      if (count > MOST_CELLS || cell.formulaType === 'spill' || cell.formulaType === 'dataTable') continue
      if (isHeading(row, column)) continue
      const position = { row, column }
      // Looks the cell up anew on each call, because `cell` from the loop keeps its old content
      // after an entry.
      const text = () => editableText(cellAt(sheetOf(sheetId).cells, row, column) ?? {}, locale())
      if (!text() || text() === "'") continue
      // Takes the way of a person: selects the cell, opens it, replaces the whole text and
      // commits.
      const enter = (next: string) => {
        workbook.select({ sheetId, range: formatCellAddress(position), activeCell: formatCellAddress(position) })
        if (!editing.start(position)) return false
        editing.text.value = next
        const isDone = editing.commit()
        // Without this a refused entry would stay open and stand in the way of the next one.
        if (!isDone) editing.cancel()
        return isDone
      }
      found.push({
        kind,
        name: `${name}!${formatCellAddress(position)}`,
        part: /^xl\/(?:worksheets|sharedStrings|styles|calcChain|charts|tables|pivot|workbook\.xml)/,
        text,
        // With `12` in the cell, the letter `x` at offset 1 enters `1x2`. False means that the
        // entry was refused.
        type: (offset, letter) => enter(text().slice(0, offset) + letter + text().slice(offset)),
        // The offset lies behind the letter that goes: 2 in `1x2` leaves `12`. Here a refusal is
        // an error, since the typed letter would remain.
        takeOut: (offset) => {
          if (!enter(text().slice(0, offset - 1) + text().slice(offset))) throw new Error(workbook.message.value)
        },
      })
    }
    return found
  }
  const sheetOf = (id: string) => state().worksheets.find((sheet) => sheet.id === id)!

  // Offers at most one range of each kind, taken from the first that the sheet has. Kinds that it
  // lacks have undefined, and `pieces` drops them.
  function rangesOf(sheet: WorksheetState): readonly (readonly [kind: string, range: string | undefined])[] {
    const { merges, threadedComments, dataValidations, conditionalFormatting, tables, autoFilter, cells } = sheet
    const one = (fits: (cell: CellRecord) => unknown) => {
      // Its cell may be one of a pivot table, which stay together.
      if (sheet.pivotTables.length > 0) return undefined
      for (const { row, column, cell } of cellsIn(cells)) if (fits(cell)) return formatCellAddress({ row, column })
      return undefined
    }
    // Steps over the first row and takes up to two rows below it: `A1:C10` gives `A2:C3`. A range
    // of a single row has nothing below, so `A1:C1` stays as it is.
    const inner = (range: string | undefined) => {
      if (!range) return undefined
      const { start, end } = parseRangeAddress(range)
      const row = Math.min(start.row + 1, end.row)
      return formatRangeAddress({
        start: { ...start, row },
        end: { row: Math.min(row + 1, end.row), column: end.column },
      })
    }
    return [
      ['merged cells', merges[0]],
      ['a cell with a comment', threadedComments[0]?.address ?? one(({ note }) => note)],
      ['a cell with a rule for input', dataValidations[0]?.ranges[0]],
      ['cells with a conditional format', conditionalFormatting[0]?.ranges[0]],
      ['cells of a table', inner(tables[0]?.range)],
      [
        'cells of a filtered list',
        Object.keys(autoFilter?.columns ?? {}).length > 0 ? inner(autoFilter!.range) : undefined,
      ],
      ['a formula', one(({ formula, formulaType }) => formula && !formulaType)],
      ['a text in several looks', one(({ richText }) => richText?.length)],
      ['a link', one(({ hyperlink }) => hyperlink)],
      ['a number', one(({ value, formulaType }) => typeof value === 'number' && !formulaType)],
    ]
  }

  // Sheets that are hidden or protected offer nothing.
  const pieces = () =>
    state().worksheets.flatMap((sheet) =>
      sheet.visibility !== 'visible' || sheet.protection
        ? []
        : rangesOf(sheet).flatMap(([kind, range]): Piece[] => {
            if (!range) return []
            return [
              {
                kind,
                name: `${sheet.name}!${range}`,
                select() {
                  // The sheet is looked up at the time of the call, as it may have changed since
                  // the pieces were listed.
                  const whole = expandForMerges(sheetOf(sheet.id), parseRangeAddress(range))
                  workbook.select({ sheetId: sheet.id, range: formatRangeAddress(whole) })
                  return true
                },
                elsewhere() {
                  // If the last used row is 20, the target lies in row 5020.
                  const { row } = lastUsedCell(sheetOf(sheet.id))
                  // Rules often reach far below the last cell.
                  return { sheetId: sheet.id, range: formatCellAddress({ row: row + 5000, column: 1 }) }
                },
              },
            ]
          }),
    )

  /** Sheets with their cells, and how much else they hold. */
  const saved = () =>
    state().worksheets.map((sheet) => {
      const { name, merges, threadedComments, charts, drawings, tables } = sheet
      const counts = [threadedComments, charts, drawings, tables].map(({ length }) => length)
      // Reuses the blocks told for `content` and keeps only their texts and runs, without any
      // formatting of whole cells.
      return [name, merges.toSorted(), counts, texts(sheet).map((block) => withoutBlanks(block as object | undefined))]
    })

  return {
    content,
    saved,
    join,
    results,
    renew: () => workbook.recalculate(),
    state: () => {
      // Which sheet is active doesn't count as a change. Where results don't settle, the raw state
      // would differ after each calculation, so `content` takes its place, which tells formulas
      // without their results.
      const { activeSheetId: _, ...workbookState } = state()
      return isSettled ? workbookState : content()
    },
    places: () =>
      state()
        .worksheets.filter(({ protection }) => !protection)
        .flatMap(cellPlaces),
    pieces,
    cut() {
      // Nothing of an earlier cut may remain, or a paste could bring that back.
      transfer.clear()
      clipboard.onCut(transfer.event())
      return true
    },
    async paste() {
      await clipboard.onPaste(transfer.event())
      // A refusal can also arrive as a message of the workbook, which is there only once the paste
      // has finished.
      if (workbook.message.value) throw new Error(workbook.message.value)
    },
    selectPasted: nothing,
    caret: () => workbook.snapshot.value.selection,
    setCaret: (caret) => workbook.select(caret as WorkbookSelection),
    // Gives the type of the action, or false if the workbook didn't take it.
    edit(roll) {
      const action = anyAction(state().worksheets, roll)
      return workbook.apply([action]) && action.type
    },
    undo() {
      // False tells the caller that there was no step to take back.
      if (!workbook.snapshot.value.history.canUndo) return false
      workbook.undo()
      return true
    },
    redo() {
      if (!workbook.snapshot.value.history.canRedo) return false
      workbook.redo()
      return true
    },
    save: async () => new Uint8Array(await workbook.session.value!.exportXlsx()),
    close: () => scope.stop(),
  }
}

/** Cells that only look as all others needn't be told again. */
function withoutBlanks(cells: object = {}): object | undefined {
  // Runs go before the plain text. A cell with neither, such as one with only a fill, is dropped.
  const told = Object.entries(cells as Record<string, { text?: string; runs?: unknown } | undefined>).flatMap(
    ([place, cell]) => (cell?.text || cell?.runs ? [[place, cell.runs ?? cell.text] as const] : []),
  )
  // A block with formatting alone thus looks the same as one without cells.
  return told.length > 0 ? Object.fromEntries(told) : undefined
}

/** Rules by their looks, with all cells that each holds for: moved cells take a rule of their own along. */
function rulesOf(rules: readonly { readonly ranges: readonly string[] }[]): unknown {
  // Maps each look to the ranges of all rules that share it. Two rules that differ only in id and
  // priority, one for `A1:A3` and one for `A4:A6`, end up as one look for `A1:A6`.
  const areas = new Map<string, string[]>()
  for (const rule of rules) {
    // The look is the rule as JSON without its id, ranges and priority. Of a formula it keeps only
    // whether `#REF!` occurs in it, so two rules with different intact formulas can share a look.
    const look = JSON.stringify(rule, (key, value) => {
      if (['id', 'ranges', 'priority'].includes(key)) return undefined
      // A formula is told as its first cell has it.
      return key.startsWith('formula') ? JSON.stringify(value).includes('#REF!') : value
    })
    areas.set(look, [...(areas.get(look) ?? []), ...rule.ranges])
  }
  // Sorted, so that the order of the rules makes no difference.
  return Object.fromEntries(Array.from(areas, ([look, ranges]) => [look, joinedRanges(ranges)]).sort())
}

/** Neighbours that make one rectangle together. */
function joinedRanges(ranges: readonly string[]): readonly string[] {
  const all = ranges.map(parseRangeAddress)
  for (let index = 0; index < all.length; index++) {
    const { start, end } = all[index]!
    // Looks for a range of the same width right below this one, or of the same height right beside
    // it on the right. Neighbours above or to the left are found when their own turn comes.
    const other = all.findIndex(
      (one, at) =>
        at !== index &&
        ((one.start.column === start.column && one.end.column === end.column && one.start.row === end.row + 1) ||
          (one.start.row === start.row && one.end.row === end.row && one.start.column === end.column + 1)),
    )
    if (other < 0) continue
    // The neighbour lies below or to the right, so its end is also the end of the joined
    // rectangle.
    all[index] = { start, end: all[other]!.end }
    all.splice(other, 1)
    // Starts over from 0 after the loop's increment, since the grown rectangle may now fit one
    // that was passed before. This comes to an end because each join makes the list shorter by
    // one.
    index = -1
  }
  return all.map(formatRangeAddress).sort()
}

/**
 * Builds every choice before it draws one, so each call throws the dice equally often. A new
 * choice that rolls, or another order of them, changes what the same throws lead to.
 */
function anyAction(sheets: readonly WorksheetState[], roll: Dice): SpreadsheetAction {
  const { id: sheet, cells } = sheets[roll(sheets.length)]!
  const last = lastUsedCell({ cells } as WorksheetState)
  // Reaches a little past the used cells: with 10 as the last row it rolls below 12. The cap of
  // 500 keeps edits near the top of long sheets.
  const row = () => roll(Math.min(last.row, 500) + 2)
  const column = () => roll(Math.min(last.column, 50) + 2)
  const address = () => formatCellAddress({ row: row(), column: column() })
  const range = () => {
    const start = { row: row(), column: column() }
    // Spans one to four rows and one to three columns from its start.
    return formatRangeAddress({ start, end: { row: start.row + roll(4), column: start.column + roll(3) } })
  }
  const choices: readonly SpreadsheetAction[] = [
    { type: 'cell.set', sheet, address: address(), cell: { value: roll(100) } },
    { type: 'cell.set', sheet, address: address(), cell: { value: 'text & more' } },
    { type: 'cell.set', sheet, address: address(), cell: { formula: `=SUM(${range()})` } },
    { type: 'range.format', sheet, range: range(), style: { font: { bold: true } } },
    { type: 'range.clear', sheet, range: range(), applyTo: 'all' },
    { type: 'row.insert', sheet, index: row(), count: 1 },
    { type: 'row.delete', sheet, index: row(), count: 1 },
    { type: 'column.insert', sheet, index: column(), count: 1 },
    { type: 'column.delete', sheet, index: column(), count: 1 },
    { type: 'row.move', sheet, index: row(), count: 1, destination: row() },
    { type: 'range.move', sourceSheet: sheet, sourceRange: range(), targetSheet: sheet, targetAddress: address() },
    { type: 'comment.add', sheet, address: address(), text: 'Why?', author: { id: 'ann', name: 'Ann' } },
    { type: 'sheet.duplicate', sheet },
  ]
  return choices[roll(choices.length)]!
}

export const documents = keptByHands({ extensions: ['xlsx', 'xlsm'], kernels: ['xlsx-kernel'], open })
