/*
 * Runs spreadsheet sessions against a real kernel and checks what callers can observe: revisions,
 * snapshots, change events, cell results and exported bytes. Most tests build a session from cell
 * records, send edits through it and read the outcome from a snapshot or a view. Where a saved
 * file matters, its bytes are opened again in a second kernel, so the check covers what was
 * written and not what the first session remembers. Results worked out from formulas serve as
 * proof that the kernel and the mirror agree.
 */
import { expect, test } from 'vitest'
import { SpreadsheetActionExecutionError, SpreadsheetRevisionConflictError } from './errors'
import type { SpreadsheetAction } from './model'
import type { WorkbookChange } from './session'
import { cellRecords, newKernel, sessionOf } from './session.fixture'
import { XlsxKernelSession } from './session'

const set = (address: string, cell: object): SpreadsheetAction => ({
  type: 'cell.set',
  sheet: 'sheet-1',
  address,
  cell,
})

test('an edit reaches the mirror with all results, and shares what it left alone', () => {
  const session = sessionOf({ A1: 2, A2: '=A1*2' }, {}, { Other: { A1: 'x' } })
  const changes: WorkbookChange[] = []
  // Leaves out selection changes, so the `select` further down adds no entry and the reasons are
  // just the edit and the undo.
  session.subscribe((change) => changes.push(change), { includeSelection: false })
  const before = session.getSnapshot()
  const result = session.apply({ actions: [set('A1', { value: 5 })] }, { baseRevision: 0 })
  const after = session.getSnapshot()
  expect([result.revision, after.revision, after.workbook.worksheets[0]!.cells.A2!.cachedValue]).toEqual([1, 1, 10])
  // `toBe` asks for the same object: `changedWorkbook` copies only sheets that the reply names,
  // and code that compares by identity relies on this.
  expect(after.workbook.worksheets[1]).toBe(before.workbook.worksheets[1])
  expect(before.workbook.worksheets[0]!.cells.A2!.cachedValue).toBe(4)
  session.select({ sheetId: 'sheet-2', range: 'A1' })
  // The selection made just before is no step of its own, so this takes back the edit: A1 is 2
  // again and A2 is 4.
  session.undo()
  expect(session.view.getCellValue('sheet-1', 'A2')).toBe(4)
  expect(changes.map(({ reason }) => reason)).toEqual(['document', 'history'])
  // A1 already holds 2 after the undo. `finishApplying` emits nothing for a noop, so the
  // listener's count stays at two.
  expect(session.apply({ actions: [set('A1', { value: 2 })] }).noop).toBe(true)
  expect(changes).toHaveLength(2)
})

test('a long change can be stopped, and is done at once when another one follows', async () => {
  const session = sessionOf({ A1: 1 })
  // 51 columns by 19,999 rows, over a million cells, so that the first slice of 12 milliseconds
  // doesn't finish the batch. If it did, the abort would come too late to reject anything.
  const paint: SpreadsheetAction = {
    type: 'range.format',
    sheet: 'sheet-1',
    range: 'B2:AZ20000',
    style: { fill: '#FF0000' },
  }
  const stop = new AbortController()
  // Runs synchronously up to its first yield, so the kernel has already begun the batch when
  // `abort` is called.
  const stopped = session.applyInSteps({ actions: [set('A1', { value: 2 }), paint] }, { signal: stop.signal })
  stop.abort()
  await expect(stopped).rejects.toThrow()
  // A1 is still 1 although its edit came first in the batch, because the mirror adopts a reply
  // only once the whole batch is applied.
  expect([session.getRevision(), session.view.getCellValue('sheet-1', 'A1')]).toEqual([0, 1])
  const painted = session.applyInSteps({ actions: [set('A1', { value: 3 }), paint] })
  // `apply` settles the running batch first, which becomes revision 1 with A1 at 3. This edit is
  // then revision 2, and B1 gives 3 + 1 = 4.
  session.apply({ actions: [set('B1', { formula: '=A1+1' })] })
  expect([session.getRevision(), session.view.getCellValue('sheet-1', 'B1')]).toEqual([2, 4])
  // The waiting call finds the outcome that `settle` stored, and so reports its own revision and
  // not the current one.
  expect((await painted).revision).toBe(1)
})

test('selecting another sheet makes it the active one without a new revision', () => {
  const session = sessionOf({}, {}, { Other: {} })
  const before = session.getSnapshot()
  session.select({ sheetId: 'sheet-2', range: 'B2:C3', activeCell: 'C3' })
  const { revision, selection, workbook } = session.getSnapshot()
  expect([revision, selection.range, workbook.activeSheetId]).toEqual([0, 'B2:C3', 'sheet-2'])
  expect([before.selection.range, before.workbook.activeSheetId]).toEqual(['A1', 'sheet-1'])
})

test('what is refused changes nothing', () => {
  const session = sessionOf({ A1: 1 })
  session.apply({ actions: [set('B1', { value: 1 })] })
  const before = session.getSnapshot()
  // The edit to B1 made revision 1, so base 0 is stale and `assertRevision` throws before anything
  // is sent to the kernel.
  expect(() => session.apply({ actions: [set('A1', { value: 9 })] }, { baseRevision: 0 })).toThrow(
    new SpreadsheetRevisionConflictError(0, 1),
  )
  // The first action is valid and the second fails. After a refusal the session fetches the
  // kernel's state anew, so an unchanged A1 shows that the kernel kept nothing of the half that
  // worked.
  const half = [set('A1', { value: 9 }), { type: 'sheet.delete', sheet: 'nowhere' } as const]
  expect(() => session.apply({ actions: half })).toThrow(SpreadsheetActionExecutionError)
  expect(session.getSnapshot().workbook.worksheets[0]!.cells.A1).toEqual(before.workbook.worksheets[0]!.cells.A1)
  expect(session.getRevision()).toBe(1)
})

test('calculating anew brings changed results to the mirror', () => {
  const session = sessionOf({ A1: '=RAND()' })
  // Asks for a new view each time, since a view keeps the mirror it was made with.
  const value = () => session.view.getCellValue('sheet-1', 'A1')
  const before = value()
  session.recalculate()
  expect(value()).not.toBe(before)
})

test('a model that was handed out keeps answering for its moment, also after the session closed', async () => {
  const session = sessionOf({ A1: 1, A2: '=A1+1' })
  const model = session.getWorkbook()
  session.apply({ actions: [set('A1', { value: 7 })] })
  session.dispose()
  // 1 + 2 from the checkpoint; the edited workbook would give 7 + 8 = 15. The kernel stays open
  // after `dispose` because this model still counts as a reader.
  expect(model.describeRange('sheet-1', 'A1:A2').sum).toBe(3)
  const saved = XlsxKernelSession.open(newKernel(), new Uint8Array(await model.toArrayBuffer()))
  expect(saved.view.getCellValue('sheet-1', 'A2')).toBe(2)
  expect(() => session.recalculate()).toThrow('The document is closed')
})

test('a model finds sheets by id, name and position, and needs a session for more than its record', () => {
  const session = sessionOf({ A1: 0.5 }, { cells: cellRecords({}) }, { 'Sheet B': {} })
  const { view } = session
  // Names match regardless of case, and positions count from zero, so 1 is the second sheet.
  expect(['sheet-2', 'SHEET B', 1].map((reference) => view.sheet(reference).id)).toEqual(Array(3).fill('sheet-2'))
  expect(() => view.sheet('none')).toThrow('Worksheet not found: none')
})

test('a file can hold what is still being typed, and the workbook stays as it was', async () => {
  const session = sessionOf({ A1: 1, A2: '=A1+1' })
  session.apply({ actions: [set('B1', { value: 'done' })] })
  const before = session.getSnapshot()
  const bytes = await session.exportXlsx([set('A1', { value: 7 })])
  const { view } = XlsxKernelSession.open(newKernel(), new Uint8Array(bytes))
  expect(['A1', 'A2', 'B1'].map((address) => view.getCellValue('sheet-1', address))).toEqual([7, 8, 'done'])
  await expect(session.exportXlsx([set('A1', { formula: '=SUM((' })])).rejects.toThrow()
  // The same object, not just an equal one: adopting any reply discards the cached snapshot, so
  // neither the export nor the refused one went through that path.
  expect(session.getSnapshot()).toBe(before)
  // Takes back the edit to B1. Nothing is left to undo afterwards, which shows that the pending
  // actions left no step in the history.
  session.undo()
  expect(session.view.getCellValue('sheet-1', 'A2')).toBe(2)
  expect(session.getSnapshot().history).toEqual({ canUndo: false, canRedo: true })
})

test('formulas are explained, traced and checked', () => {
  const { view } = sessionOf({ A1: 2, A2: '=A1*3', A3: '=A2+1', B1: '=1/0', C1: '=C2', C2: '=C1' })
  expect(view.evaluateFormulaDetails('sheet-1', 'A2')).toMatchObject({ formula: '=A1*3', value: 6 })
  // With `true` the trace goes on past direct references: A3 reads A2 at depth 1, which reads A1
  // at depth 2.
  expect(view.traceFormulaPrecedents('sheet-1', 'A3', true).items.map(({ range, depth }) => [range, depth])).toEqual([
    ['A2', 1],
    ['A1', 2],
  ])
  // Without the flag only direct dependents are listed, so A3 is absent although it depends on A1
  // through A2.
  expect(view.traceFormulaDependents('sheet-1', 'A1').items.map(({ range }) => range)).toEqual(['A2'])
  const errors = view.findFormulaErrorsPage({ limit: 10, maxScannedCells: 1000 }).items
  expect(errors).toContainEqual(expect.objectContaining({ address: 'B1', value: '#DIV/0!' }))
  expect(view.getCircularReferences().map(({ addresses }) => addresses)).toEqual([['C1', 'C2']])
})

test('what a cell may hold and which rows repeat are read from the workbook', () => {
  const { view } = sessionOf(
    { A1: 'x', A2: 'y', A3: 'x' },
    {
      dataValidations: [{ id: 'v1', ranges: ['B1'], type: 'list', formula1: '"yes,no"' }],
      threadedComments: [
        { id: 'c1', address: 'B2', author: { id: 'a', name: 'A' }, text: 'Hm', createdAt: '2026-01-01T00:00:00Z' },
      ],
    },
  )
  expect(view.getDataValidationOptions('sheet-1', 'B1')).toEqual(['yes', 'no'])
  expect(view.getDataValidationOptions('sheet-1', 'A1')).toEqual([])
  // Counted from zero: the third row repeats the first, and the first occurrence itself isn't
  // listed.
  expect(view.findDuplicateRows('sheet-1', 'A1:A3').duplicateRows).toEqual([2])
  expect(
    view
      .inspectRange('sheet-1', 'A1:A2')
      .flat()
      .map(({ text }) => text),
  ).toEqual(['x', 'y'])
  expect(view.getThreadedComments('sheet-1', '$b$2').map(({ text }) => text)).toEqual(['Hm'])
})

test('macros are read only where there are any', async () => {
  expect(await sessionOf({}).view.inspectMacros()).toBeUndefined()
})

test('who edits a workbook together reads dates and numbers as at home, and formulas give the same everywhere', async () => {
  const source = new Uint8Array(await sessionOf({ A1: 1234.5 }).exportXlsx())
  const seen = ['en-US', 'en-GB', 'de-DE'].map((locale) => {
    const session = XlsxKernelSession.open(newKernel(), source.slice(), { collaboration: true, locale })
    // The serial number of 4 March 2026, a day and month that can't be mistaken for each other in
    // the expected texts.
    const date = { value: 46085, style: { numberFormat: 'm/d/yyyy' } }
    const text = { formula: 'TEXT(A1,"#,##0.0")' }
    const intents = [
      { type: 'cell.set', sheet: 'sheet-1', address: 'A2', cell: date },
      { type: 'cell.set', sheet: 'sheet-1', address: 'A3', cell: text },
    ] as SpreadsheetAction[]
    // A shared session without an attached hook refuses `apply`, so the batch goes in directly.
    // Its timestamp serves as the clock, which keeps calculation equal on all machines.
    session.applyCollaboration({ id: 'a', intents, timestamp: 1, actorId: 'ann' })
    return ['A1', 'A2', 'A3'].map((address) => session.view.formatCellDisplay('sheet-1', address)).join(' ')
  })
  // The region changes how A1 and A2 are displayed, but not A3: its text is a calculated result,
  // and a shared session doesn't pass the reader's region to the kernel.
  expect(seen).toEqual(['1234.5 3/4/2026 1,234.5', '1234.5 04/03/2026 1,234.5', '1234,5 04.03.2026 1,234.5'])
})
