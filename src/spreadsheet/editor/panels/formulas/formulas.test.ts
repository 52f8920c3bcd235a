/*
 * Checks how labels become names, when a name counts as occupied, which actions a changed name
 * needs and how functions are searched. The helpers are called directly on small hand-made cells
 * and lists, while the searches run on the real function catalog.
 */
import { expect, test } from 'vitest'
import { functionCatalog, parseRangeAddress } from '../../../session'
import { cellRecords } from '../../../session/session.fixture'
import { chineseDescriptions } from '../../formula/function-descriptions'
import { nameChange } from './change-name'
import { filterFunctionCatalog } from './function-search'
import { definedNameOf, isTaken, namesFromSelection } from './names-from-selection'

/**
 * B1 and C1 differ only in case, so of these two columns only B gets the name.
 */
const cells = cellRecords({ B1: 'Sales', C1: 'SALES', D1: 'Net cost', A2: 'Oslo', B2: 1, C2: 2, D2: 3, B3: 4 })
const none = { top: false, left: false, bottom: false, right: false }

// B1:B100 covers all 100 rows of the sheet, so its formula runs on to row 1048576. In the last
// case the four edges use up both rows, which leaves nothing to name.
test.each([
  ['B1:D3', { ...none, top: true }, ["Sales ='Year''s data'!$B$2:$B$3", "Net_cost ='Year''s data'!$D$2:$D$3"]],
  ['A2:D2', { ...none, left: true }, ["Oslo ='Year''s data'!$B$2:$D$2"]],
  ['B1:B100', { ...none, top: true }, ["Sales ='Year''s data'!$B$2:$B$1048576"]],
  ['B1:C2', { top: true, left: true, bottom: true, right: true }, []],
])('labels of %s at %o give names', (range, sides, expected) => {
  const names = namesFromSelection({ name: "Year's data", cells, rowCount: 100 }, parseRangeAddress(range), sides)
  expect(names.map(({ name, formula }) => `${name} ${formula}`)).toEqual(expected)
})

// C3:C9 meets C3:C14 and passes for the same list at another length; C40:C50 doesn't. A constant
// such as =1/12 has no cells to compare, so its name is taken.
test.each([
  ["='Rates'!$B$2", true],
  ["='Cash'!$C$40:$C$50", true],
  ["='Cash'!$C$3:$C$9", false],
  ['=1/12', true],
])('a name that stands for %s is taken: %s', (formula, expected) => {
  const action = { type: 'name.define', name: 'Rate', formula: "='Cash'!$C$3:$C$14" } as const
  expect(isTaken(action, [{ name: 'RATE', formula }])).toBe(expected)
  // Names known on a single sheet are left out of the comparison.
  expect(isTaken(action, [{ name: 'Rate', formula, scopeSheetId: 'sheet-1' }])).toBe(false)
})

// A1 would read as a cell and 2026_plan begins with a digit, hence the underscore in front.
test.each([
  ['A1', '_A1'],
  ['2026 plan', '_2026_plan'],
  ['净利润 (元)', '净利润_元'],
  ['%', undefined],
])('the label "%s" gives the name %s', (label, name) => expect(definedNameOf(label)).toBe(name))

test('functions are found by name first, then by what they do', () => {
  const catalog = [...functionCatalog().values()]
  const find = (...search: Parameters<typeof filterFunctionCatalog> extends [unknown, ...infer Rest] ? Rest : never) =>
    filterFunctionCatalog(catalog, ...search).map(({ name }) => name)
  const found = find('all', 'sum', [])
  // Names that begin with the word come right after the exact one; their own order is left open.
  expect(found.slice(0, 3)).toEqual(['SUM', ...found.filter((name) => /^SUM./.test(name)).slice(0, 2)])
  expect(find('recent', '', ['MAX', 'SUM'])).toEqual(['MAX', 'SUM'])
  // With a word to look for, the whole catalog is searched, even when nothing was used lately.
  expect(find('recent', 'sumif', [])).toContain('SUMIFS')
  expect(find('text', 'sumif', [])).toEqual([])
})

test('every function is described in Chinese too', async () => {
  expect([...(await chineseDescriptions()).keys()].toSorted()).toEqual([...functionCatalog().keys()].toSorted())
})

test('a name never takes the place of another one, and formulas follow it to where it is known', () => {
  const rate = { name: 'Rate', formula: '=Cash!$B$2' }
  const own = { ...rate, scopeSheetId: 'sheet-1' }
  expect(nameChange([rate], { ...rate, name: 'RATE' })).toBeUndefined()
  expect(nameChange([rate, own], own, rate)).toBeUndefined()
  // The entry being changed is no rival to itself, so a change of case alone passes.
  expect(nameChange([rate], { ...rate, name: 'RATE' }, rate)).toHaveLength(1)
  expect(nameChange([rate], { ...own, name: 'Share' }, rate)).toEqual([
    { type: 'name.define', ...rate, name: 'Share', previousName: 'Rate' },
    { type: 'name.delete', name: 'Share' },
    { type: 'name.define', ...own, name: 'Share' },
  ])
})
