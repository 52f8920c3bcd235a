/*
 * Runs what-if analyses and the solver through actions on small workbooks, and checks the cell
 * values, styles and stored models that come out. Each case builds a workbook with `workbookOf`,
 * sends actions with `change`, then reads back calculated values with `valuesOf` or contents with
 * `cellsOf`. Several cases insert or delete rows and columns afterwards, since tables, scenarios
 * and solver models hold addresses that must move along. Failing searches are checked for their
 * message and for leaving the workbook as it was.
 */
import type { SolverModel, SpreadsheetAction } from '@/spreadsheet/session/model'
import { describe, expect, test } from 'vitest'
import { type Cells, cellsOf, change, valuesOf, workbookOf } from '../workbook.fixture'

const sheet = 'sheet-1'

// Each case gives the cells, the target for B1 and the A1 that must come out: 3*3+1 is 10, and
// 3^3-3 is 24. The IF case gives 0 for every input below 100, so near the start there is no slope
// to follow, and the search has to look farther away until it has inputs on both sides of 150.
test.each<[string, Cells, number, number]>([
  ['a line', { A1: 0, B1: '=3*A1+1' }, 10, 3],
  ['a curve', { A1: 1, B1: '=A1^3-A1' }, 24, 3],
  ['a rate of interest', { A1: 0.05, B1: '=PMT(A1/12,360,-100000)' }, 500, 0.04384],
  ['a step before the target', { A1: 0, B1: '=IF(A1<100,0,A1)' }, 150, 150],
])('goal seek finds %s', (_, cells, targetValue, expected) => {
  const workbook = workbookOf(cells)
  const options = { sheet, setCell: 'B1', targetValue, changingCell: 'A1' }
  const { result } = change(workbook, { type: 'whatIf.goalSeek', options })
  expect(valuesOf(workbook).A1).toBeCloseTo(expected, 4)
  // The effect reports what the formula gives for the found input, so it is compared with the
  // target rather than with A1.
  expect(result.effects[0]!.result!.result).toBeCloseTo(targetValue, 6)
})

test('a goal that can’t be reached changes nothing', () => {
  const workbook = workbookOf({ A1: 3, B1: '=A1^2' })
  const options = { sheet, setCell: 'B1', targetValue: -1, changingCell: 'A1' }
  // No square is -1, so the search has to give up. The inputs it tried on the way must be gone
  // afterwards, hence the check that A1 is 3 and B1 is 9 again.
  expect(() => change(workbook, { type: 'whatIf.goalSeek', options })).toThrow('No value was found')
  expect(valuesOf(workbook)).toEqual({ A1: 3, B1: 9 })
})

describe('data tables', () => {
  // C1 becomes the corner: it shows the formula, the row values go to D1:E1, the column values to
  // C2:C3, and the results fill D2:E3. Each result is A3 calculated with the value above it in A1
  // and the value left of it in A2.
  const both: SpreadsheetAction = {
    type: 'whatIf.dataTable.create',
    options: {
      sheet,
      formulaCell: 'A3',
      destination: 'C1',
      rowInputCell: 'A1',
      rowValues: [1, 2],
      columnInputCell: 'A2',
      columnValues: [10, 20],
    },
  }

  test('show a formula for two series of values, and calculate on', () => {
    const workbook = workbookOf({ A1: 5, A2: 6, A3: '=A1*A2+B1', B1: 0 })
    change(workbook, both)
    // E3 takes 2 from E1 and 20 from C3, so 2*20+0 gives 40, while A1 itself still holds 5.
    expect(valuesOf(workbook)).toMatchObject({ A1: 5, A3: 30, C1: 30, D2: 10, E2: 20, D3: 20, E3: 40 })
    // B1 is no input of the table, yet the formula reads it, so every result must rise by 1.
    change(workbook, { type: 'cell.set', sheet, address: 'B1', cell: { value: 1 } })
    expect(valuesOf(workbook)).toMatchObject({ D2: 11, E3: 41 })
    // The two new rows push the inputs to A3 and A4, B1 to B3 and the results to D4:E5. The table
    // must follow, or the next change to B3 would not give 1*10+2 in D4.
    change(workbook, { type: 'row.insert', sheet, index: 0, count: 2 })
    change(workbook, { type: 'cell.set', sheet, address: 'B3', cell: { value: 2 } })
    expect(valuesOf(workbook)).toMatchObject({ D4: 12, E5: 42 })
  })

  test('show their numbers as the cells do that they read', () => {
    const workbook = workbookOf({ A1: 5, A2: 6, A3: '=A1*A2' })
    const show = (address: string, numberFormat: string) =>
      change(workbook, { type: 'cell.set', sheet, address, cell: { style: { numberFormat } } })
    show('A2', '0%')
    show('A3', '0.00')
    change(workbook, both)
    const { cells } = workbook.introduce().model.worksheets[0]!
    // The row value D1 takes the format of its input A1, which has none; C2 takes the percent
    // format of A2; the corner and the results take that of the formula.
    expect(['D1', 'C2', 'C1', 'E3'].map((one) => cells[one]!.style?.numberFormat)).toEqual([
      undefined,
      '0%',
      '0.00',
      '0.00',
    ])
  })

  // With a single input the formula doesn't stand in the corner: it is left of the results in C2
  // for a row, and above them in D1 for a column. It shows 10 there, from the real A1 of 5.
  test.each([
    ['row', { rowInputCell: 'A1', rowValues: [1, 2, 3] }, { C2: 10, D2: 2, E2: 4, F2: 6 }],
    ['column', { columnInputCell: 'A1', columnValues: [1, 2, 3] }, { D1: 10, D2: 2, D3: 4, D4: 6 }],
  ])('stand along a %s with one input', (_, inputs, expected) => {
    const workbook = workbookOf({ A1: 5, B1: '=A1*2' })
    change(workbook, {
      type: 'whatIf.dataTable.create',
      options: { sheet, formulaCell: 'B1', destination: 'C1', ...inputs },
    })
    expect(valuesOf(workbook)).toMatchObject(expected)
  })
})

test('a scenario writes its values to the cells that they were for', () => {
  const workbook = workbookOf({ A1: 1, B1: '=A1*2' })
  // The address has dollar signs and a small letter, and the scenario is later applied as `high`:
  // neither spelling may matter.
  change(workbook, { type: 'whatIf.scenario.create', sheet, name: 'High', values: { $a$1: 9 } })
  change(workbook, { type: 'whatIf.scenario.apply', sheet, scenario: 'high' })
  expect(cellsOf(workbook)).toEqual({ A1: 9, B1: '=A1*2' })
  // After the new row the scenario has to write to A2. The 3 is put there first, so that the 9 can
  // only come from applying it again.
  change(workbook, { type: 'row.insert', sheet, index: 0, count: 1 })
  change(workbook, { type: 'cell.set', sheet, address: 'A2', cell: { value: 3 } })
  change(workbook, { type: 'whatIf.scenario.apply', sheet, scenario: 'high' })
  expect(cellsOf(workbook)).toEqual({ A2: 9, B2: '=A2*2' })
  change(workbook, { type: 'whatIf.scenario.delete', sheet, scenario: 'High' })
  // Deleting the last scenario removes the whole property and leaves no empty list behind.
  expect(workbook.introduce().model.worksheets[0]!.scenarios).toBeUndefined()
})

describe('the solver', () => {
  // Gives two actions, one that stores the model and one that solves it by its id. `fields`
  // replaces any of the defaults.
  const model = (fields: Partial<SolverModel>): SpreadsheetAction[] => [
    {
      type: 'solver.model.set',
      model: {
        id: 'm',
        sheet,
        objectiveCell: 'C1',
        objective: 'max',
        changingCells: ['A1:B1'],
        constraints: [],
        ...fields,
      },
    },
    { type: 'solver.solve', model: 'm' },
  ]

  // The expected pairs are A1 and B1. Without whole numbers the second model would end at 3 and
  // 1.5 with 21; the best whole pair is 4 and 0 with 20. In the curved model the free minimum 1
  // and 2.5 exceeds the limit by 1, and the nearest allowed point takes 0.5 off each.
  test.each<[string, Cells, Partial<SolverModel>, readonly [number, number]]>([
    [
      'a linear model',
      { C1: '=3*A1+5*B1', C2: '=A1', C3: '=2*B1', C4: '=3*A1+2*B1' },
      {
        nonNegative: true,
        constraints: [
          { cell: 'C2', operator: '<=', value: 4 },
          { cell: 'C3', operator: '<=', value: 12 },
          { cell: 'C4', operator: '<=', value: 18 },
        ],
      },
      [2, 6],
    ],
    [
      'whole numbers',
      { C1: '=5*A1+4*B1', C2: '=6*A1+4*B1', C3: '=A1+2*B1', D2: 24, D3: 6 },
      {
        nonNegative: true,
        constraints: [
          { cell: 'C2:C3', operator: '<=', value: 'D2:D3' },
          { cell: 'A1:B1', operator: 'int' },
        ],
      },
      [4, 0],
    ],
    [
      'a curved model',
      { A1: 0, B1: 0, C1: '=(A1-1)^2+(B1-2.5)^2', C2: '=A1+B1' },
      { objective: 'min', constraints: [{ cell: 'C2', operator: '<=', value: 2.5 }] },
      [0.5, 2],
    ],
  ])('solves %s', (_, cells, fields, expected) => {
    const workbook = workbookOf(cells)
    change(workbook, ...model(fields))
    const { A1, B1 } = valuesOf(workbook)
    expect([A1 ?? 0, B1 ?? 0].map((value) => Number(Number(value).toFixed(3)))).toEqual(expected)
  })

  test.each([
    [
      'No values meet all constraints',
      [
        { cell: 'A1', operator: '<=', value: 1 },
        { cell: 'A1', operator: '>=', value: 2 },
      ],
    ],
    ['The objective has no limit', []],
  ] as const)('says: %s', (message, constraints) => {
    const workbook = workbookOf({ A1: 1, B1: 1, C1: '=A1+B1' })
    expect(() => change(workbook, ...model({ constraints }))).toThrow(message)
    // Storing and solving go in one change, so when solving fails the model must not stay either.
    expect(workbook.introduce().model.solverModels).toBeUndefined()
  })

  test('follows its cells', () => {
    const workbook = workbookOf({ A1: 1, B1: 1, D1: 4, C1: '=A1+B1' })
    change(workbook, ...model({ constraints: [{ cell: 'A1:B1', operator: '<=', value: 'D1' }] }))
    change(workbook, { type: 'row.insert', sheet, index: 0, count: 2 })
    expect(workbook.introduce().model.solverModels).toMatchObject([
      { objectiveCell: 'C3', changingCells: ['A3:B3'], constraints: [{ cell: 'A3:B3', value: 'D3' }] },
    ])
    // Index 2 is column C, which holds the objective. A model without its objective cell is
    // dropped, and here an empty list remains.
    change(workbook, { type: 'column.delete', sheet, index: 2, count: 1 })
    expect(workbook.introduce().model.solverModels).toEqual([])
  })

  test('works in slices, and what it found is only written', () => {
    const workbook = workbookOf({ A1: 0, C1: '=(A1-3)^2' })
    const actions = model({ objective: 'min', changingCells: 'A1' })
    let step = workbook.analyse(actions, 0)
    // The same actions are passed each time and the search goes on where it paused. The limit on
    // the count keeps a search that doesn't end from hanging the test.
    for (let count = 0; !step.done && count < 10_000; count++) step = workbook.analyse(actions, 0)
    // The search is finished here, but the workbook must still show the old value until the
    // actions it gave are applied.
    expect(valuesOf(workbook).A1).toBe(0)
    change(workbook, ...step.actions!)
    expect(valuesOf(workbook).A1).toBeCloseTo(3, 4)
  })
})

test('formulas about the results of a data table are right beside another data table', () => {
  // Both sums include the formula cell above their results: F1 is 20+10+20+30, and F9 is
  // 20+40+50+60.
  const workbook = workbookOf({ A1: 2, B1: '=A1*10', F1: '=SUM(E3:E6)', F9: '=SUM(E11:E14)' })
  const create = (destination: string, columnValues: number[]) =>
    change(workbook, {
      type: 'whatIf.dataTable.create',
      options: { sheet, formulaCell: 'B1', destination, columnInputCell: 'A1', columnValues },
    })
  create('D3', [1, 2, 3])
  create('D11', [4, 5, 6])
  expect(valuesOf(workbook)).toMatchObject({ F1: 80, F9: 170 })
  // Both tables have to be calculated again in one go. The trials for one must not leave the sum
  // over the other with old or tried values: 200+600 and 200+1500.
  change(workbook, { type: 'cell.set', sheet, address: 'B1', cell: { formula: '=A1*100' } })
  expect(valuesOf(workbook)).toMatchObject({ F1: 800, F9: 1700 })
})
