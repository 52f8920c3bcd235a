import { expect, test } from 'vitest'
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

test('who asks for a part of a file never gets the whole', async () => {
  const convert = (options: Record<string, unknown>) => converter.convert(input(String.raw`{\rtf1 x}`), { options })
  await expect(convert({ tableSource: 'A1:B2' })).rejects.toThrow('did not render the selected spreadsheet range')
  await expect(convert({ unitIndex: 0 })).rejects.toThrow('did not preserve the selected RTF unit layout')
})

test('newer files with the older ending stay as they are', async () => {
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
