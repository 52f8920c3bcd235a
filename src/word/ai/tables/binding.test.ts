/*
 * Runs the table commands against an editor document: a small table is inserted, bound to typed
 * columns under a key, then given views, edited by hand, saved and reopened. All tests but the one
 * on stacked headings start from `openBound`, which opens and binds a document of its own for each
 * call. They send commands through `write` and judge the outcome by what `read` returns or by the
 * text of the refusal.
 */
import { expect, test } from 'vitest'
import { createWordEditorController } from '../../session'
import { openForAi, range, withAi } from '../ai.fixture'

const columns = [
  { key: 'name', type: 'string', label: 'Name' },
  { key: 'sum', type: 'decimal', label: 'Sum' },
]
const values = [
  ['Name', 'Sum'],
  ['Ann', '2'],
  ['Bo', '10'],
]
const sort = { op: 'sort', scope: 'flat', keys: [{ column: 'sum', direction: 'desc', nulls: 'last' }] }

/**
 * The column types come from `columns`, not from the cells. `told` gives one string for each row,
 * heading included, such as 'Ann|2', so that a test can compare order and content at once.
 */
async function openBound() {
  const document = await openForAi(['Before'])
  await document.write({
    type: 'table.insert',
    id: 't1',
    rows: 3,
    columns: 2,
    at: { blockId: 'p1', offset: 0 },
    values,
  })
  await document.write({ type: 'table.bind', tableId: 't1', key: 'sales', headerRows: 1, columns })
  const rows = async () => (await document.read({ type: 'table.get', key: 'sales' })).rows
  return {
    ...document,
    rows,
    told: async () => (await rows()).map((row: any) => row.cells.map((cell: any) => cell.text).join('|')),
  }
}

test('a plan changes what a bound table shows, and another plan begins anew', async () => {
  const { write, read, told, rows } = await openBound()
  const answer = await write({ type: 'table.view.set', key: 'sales', steps: [sort] })
  expect(answer.semantic).toMatchObject({ actionCount: 1, outputRows: 2, changes: { movedRows: 2 } })
  // Compared as decimals, 10 comes before 2 in descending order; as text, '2' would have come
  // first. The heading row takes no part in the sort.
  expect(await told()).toEqual(['Name|Sum', 'Bo|10', 'Ann|2'])
  expect((await rows())[1].cells[1].rawValue).toEqual({ decimal: '10' })
  expect(await write({ type: 'table.view.set', key: 'sales', steps: [sort] })).toMatchObject({ noop: true })
  const half = {
    op: 'divide',
    args: [
      { op: 'column', key: 'sum' },
      { op: 'literal', value: { decimal: '2' } },
    ],
    scale: 1,
    rounding: 'halfUp',
  }
  const derive = { op: 'derive', column: { key: 'half', type: 'decimal', label: 'Half' }, expression: half }
  await write({ type: 'table.view.set', key: 'sales', steps: [derive] })
  // Ann is first again although the last view put Bo on top: the steps start from the bound data,
  // not from what the table shows now. With scale 1, 2 / 2 is written 1.0 and 10 / 2 is 5.0.
  expect(await told()).toEqual(['Name|Sum|Half', 'Ann|2|1.0', 'Bo|10|5.0'])
  expect(await read({ type: 'table.view.get', key: 'sales' })).toMatchObject({
    dependencies: [{ column: 'half', inputs: ['sum'] }],
  })
})

test('what people change in a bound table is not overwritten', async () => {
  const { write, read, rows } = await openBound()
  // Row 0 is the heading, so this is the block that holds 'Ann'.
  const [blockId] = (await rows())[1].cells[0].blockIds
  await write({ type: 'text.insert', at: { blockId, offset: 0 }, text: 'Dear ' })
  expect(await read({ type: 'table.inspect', key: 'sales' })).toMatchObject({ bindingStatus: 'drifted' })
  // Even a plan without steps is refused, as it would put 'Ann' back over 'Dear Ann'.
  await expect(write({ type: 'table.view.set', key: 'sales', steps: [] })).rejects.toThrow('drifted from its plan')
  await write({ type: 'history.undo' })
  // The status follows from the content, so undoing the edit is enough to make the table bound
  // again.
  expect(await read({ type: 'table.inspect', key: 'sales' })).toMatchObject({ bindingStatus: 'bound' })
})

test('a binding is saved with the document', async () => {
  const { controller } = await openBound()
  // A second controller gets nothing but what `preview` gave, so the binding has to travel in the
  // document.
  const again = createWordEditorController()
  await again.loadView(await controller.preview())
  expect(await withAi(again).read({ type: 'table.inspect', key: 'sales' })).toMatchObject({ bindingStatus: 'bound' })
})

test('formats and comments in a bound table outlast other views of it, also after it was opened again', async () => {
  const { controller } = await openBound()
  const again = createWordEditorController()
  await again.loadView(await controller.preview())
  const { write, read } = withAi(again)
  const cells = async () => (await read({ type: 'table.get', key: 'sales' })).rows.flatMap((row: any) => row.cells)
  const blockOf = async (text: string) => (await cells()).find((cell: any) => cell.text === text).blockIds[0]
  const ann = await blockOf('Ann')
  await write(
    { type: 'comment.add', range: range(ann, 0, 3), text: 'Who?' },
    { type: 'text.format', range: range(ann, 0, 3), format: { bold: true } },
  )
  await write({ type: 'table.view.set', key: 'sales', steps: [sort] })
  // The same block id after the sort shows that the content was moved and not made anew; the
  // comment and the bold text depend on that.
  expect(await blockOf('Ann')).toBe(ann)
  expect((await read({ type: 'context.get', include: ['comments'] })).comments.total).toBe(1)
  expect((await read({ type: 'format.get', blockId: ann })).typography.bold).toBe(true)

  const onlyBo = {
    op: 'eq',
    args: [
      { op: 'column', key: 'name' },
      { op: 'literal', value: 'Bo' },
    ],
  }
  // This view leaves out Ann's row, so unlike the sort it would have to drop the block that the
  // comment is on.
  const filter = { op: 'filter', predicate: onlyBo, retainAncestors: false }
  const show = () => write({ type: 'table.view.set', key: 'sales', steps: [filter] })
  await expect(show()).rejects.toThrow('carries a comment')
  // With the comment gone, the next refusal has to come from tracking.
  await write({ type: 'comment.deleteAll' }, { type: 'tracking.set', enabled: true })
  await expect(show()).rejects.toThrow('tracks changes')
  await write({ type: 'tracking.set', enabled: false })
  await show()
  expect((await cells()).map((cell: any) => cell.text)).toEqual(['Name', 'Sum', 'Bo', '10'])
})

test('stacked headings stay above their columns when a view adds one', async () => {
  const { write, read } = await openForAi(['Before'])
  const stacked = [
    ['Shop', 'Sold', ''],
    ['', 'May', 'June'],
    ['North', '1', '2'],
  ]
  await write({ type: 'table.insert', id: 't1', rows: 3, columns: 3, before: 'p1', values: stacked })
  // The ids are read before either merge. The first merge doesn't involve `first` and `below`, so
  // their ids still serve for the second.
  const [[first, sold, last], [below]] = (await read({ type: 'context.get', include: ['tables'] })).tables.items[0]
    .cells
  await write({ type: 'table.cells.merge', tableId: 't1', cellIds: [sold.id, last.id] })
  await write({ type: 'table.cells.merge', tableId: 't1', cellIds: [first.id, below.id] })
  const decimals = ['may', 'june'].map((key) => ({ key, type: 'decimal', label: key }))
  const bound = [{ key: 'shop', type: 'string', label: 'shop' }, ...decimals]
  await write({ type: 'table.bind', tableId: 't1', key: 'k', headerRows: 2, columns: bound })
  const sum = { op: 'add', args: decimals.map(({ key }) => ({ op: 'column', key })) }
  const column = { key: 'sum', type: 'decimal', label: 'Sum' }
  await write({ type: 'table.view.set', key: 'k', steps: [{ op: 'derive', column, expression: sum }] })
  const { rows } = await read({ type: 'table.get', key: 'k' })
  const told = rows.map(({ cells }: any) =>
    cells.map((cell: any) => cell.text.trim() + (cell.columnSpan ?? '')).join('|'),
  )
  // 'Sold2' spans May and June, and the new column has an empty cell beside it, with its label in
  // the lowest heading row. 'Shop' reaches down into the second row, which therefore lists no cell
  // for it. The last 3 is 1 + 2.
  expect(told).toEqual(['Shop|Sold2|', 'May|June|Sum', 'North|1|2|3'])
})

// In order: three heading rows leave no data in a table of three; one column is given for a grid
// of two; 'Ann' is neither a decimal nor a boolean; and a bound table isn't bound again without
// `rebind`.
test.each([
  [{ headerRows: 3 }, 'does not match the table grid'],
  [{ columns: columns.slice(1) }, 'does not match the table grid'],
  [{ columns: [{ ...columns[0], type: 'decimal' }, columns[1]] }, 'bounded decimal'],
  [{ columns: [{ ...columns[0], type: 'boolean' }, columns[1]] }, 'Cannot interpret cell as boolean'],
  [{ rebind: undefined }, 'already bound'],
])('binding with %o is refused: %s', async (more, message) => {
  const { write } = await openBound()
  const command = { type: 'table.bind', tableId: 't1', key: 'other', headerRows: 1, columns, rebind: true, ...more }
  // The round trip through JSON drops undefined members, so the last case sends no `rebind` at
  // all. The others send true, which gets them past the check for an existing binding.
  await expect(write(JSON.parse(JSON.stringify(command)))).rejects.toThrow(message)
})
