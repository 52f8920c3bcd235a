/*
 * Checks how the binding repeats, refuses and selects after slow changes, and how picture and
 * pivot commands behave on top of it. `open` creates a binding in its own effect scope and loads
 * one sheet with the given cells through a kernel session. The tests then change the workbook
 * through the binding and read the outcome from its snapshot, sheet or message.
 */
import { effectScope, type EffectScope } from 'vue'
import { afterEach, expect, test } from 'vitest'
import { cellRecords, type Cells, newKernel } from '../session/session.fixture'
import { createDefaultWorkbookState, type SpreadsheetAction, XlsxKernelSession } from '../session'
import { useDataCommands } from './commands/data-commands'
import { usePictureCommands } from './commands/picture-commands'
import { bindWorkbook } from './workbook-binding.fixture'

let scope: EffectScope | undefined
// Stopping the scope ends the computed values that the binding made in it.
afterEach(() => scope?.stop())

async function open(cells: Cells) {
  scope = effectScope()
  const workbook = scope.run(() => bindWorkbook())!
  const state = createDefaultWorkbookState('Test')
  const [first] = state.worksheets
  const worksheets = [{ ...first!, cells: cellRecords(cells) }]
  await workbook.open(XlsxKernelSession.fromWorkbook(newKernel(), { ...state, worksheets }))
  return workbook
}

const put = (address: string, value: string): SpreadsheetAction => ({
  type: 'cell.set',
  sheet: 'sheet-1',
  address,
  cell: { value },
})

test('actions that take long to make are made again when the workbook changed meanwhile', async () => {
  const workbook = await open({ A1: 'old' })
  const textOf = (address: string) => workbook.sheet.value.cells[address]?.value
  let calls = 0
  await workbook.run(async () => {
    const found = textOf('A1')
    // Only the first call changes A1, after the binding has noted the revision. The actions with
    // 'copy of old' are therefore dropped and made again; the second call reads 'new' and the
    // revision holds, which makes 2 calls, within the limit of 3.
    if (calls++ === 0) workbook.apply([put('A1', 'new')])
    return [put('B1', `copy of ${String(found)}`)]
  })
  expect([calls, textOf('B1')]).toEqual([2, 'copy of new'])
})

test.each<[name: string, make: () => Promise<readonly SpreadsheetAction[]>, message: string]>([
  ['that come to nothing', async () => [], ''],
  ['that fail', () => Promise.reject(new Error('too long')), 'too long'],
  ['that are refused', async () => [{ type: 'sheet.delete', sheet: 'none' }], expect.stringMatching(/./)],
])('actions %s leave the workbook as it is', async (_, make, message) => {
  const workbook = await open({ A1: 'old' })
  const { revision } = workbook.snapshot.value
  // `toEqual` accepts the pattern of the third case, where any text that isn't empty will do;
  // `toBe` would compare the matcher object itself.
  expect(await workbook.attemptInSteps(make)).toEqual(message)
  expect(workbook.snapshot.value.revision).toBe(revision)
})

test.each([
  ['is selected', undefined, 'B1:B3'],
  ['leaves the cell alone that somebody went on to', 'D9', 'D9'],
])('what a change has made %s', async (_, pressed, selected) => {
  const workbook = await open({ A1: 'old' })
  // Goes through the binding, since its `select` is what notes that somebody has selected
  // something.
  const select = (range: string) => workbook.select({ sheetId: 'sheet-1', range })
  select('B1')
  await workbook.run(
    async () => {
      // This selection is made at the revision at which `run` began, so the callback is skipped
      // and D9 stays. Without it the last noted selection is still B1 from before, and the
      // callback selects B1:B3.
      if (pressed) select(pressed)
      return [put('B1', 'new')]
    },
    () => select('B1:B3'),
  )
  expect(workbook.snapshot.value.selection.range).toBe(selected)
})

test('a picture takes the place of another one, whatever is written while it is read', async () => {
  const workbook = await open({})
  const data = 'data:image/png;base64,b2xk'
  workbook.apply([{ type: 'drawing.image.add', sheet: 'sheet-1', data, options: {} }])
  // Looked up anew at each call, because the drawing has to be read both before and after the
  // replacement.
  const shown = () => workbook.sheet.value.drawings[0]!
  const commanded = { ...workbook, isTyping: () => true, applyBesideTyping: workbook.apply, besideFormula: workbook }
  const pictures = usePictureCommands(commanded, undefined as never, undefined as never)
  const replaced = pictures.replace(shown(), new File(['new'], 'tea.png', { type: 'image/png' }))
  // Written before the replacement is awaited, so the workbook has changed by the time the picture
  // is put in.
  workbook.apply([put('A1', 'Tea')])
  await replaced
  expect(shown().data).toBe(`data:image/png;base64,${btoa('new')}`)
})

test('a pivot table without room to grow keeps no other one from being refreshed', async () => {
  const workbook = await open({ A1: 'Town', B1: 'Sum', A2: 'Kiel', B2: 5, A3: 'Kiel', B3: 7 })
  const pivot = (destinationAddress: string): SpreadsheetAction => ({
    type: 'pivot.create',
    sourceSheet: 'sheet-1',
    sourceRange: 'A1:B3',
    destinationSheet: 'sheet-1',
    destinationAddress,
    options: { rowFields: ['Town'], valueFields: ['Sum'] },
  })
  // Both pivot tables start with Kiel alone. Once A3 says Bonn they have two towns and need one
  // more row, which the table at E1 can't have because E4 is filled. It keeps Kiel in E2, while
  // the one at H1 shows Bonn and Kiel.
  workbook.apply([pivot('E1'), pivot('H1'), put('A3', 'Bonn'), put('E4', 'checked')])
  await useDataCommands(workbook, undefined as never).refreshPivots()
  const { cells } = workbook.sheet.value
  expect([cells.E2?.value, cells.H2?.value, cells.H3?.value]).toEqual(['Kiel', 'Bonn', 'Kiel'])
  expect(workbook.message.value).toContain('!E4')
})
