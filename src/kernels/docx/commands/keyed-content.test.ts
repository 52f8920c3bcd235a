/*
 * Content that a caller names by its own keys goes through the kernel's commands here: a page, a
 * scanned page and a table bound to data. Each case saves the document and opens the bytes in a
 * second kernel, so what is compared at the end has been through the file and not just through
 * memory. The small builders make the least input that the commands accept.
 */
import { expect, test } from 'vitest'
import { createParagraph, type TableBlock, tableCellKey, tableViewSignature, type WordBlock } from '@/word/model'
import { body, ids, openDocument, outline, run, texts } from '../document.fixture'
import { WordKernel } from '../word-kernel'

const paragraph = (text: string, more: object = {}): WordBlock => ({
  ...createParagraph(`new-${text}`),
  children: [{ id: `text-${text}`, type: 'text', text, format: {} }],
  ...more,
})

test('pages are found by their keys, also after saving', () => {
  const kernel = openDocument(body('First'))
  run(kernel, { type: 'page.setModel', clientKey: 'cover', model: { blocks: [paragraph('A'), paragraph('B')] } })
  const again = new WordKernel()
  again.open(kernel.save())
  // The key from before saving is used again, so these blocks must take the place of A and B. The
  // second one drops out because its condition `paid` is false.
  run(again, {
    type: 'template.instantiate',
    clientKey: 'cover',
    model: { blocks: [paragraph('Dear {{name}} {{other}}'), paragraph('Left out', { condition: 'paid' })] },
    bindings: { name: 'Ann' },
    conditions: { paid: false },
  })
  // `name` is bound and filled in, while `other` has no binding and keeps its braces.
  expect(texts(again)).toEqual(['First', 'Dear Ann {{other}}'])
  // A key lost in saving would have led to a third section.
  expect(again.document.sections).toHaveLength(2)
})

const region = (key: string, more: object) => ({
  key,
  role: 'printedText',
  box: { x: 10, y: 10, width: 100, height: 20 },
  confidence: 1,
  text: key,
  ...more,
})
const scan = (...regions: object[]) => ({
  version: 1,
  source: { documentId: 'd', page: 1, widthPx: 800, heightPx: 600 },
  regions,
})

test('a scanned page is rebuilt once nothing needs a look', () => {
  const kernel = openDocument(body('Text'))
  const apply = (draft: unknown) => run(kernel, { type: 'scan.applyReconstruction', clientKey: 'scan', draft })
  // Confidence 0.5 without approval leaves the region unresolved, which stops the command before
  // it edits anything.
  expect(() => apply(scan(region('a', { confidence: 0.5 })))).toThrow(/must be reviewed/)
  // 750 + 51 is 801, one pixel past the page width of 800.
  expect(() => apply(scan(region('a', { box: { x: 750, y: 0, width: 51, height: 1 } })))).toThrow(/a\.box/)
  // Three regions leave one element: `b` replaces `a`, and noise yields none.
  apply(
    scan(
      region('a', {}),
      region('b', { correctsKey: 'a', approved: true }),
      region('n', { role: 'noise', approved: true }),
    ),
  )
  const again = new WordKernel()
  again.open(kernel.save())
  expect(again.document.sections[1]!.pageSize).toEqual({ width: 800, height: 600, orientation: 'landscape' })
  const drawing = again.document.blocks.at(-1)
  expect(drawing).toMatchObject({ children: [{ elements: [{ text: 'b', x: 10, width: 100 }] }] })
})

test('a table shows the data that it is bound to and knows when it no longer does', () => {
  const kernel = openDocument(body('Text'))
  run(kernel, {
    type: 'table.insert',
    at: { blockId: ids(kernel)[0]!, offset: 4 },
    rows: 3,
    columns: 2,
    values: [
      ['Name', 'Sum'],
      ['b', '2'],
      ['a', '1'],
    ],
  })
  const table = kernel.document.blocks[1] as TableBlock
  const columns = [{ key: 'n' }, { key: 's' }]
  const rows = table.rows.map((row, index) => {
    // The header gets `h0` and the data rows count from `r0`, so the row with `a` is `r1`.
    const clientKey = index === 0 ? 'h0' : `r${index - 1}`
    const cells = row.cells.map((cell, at) => ({ ...cell, clientKey: tableCellKey(clientKey, columns[at]!.key) }))
    return { ...row, clientKey, cells }
  })
  const viewState = { version: 1, key: 'k', headerRows: 1, columns, baseline: { ...table, clientKey: 'k', rows } }
  const cell = (row: string, column: string, display: string) => ({
    display,
    contentKey: `k:${tableCellKey(row, column)}`,
  })
  const result = {
    key: 'k',
    columns,
    rows: [
      { key: 'r1', cells: { n: cell('r1', 'n', 'a'), s: cell('r1', 's', '1') } },
      { key: 'total', cells: { n: { display: 'Total' }, s: { display: '3' } } },
    ],
  }
  // The view first swaps the second column for a count, then goes back, so the second run has to
  // bring `s` back from the baseline.
  const counted = { ...result, columns: [columns[0]!, { key: 'count', label: 'Count' }] }
  for (const shown of [counted, result]) {
    run(kernel, { type: 'table.view.apply', tableId: table.id, viewState, result: shown })
  }
  const written = kernel.document.blocks[1] as TableBlock
  expect(outline([written])).toBe('Name\tSum\na\t1\nTotal\t3')
  // The row keeps the id it had as the third row of the inserted table, although it now stands
  // second.
  expect(written.rows[1]!.id).toBe(table.rows[2]!.id)
  const again = new WordKernel()
  again.open(kernel.save())
  const read = again.document.blocks[1] as TableBlock
  expect((read.viewState as { outputHash: string }).outputHash).toBe(tableViewSignature(read))
})
