/*
 * Checks worksheet functions from formula text to stored result, by running each formula through
 * the real engine in a workbook of its own. The helper fills in the price list, places the formula
 * away from it, calculates and reads back what the cell or its spilled area holds. One table pairs
 * formulas with expected results, grouped by subject, and a second one lists formulas that must be
 * refused with an exception.
 */
import { expect, it } from 'vitest'
import { parseCellAddress } from '@/spreadsheet/session/model'
import { type Scalar, Workbook } from '../../store'
import { createFormulaEngine } from '../engine'

/** A small price list that the examples look into; column G has a repeated name and a gap. */
const CELLS: Record<string, Scalar> = {
  A1: 'Name',
  B1: 'Price',
  C1: 'Kind',
  A2: 'Apple',
  B2: 3,
  C2: 'fruit',
  A3: 'Beet',
  B3: 1.5,
  C3: 'root',
  A4: 'Cherry',
  B4: 8,
  C4: 'fruit',
  A5: 'Dill',
  B5: 2,
  C5: 'herb',
  A6: 'Endive',
  B6: 2,
  C6: null,
  D2: 1,
  D4: 3,
  D5: 5,
}

/**
 * Gives a single value for a one-cell result and a flat list for a larger area. The steps depend
 * on their order: cells and formula must be in place and marked dirty before the engine
 * calculates, and only then is the result read.
 */
function resultOf(formula: string): Scalar | string | (Scalar | string)[] {
  const workbook = new Workbook()
  workbook.change({ sheets: [workbook.createSheet(1, 'Sheet1')] })
  // A fixed clock and seed keep results the same on every run. Months count from 0 in Date.UTC, so
  // this is noon on 29 February 2024, the day that the TODAY example expects.
  workbook.clock = { now: 0, localNow: Date.UTC(2024, 1, 29, 12), randomSeed: 1 }
  const engine = createFormulaEngine(workbook)
  const { cells } = workbook.edit(1)
  // D3 and D6 are not in the list and are never set, while C6 is set to null; the examples on
  // blanks and gaps rest on these.
  for (const [address, value] of Object.entries(CELLS)) {
    const { row, column } = parseCellAddress(address)
    cells.setValue(row, column, value)
  }
  // Rows and columns count from 0, so the formula stands in J10. That is why R4C[-8] in the
  // INDIRECT example reaches column B, and why the price list is never overwritten by a spill,
  // which grows down and to the right.
  const place = { sheet: 1, row: 9, column: 9 }
  const { source, kind } = engine.read(formula, place)
  cells.setFormula(9, 9, workbook.formulas.add({ source, row: 9, column: 9, kind }))
  // Covers A1 to J10, the data as well as the formula's own cell.
  workbook.dirty.addArea(1, { top: 0, left: 0, bottom: 9, right: 9 })
  engine.calculate()
  // Errors are objects and become their text, such as #REF!, so that the table can hold plain
  // strings. The check for a truthy value keeps null, which is also of type object, from turning
  // into the text "null".
  const shown = (value: Scalar) => (typeof value === 'object' && value ? String(value) : value)
  const sheet = workbook.sheet(1)!
  // The workbook holds a single formula, so the first area, if there is one, belongs to it.
  const [area] = sheet.arrays.values()
  if (!area || (area.top === area.bottom && area.left === area.right)) return shown(sheet.cells.value(9, 9))
  const values: (Scalar | string)[] = []
  // Reads row by row, so the shape is lost: TRANSPOSE({1,2;3,4}) yields 1, 3, 2, 4, and a column
  // of two looks the same as a row of two.
  for (let row = area.top; row <= area.bottom; row++) {
    for (let column = area.left; column <= area.right; column++) values.push(shown(sheet.cells.value(row, column)))
  }
  return values
}

// Many rows pin down an edge case. LOOKUP(2,1/(C2:C6="fruit"),A2:A6) divides to 1 for Apple and
// Cherry and to errors elsewhere; as 2 is not found, the last 1 wins. SUMIF with only B2 to sum
// stretches it to the size of the criteria range, giving 3 + 8 = 11. DATE(2024,14,31) runs on to
// February 2025 and from there to 3 March. Serial 60 shows as 29 February because the 1900 date
// system counts that day.
it.each<[string, Scalar | (Scalar | string)[]]>([
  // Looking up
  ['=VLOOKUP("beet",A2:C6,2,FALSE)', 1.5],
  ['=VLOOKUP("C*",A2:C6,3,0)', 'fruit'],
  ['=VLOOKUP("Cz",A2:B6,2)', 8],
  ['=VLOOKUP("x",A2:C6,4,0)', '#REF!'],
  ['=IFNA(VLOOKUP("x",#REF!,1,0),0)', '#REF!'],
  ['=XLOOKUP("x",A2:A6,#REF!,0)', '#REF!'],
  ['=IFNA(MATCH("x",#REF!,0),0)', '#REF!'],
  ['=HLOOKUP("Price",A1:C6,3,0)', 1.5],
  ['=INDEX(A2:C6,MATCH(8,B2:B6,0),3)', 'fruit'],
  ['=SUM(INDEX(B2:B6,0))', 16.5],
  ['=LOOKUP(2,1/(C2:C6="fruit"),A2:A6)', 'Cherry'],
  ['=XLOOKUP("Fig",A2:A6,B2:B6,"none")', 'none'],
  ['=XLOOKUP(7,B2:B6,A2:A6,,1)', 'Cherry'],
  ['=XLOOKUP(2,B2:B6,A2:A6,,0,-1)', 'Endive'],
  ['=XLOOKUP({1,2,5},D2:D5,ROW(D2:D5),,1,2)', [2, 4, 5]],
  ['=XLOOKUP({2,4,0.5},D2:D6,ROW(D2:D6),"none",-1,2)', [2, 4, 'none']],
  ['=XLOOKUP("Beet",A2:A6,B2:C6)', [1.5, 'root']],
  ['=MATCH(2.5,{1,2,3})', 2],
  ['=MATCH(2.5,{3,2,1},-1)', 1],
  ['=SUM(OFFSET(B1,1,0,2))', 4.5],
  ['=SUM(OFFSET(A1:B3,0,0,,2),OFFSET(B2:B4,1,0,2,))', 14],
  ['=INDIRECT("B"&2+2)', 8],
  ['=INDIRECT("R4C[-8]",FALSE)', 8],
  ['=ADDRESS(3,28,2,TRUE,"My sheet")', "'My sheet'!AB$3"],
  // Conditions
  ['=COUNTIF(C2:C6,"fruit")', 2],
  ['=COUNTIF(B2:B6,">=2")', 4],
  ['=COUNTIF(C2:C6,"")', 1],
  ['=COUNTIF(C2:C6,"<>fruit")', 3],
  ['=COUNTIF(A:A,"?ill")', 1],
  ['=SUMIF(C2:C6,"fruit",B2)', 11],
  ['=SUMIFS(B2:B6,C2:C6,"fruit",B2:B6,"<5")', 3],
  ['=SUMIFS(B2:B5,C2:C6,"fruit")', '#VALUE!'],
  ['=AVERAGEIF(B2:B6,">100")', '#DIV/0!'],
  ['=MAXIFS(B2:B6,C2:C6,"<>fruit")', 2],
  ['=COUNTIF({"2","02",2,"x"},2)', 3],
  ['=COUNTIFS(B2:B6,"<="&C6)&COUNTIF(C2:C6,">="&C6)', '00'],
  // Arrays
  ['=FILTER(A2:A6,B2:B6=2)', ['Dill', 'Endive']],
  ['=FILTER(A2:A6,B2:B6=99)', '#CALC!'],
  ['=SORT(B2:B6,1,-1)', [8, 3, 2, 2, 1.5]],
  ['=SORTBY(A2:A4,B2:B4)', ['Beet', 'Apple', 'Cherry']],
  ['=UNIQUE(B2:B6)', [3, 1.5, 8, 2]],
  ['=TAKE(A2:A6,-2)', ['Dill', 'Endive']],
  ['=TOROW({1,2;3,4})', [1, 2, 3, 4]],
  ['=HSTACK({1;2},3)', [1, 3, 2, '#N/A']],
  ['=MAP({1,2},LAMBDA(x,x*10))', [10, 20]],
  ['=REDUCE(0,B2:B6,LAMBDA(a,b,a+b))', 16.5],
  ['=BYROW({1,2;3,4},SUM)', [3, 7]],
  ['=REDUCE(0,B2:B6,max)', 8],
  ['=TRANSPOSE({1,2;3,4})', [1, 3, 2, 4]],
  ['=SUMPRODUCT((C2:C6="fruit")*B2:B6)', 11],
  // Forecasts
  ['=ROUND(FORECAST.ETS(9,{3,5,7,9,11,13},{1,2,3,4,5,6}),6)', 19],
  ['=FORECAST.ETS.SEASONALITY({1,5,9,2,6,10,3,7,11,4,8,12},{1,2,3,4,5,6,7,8,9,10,11,12})', 3],
  ['=FORECAST.ETS.SEASONALITY(SEQUENCE(48)*2+20*SIN(SEQUENCE(48)*PI()/6)+MOD(SEQUENCE(48)*7,5),SEQUENCE(48))', 12],
  ['=ROUND(FORECAST.ETS(14,{1,5,9,2,6,10,3,7,11,4,8,12},{1,2,3,4,5,6,7,8,9,10,11,12}),4)', 9],
  ['=FORECAST.ETS.STAT({3,5,7},{10,20,30},8)', 10],
  // Texts
  ['=TEXT(1234.5,"#,##0.00")', '1,234.50'],
  ['=TEXT(DATE(2024,2,29),"yyyy-mm-dd")', '2024-02-29'],
  ['=SUBSTITUTE("a-b-c","-","+",2)', 'a-b+c'],
  ['=SEARCH("B?","xxabc")', 4],
  ['=MID("spreadsheet",7,99)', 'sheet'],
  ['=PROPER("o\'neil AND sons")', "O'Neil And Sons"],
  ['=TRIM("  a   b ")', 'a b'],
  ['=TEXTJOIN(", ",TRUE,C2:C6,"")', 'fruit, root, fruit, herb'],
  ['=TEXTBEFORE("a.b.c",".",-1)', 'a.b'],
  ['=TEXTSPLIT("a,b;c",",",";")', ['a', 'b', 'c', '#N/A']],
  ['=TEXTSPLIT("abc","")', '#VALUE!'],
  ['=VALUE("12.5%")', 0.125],
  ['=MATCH(2.8%,{0.01,0.028},0)', 2],
  ['=MATCH(NUMBERVALUE("2.8%"),{0.01,0.028},0)', 2],
  ['=NUMBERVALUE("(2.5)")', -2.5],
  ['=LEFT(TRUE,2)&1/4', 'TR0.25'],
  // Dates
  ['=DATE(2024,14,31)', 45719],
  ['=DATE(1900,1,22222)', 22222],
  ['=ISOWEEKNUM(1)', 52],
  ['=EDATE(DATE(2024,1,31),1)=DATE(2024,2,29)', true],
  ['=DAY(EOMONTH(DATE(2023,1,15),1))', 28],
  ['=WEEKDAY(DATE(2024,2,29),2)', 4],
  ['=WEEKNUM(DATE(2024,12,30),21)', 1],
  ['=DATEDIF(DATE(2020,2,29),DATE(2024,2,28),"y")', 3],
  ['=NETWORKDAYS(DATE(2024,2,26),DATE(2024,3,8),DATE(2024,3,1))', 9],
  ['=WORKDAY(DATE(2024,2,29),2)=DATE(2024,3,4)', true],
  ['=YEARFRAC(DATE(2024,1,1),DATE(2024,7,1))', 0.5],
  ['=TODAY()=DATE(2024,2,29)', true],
  ['=DAY(60)&"."&MONTH(60)', '29.2'],
  ['=HOUR("6:45 PM")', 18],
  // Numbers
  ['=CONVERT(1,"MK","K")', 1_000_000],
  ['=CONVERT(72,"Pica","in")&CONVERT(1,"Mmph","mph")', '11000000'],
  ['=CONVERT(1,"kTorr","Pa")', '#N/A'],
  ['=PMT(-1,12,100)', '#NUM!'],
  ['=PV(-1.5,12,100)', '#NUM!'],
  ['=BIN2HEX("1111111111",-1)', '#NUM!'],
  ['=DEC2BIN(TRUE)', '#VALUE!'],
  ['=SUMX2MY2(A2:A4,C2:C4)', '#DIV/0!'],
  ['=IMPRODUCT("2+i",C6)', '0'],
  ['=DEVSQ(A2:A4)', '#NUM!'],
  ['=TYPE(A1:B2)', 64],
  ['=MOD(-3,2)', 1],
  ['=MOD(5.3,0.1)', 0],
  ['=MEDIAN(B2:B6)', 2],
  ['=LARGE(B2:B6,2)', 3],
  ['=RANK(2,B2:B6)', 3],
  ['=PERCENTILE(B2:B6,0.25)', 2],
  ['=ROUND(STDEV(B2:B6),4)', 2.6833],
  ['=SUBTOTAL(9,B1:B6)', 16.5],
  ['=AGGREGATE(14,6,B2:B6/(C2:C6="fruit"),2)', 3],
  ['=AGGREGATE(12,4,B2:B6/D2:D6)', '#DIV/0!'],
  ['=SUM(0.1,0.2,0.3)', 0.6],
  ['=SUM(0.1,0.3,-0.4)', 0],
  ['=COUNTA(C1:C6)+COUNTBLANK(C1:C6)', 6],
  ['=SUMIF(#REF!,"a",B2:B4)', '#REF!'],
  ['=SUMIFS(B2:B4,Gone!A2:A4,"a")', '#REF!'],
  ['=COUNTIF(#REF!,"a")', '#REF!'],
  ['=MAXIFS(#REF!,B2:B4,1)', '#REF!'],
  ['=COUNTBLANK(#REF!)', '#REF!'],
  ['=AND(B2>1,B3>1)&XOR(TRUE,TRUE)', 'TRUEFALSE'],
  ['=ISERROR(1/0)&ISNA(NA())&ISBLANK(C6)', 'TRUETRUETRUE'],
  ['=IF(B2:B4>2,"much","little")', ['much', 'little', 'much']],
  ['=SWITCH(2,1,"a",2,"b")&IFS(FALSE,1,TRUE,2)', 'b2'],
])('%s gives %j', (formula, expected) => {
  // Compares by content, which the lists need, and tells the number 2 from the text "2".
  expect(resultOf(formula)).toEqual(expected)
})

// A wrong number of arguments or an unclosed bracket must throw, unlike a failed calculation,
// which leaves an error value in the cell.
it.each(['=ROUND(1)', '=PI(1)', '=SUM(1,2'])('refuses %s', (formula) => {
  // The call is wrapped in a function so that expect can catch what it throws.
  expect(() => resultOf(formula)).toThrow()
})
