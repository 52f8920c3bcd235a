/*
 * Tests the XLSX plugin as a connected application uses it: a workbook is built, saved to bytes
 * and opened as an artifact, then read and written through `execute`. Writes carry a
 * `baseRevision` and an identity, and the tests check values, revision and the dirty flag
 * afterwards. Refused requests must leave all three as they were.
 */
import { expect, test } from 'vitest'
import { withRenamedParts } from '@/ooxml'
import { createXlsxArtifactPlugin } from './format'
import { sessionOf } from './session.fixture'
import { openWorkbookSession } from './opening'

const writer = { executionIdentity: { actorId: 'tester' } }
const set = (address: string, cell: object) => ({ type: 'cell.set', sheet: 'Sheet1', address, cell })

async function openArtifact(access?: 'read') {
  // 120 matching cells are more than two pages of 50, so the search test has to follow `nextFrom`.
  // B1 and B2 start as 4 and 8.
  const texts = Array.from({ length: 120 }, (_, index) => [`A${index + 1}`, `item ${index + 1}`])
  const session = sessionOf({ ...Object.fromEntries(texts), B1: 4, B2: '=B1*2' })
  const source = new Uint8Array(await session.exportXlsx())
  const plugin = createXlsxArtifactPlugin()
  expect(await plugin.canOpen!({ source })).toBe(true)
  // `access` is left out altogether when not given, so the plugin's own default applies.
  return plugin.open({ source, fileName: 'book.xlsx', ...(access && { access }) }, {} as never)
}

test('a workbook is known by what its package says, whatever its parts are called', async () => {
  const { canOpen } = createXlsxArtifactPlugin()
  const source = new Uint8Array(await sessionOf({ A1: 1 }).exportXlsx())
  // Moves the main part to another path, so recognition can't rest on the usual 'xl/workbook.xml'.
  const named = (main: string) => withRenamedParts(source, new Map([['xl/workbook.xml', main]]))
  expect(await canOpen!({ source: named('xl/book.xml') })).toBe(true)
  expect(await canOpen!({ source: new Uint8Array([1, 2]) })).toBe(false)
})

test('a connected application pages through a search, writes, and the export holds what it wrote', async () => {
  const artifact = await openArtifact()
  const found: string[] = []
  let from: number | undefined = 0
  // The pages hold 50, 50 and 20 items; a missing `nextFrom` marks the last one and ends the loop.
  while (from !== undefined) {
    const { result } = await artifact.execute!({
      commands: [{ type: 'workbook.find', query: 'item', from, limit: 50 }],
    })
    const [page] = (result as { values: [{ items: { address: string }[]; nextFrom?: number }] }).values
    found.push(...page.items.map(({ address }) => address))
    from = page.nextFrom
  }
  expect([found.length, found[0], found.at(-1)]).toEqual([120, 'A1', 'A120'])

  // The searches before this didn't raise the revision, so 0 is still the right base.
  const write = { commands: [set('B1', { value: 21 }), set('C1', { formula: '=B2+1' })], baseRevision: 0 }
  // Both commands make one transaction, hence revision 1 and not 2.
  expect(await artifact.execute!(write, writer)).toMatchObject({ revision: 1, wrote: true, noop: false })
  expect(artifact.getState()).toMatchObject({ revision: 1, dirty: true })
  // Spaces and capitals in the format name are tolerated.
  const reopened = await openWorkbookSession(await artifact.export({ format: ' XLSX ' }))
  // Shows that the formulas were recalculated: 21 * 2 = 42 in B2, and 42 + 1 = 43 in the new C1.
  expect(['B1', 'B2', 'C1'].map((address) => reopened.view.getCellValue('Sheet1', address))).toEqual([21, 42, 43])
  await expect(artifact.export({ format: 'csv' })).rejects.toMatchObject({ code: 'conversion-unsupported' })
})

// Each row gives the test's name, the request, the options of `execute` and the expected code.
// Apart from the stale one, the rows use the current revision 0, so that a conflict can't hide the
// refusal meant.
test.each([
  ['a stale revision', { commands: [set('B1', { value: 1 })], baseRevision: 7 }, writer, 'RevisionConflict'],
  [
    'a batch whose second write fails',
    { commands: [set('B1', { value: 1 }), { type: 'sheet.delete', sheet: 'nowhere' }], baseRevision: 0 },
    writer,
    'InvalidArgument',
  ],
  ['nobody who writes', { commands: [set('B1', { value: 1 })], baseRevision: 0 }, undefined, 'PermissionDenied'],
  [
    'a picture without a host that knows its path',
    { commands: [{ type: 'drawing.image.add', sheet: 'Sheet1', path: '/a.png' }], baseRevision: 0 },
    writer,
    'PermissionDenied',
  ],
])('%s changes nothing', async (_, request, options, code) => {
  const artifact = await openArtifact()
  await expect(artifact.execute!(request, options)).rejects.toMatchObject({ code })
  // A rejection isn't enough: in the failing batch the first write is valid by itself, so an
  // unchanged revision and B1 still at 4 prove that it was taken back.
  expect(artifact.getState()).toMatchObject({ revision: 0, dirty: false })
  const read = { type: 'range.get', sheet: 'Sheet1', range: 'B1', fields: ['value'] }
  // Reads need neither an identity nor a `baseRevision`.
  const { result } = await artifact.execute!({ commands: [read] })
  expect(result).toMatchObject({ values: [{ cells: [[{ value: 4 }]] }] })
})

test('a whole sheet is read page by page', async () => {
  const artifact = await openArtifact()
  // The full grid is 1,048,576 rows by 16,384 columns, over 17 billion cells, so an answer that
  // listed them all could never be built.
  const read = { type: 'range.get', sheet: 'Sheet1', range: 'A1:XFD1048576', fields: ['value'] }
  const { result } = await artifact.execute!({ commands: [read] })
  // Just the types are checked, which leaves the page size free to change.
  expect(result).toMatchObject({ values: [{ truncated: expect.any(Boolean), total: expect.any(Number) }] })
})

test('a read-only workbook offers no writes', async () => {
  const artifact = await openArtifact('read')
  const manifest = artifact.getCommandManifest!() as { commands: { effect: string }[] }
  expect(manifest.commands.every(({ effect }) => effect !== 'write')).toBe(true)
  // Undo would change the workbook too, so the method itself is absent and callers can test for
  // it.
  expect(artifact.undo).toBeUndefined()
})

test('a connected application reads charts and names as they stand', async () => {
  const artifact = await openArtifact()
  const made = [
    { type: 'chart.create', sheet: 'Sheet1', range: 'A1:B2', options: { name: 'Sales', type: 'column' } },
    { type: 'name.define', name: 'rate', formula: '=Sheet1!$B$1' },
  ]
  // The chart and the name are made in one write, and the reads below see both.
  await artifact.execute!({ commands: made, baseRevision: 0 }, writer)
  const read = async (command: { type: string; [field: string]: string }) => {
    const { result } = await artifact.execute!({ commands: [command] })
    return (result as { values: unknown[] }).values[0]
  }
  expect(await read({ type: 'charts.list' })).toMatchObject({ total: 1, items: [{ name: 'Sales' }] })
  // The chart is found although its name is written 'Sales', so lookup ignores case. The source
  // range comes back with its sheet, while it was given without one.
  expect(await read({ type: 'chart.get', chart: 'sales' })).toMatchObject({
    type: 'column',
    sourceRange: 'Sheet1!A1:B2',
  })
  expect(await read({ type: 'names.list' })).toMatchObject({ items: [{ name: 'rate' }] })
  // No editor is open that could show anything.
  await expect(read({ type: 'view.reveal', sheet: 'Sheet1', range: 'B2' })).rejects.toMatchObject({
    code: 'NotSupported',
  })
})
