/*
 * Runs table plans on small tables and compares what comes out, after checking the decimal
 * arithmetic they rest on. Results are compared as texts such as 'Ann|10', built from the typed
 * values and not from the display. One `sales` table serves several tests, so a plan that wrote
 * into its input would disturb the cases after it; the step cases therefore compare that data
 * before and after. The last tests cover refused plans and the hash.
 */
import { expect, test } from 'vitest'
import { canonicalHash, type TableDataset, type TypedValue, valueText } from './dataset'
import { BoundedDecimal, type Rounding } from './decimal'
import type { TableExpression } from './expression'
import { runTablePlan } from './plan'
import type { TableStep } from './steps'

const decimal = BoundedDecimal.parse

// 5 / 2 is 2.5, a tie: halfEven goes to the even 2, halfUp to 3. Below zero halfUp moves away from
// zero, so -2.5 gives -3, while truncate drops the fraction and gives -2.
test.each<[string, string, number, Rounding, string]>([
  ['5', '2', 0, 'halfEven', '2'],
  ['5', '2', 0, 'halfUp', '3'],
  ['-5', '2', 0, 'halfUp', '-3'],
  ['-5', '2', 0, 'truncate', '-2'],
  ['1', '3', 12, 'halfEven', '0.333333333333'],
])('%s / %s at %i digits, %s, is %s', (a, b, scale, rounding, result) => {
  expect(decimal(a).divide(decimal(b), scale, rounding).toString()).toBe(result)
})

test('decimals are exact, and only plain ones are read', () => {
  expect(decimal('0.1').add(decimal('0.20')).toString()).toBe('0.30')
  expect(decimal('-007.50').toString()).toBe('-7.50')
  // The last text consists of digits alone, so it is refused for its length and not for its form.
  for (const text of ['1e5', '+1', '.5', '1.', '', 'x', '9'.repeat(257)])
    expect(() => decimal(text)).toThrow('bounded decimal')
})

const number = (text: string): TypedValue => ({ decimal: text })

/**
 * Rows get their keys from their position, r0, r1 and so on, and the third member of a tuple names
 * a parent by such a key. `more` is spread last, so it replaces defaults.
 */
function dataset(
  rows: readonly (readonly [string, TypedValue, string?])[],
  more: Partial<TableDataset> = {},
): TableDataset {
  const cell = (value: TypedValue) => ({ value, display: valueText(value), origins: [] })
  return {
    version: 1,
    key: 'sales',
    sourceVersion: '0',
    columns: [
      { key: 'name', type: 'string', label: 'Name' },
      { key: 'sum', type: 'decimal', label: 'Sum' },
    ],
    rows: rows.map(([name, sum, parent], index) => ({
      key: `r${index}`,
      ...(parent && { parent }),
      cells: { name: cell(name), sum: cell(sum) },
    })),
    ...more,
  }
}

/**
 * Ann comes twice and Bo has no sum, so that grouping has rows to merge, a join matches one source
 * row twice, and sorting has an empty value to place.
 */
const sales = dataset([
  ['Ann', number('10')],
  ['Bo', null],
  ['Ann', number('2.5')],
])
const column = (key: string): TableExpression => ({ op: 'column', key })
const literal = (value: TypedValue): TableExpression => ({ op: 'literal', value })
const shown = ({ rows, columns }: TableDataset) =>
  rows.map(({ cells }) => columns.map(({ key }) => valueText(cells[key]!.value)).join('|'))

const sortBySum: TableStep = {
  op: 'sort',
  scope: 'flat',
  keys: [{ column: 'sum', direction: 'desc', nulls: 'last' }],
}
const total = { key: 'total', type: 'decimal', label: 'Total' } as const

// Comparing null with 3 is neither true nor false, so the filter drops Bo. A group whose only sum
// is null stays empty instead of becoming 0. 10 / 0 gives an error value that coalesce keeps, but
// null / 0 is null, so Bo gets 1. Two left rows that match one source row do not count as
// duplicates in the join.
test.each<[string, TableStep, string[]]>([
  ['sorts, empty values last', sortBySum, ['Ann|10', 'Ann|2.5', 'Bo|']],
  [
    'filters; what is unknown goes',
    { op: 'filter', retainAncestors: false, predicate: { op: 'gt', args: [column('sum'), literal(number('3'))] } },
    ['Ann|10'],
  ],
  [
    'groups',
    { op: 'group', by: ['name'], aggregates: [{ column: total, fn: 'sum', source: 'sum' }] },
    ['Ann|12.5', 'Bo|'],
  ],
  [
    'calculates; dividing by zero is a value',
    {
      op: 'derive',
      column: total,
      expression: {
        op: 'coalesce',
        args: [
          { op: 'divide', args: [column('sum'), literal(number('0'))], scale: 2, rounding: 'halfUp' },
          literal(number('1')),
        ],
      },
    },
    ['Ann|10|#DIV_ZERO', 'Bo||1', 'Ann|2.5|#DIV_ZERO'],
  ],
  [
    'joins',
    {
      op: 'join',
      source: 'other',
      how: 'full',
      keys: [{ left: 'name', right: 'name' }],
      prefix: 'o',
      duplicates: 'error',
    },
    ['Ann|10|7', 'Bo||', 'Ann|2.5|7', 'Cy||8'],
  ],
  [
    'appends',
    { op: 'append', source: 'other', columns: [{ left: 'name', right: 'name' }] },
    ['Ann|10', 'Bo|', 'Ann|2.5', 'Ann|', 'Cy|'],
  ],
  [
    'transposes',
    { op: 'transpose', labelColumn: 'what', headerColumn: 'name', mixedTypes: 'error', merges: 'error' },
    ['Sum|10||2.5'],
  ],
])('%s', (_, step, expected) => {
  const other = dataset([
    ['Ann', number('7')],
    ['Cy', number('8')],
  ])
  // Kept as text, because a second reference to the same object would show any change on both
  // sides.
  const before = JSON.stringify(sales)
  expect(shown(runTablePlan(sales, [step], { other }).dataset)).toEqual(expected)
  expect(JSON.stringify(sales)).toBe(before)
})

test('rows stay below their parents, and merged ones together', () => {
  const tree = dataset([
    ['B', number('1')],
    ['b2', number('9'), 'r0'],
    ['b1', number('3'), 'r0'],
    ['A', number('2')],
  ])
  const byName: TableStep = {
    op: 'sort',
    scope: 'siblings',
    keys: [{ column: 'name', direction: 'asc', nulls: 'last' }],
  }
  // B is r0 and the parent of b2 and b1. Siblings are compared only with each other: A comes
  // before B, then b1 before b2 directly below B.
  expect(shown(runTablePlan(tree, [byName]).dataset)).toEqual(['A|2', 'B|1', 'b1|3', 'b2|9'])
  expect(() => runTablePlan(tree, [sortBySum])).toThrow('requires flat rows')
  // Sorting by sum would give r0, r2, r1 and so tear apart the merged cell over r0 and r1. The
  // step index in the details is added by runTablePlan.
  const merged = { ...sales, merges: [{ rows: ['r0', 'r1'], columns: ['name'] }] }
  expect(() => runTablePlan(merged, [sortBySum])).toThrow(
    expect.objectContaining({ code: 'UnsafeReplacement', details: { rows: ['r0', 'r1'], stepIndex: 0 } }),
  )
})

test('plans that mean nothing are refused, whatever is in them', () => {
  const run = (step: unknown) => () => runTablePlan(sales, [step as TableStep])
  // Each level adds an object and an args list, so 60 levels go far beyond the depth that
  // validation allows.
  const deep = (depth: number): unknown => (depth === 0 ? column('sum') : { op: 'not', args: [deep(depth - 1)] })
  const derive = (expression: unknown) => ({ op: 'derive', column: total, expression })
  expect(run({ op: 'explode' })).toThrow('steps[0]')
  expect(run(derive({ op: 'add', args: [column('name'), column('sum')] }))).toThrow('use explicit toDecimal')
  expect(run(derive(column('gone')))).toThrow('Unknown column: gone')
  expect(run(derive(deep(60)))).toThrow('nesting budget')
  // Plain objects inherit a member of this name, so looking up an operator without checking the
  // name first would find something.
  expect(run(derive({ op: 'constructor', args: [column('sum')] }))).toThrow('steps[0]')
})

test('equal data has one hash', () => {
  // Neither the order of members nor an undefined member counts, and undefined in a list equals
  // null.
  expect(canonicalHash({ a: 1, b: [null] })).toBe(canonicalHash({ b: [undefined], c: undefined, a: 1 }))
  expect(canonicalHash('a')).toBe('fnv1a64:d4272417d7c77eea')
})
