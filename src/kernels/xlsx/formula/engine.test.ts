/*
 * Tests the formula engine on small workbooks that are built in memory. `sheetOf` writes the
 * cells, marks them as dirty and calculates once; a test that changes a cell later has to call
 * `engine.calculate()` before it reads with `get`. Some tests put formulas straight into
 * `workbook.formulas`, which skips the reading of typed text and stands for formulas that come
 * from a file. The larger tables compare a formula shared by hundreds of rows with plain
 * JavaScript or with the same formula evaluated alone.
 */
import { describe, expect, it, test } from 'vitest'
import { parseCellAddress } from '@/spreadsheet/session/model'
import type { ReferenceChange } from '../calculation'
import { CellError, type Scalar, Workbook } from '../store'
import { createFormulaEngine } from './engine'

/** A workbook with one sheet, written as `{ A1: 2, A2: '=A1+1' }`. */
function sheetOf(cells: Record<string, Scalar>) {
  const workbook = new Workbook()
  workbook.change({ sheets: [workbook.createSheet(1, 'Sheet1')] })
  const engine = createFormulaEngine(workbook)
  const set = (address: string, value: Scalar) => {
    const { row, column } = parseCellAddress(address)
    const { cells: grid } = workbook.edit(1)
    if (typeof value === 'string' && value.startsWith('=')) {
      const { source, kind } = engine.read(value, { sheet: 1, row, column })
      grid.setFormula(row, column, workbook.formulas.add({ source, row, column, kind }))
    } else {
      // Takes away a formula that stood here, so that the cell counts as a plain value from now
      // on.
      grid.setFormula(row, column, 0)
      grid.setValue(row, column, value)
    }
    workbook.dirty.add(1, row, column)
  }
  const get = (address: string) => {
    const { row, column } = parseCellAddress(address)
    const value = workbook.sheet(1)!.cells.value(row, column)
    // Errors are objects and become their text, such as `#DIV/0!`, so that tests can compare them
    // directly. An empty cell stays `null`.
    return typeof value === 'object' && value ? String(value) : value
  }
  // All cells are written before the one calculation, so a formula may refer to cells that come
  // later in the record.
  for (const [address, value] of Object.entries(cells)) set(address, value)
  engine.calculate()
  return { workbook, engine, set, get }
}

/**
 * Z99 lies away from the cells that the tests fill, so the formula doesn't write over its own
 * input.
 */
const resultOf = (formula: string, cells: Record<string, Scalar> = {}) => sheetOf({ ...cells, Z99: formula }).get('Z99')

it.each([
  ['=-2^2', 4],
  ['=1/0', '#DIV/0!'],
  ['="a"+1', '#VALUE!'],
  ['="3"*"2"', 6],
  ['=1.1-1-0.1', 0],
  ['=0.1+0.2=0.3', true],
  // Two ways to the same total.
  ['=(363110.2-SUM(286654.488,44899.8,21151.513535644597,40500))-(-30095.601535644608)', 0],
  ['=LET(x,1.3/12,x+x+x+x+x+x+x=x*7)', true],
  ['=999999999999999-999999999999998', 1],
  ['=999999999999999=999999999999998', false],
  ['="ABC"="abc"', true],
  ['="CAFÉ 1"="café 1"', true],
  ['="a1"="aQ"', false],
  ['="a"<TRUE', true],
  ['=5&"%"&0.5', '5%0.5'],
  ['=IF(A1="",1,2)', 1],
  ['=IFERROR(1/0,"none")', 'none'],
  ['=SUM(IF(A1:A3="",B1:B3,1))', 0],
  ['=SUM(1,"2",TRUE)', 4],
  ['=LET(x,2,y,x*3,x+y)', 8],
  ['=LAMBDA(a,b,a-b)(5,3)', 2],
  ['=CHOOSE(2,1/0,7)', 7],
  ['=ROUND(2.675,2)', 2.68],
  ['=ROUND(-1.5,0)', -2],
  ['=NOSUCH(1)', '#NAME?'],
])('%s gives %j', (formula, expected) => {
  expect(resultOf(formula)).toBe(expected)
})

// Formulas that say the same relative to their cells share one number. Text in quotes doesn't move
// with the cell, and an unmoved `A1*2` means another cell one row down. From row 1, `A1048576`
// lies 1,048,575 rows below; from row 2, `A1` lies one above. Those would meet on a sheet that
// wrapped around, so the pair must stay two formulas.
test.each([
  ['=A1*2+$B$1', '=A2*2+$B$1', true],
  ['=SUM(A$1:A1)', '=SUM(A$1:A2)', true],
  ['=IF(A1=1,"A1",B1)', '=IF(A2=1,"A1",B2)', true],
  ['=A1*2', '=A1*2', false],
  ['="A1"', '="A2"', false],
  ['=A1048576', '=A1', false],
  // Column 0 of an area is the whole row.
  ['=INDEX($D$1:$E$2,1,A1)', '=INDEX($D$1:$E$2,1,A2)', false],
])('%s in C1 and %s in C2 are one formula: %s', (first, second, isOne) => {
  // With A1 as 1, INDEX gives one cell; with A2 as 0, it gives both cells of the row D1:E1. The
  // same relative text is therefore plain in C1 and dynamic in C2.
  const { engine, workbook } = sheetOf({ A1: 1, A2: 0, D1: 'x', E1: 'y' })
  const [one, other] = [first, second].map((text, row) => engine.add(text, { sheet: 1, row, column: 2 }))
  expect(one === other).toBe(isOne)
  expect([engine.text(one!, 0, 2), engine.text(other!, 1, 2)]).toEqual([first, second])
  expect(workbook.formulas.get(other!).kind).toBe(second.includes('INDEX') ? 'dynamic' : 'plain')
})

// A1:A3 hold 1, 2 and 4. `LARGE` with positions 1 and 2 gives 4+2=6 and needs several values on
// the way, so it is dynamic; with the one position 2 it gives 2 and stays plain. `SUM(x)` takes an
// area as it is and stays plain, while `SUM(x*2)` multiplies cell by cell and doesn't.
test.each([
  ['=SUM(IFERROR(A1:A3,0))', 7, 'dynamic'],
  ['=LET(x,A1:A3,SUM(x*2))', 14, 'dynamic'],
  ['=LET(x,A1:A3,SUM(x))', 7, 'plain'],
  ['=SUM(INDEX(A1:A3,0)*2)', 14, 'dynamic'],
  ['=SUM(INDEX(A1:A3,2)*2)', 4, 'plain'],
  ['=SUM(IFERROR(A2,0))', 2, 'plain'],
  ['=SUM(LARGE(A1:A3,ROW(A1:A2)))', 6, 'dynamic'],
  ['=SUM(LARGE(A1:A3,ROW(A2)))', 2, 'plain'],
])('typed, %s takes all values, and is saved so that other programs do', (formula, expected, kind) => {
  const { engine, get } = sheetOf({ A1: 1, A2: 2, A3: 4, C9: formula })
  expect([get('C9'), engine.read(formula, { sheet: 1, row: 8, column: 2 }).kind]).toEqual([expected, kind])
})

test('a formula of a file that takes one value of a name says so, and goes on doing so when it is edited', () => {
  const { workbook, engine, get, set } = sheetOf({ A1: 1, A2: 2, A3: 4, B1: 3 })
  const names = [
    { name: 'Price', source: 'Sheet1!$A$1:$A$3' },
    { name: 'Rate', source: 'Sheet1!$B$1' },
  ]
  workbook.change({ names })
  // Goes in without `engine.read`, as a formula of a file does. Being plain and in row 2, it takes
  // only A2 from `Price`, which has three cells.
  const number = workbook.formulas.add({ source: 'Price*Rate+SUM(Price)', row: 1, column: 3, kind: 'plain' })
  const text = engine.text(number, 1, 3)
  expect(text).toBe('=@Price*Rate+SUM(Price)')
  set('D2', `${text}*2`)
  engine.calculate()
  // 2*3 + 7*2 = 20. If the "@" were lost, the product would have three values and spill into D3.
  expect([get('D2'), get('D3')]).toEqual([20, null])
})

test('a formula of a file that takes one value of several does so beside IFERROR, too', () => {
  const { workbook, engine, get } = sheetOf({ A1: 1, A2: 2, A3: 4 })
  const source = 'SUM(IFERROR(A1:A3,0))'
  // Typed into a cell, this source would become dynamic and give 7. Stored as plain, it takes the
  // value of its own row, which is A2.
  workbook.edit(1).cells.setFormula(1, 3, workbook.formulas.add({ source, row: 1, column: 3, kind: 'plain' }))
  workbook.dirty.add(1, 1, 3)
  engine.calculate()
  expect(get('D2')).toBe(2)
})

describe('calculation', () => {
  it('follows changes through chains and ranges, whatever the order', () => {
    // A3 is written before the A2 that it reads. At first B1 adds 1+2+4=7 and C1 adds 1+2+7=10;
    // with A1 as 2, these become 2+3+6=11 and 2+3+11=16.
    const { set, get, engine } = sheetOf({ A1: 1, A3: '=A2*2', A2: '=A1+1', B1: '=SUM(A:A)', C1: '=SUM(A1:A2,B1)' })
    expect([get('A3'), get('B1'), get('C1')]).toEqual([4, 7, 10])
    set('A1', 2)
    engine.calculate()
    expect([get('A3'), get('B1'), get('C1')]).toEqual([6, 11, 16])
  })

  it('marks each cell of a circle and what reads it, and finds it again', () => {
    // D1 reads the circle without being part of it, so it shows the error though one circle is
    // counted. E1 names itself only in the branch that isn't taken and gives 1.
    const { get, engine, set } = sheetOf({ A1: '=B1', B1: '=C1', C1: '=A1', D1: '=A1+1', E1: '=IF(TRUE,1,E1)' })
    expect(['A1', 'B1', 'C1', 'D1', 'E1'].map(get)).toEqual(['#CYCLE!', '#CYCLE!', '#CYCLE!', '#CYCLE!', 1])
    expect(engine.cycles()).toHaveLength(1)
    set('C1', 5)
    engine.calculate()
    expect([get('D1'), engine.cycles()]).toEqual([6, []])
  })

  it('goes round by round where the workbook allows it', () => {
    const { workbook, set, get, engine } = sheetOf({})
    workbook.change({ calculation: { mode: 'automatic', iterate: true, maxIterations: 100, maxChange: 0.0001 } })
    // A1 is half of itself plus 1, which settles at 2, so C1 comes close to 20 and not exactly to
    // it.
    set('A1', '=B1/2+1')
    set('B1', '=A1')
    set('C1', '=A1*10')
    engine.calculate()
    expect(get('C1')).toBeCloseTo(20, 2)
  })

  it('fills as many cells as a result has, unless something stands there', () => {
    // A1 fills A1:A3. An `x` in A2 blocks that, which empties A3 and passes the error on to B1;
    // clearing A2 lets the array fill again. Once A1 is a plain 9, the filled cells are emptied,
    // and C2 doubles an empty cell to 0.
    const { set, get, engine } = sheetOf({ A1: '=SEQUENCE(3)', B1: '=SUM(A1#)', C1: '=A1:A3*2', D1: '=A1:A3' })
    expect(['A3', 'B1', 'C3', 'D3'].map(get)).toEqual([3, 6, 6, 3])
    set('A2', 'x')
    engine.calculate()
    expect(['A1', 'A3', 'B1'].map(get)).toEqual(['#SPILL!', null, '#SPILL!'])
    set('A2', null)
    engine.calculate()
    expect(['A1', 'A2', 'B1'].map(get)).toEqual([1, 2, 6])
    set('A1', 9)
    engine.calculate()
    expect(['A1', 'A2', 'C2'].map(get)).toEqual([9, null, 0])
  })

  it('calculates a chain of any length', () => {
    const { workbook, engine, get } = sheetOf({})
    const { cells } = workbook.edit(1)
    // Each cell reads the one below it, down to the empty A200001, so A1 counts the whole chain. A
    // calculation that called itself for each cell would run out of stack long before that.
    const length = 200_000
    const formula = workbook.formulas.add({ source: 'A2+1', row: 0, column: 0, kind: 'plain' })
    for (let row = 0; row < length; row++) cells.setFormula(row, 0, formula)
    workbook.dirty.addArea(1, { top: 0, left: 0, bottom: length - 1, right: 0 })
    engine.calculate()
    expect(get('A1')).toBe(length)
  })
})

it('finds in long columns what it finds cell by cell, whatever changes on the way', () => {
  const length = 400
  // Gives the keys 0 to 10 again and again, so that each has many matches spread over the column.
  const valueAt = (row: number) => (row * 37) % 11
  const formulas = [
    'COUNTIF(A$1:A1,A1)',
    'SUMIF(A$1:A$400,">"&A1,B$1:B$400)',
    'SUM(A$1:A1)',
    'AVERAGEIF(A$1:A$400,A1,B$1:B$400)',
    'MATCH(A1+0,A1:A$400,0)',
    'SUMPRODUCT((A$1:A$400=A1)*(B$1:B$400>10),B$1:B$400)',
    'SUMIFS(B$1:B$400,A$1:A$400,A1,B$1:B$400,">10")',
  ]
  const { workbook, engine, set } = sheetOf({})
  const { cells } = workbook.edit(1)
  for (let row = 0; row < length; row++) {
    cells.setValue(row, 0, valueAt(row))
    cells.setValue(row, 1, row / 10)
  }
  formulas.forEach((source, index) => {
    const formula = workbook.formulas.add({ source, row: 0, column: 2 + index, kind: 'plain' })
    for (let row = 0; row < length; row++) cells.setFormula(row, 2 + index, formula)
  })
  workbook.dirty.addArea(1, { top: 0, left: 0, bottom: length - 1, right: 1 + formulas.length })
  engine.calculate()
  // The first calculation may have left lookups of column A behind; this edit changes a key that
  // they cover.
  set('A1', 5)
  engine.calculate()
  const list = Array.from({ length }, (_, row) => ({ key: row ? valueAt(row) : 5, value: row / 10 }))
  const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0)
  for (const row of [0, 40, 399]) {
    const { key } = list[row]!
    const [above, same] = [list.filter((one) => one.key > key), list.filter((one) => one.key === key)]
    const results = formulas.map((_, index) => workbook.sheet(1)!.cells.value(row, 2 + index) as number)
    // In the order of `formulas`. MATCH gives 1 in every row, because its area begins at the row
    // whose key it looks for. The last two formulas say the same in two ways.
    const expected = [
      list.slice(0, row + 1).filter((one) => one.key === key).length,
      sum(above.map(({ value }) => value)),
      sum(list.slice(0, row + 1).map((one) => one.key)),
      sum(same.map(({ value }) => value)) / same.length,
      1,
      ...Array<number>(2).fill(sum(same.map(({ value }) => (value > 10 ? value : 0)))),
    ]
    for (const [index, value] of results.entries()) expect(value).toBeCloseTo(expected[index]!, 9)
  }
})

test.each([
  'COUNTIF(A$1:A$400,"*"&A1&"*")',
  'SUMIFS(B$1:B$400,A$1:A$400,"?"&MID(A1,2,9),C$1:C$400,"<>"&C1)',
  'COUNTIF(A$1:A$900,"<>"&A1)',
  'XMATCH(B1+0.5,B$1:B$400,-1)',
  'XMATCH(A1&"!",A$1:A$400,1,-1)',
  'MATCH(A1&"*",A2:A$400,0)',
  'SUMPRODUCT((C$1:C$400=C1)*(B$1:B$400>B1))',
  'SUMPRODUCT(--(C$1:C$400=C1),--(B1<=B$1:B$400))',
  'SUMPRODUCT((C$1:C1=C1)*(B$1:B1<=B1)*B$1:B1)',
  'SUMPRODUCT(B$1:B1,B$1:B1)',
  'SUMIFS(B$1:B1,E$1:E1,E1,C$2:C2,C1)',
  'SUMIFS(B$1:B1,C$1:C1,C1,F$1:F1,"<="&F1-2)',
  'COUNTIFS(F$1:F1,">"&F1-9,F$1:F1,"<"&F1)',
])('%s gives in hundreds of rows what it gives alone', (source) => {
  const { workbook, engine } = sheetOf({})
  const { cells } = workbook.edit(1)
  const formula = workbook.formulas.add({ source, row: 0, column: 3, kind: 'plain' })
  for (let row = 0; row < 400; row++) {
    // The texts mix capitals and small letters, and every ninth is a word whose capitals are one
    // letter longer, which upsets any search that counts letters after changing case.
    cells.setValue(row, 0, row % 9 ? `${row % 2 ? 'Item' : 'ITEM'} ${(row * 37) % 101}` : 'Straße')
    cells.setValue(row, 1, (row * 37) % 83)
    cells.setValue(row, 2, row % 4 ? 'North' : 'South')
    cells.setFormula(row, 3, formula)
    cells.setValue(row, 4, row % 3)
    cells.setValue(row, 5, Math.floor(row / 3))
  }
  workbook.dirty.addArea(1, { top: 0, left: 0, bottom: 399, right: 5 })
  engine.calculate()
  // Rows 180 and 270 are multiples of nine and hold the odd word; 1 and 398 hold ordinary items.
  for (const row of [1, 180, 270, 398]) {
    const place = { sheet: 1, row, column: 3 }
    // The source is written for the first row, so that is its base, while the result belongs to
    // `row`.
    expect(cells.value(row, 3)).toEqual(engine.evaluate(source, { ...place, row: 0 }, place))
  }
})

test.each<[what: string, cells: Record<string, Scalar>]>([
  ['whole lists', {}],
  ['a name in capitals', { A9: 'SOUTH' }],
  ['a number as text', { A1: 12, A9: '12' }],
  ['a day that is missing', { B9: null }],
  ['a day that is text', { B9: 'later' }],
  ['an amount that is text', { C9: 'none' }],
  ['an amount that is true', { C9: true }],
  ['an error', { A9: CellError.of('#N/A') }],
])('totals of %s are those of their products', (_, odd) => {
  const rows = Array.from({ length: 60 }, (_, index) => index + 1)
  const cells = rows.flatMap((row) => [
    [`A${row}`, row % 3 ? 'South' : 'North'],
    [`B${row}`, (row * 37) % 23],
    [`C${row}`, row / 4],
  ])
  // The odd cell comes last and so replaces the regular one at the same address.
  const { engine } = sheetOf({ ...Object.fromEntries(cells), ...odd })
  const place = { sheet: 1, row: 59, column: 5 }
  for (const total of ['(A$1:A60=A1)*(B$1:B60<=B5)*C$1:C60', '(A$1:A60=A1)*(4<B$1:B60)', 'C1:C60*B1:B60']) {
    // A factor of 1 can't change a total, but it gives the formula another form. Both must agree,
    // also where the odd cell turns the result into an error.
    const [known, multiplied] = [total, `1*${total}`].map((one) => engine.evaluate(`SUMPRODUCT(${one})`, place, place))
    expect(known).toEqual(multiplied)
  }
})

it('shows formulas as they were typed', () => {
  const { engine, workbook } = sheetOf({ A1: '=LET(twice,LAMBDA(n,n*2),twice(3))+sum(1,2)' })
  expect(engine.text(workbook.sheet(1)!.cells.formula(0, 0), 0, 0)).toBe('=LET(twice,LAMBDA(n,n*2),twice(3))+SUM(1,2)')
})

// Each case meets a limit in its own way. IFERROR must not catch the limit, or the formula would
// go on with "late". The second calls itself without end, the third only 60 deep but with a number
// of calls that doubles again and again. The full SEQUENCE would have 17,179,869,184 values.
// Adding up empty columns is no excess and gives 0.
describe('formulas that would never end or exhaust everything', () => {
  it.each([
    ['IFERROR(SUM(MAP(SEQUENCE(1000000),LAMBDA(a,SUM(SEQUENCE(1000))))),"late")', '#NUM!'],
    ['LET(f,LAMBDA(g,n,g(g,n+1)),f(f,1))', '#NUM!'],
    ['LET(f,LAMBDA(g,n,IF(n<2,n,g(g,n-1)+g(g,n-2))),f(f,60))', '#NUM!'],
    ['SEQUENCE(1048576,16384)', '#NUM!'],
    ['SUM(AA:XFD)', 0],
  ])('%s', (formula, expected) => {
    expect(resultOf(`=${formula}`)).toBe(expected)
  })

  // The first two have 8001 characters and are within the allowed length, so their depth is what
  // refuses them. The third has 1,000,001 and fails by length.
  it.each([`${'('.repeat(4000)}1${')'.repeat(4000)}`, `${'-'.repeat(8000)}1`, `${'1+'.repeat(500_000)}1`])(
    'are refused',
    (formula) => {
      expect(() => resultOf(`=${formula}`)).toThrow(/nested too deeply|at most 8192 characters/)
    },
  )
})

describe('formulas follow', () => {
  const place = (address: string) => ({ sheet: 1, ...parseCellAddress(address) })
  // Rows count from 0 here, so index 4 is row 5, and a `destination` is where the first moved row
  // ends up.
  const rows = { sheet: 1, axis: 'row' } as const
  it.each<[string, ReferenceChange, string]>([
    [
      'SUM(A1:A9)+$A$5',
      { type: 'insert', ...rows, intervals: [{ index: 4, count: 2, before: 0 }] },
      'SUM(A1:A11)+$A$7',
    ],
    ['SUM(A1:A9)+A5', { type: 'delete', ...rows, intervals: [{ index: 3, count: 3, before: 0 }] }, 'SUM(A1:A6)+#REF!'],
    ['A:A+3:3', { type: 'insert', ...rows, intervals: [{ index: 0, count: 1, before: 0 }] }, 'A:A+4:4'],
    ['A1+B1', { type: 'reorder', ...rows, index: 0, count: 1, destination: 2 }, 'A3+B3'],
    ['SUM(A4:A6)', { type: 'reorder', ...rows, index: 5, count: 1, destination: 10 }, 'SUM(A4:A5)'],
    ['SUM(A4:A6)', { type: 'reorder', ...rows, index: 3, count: 1, destination: 5 }, 'SUM(A4:A6)'],
    ['SUM(A4:A6)', { type: 'reorder', ...rows, index: 8, count: 2, destination: 4 }, 'SUM(A4:A8)'],
    ['SUM(D16:D19)', { type: 'reorder', ...rows, index: 22, count: 2, destination: 19 }, 'SUM(D16:D21)'],
    ['SUM(D16:D19)', { type: 'reorder', ...rows, index: 2, count: 1, destination: 18 }, 'SUM(D15:D19)'],
    ['SUM(D19)', { type: 'insert', ...rows, intervals: [{ index: 19, count: 1, before: 0 }] }, 'SUM(D19:D20)'],
    ['SUM(D9,D19)', { type: 'insert', ...rows, intervals: [{ index: 19, count: 1, before: 0 }] }, 'SUM(D9,D19)'],
    [
      'A1+B1',
      { type: 'move', source: { sheet: 1, top: 0, left: 0, bottom: 0, right: 0 }, target: place('B1') },
      'B1+#REF!',
    ],
    ['Sheet1!A1', { type: 'renameSheet', from: 'sheet1', to: 'My sheet' }, "'My sheet'!A1"],
    ['Sheet1!A1+1', { type: 'deleteSheet', name: 'Sheet1' }, '#REF!+1'],
    ['Rate*2', { type: 'renameName', from: 'rate', to: 'Price' }, 'Price*2'],
    ['[1]Data!A1+[2]Data!A1+[3]Data!$A:$B', { type: 'deleteLink', number: 2 }, '[1]Data!A1+#REF!+[2]Data!$A:$B'],
  ])('%s after %o', (source, change, expected) => {
    // The formula stands in D20, which matters for sums right above it: a row that is added at
    // index 19 joins `SUM(D19)`, but not `SUM(D9,D19)`, which isn't one list.
    const { engine } = sheetOf({})
    expect(engine.adjustSource(source, place('D20'), change).formula).toBe(expected)
  })
})
