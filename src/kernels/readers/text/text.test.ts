/*
 * Drives the text format through a kernel by the same requests that an application sends, and
 * checks states, texts and saved bytes. A kernel is configured first, then given bytes to open,
 * and only then asked for changes, undo or encoding, since most requests fail while no text is
 * open. Saving takes a snapshot, encodes it in chunks and collects the bytes after each one. Paged
 * reading has a separate helper that slices a file as its caller would, while searching needs no
 * open text at all.
 */
import { describe, expect, test } from 'vitest'
import { OfficeKernelInstance } from '@/core/kernels'
import { encodeText } from '@/text/encodings'
import { createKernel } from '../index'
import type { TextState } from './buffer'
import type { TextPage } from './page'

/**
 * The configuration has to be sent before anything is opened, because the format reads its
 * encoding, size limit and paging from it in open.
 */
function configured(configuration: object = {}): OfficeKernelInstance {
  const kernel = OfficeKernelInstance.from(createKernel)
  kernel.request({ op: 'configure', format: 'text', ...configuration })
  return kernel
}

/** A text being edited, by the requests that the application sends. */
function edit(source: string | Uint8Array, configuration: object = {}) {
  const kernel = configured(configuration)
  const opened = kernel.open<TextState>(typeof source === 'string' ? encodeText(source, 'utf-8') : source)
  const ask = <Answer = TextState>(op: string, members: object = {}) => kernel.request<Answer>({ op, ...members })
  // Sends a single range; `more` carries options that stand beside the changes, such as group,
  // selection or validateOnly.
  const change = (from: number, to: number, insert: string, more: object = {}) =>
    ask('changes', { changes: [{ from, to, insert }], ...more })
  // The answer to encodeChunk tells only the progress, while the bytes are left in the format's
  // `prepared`. So kernel.save() must follow each request before the next one replaces them. The
  // loop runs at least once, which lets an empty text be saved too.
  const save = () => {
    const { token } = ask<{ token: number }>('snapshot')
    const pieces: Uint8Array<ArrayBuffer>[] = []
    for (let from = 0, done = false; !done;) {
      const progress = ask<{ done: boolean; next: number }>('encodeChunk', { token, from })
      pieces.push(kernel.save())
      ;({ next: from, done } = progress)
    }
    // Acknowledging is left to the caller, so that a test can edit between the snapshot and the
    // news that it was stored.
    return { bytes: new Uint8Array(Buffer.concat(pieces)), acknowledge: () => ask('acknowledge', { token }) }
  }
  const text = () => ask<{ text: string }>('text').text
  return { opened, ask, change, save, text }
}

/**
 * Decodes as UTF-8 and drops a leading byte order mark, so tests of marks or other encodings
 * compare the bytes themselves.
 */
const saved = (file: ReturnType<typeof edit>) => new TextDecoder().decode(file.save().bytes)

describe('a file that isn’t changed keeps every byte', () => {
  // Each character stands for one byte, so "\xff" is 0xff and not its UTF-8 form. This holds up to
  // U+00FF; higher codes would be cut to their low eight bits.
  const bytes = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0))
  test.each([
    ['nothing', ''],
    ['mixed line ends', 'a\r\nb\nc\rd\r\n\r\r\n'],
    ['no final line end', 'a\nb'],
    ['a mark', '\xef\xbb\xbfa'],
    ['UTF-16', '\xff\xfea\0\r\0\n\0'],
    ['Shift_JIS with a sign from another maker', '\x93\xfa\x96\x7b\x8c\xea \x87\x9a'],
    ['GB18030 with a short euro sign', '\xd6\xd0\xce\xc4\xb5\xc4 \x80'],
  ])('%s', (_, content) => {
    expect(edit(bytes(content)).save().bytes).toEqual(bytes(content))
  })
})

test('an edit changes nothing else, line ends included', () => {
  // Two "\r\n" against one "\n" and one "\r" make "\r\n" the usual break. The text shown has "\n"
  // for all of them.
  const file = edit('a\r\nb\nc\rd\r\ne')
  expect(file.opened).toMatchObject({ encoding: 'utf-8', lineSeparator: '\r\n', revision: 0, dirty: false })
  expect(file.text()).toBe('a\nb\nc\nd\ne')
  expect(file.change(2, 3, 'B\nb').patch).toEqual({ from: 2, to: 3, insert: 'B\nb' })
  // The inserted "\n" is written as the usual "\r\n", while the single "\n" after b and the "\r"
  // after c keep their kind.
  expect(saved(file)).toBe('a\r\nB\r\nb\nc\rd\r\ne')
  // Offsets count every break as one: 5 to 8 covers the break after b, the c and the break after
  // it. Undoing must bring back "\n" and "\r", not two usual breaks.
  file.change(5, 8, '')
  expect(saved(file)).toBe('a\r\nB\r\nbd\r\ne')
  file.ask('undo')
  expect(saved(file)).toBe('a\r\nB\r\nb\nc\rd\r\ne')
})

test('setting the whole text keeps the line ends of what stays', () => {
  const file = edit('a\nb\r\nc\nd')
  // Only c differs from what is shown, so the "\r\n" after b isn't touched although the new text
  // has "\n" there.
  file.ask('set', { text: 'a\nb\nC\nd' })
  expect(saved(file)).toBe('a\nb\r\nC\nd')
  // Setting an equal text makes no new revision.
  expect(file.ask('set', { text: 'a\nb\nC\nd' })).toMatchObject({ revision: 1 })
})

test('steps go back and forth with their selections, groups as one', () => {
  const file = edit('')
  // The first two changes share a group and touch, so they become one step that inserts "ab". The
  // third names no group and starts its own.
  file.change(0, 0, 'a', { group: 'typing', selection: 1 })
  file.change(1, 1, 'b', { group: 'typing', selection: 2 })
  file.change(2, 2, 'c', { selection: 3 })
  // Both ranges refer to "abc", the text before either change: a becomes AA and c goes, which
  // leaves "AAb".
  file.ask('changes', {
    changes: [
      { from: 0, to: 1, insert: 'AA' },
      { from: 2, to: 3, insert: '' },
    ],
  })
  expect(file.text()).toBe('AAb')
  // Each row holds the request, the text after it, the patch and the selection. A step with two
  // ranges gives one patch that spans both, with the untouched b inside.
  const steps = [
    ['undo', 'abc', { from: 0, to: 3, insert: 'abc' }, 3],
    ['undo', 'ab', { from: 2, to: 3, insert: '' }, 2],
    ['undo', '', { from: 0, to: 2, insert: '' }, null],
    ['redo', 'ab', { from: 0, to: 0, insert: 'ab' }, 2],
    ['redo', 'abc', { from: 2, to: 2, insert: 'c' }, 3],
    ['redo', 'AAb', { from: 0, to: 3, insert: 'AAb' }, 3],
  ] as const
  for (const [op, text, patch, selection] of steps) {
    expect(file.ask(op)).toMatchObject({ patch, selection })
    expect(file.text()).toBe(text)
  }
  // With nothing left to make again the request still answers, just without a patch.
  expect(file.ask('redo').patch).toBe(undefined)
})

test('dirty follows the content and what was saved', () => {
  const file = edit('one')
  expect(file.change(3, 3, '!').dirty).toBe(true)
  // Two changes were made, but the content is that of the file again, so it isn't dirty.
  expect(file.change(3, 4, '').dirty).toBe(false)
  file.change(0, 0, '>')
  // The snapshot holds ">one". By the time it is acknowledged the text is ">>one", so the file
  // stays dirty until undo leads back to what was saved.
  const save = file.save()
  file.change(0, 0, '>')
  expect(save.acknowledge().dirty).toBe(true)
  expect(file.ask('undo').dirty).toBe(false)
})

test('a file taken for another encoding is read anew, without what was changed since', () => {
  const file = edit(encodeText('שלום, עולם', 'windows-1255'))
  expect(file.text()).not.toContain('שלום')
  file.change(0, 1, 'x')
  // Reading anew starts from the file's bytes, so the x is gone. The revision still counts on from
  // the change, from 1 to 2.
  expect(file.ask('readAs', { encoding: 'windows-1255' })).toMatchObject({
    encoding: 'windows-1255',
    dirty: false,
    revision: 2,
  })
  expect(file.text()).toBe('שלום, עולם')
  file.change(0, 4, 'טוב')
  expect(file.save().bytes).toEqual(encodeText('טוב, עולם', 'windows-1255'))
  // The new buffer replaces the open one only after reading succeeded, so a refused encoding
  // leaves the edited text as it was.
  expect(() => file.ask('readAs', { encoding: 'utf-8' })).toThrow('not valid utf-8')
  expect(file.text()).toBe('טוב, עולם')
})

describe('refusals change nothing', () => {
  test.each([
    ['a range past the end', 'changes', { changes: [{ from: 0, to: 9, insert: '' }] }, 'InvalidRange'],
    [
      'ranges out of order',
      'changes',
      {
        changes: [
          { from: 1, to: 2, insert: '' },
          { from: 0, to: 1, insert: '' },
        ],
      },
      'InvalidRange',
    ],
    ['too long a text', 'changes', { changes: [{ from: 0, to: 0, insert: '漢漢漢' }] }, 'LimitExceeded'],
    [
      'too long a check',
      'changes',
      { changes: [{ from: 0, to: 0, insert: '漢漢漢' }], validateOnly: true },
      'LimitExceeded',
    ],
    ['a lost snapshot', 'encodeChunk', { token: 7, from: 0 }, 'InvalidState'],
  ])('%s', (_, op, members, code) => {
    // The three letters inserted take nine bytes in UTF-8; with "abc" that makes 12, above the
    // limit of 10.
    const file = edit('abc', { maxBytes: 10 })
    expect(() => file.ask(op, members)).toThrow(expect.objectContaining({ code }))
    // This request also serves to get the state, which must show no trace of the refused one.
    expect(file.ask('readonly', { value: true })).toMatchObject({ revision: 0, dirty: false })
    expect(() => file.ask('set', { text: '' })).toThrow(expect.objectContaining({ code: 'ReadOnly' }))
    expect(file.text()).toBe('abc')
  })

  test('a character that the encoding lacks is reported with its line', () => {
    const file = edit(encodeText('Größe\r\nfür alle', 'windows-1252'))
    file.change(8, 8, '漢')
    expect(() => file.save()).toThrow("Line 2 holds the character 漢, which windows-1252 can't store.")
  })
})

test('a long text is edited anywhere, and saved in chunks that cut no character', () => {
  const line = 'x'.repeat(99) + '😀'
  let expected = line.repeat(3000)
  const file = edit(expected)
  let seed = 1
  // A fixed seed repeats the same edits in every run. The products stay below 2^53, so they are
  // exact.
  const random = (limit: number) => (seed = (seed * 48271) % 2147483647) % limit
  for (let round = 0; round < 200; round++) {
    const from = random(expected.length)
    const to = Math.min(expected.length, from + random(round % 50 === 0 ? 100_000 : 20))
    const insert = 'é\n'.repeat(random(round % 60 === 0 ? 20_000 : 5))
    file.change(from, to, insert)
    expected = expected.slice(0, from) + insert + expected.slice(to)
  }
  expect(file.text() === expected).toBe(true)
  // The request in the condition does the work. The 200 edits stay within the history's limits of
  // 1000 steps and 2^24 units, so undoing reaches the first text.
  while (file.ask<TextState>('undo').canUndo);
  expect(file.text() === line.repeat(3000)).toBe(true)
  expect(file.ask('readonly', { value: false }).dirty).toBe(false)
  expect(saved(file) === line.repeat(3000)).toBe(true)
})

describe('reading a large file page by page', () => {
  const read = (bytes: Uint8Array, offset: number, budget: number, encoding = 'utf-8') => {
    // Reading begins at an even offset, which keeps UTF-16 units whole: offset 1 gives 0. The four
    // bytes beyond the budget leave room for that shift and for a character that crosses the
    // limit.
    const readStart = offset - (offset % 2)
    const kernel = configured({
      decodeOnly: true,
      paged: true,
      head: [...bytes.subarray(0, 4)],
      readStart,
      offset,
      size: bytes.length,
      budget,
      encoding,
    })
    return kernel.open<TextPage>(bytes.slice(readStart, readStart + budget + 4))
  }
  const story = 'Größe\r\n中文字符\n日本語のテキスト、😀 und mehr.\r\n'

  test.each([
    ['utf-8', story, [0xef, 0xbb, 0xbf]],
    ['utf-8', story, []],
    ['utf-16le', story, [0xff, 0xfe]],
    ['utf-16be', story, [0xfe, 0xff]],
    ['gb18030', '他们在北京工作，今年的收入比去年好。\n', []],
    ['shift_jis', 'これは日本語の文章です。カタカナも。\r\n', []],
    ['big5', '他們在臺北工作，今年的收入比去年好。\n', []],
  ])('%s pages follow each other without a gap', (encoding, paragraph, mark) => {
    const text = paragraph.repeat(20)
    const bytes = new Uint8Array([...mark, ...encodeText(text, encoding)])
    for (const budget of [8, 61, 200, 10_000]) {
      let [at, joined] = [0, '']
      while (at < bytes.length) {
        // Small pages are told their encoding; from 200 bytes on, "utf-8" leaves it to the mark or
        // the bytes.
        const page = read(bytes, at, budget, budget < 200 ? encoding : 'utf-8')
        expect(page.start).toBe(at)
        expect(page.end).toBeGreaterThan(at)
        expect(page.end - at).toBeLessThanOrEqual(budget)
        expect(page.encoding).toBe(encoding)
        joined += page.text
        at = page.end
      }
      // The first page's range includes the mark but its text doesn't, so the joined text has
      // none.
      expect(joined).toBe(text)
    }
  })

  test('a page begins with a whole character and ends with a whole line', () => {
    const bytes = encodeText('ä'.repeat(10) + '\r\n' + 'b'.repeat(30), 'utf-8')
    // Byte 1 is inside the first ä, so the page starts at 2. The budget reaches to 25, and the
    // break that ends at 22 lies in the last quarter, so the page stops there.
    expect(read(bytes, 1, 24)).toMatchObject({ start: 2, end: 22, text: 'ä'.repeat(9) + '\r\n' })
    expect(read(bytes, bytes.length, 24)).toMatchObject({ start: bytes.length, end: bytes.length, text: '' })
  })

  test('broken bytes show as replacement characters', () => {
    const bytes = Uint8Array.from([...encodeText('ää', 'utf-8'), 0xff, ...encodeText('ö', 'utf-8')])
    expect(read(bytes, 0, 100).text).toBe('ää\ufffdö')
  })
})

test.each([
  [
    'Straße strasse STRASSE',
    ' strasse ',
    [
      [7, 14],
      [15, 22],
    ],
  ],
  [
    'ΟΔΌΣ οδός',
    'οδός',
    [
      [0, 4],
      [5, 9],
    ],
  ],
  [
    'to\u00a0 \nbe, to be',
    'to be',
    [
      [0, 7],
      [9, 14],
    ],
  ],
  ['co\u00adop\u200beration', 'cooperation', [[0, 13]]],
  ['1+1 (a.b)', '(A.B)', [[4, 9]]],
  ['they said “I don’t”', '"i don\'t"', [[10, 19]]],
  [
    'aaaa',
    'aa',
    [
      [0, 2],
      [2, 4],
    ],
  ],
  ['anything', ' \u00ad ', []],
])('in %j the words %j are found', (text, query, ranges) => {
  // Ranges are half-open offsets into the text as given, invisible characters included:
  // "cooperation" with two of them spans 0 to 13. A search goes on where the last match ended, so
  // "aa" is found twice in "aaaa", not three times.
  expect(configured().request({ op: 'search', text, query })).toEqual(ranges.map(([from, to]) => ({ from, to })))
})
