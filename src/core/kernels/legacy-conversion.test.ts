/*
 * Converts small rich text sources to docx and looks at what comes out: the file type, the chosen
 * section and its page width. Other tests make sure that unmet selections are rejected, that files
 * already in the newer format pass through, and that content decides what a file is.
 */
import { expect, test } from 'vitest'
import { OpenXmlPackage } from '@/ooxml'
import { createLegacyImportConverter, sniffLegacyImport } from './legacy-conversion'

const converter = createLegacyImportConverter({
  label: 'Rich text',
  source: { format: 'rtf', extensions: ['rtf'], mimeTypes: [] },
  target: { format: 'docx', extensions: ['docx'], mimeTypes: ['application/x-new'] },
})
const input = (text: string) => ({ kind: 'bytes', blob: new Blob([text]) }) as const

test('older files become newer ones', async () => {
  const made = await converter.convert(input(String.raw`{\rtf1 Hello}`), {})
  expect([made.type, (await made.text()).slice(0, 2)]).toEqual(['application/x-new', 'PK'])
  await expect(converter.convert(input('Hello'), {})).rejects.toThrow('The source is not a rtf file.')
  await expect(converter.convert(input(String.raw`{\rtf1 x}`), { signal: AbortSignal.abort() })).rejects.toThrow(
    'abort',
  )
})

// `unitIndex` counts from 0 and may be a string. With `sourceLayout` the section keeps its own
// width, such as 9000; without it the page becomes 12240 wide.
test.each([
  ['one section', { unitIndex: 1 }, 'second', 'w:w="12240"'],
  ['one section on its own pages', { unitIndex: 1, sourceLayout: true }, 'second', 'w:w="9000"'],
  ['the first one', { unitIndex: '0', sourceLayout: true }, 'first', 'w:w="7000"'],
])('%s of rich text becomes a document', async (_, options, text, page) => {
  const source = String.raw`{\rtf1 \sectd\pgwsxn7000 first\sect\sectd\pgwsxn9000 second\sect third}`
  const made = new OpenXmlPackage(
    new Uint8Array(await (await converter.convert(input(source), { options })).arrayBuffer()),
  )
  const document = made.load('word/document.xml')!
  // Matching all three words and every page size also proves that the other sections were left
  // out.
  expect(document.match(/first|second|third|<w:pgSz w:w="\d+"/g)).toEqual([text, `<w:pgSz ${page}`])
})

// Each selection that can't be met rejects, since a whole document in its place would pass for the
// part. Index 1 is named as section 2 in the message.
test('who asks for a part that the file lacks never gets the whole', async () => {
  const convert = (options: Record<string, unknown>) => converter.convert(input(String.raw`{\rtf1 x}`), { options })
  await expect(convert({ tableSource: 'A1:B2' })).rejects.toThrow('did not render the selected spreadsheet range')
  await expect(convert({ unitIndex: 1 })).rejects.toThrow('The document has no section 2.')
  await expect(convert({ unitIndex: 0, captionLayout: true })).rejects.toThrow('did not preserve the selected RTF unit')
})

test('newer files with the older ending stay as they are', async () => {
  // The leading bytes of a ZIP package are enough here; the rest needn't be a valid one.
  expect(await (await converter.convert(input('PK\u0003\u0004…'), {})).text()).toBe('PK\u0003\u0004…')
})

test('files are recognised by their content', async () => {
  const { blob } = input(String.raw`{\rtf1 Hello}`)
  expect([await converter.canConvert!(input('Hello')), await converter.canConvert!({ kind: 'bytes', blob })]).toEqual([
    false,
    true,
  ])
  expect(await sniffLegacyImport(blob, 'xls', {})).toBe(false)
})
