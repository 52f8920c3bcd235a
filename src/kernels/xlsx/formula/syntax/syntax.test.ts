/*
 * Checks parsing, the faults it raises, and the rewriting of formula texts. Parsed trees are
 * flattened by `brief` into one-line strings, so each case is a text beside its expected shape.
 * The rewriting cases compare texts directly, and the stored form is also turned back into the
 * shown one, so both directions have to agree.
 */
import { describe, expect, it } from 'vitest'
import type { Expression } from './expression'
import { parseFormula } from './parse'
import { formulaForFile, formulaForPeople, translateFormula } from './rewrite'

/** An expression in a short form: operators before their operands. */
function brief(one: Expression): string {
  switch (one.type) {
    case 'constant':
      // Text keeps its JSON quotes, with inner ones escaped, while an object prints through its
      // own string form without quotes.
      return JSON.stringify(one.value) === '{}'
        ? String(one.value)
        : typeof one.value === 'object'
          ? String(one.value)
          : JSON.stringify(one.value)
    case 'missing':
      return '_'
    case 'array':
      // Elements are joined as plain strings, so the text "x" loses its quotes here and TRUE
      // becomes `true`.
      return `{${one.rows.map((row) => row.join(',')).join(';')}}`
    case 'area': {
      // Fixed sides are places counted from 0, the others distances from the formula's cell; the
      // short form doesn't mark which is which.
      const { top, left, bottom, right } = one.area
      const { book = '', sheet = '', lastSheet = '' } = one.span ?? {}
      return `${book}${sheet}${lastSheet}[${top},${left},${bottom},${right}]`
    }
    case 'table':
      // Columns that are absent drop out, so `T[#Totals]` gives `T<totals>`.
      return `${one.part.table}<${[...one.part.rows, one.part.firstColumn, one.part.lastColumn].filter(Boolean).join('|')}>`
    case 'name':
      return one.name
    case 'binary':
      return `(${one.operator} ${brief(one.left)} ${brief(one.right)})`
    case 'range':
    case 'intersection':
    case 'union':
      return `(${one.type} ${brief(one.left)} ${brief(one.right)})`
    case 'call':
      return `${one.name}(${one.arguments.map(brief).join(' ')})`
    case 'invoke':
      return `${brief(one.callee)}!(${one.arguments.map(brief).join(' ')})`
    // What remains has a single operand: negate, percent, single and spill in the cases below.
    default:
      return `(${one.type} ${brief(one.operand)})`
  }
}

it.each([
  ['-2^2', '(^ (negate 2) 2)'],
  ['2^3^2%', '(^ (^ 2 3) (percent 2))'],
  ['1+2*3-4&"a""b"=5', '(= (& (- (+ 1 (* 2 3)) 4) "a\\"b") 5)'],
  ['2*-A1', '(* 2 (negate [-4,-2,-4,-2]))'],
  ['$B$3:C4', '[2,1,-1,0]'],
  ['C4:$B$3', '[2,1,-1,0]'],
  ['A:A', '[0,-2,1048575,-2]'],
  ['2:$3', '[-3,0,2,16383]'],
  ["'It''s'!A1+Jan:Mar!A1", "(+ It's[-4,-2,-4,-2] JanMar[-4,-2,-4,-2])"],
  ['[1]Sheet1!A1', '1Sheet1[-4,-2,-4,-2]'],
  ['A1:INDEX(B:B,2)', '(range [-4,-2,-4,-2] INDEX([0,-1,1048575,-1] 2))'],
  ['SUM(A1:B2 B2:C3,(A1,B1))', 'SUM((intersection [-4,-2,-3,-1] [-3,-1,-2,0]) (union [-4,-2,-4,-2] [-4,-1,-4,-1]))'],
  ['IF(A1,,{1,-2;"x",TRUE})', 'IF([-4,-2,-4,-2] _ {1,-2;x,true})'],
  ['LOG10(1)+Tax.Rate+_xlfn.XLOOKUP(1;2;3)', '(+ (+ LOG10(1) Tax.Rate) XLOOKUP(1 2 3))'],
  ["Sales[[#This Row],[A]:[B]]+[@[Net '[x']]]+T[#Totals]", '(+ (+ Sales<thisRow|A|B> <thisRow|Net [x]>) T<totals>)'],
  [
    '_xlfn.SINGLE(A1)+_xlfn.ANCHORARRAY(A1)+@A1+A1#',
    '(+ (+ (+ (single [-4,-2,-4,-2]) (spill [-4,-2,-4,-2])) (single [-4,-2,-4,-2])) (spill [-4,-2,-4,-2]))',
  ],
  ['LAMBDA(x,x+1)(2)', 'LAMBDA(x (+ x 1))!(2)'],
  ['#DIV/0!+Sheet1!#REF!', '(+ #DIV/0! #REF!)'],
])('reads %s', (text, expected) => {
  // The formula stands in row 4, column 2, which is C5. A1 is therefore [-4,-2,-4,-2], and
  // `$B$3:C4` has 2 and 1 for its fixed corner but 3-4=-1 and 2-2=0 for the other.
  expect(brief(parseFormula(text, 4, 2))).toBe(expected)
})

// The number is the index in the text where the fault is reported: the text's length for `1+`, the
// open parenthesis for `SUM(1,2`, the second operand for `1 2`.
it.each([
  ['1+', 'ends too early', 2],
  ['SUM(1,2', 'never closed', 3],
  ['1 2', 'operator is missing', 2],
  ['{1,2;3}', 'different lengths', 0],
  ['A1+§', 'Unexpected character', 3],
  ['('.repeat(600), 'nested too deeply', 500],
])('refuses %s', (text, message, position) => {
  expect(() => parseFormula(text, 0, 0)).toThrow(
    expect.objectContaining({ message: expect.stringContaining(message), position }),
  )
})

describe('texts', () => {
  it('move to other cells', () => {
    // Two rows down and one column right: A$1 only changes its column, B:B ignores the rows, 3:3
    // ignores the columns, and the blanks stay.
    expect(translateFormula('A1 + $A1 + A$1 + $A$1 + SUM( Sheet1!B:B , 3:3 )', 2, 1)).toBe(
      'B3 + $A3 + B$1 + $A$1 + SUM( Sheet1!C:C , 5:5 )',
    )
    // One row up takes A1 to row -1, off the sheet, while B2 still has somewhere to go.
    expect(translateFormula('A1+B2', -1, 0)).toBe('#REF!+B1')
  })

  // First in the list, so files call this workbook [1].
  const links = [{ id: '1', name: 'Old prices.xlsx', target: '', sheetNames: [], cachedValues: {} }]
  it.each([
    ['XLOOKUP(A1;B:B;C:C)', '_xlfn.XLOOKUP(A1,B:B,C:C)'],
    ['sum(a1, {1,2;3,4})', 'SUM(A1, {1,2;3,4})'],
    ['LET(x,A1,x*2)', '_xlfn.LET(_xlpm.x,A1,_xlpm.x*2)'],
    ['[@Amount]*2', 'Sales[[#This Row],[Amount]]*2'],
    ['SUM(A1#)+@B:B', 'SUM(_xlfn.ANCHORARRAY(A1))+_xlfn.SINGLE(B:B)'],
    ["'[Old prices.xlsx]A'!B1", '[1]A!B1'],
    ['SORT(A1:A3)', '_xlfn._xlws.SORT(A1:A3)'],
    ['ROWS(Sales)', 'ROWS(Sales[])'],
    ["rate*'may 27'!a1*'may 27:june'!a1", "Rate*'May 27'!A1*'May 27:June'!A1"],
  ])('%s is stored as %s and shown as typed', (typed, stored) => {
    const isTable = (name: string) => name === 'Sales'
    // Compares with lower-case letters only, which is how the last case types these names.
    const given = (name: string) => ['Rate', 'May 27', 'June'].find((one) => one.toLowerCase() === name)
    const names = { isTable, definedName: given, sheetName: given }
    const file = formulaForFile(typed, { links, table: 'Sales', takesSingles: false, ...names })
    expect(file).toBe(stored)
    // Looks for "A1;" rather than any semicolon, because the one in `{1,2;3,4}` divides rows and
    // says nothing about the separator.
    const shown = formulaForPeople(file, { separator: typed.includes('A1;') ? ';' : ',', links })
    expect(shown.toLowerCase()).toBe(typed.toLowerCase().replace('[@', 'sales[@'))
  })

  it('quotes names of sheets that look like cells', () => {
    // Q1 and Q4 could be cells and get quotes, a span getting one pair around both names; May has
    // no row number and needs none.
    expect(formulaForFile('SUM(Q1:Q4!B4)+Q1!B5+May!B5', { links: [], takesSingles: false })).toBe(
      "SUM('Q1:Q4'!B4)+'Q1'!B5+May!B5",
    )
  })
})
