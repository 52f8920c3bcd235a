/*
 * Spoils Office files in many ways and checks that they still open, can be edited and are saved as
 * sound packages. FORMATS gives each format a way to make a small file and a way to open, edit and
 * save one; the tests for all formats run on these two alone. The edit also serves as the opener
 * passed to openWithMending, so a file counts as opened only once a change to it was saved. Two
 * further tests look closely at damaged worksheets. Loops over parts gather their failures and
 * compare the list at the end, so one run names every part that fails.
 */
import { expect, test } from 'vitest'
import { OfficeKernelInstance } from '@/core/kernels'
import { assertOfficePackageIntegrity, createZipEntry, openWithMending, readZip, writeZip } from '@/ooxml'
import { body, ids, openDocument, run, texts } from './docx/document.fixture'
import { WordKernel } from './docx/word-kernel'
import { Deck } from './pptx/kernel.fixture'
import { createKernel as createDrawingKernel } from './vsdx'
import { OpenWorkbook } from './xlsx/open-workbook'
import { change, CLOCK, valuesOf, workbookOf } from './xlsx/workbook.fixture'

interface Format {
  readonly file: () => Uint8Array
  /** Opens the file, changes something and saves. */
  readonly edit: (bytes: Uint8Array) => Uint8Array
}

const FORMATS: Readonly<Record<string, Format>> = {
  docx: {
    file: () => openDocument(body('One', 'Two')).save(),
    edit(bytes) {
      const kernel = new WordKernel()
      kernel.open(bytes)
      run(kernel, { type: 'text.insert', at: { blockId: ids(kernel)[0]!, offset: 0 }, text: 'More ' })
      // Checked inside the edit, so a document that opens but has lost its first paragraph fails
      // as well.
      expect(texts(kernel)[0]).toMatch(/^More /)
      return kernel.save()
    },
  },
  pptx: {
    file: () => Deck.create().kernel.save(),
    edit(bytes) {
      const deck = Deck.open(bytes)
      deck.run({ type: 'createSlide' })
      return deck.kernel.save()
    },
  },
  xlsx: {
    file: () => workbookOf({ A1: 'Text', B1: 2, C1: '=B1*2' }).save(),
    edit(bytes) {
      const workbook = OpenWorkbook.open(bytes, CLOCK)
      const sheet = workbook.introduce().model.worksheets[0]!.id
      change(workbook, { type: 'cell.set', sheet, address: 'A2', cell: { value: 'More' } })
      return workbook.save()
    },
  },
  vsdx: {
    file() {
      const { bytes } = OfficeKernelInstance.from(createDrawingKernel).request<{ bytes: number[] }>({
        op: 'createBlank',
      })
      // The answer carries the bytes as a plain array of numbers, while the other formats hand out
      // a Uint8Array.
      return Uint8Array.from(bytes)
    },
    edit(bytes) {
      const kernel = OfficeKernelInstance.from(createDrawingKernel)
      const { model } = kernel.open<{ model: { pages: { id: number }[] } }>(bytes)
      const changes = { height: 900 }
      kernel.request({ op: 'apply', actions: [{ type: 'page.update', pageId: model.pages[0]!.id, changes }] })
      return kernel.save()
    },
  },
}

// Unlike test.each, test.for passes the pair as one argument, hence the destructuring.
test.for(Object.entries(FORMATS))('a new document is sound: %s', ([extension, { file, edit }]) => {
  const bytes = file()
  assertOfficePackageIntegrity(bytes, `new.${extension}`)
  assertOfficePackageIntegrity(edit(bytes), `new.${extension}`)
})

/** Spoils the last quote before the middle, and a byte after it. */
function damage(bytes: Uint8Array): Uint8Array {
  // The search runs backwards from the middle. The quote turns into an "x", which upsets an
  // attribute or the declaration, and 0xff can't occur in UTF-8. Both calls of with return copies,
  // so the bytes of the entry stay as they were. Content under five bytes would throw a
  // RangeError.
  const quote = bytes.lastIndexOf(0x22, bytes.length >> 1)
  return bytes.with(quote, 0x78).with((bytes.length >> 1) + 2, 0xff)
}

test.each(Object.entries(FORMATS))(
  'a %s file with a damaged part opens, is edited and saved',
  async (extension, format) => {
    const entries = readZip(format.file())
    const failures: string[] = []
    for (const entry of entries.values()) {
      if (!/\.(?:xml|rels)$/.test(entry.name)) continue
      // The entry is packed anew after the damage, so the container stays sound and only the
      // content of the part is broken.
      const spoilt = createZipEntry(entry.name, damage(entry.bytes()))
      const file = writeZip([...entries.values()].map((one) => (one === entry ? spoilt : one)))
      try {
        const { opened } = await openWithMending(file, format.edit)
        // What was opened is already a saved file; editing it a second time shows that the result
        // can be opened without mending.
        assertOfficePackageIntegrity(format.edit(opened), `saved.${extension}`, file)
      } catch (error) {
        failures.push(`${entry.name}: ${(error as Error).message}`)
      }
    }
    expect(failures).toEqual([])
  },
)

test.each(Object.entries(FORMATS))(
  'a %s file in which a part can’t be found is saved without it',
  async (extension, format) => {
    const file = format.file()
    const failures: string[] = []
    for (const entry of readZip(file).values()) {
      // NEEDED is declared further down, which works because the test bodies run only after the
      // whole module has been evaluated.
      if (NEEDED.test(entry.name)) continue
      // The mark before its name, without which nobody knows where its data begins.
      const spoilt = file.slice()
      // Latin-1 gives one character per byte, so the index in the string is also the offset in the
      // file. The first match is taken because the directory at the end of the file repeats the
      // names.
      const name = new TextDecoder('latin1').decode(file).indexOf(entry.name)
      // A local header has 30 bytes before its name and begins with a signature of four, which are
      // the bytes cleared here.
      spoilt.fill(0, name - 30, name - 26)
      try {
        const { opened } = await openWithMending(spoilt, format.edit)
        assertOfficePackageIntegrity(opened, `saved.${extension}`, spoilt)
      } catch (error) {
        failures.push(`${entry.name}: ${(error as Error).message}`)
      }
    }
    expect(failures).toEqual([])
  },
)

/** Whatever a wrong bit does to a packed part, the rest of the document is there. */
test.each(Object.entries(FORMATS))('a %s file with a wrong bit in a part opens', async (extension, format) => {
  const file = format.file()
  const failures: string[] = []
  for (const entry of readZip(file).values()) {
    const [packed] = entry.pack().chunks
    if (NEEDED.test(entry.name)) continue
    for (const share of [0.3, 0.4, 0.5, 0.6, 0.7, 0.8]) {
      // This holds only while the packed chunk is a view into the buffer of the file itself: the
      // difference of the two offsets is then where the chunk begins in the file.
      const at = packed!.byteOffset - file.byteOffset + Math.floor(packed!.length * share)
      // Flips a single bit, in a copy, so each share starts from the undamaged file.
      const spoilt = file.with(at, file[at]! ^ 4)
      // A failure is noted and the loop goes on with the next share. Saving inside the edit has to
      // succeed, but the package isn't checked further here.
      await openWithMending(spoilt, format.edit).catch((error: Error) =>
        failures.push(`${entry.name} at ${share}: ${error.message}`),
      )
    }
  }
  expect(failures, extension).toEqual([])
})

test('the cells of a sheet that has lost its end tags are there', async () => {
  const entries = [...readZip(FORMATS.xlsx!.file()).values()]
  const file = writeZip(
    entries.map((entry) => {
      if (!entry.name.endsWith('sheet1.xml')) return entry
      const sheet = new TextDecoder().decode(entry.bytes())
      // Each end tag becomes the start of an unknown element: "</row>" turns into "<shrow>", so
      // nothing in the sheet is closed any more.
      return createZipEntry(entry.name, new TextEncoder().encode(sheet.replaceAll('</', '<sh')))
    }),
  )
  // The opener returns the workbook instead of bytes, so the cell values can be read straight from
  // what was mended.
  const { opened, mendedParts } = await openWithMending(file, (bytes) => OpenWorkbook.open(bytes, CLOCK))
  expect(mendedParts).toContain('xl/worksheets/sheet1.xml')
  expect(valuesOf(opened)).toMatchObject({ A1: 'Text', B1: 2 })
})

test.each([
  ['a value runs on into the next cell', 'r="B1" s="1"', 'r="B1" s="1'],
  ['a format has lost its name', ' s="1"', ' {="1"'],
  ['a cell has no beginning', '<c r="B1"', 'c r="B1"'],
  ['a row has no end', '</row>', ''],
  ['a formula has no end', '</f>', 'f>'],
  ['a text holds a control character', '<row', '<!--\v--><row'],
])('a sheet makes no sense where %s', (_, sound, broken) => {
  const sheetWith = (spoil: (sheet: string) => string) => {
    // The second row matters where a row loses its end: replace takes only the first "</row>", so
    // row 1 runs on into row 2.
    const entries = [...readZip(workbookOf({ A1: 'Text', B1: 2, C1: '=B1*2', A2: 3 }).save()).values()]
    return writeZip(
      entries.map((entry) => {
        if (!entry.name.endsWith('sheet1.xml')) return entry
        // The style attribute is put in before the spoiling, as several of the cases search for it
        // and would otherwise change nothing.
        const sheet = new TextDecoder().decode(entry.bytes()).replace('r="B1"', 'r="B1" s="1"')
        return createZipEntry(entry.name, new TextEncoder().encode(spoil(sheet)))
      }),
    )
  }
  const doubts = (file: Uint8Array) => OpenWorkbook.open(file, CLOCK).introduce().doubtfulParts
  // The unspoilt sheet must raise no doubt, or the check below would prove nothing about the
  // damage.
  expect(doubts(sheetWith((sheet) => sheet))).toEqual([])
  expect(doubts(sheetWith((sheet) => sheet.replace(sound, broken)))).toEqual(['xl/worksheets/sheet1.xml'])
})

/** Without these there is no document. */
const NEEDED = /^\[Content_Types\]|^(?:word\/document|ppt\/presentation|xl\/workbook|visio\/document)\.xml$/

test.each(Object.entries(FORMATS))(
  'a %s file that lacks a part opens, is edited and saved',
  async (extension, format) => {
    const entries = [...readZip(format.file()).values()]
    const failures: string[] = []
    for (const missing of entries) {
      if (NEEDED.test(missing.name)) continue
      try {
        // Only the entry goes. Whatever names it in other parts stays and now points at nothing.
        const file = writeZip(entries.filter((one) => one !== missing))
        const { opened } = await openWithMending(file, format.edit)
        assertOfficePackageIntegrity(format.edit(opened), `saved.${extension}`, file)
      } catch (error) {
        failures.push(`${missing.name}: ${(error as Error).message}`)
      }
    }
    expect(failures).toEqual([])
  },
)

test.each(Object.entries(FORMATS))(
  'a %s file that was cut off near its end opens, is edited and saved',
  async (extension, format) => {
    const whole = format.file()
    // The closing record of a ZIP file takes at least 22 bytes, so 60 fewer remove it and the end
    // of the directory before it.
    const file = whole.subarray(0, whole.length - 60)
    const { opened, mendedParts } = await openWithMending(file, format.edit)
    // The mending is reported as "/" alone, with no single part named.
    expect(mendedParts).toEqual(['/'])
    assertOfficePackageIntegrity(format.edit(opened), `saved.${extension}`, file)
  },
)
