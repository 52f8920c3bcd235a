/*
 * Runs the reader on whole projects that the fixture builds in memory, and the decompressor on
 * bytes written out by hand. The tables mix results with refusals, so they pin down the error
 * messages as well as the output.
 */
import { expect, it, test } from 'vitest'
import { decompressVbaContainer, readOfficeVbaProject } from './vba-project'
import { vbaContainer, vbaProject } from './vba-project.fixture'
import { writeCompoundFile } from './writer'

it('reads modules with their kinds and visible code', () => {
  // Three kinds follow the PROJECT text. Shape isn't listed there, so its record, which isn't
  // procedural, makes it a class.
  const bytes = vbaProject(
    [
      { name: 'ThisDocument', source: 'Attribute VB_Name = "ThisDocument"\r\n', isProcedural: false },
      { name: 'Tools', source: 'Attribute VB_Name = "Tools"\r\n\r\nSub A()\r\n\r\nEnd Sub\r\n' },
      { name: 'Dialog', source: '', isProcedural: false },
      { name: 'Shape', source: 'x = 1', isProcedural: false },
    ],
    { project: 'ID="{0}"\r\nDocument=ThisDocument/&H00000000\r\nModule=Tools\r\nBaseClass=Dialog\r\n' },
  )
  expect(readOfficeVbaProject(bytes)).toEqual({
    name: 'Project',
    codePage: 1252,
    modules: [
      { name: 'ThisDocument', kind: 'document', code: '' },
      { name: 'Tools', kind: 'standard', code: 'Sub A()\n\nEnd Sub' },
      { name: 'Dialog', kind: 'form', code: '' },
      { name: 'Shape', kind: 'class', code: 'x = 1' },
    ],
  })
})

test.each([
  [932, 'テスト'],
  [1252, 'ƒe\x83X\x83g'],
  [12345, 'ƒe\x83X\x83g'],
])('decodes texts of code page %i', (codePage, name) => {
  const japanese = '\x83e\x83X\x83g'
  const project = readOfficeVbaProject(vbaProject([{ name: japanese, source: japanese }], { codePage }))
  // The same six bytes are three characters in code page 932; the unknown page 12345 has to read
  // like 1252.
  const expected = codePage === 932 ? name : 'ƒeƒXƒg'
  expect(project.modules).toEqual([{ name: expected, kind: 'standard', code: expected }])
})

/** A byte and a copy of it, 4099 bytes in all, again and again. */
const nineMegabytes = Uint8Array.from([1, ...Array(2300).fill([0x03, 0xb0, 0b10, 0x61, 0xff, 0x0f]).flat()])

// One such source unpacks to 2300 * 4099 = 9,427,700 bytes and fits into 16 MiB; only the second
// exceeds the budget that both share.
test.each([
  ['many modules', () => vbaProject(Array(1001).fill({ name: 'M' })), 'Too many VBA modules.'],
  [
    'much code',
    () => vbaProject(Array(2).fill({ name: 'M', source: nineMegabytes })),
    'VBA project exceeds the decompression limit.',
  ],
  ['another file', () => new Uint8Array(600), 'Not a compound file.'],
  ['a compound file without macros', () => writeCompoundFile({ streams: [] }), 'Missing stream VBA/dir.'],
])('refuses %s', (_, make, message) => {
  expect(() => readOfficeVbaProject(make())).toThrow(message)
})

// In the first row the token 0x0004 means one byte back and 4 + 3 = 7 bytes long, which makes
// eight letters with the literal.
test.each([
  ['copies that overlap themselves', [1, 0x03, 0xb0, 0b10, 0x61, 0x04, 0x00], 'aaaaaaaa'],
  ['plain chunks', [1, 0xff, 0x3f, 0x61, 0x62], 'ab'],
  ['a copy from nowhere', [1, 0x02, 0xb0, 1, 0, 0], 'Copy token points before its chunk.'],
  ['half a copy', [1, 0x02, 0xb0, 0b10, 0x61, 0], 'Truncated copy token.'],
  ['nothing', [], 'Bad compressed container signature.'],
])('unpacks %s', (_, bytes, expected) => {
  // Holds the text or the error's message, so that one column can expect either.
  let outcome: string
  try {
    outcome = new TextDecoder().decode(decompressVbaContainer(Uint8Array.from(bytes)))
  } catch (error) {
    outcome = (error as Error).message
  }
  expect(outcome).toBe(expected)
})

it('counts what it unpacks against the budget', () => {
  const budget = { remaining: 10 }
  decompressVbaContainer(vbaContainer(new Uint8Array(7)), budget)
  expect(budget.remaining).toBe(3)
})
