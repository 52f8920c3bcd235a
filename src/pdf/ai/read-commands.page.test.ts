/*
 * Runs the PDF commands through the API against small made-up documents. The tests follow
 * continuations from one answer into the next request, check that large pages are cut to size, and
 * check how selected text is stored for transfer. The documents hold only the members that the
 * commands under test call, hence the casts.
 */
import { expect, test } from 'vitest'
import type { PdfPageSnapshot, PdfViewerDocument } from '../document/open-document'
import { createPdfAiApi } from './api'

const bbox = { x: 0.1, y: 0.1, width: 0.1, height: 0.1 }

/** A page of blocks that consist of so many pieces each. */
function documentOf(blocks: number, pieces: number): PdfViewerDocument {
  // The number of pieces sets how long a block becomes as JSON, while its text stays one letter.
  const spans = Array.from({ length: pieces }, () => ({ text: 'x', fontName: 'f1', bbox, fontSizePt: 10 }))
  const page = {
    width: 600,
    height: 800,
    rotation: 0,
    textSource: 'embeddedText',
    blocks: Array.from({ length: blocks }, (_, at) => ({ id: `b${at}`, bbox, readingOrder: at, text: 'x', spans })),
  } as unknown as PdfPageSnapshot
  return { documentId: 'd', pageCount: 1, getPage: async () => page, getAnnotations: async () => [] } as never
}

test('a page is answered in parts that can be read at once', async () => {
  const read = async (pdf: PdfViewerDocument, command: object) =>
    ((await createPdfAiApi(pdf).execute({ type: 'page.get', page: 1, ...command })) as { values: readonly any[] })
      .values[0]
  // Small blocks are held back by the usual count of 50, not by their size.
  expect(await read(documentOf(60, 1), {})).toMatchObject({ returned: 50, total: 60, nextFrom: 50 })
  const formulas = documentOf(40, 100)
  const first = await read(formulas, {})
  // The records appear under both blocks and values, so the answer is about twice the length that
  // was measured.
  expect(JSON.stringify(first).length).toBeLessThan(100_000)
  expect(first).toMatchObject({ total: 40, truncated: true, nextFrom: first.returned })
  expect(first.blocks).toHaveLength(first.returned)
  // Ids count from b0, so the first block of the second answer shows that none was skipped or
  // repeated.
  expect((await read(formulas, { from: first.nextFrom })).values[0].id).toBe(`b${first.returned}`)
  // Two such blocks are too long together, yet one is still answered, so that reading can go on.
  expect(await read(documentOf(2, 300), {})).toMatchObject({ returned: 1 })
})

test('a search goes on where it stopped, and takes patterns', async () => {
  const page = { blocks: [{ id: 'b', text: 'ax bx cx', bbox }] }
  const pdf = { documentId: 'd', pageCount: 10, getPage: async () => page } as never
  const ai = createPdfAiApi(pdf)
  const find = async (command: object) =>
    ((await ai.execute({ type: 'text.find', query: '[ab]x', useRegExp: true, ...command })) as { values: any[] })
      .values[0]
  // Each page has two matches, ax and bx. Pages 4 and 5 give four, of which three fit, so the
  // cursor holds page 4 with three to skip.
  const first = await find({ pageFrom: 4, maxPagesScanned: 2, maxHits: 3 })
  expect(first).toMatchObject({ total: 4, returned: 3, truncated: true, scannedPages: 2 })
  // The page settings are repeated because the cursor is tied to them; maxHits may change between
  // calls.
  const second = await find({ pageFrom: 4, maxPagesScanned: 2, cursor: first.nextCursor })
  expect(second).toMatchObject({ returned: 1, nextPage: 6, matches: [{ text: 'bx', pageNumber: 5 }] })
  await expect(find({ from: 5, pageTo: 4 })).rejects.toThrow('greater than or equal to from')
})

test('selected text is captured for other documents', async () => {
  const records: unknown[] = []
  let text = ''
  const ai = createPdfAiApi(documentOf(1, 1), {
    // Reads the variable on each call, so the text set further down is what the second capture
    // sees.
    getSelection: () => ({ pageNumber: 3, text }),
    transferStore: {
      put: async (record) => (records.push(record), { handle: 'transfer-1' }),
      resolve: () => Promise.reject(new Error('Nothing is inserted into a PDF.')),
    },
  })
  const capture = () => ai.execute({ type: 'content.transfer.capture', baseRevision: 0 })
  await expect(capture()).rejects.toThrow('Nothing is selected to capture.')
  text = 'a < b\nand on\n\nNext'
  expect(await capture()).toMatchObject({ values: [{ handle: 'transfer-1', editorKind: 'pdf' }] })
  expect(records).toMatchObject([{ payload: { plainText: text, html: '<p>a &lt; b<br>and on</p><p>Next</p>' } }])
  const offered = ai.getManifest().commands.map(({ type }) => type)
  expect(offered).toContain('content.transfer.capture')
  expect(offered).not.toContain('content.transfer.insert')
})
