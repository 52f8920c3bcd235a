/*
 * Tests parsing, bitmap decoding, raster operations, rectangle sets and the size and restore
 * arithmetic of the mapping. Most pictures are built in memory by the fixture's helpers, parsed,
 * and compared by the commands of their records. Expected objects are often partial, so they name
 * just the fields that a case is about. Positions in the command lists depend on the format: an
 * EMF starts with its header record, a WMF with its first drawing record.
 */
import { describe, expect, test } from 'vitest'
import type { MetafileCommand } from './command'
import { decodeDib } from './dib/decode-dib'
import type { MetafileDocument } from './document'
import { detectMetafileFormat, parseMetafile } from './format'
import { combineRectangleSets } from './geometry'
import { DEFAULT_LIMITS } from './limits'
import { metafileOutputSize, metafileRestoreCount } from './mapping'
import { emf, emfPlus, type EmfPlusRecord, type EmfRecord, floats, shorts, u32, wmf } from './metafile.fixture'
import { evaluateRop3Byte } from './raster-operation'

const commandsOf = ({ records }: MetafileDocument): (MetafileCommand | undefined)[] =>
  records.map(({ command }) => command)

/**
 * A record without a command gives undefined, which keeps the positions in step with the records.
 */
const kindsOf = (document: MetafileDocument): (string | undefined)[] =>
  commandsOf(document).map((command) => command?.kind)

const LINE_TO: EmfRecord = [54, u32(5, 5)]

describe('EMF', () => {
  // Numbers in the records must agree with their layout. In the text case 8 bytes of record header
  // and 17 numbers put the string at 76, and its two 16-bit characters put the advances at 80. In
  // the last case, a source at 5, 6 with size 3 by 4 ends at 8, 10.
  test.each<[string, EmfRecord, unknown]>([
    [
      'polygon16',
      [86, [...u32(0, 0, 0, 0, 2), ...shorts(1, 2, -3, 4)]],
      {
        points: [
          { x: 1, y: 2 },
          { x: -3, y: 4 },
        ],
      },
    ],
    [
      'several lines',
      [90, [...u32(0, 0, 0, 0, 2, 3, 1, 2), ...shorts(1, 1, 2, 2, 3, 3)]],
      { commands: [{ kind: 'polyline', points: [{ x: 1, y: 1 }] }, { kind: 'polyline' }] },
    ],
    [
      'text with advances',
      [84, [...u32(0, 0, 0, 0, 0, 0, 0, 7, 8, 2, 76, 0, 0, 0, 0, 0, 80), ...shorts(0x41, 0x2022), ...u32(10, 12)]],
      { kind: 'text', point: { x: 7, y: 8 }, text: 'A•', dx: [10, 12] },
    ],
    [
      'a pen with its own dashes',
      [95, u32(3, 0, 0, 0, 0, 0x10007, 4, 0, 0xff, 0, 3, 1, 2, 3)],
      { kind: 'create-object', handle: 3, object: { width: 4, color: 'rgb(255, 0, 0)', dashPattern: [1, 2, 3] } },
    ],
    ['a gradient', [118, u32(0, 0, 0, 0, 0, 0, 0)], { kind: 'gradient-fill', mode: 'horizontal' }],
    ['justified text', [120, u32(6, 2)], { kind: 'set-text-justification', breakExtra: 6, breakCount: 2 }],
    ['the whole clip', [75, u32(0, 5)], { kind: 'reset-clip' }],
    [
      'a source of its own',
      [76, u32(0, 0, 0, 0, 1, 2, 3, 4, 0xcc0020, 5, 6, ...Array<number>(12).fill(0))],
      { kind: 'bitmap', deviceSource: true, source: { left: 5, top: 6, right: 8, bottom: 10 } },
    ],
  ])('reads %s', (_, record, expected) => {
    const document = parseMetafile(emf(record))
    expect(document.warnings).toEqual([])
    // Place 0 belongs to the header, so the record under test is at 1.
    expect(commandsOf(document)[1]).toMatchObject(expected as object)
  })

  test('ends at the first fault, or reads on and lists them', () => {
    // The polygon claims 9 points but holds none. It starts at byte 88 and is 28 bytes long, so
    // its points would begin at 116, where the record ends.
    const bytes = emf([3, u32(0, 0, 0, 0, 9)], LINE_TO, [69])
    expect(() => parseMetafile(bytes)).toThrow('Point count exceeds EMF record at byte 116')
    const document = parseMetafile(bytes, { errorMode: 'warn' })
    // The faulty record stays in the list without a command, and the line after it is still read.
    expect(kindsOf(document)).toEqual([undefined, undefined, 'line-to', undefined, undefined])
    expect(document.warnings).toMatchObject([
      { code: 'truncated-record', message: expect.stringMatching(/^EMR_POLYGON: Point count/), recordType: 3 },
      { code: 'unsupported-record', message: 'EMR_69 is not implemented' },
    ])
  })

  test('keeps its limits also where faults are allowed', () => {
    // Header, two lines and end make 4 records and 88 + 16 + 16 + 20 = 140 bytes, above the limits
    // of the first two cases. The third fails because a limit must be an integer.
    const parse = (limits: object) => () => parseMetafile(emf(LINE_TO, LINE_TO), { errorMode: 'warn', limits })
    expect(parse({ maxRecords: 2 })).toThrow('Record count exceeds 2')
    expect(parse({ maxBytes: 100 })).toThrow('Input exceeds 100 byte limit')
    expect(parse({ maxRecords: 1.5 })).toThrow('maxRecords must be a positive safe integer')
  })

  // The flag decides how the older records beside the newer ones are treated: with 1 they are a
  // second copy of the picture, with 0 they belong to it.
  const header = (flags: number): readonly [number, number, number[]] => [0x4001, flags, u32(0, 0, 96, 96)]
  const clear = [0x4009, 0, u32(0xff00ff00)] as const
  const getDeviceContext = [0x4004, 0] as const

  test('draws one copy of a picture that is there twice', () => {
    const picture = (flags: number, last: EmfPlusRecord): MetafileDocument =>
      parseMetafile(emf(emfPlus(header(flags)), emfPlus(clear), LINE_TO, emfPlus(last), LINE_TO))
    // The first line is a copy and is dropped. Once the newer records ask for the device context,
    // the older ones draw again, so the second line stays.
    expect(kindsOf(picture(1, getDeviceContext)).slice(2, 6)).toEqual(['group', 'noop', 'group', 'line-to'])
    expect(kindsOf(picture(0, getDeviceContext)).slice(2, 6)).toEqual(['group', 'line-to', 'group', 'line-to'])
    const unknown = [0x4037, 0] as const
    // A newer record that can't be read turns the choice round: the newer copy is given up and
    // both older lines are drawn.
    expect(kindsOf(picture(1, unknown)).slice(2, 6)).toEqual(['noop', 'line-to', undefined, 'line-to'])
  })

  test('puts objects together that come in pieces', () => {
    const brush = u32(0xdbc01002, 0, 0x80ff0000)
    // Both pieces carry the same id, type and continuation flag. Each also repeats the total of 12
    // bytes, so the object is complete when 4 and 8 bytes have come together.
    const [id, type, continued] = [7, 1 << 8, 0x8000]
    const pieces = [brush.slice(0, 4), brush.slice(4)]
    const define = pieces.map((piece) => [0x4008, id | type | continued, [...u32(12), ...piece]] as const)
    // The rectangle is x, y, width and height in 16 bits, so 1, 2, 3, 4 becomes right 1 + 3 = 4
    // and bottom 2 + 4 = 6.
    const fill = [0x400a, 0x4000, [...u32(id, 1), ...shorts(1, 2, 3, 4)]] as const
    const group = commandsOf(parseMetafile(emf(emfPlus(...define, fill))))[1]
    // The first piece yields a command that merely notes the continuation; the second notes the
    // finished brush. The opacity is 0x80 / 255, rounded to 0.502.
    expect(group).toMatchObject({
      commands: [
        { reason: 'EMF+ continued object 7' },
        { reason: 'EMF+ brush object 7' },
        {
          kind: 'fill-rects',
          paint: { color: 'rgba(255, 0, 0, 0.502)' },
          rects: [{ left: 1, top: 2, right: 4, bottom: 6 }],
        },
      ],
    })
  })

  test('makes curves of the points that a smooth line passes', () => {
    // The object record stores this pen under id 1, and the curve refers to it by that number.
    const pen = [...u32(0xdbc01002, 0, 0, 0), ...floats(2), ...u32(0xdbc01002, 0, 0xff000000)]
    const curve = [...floats(0.5), ...u32(3), ...floats(0, 0, 10, 0, 5, 9)]
    const group = commandsOf(
      parseMetafile(emf(emfPlus([0x4008, 0x201, pen], [0x4017, 1, curve], [0x4025, 0, u32(1)], [0x4026, 0, u32(1)]))),
    )[1]
    const commands = group?.kind === 'group' ? group.commands : []
    // Three points on a closed curve make three Bézier segments of three points each, plus the
    // start: 10 in all. The last type is 3 with the closing bit 0x80 added.
    expect(commands[1]).toMatchObject({ path: { pointTypes: [0, 3, 3, 3, 3, 3, 3, 3, 3, 0x83] }, stroke: { width: 2 } })
    // Saving and restoring go by a number in the file; the restore comes out as one step back.
    expect(commands.slice(2)).toEqual([{ kind: 'save' }, { kind: 'restore', relative: -1 }])
  })
})

describe('WMF', () => {
  const pen = [0x2fa, shorts(0, 1, 0, 0, 0)] as const

  test('numbers objects by the lowest free place', () => {
    // The third pen gets 0 again, as the deletion before it freed that place. The selected 0x8005
    // has its top bit set, which moves up to the top of a 32-bit handle.
    const document = parseMetafile(wmf([pen, pen, [0x1f0, shorts(0)], pen, [0x12d, shorts(0x8005)]]))
    const handles = commandsOf(document).map((command) => command && 'handle' in command && command.handle)
    expect(handles).toEqual([0, 1, 0, 0, 0x80000005, undefined])
  })

  // WMF stores y before x, so 200, 300 is a window 300 wide and 200 high, and the line to 900, 900
  // doesn't widen it. With no window, the single point 5, 5 is given an extent of 1 each way.
  test.each([
    [
      'the window',
      wmf([
        [0x20c, shorts(200, 300)],
        [0x213, shorts(900, 900)],
      ]),
      { right: 300, bottom: 200 },
    ],
    ['what is drawn', wmf([[0x213, shorts(5, 5)]]), { left: 5, top: 5, right: 6, bottom: 6 }],
    ['its header', wmf([], [10, 20, 1450, 740, 1440]), { left: 10, top: 20, right: 1450, bottom: 740 }],
    ['a header with filling', wmf([], [0, 0, 1440, 720, 1440], 2), { right: 1440, bottom: 720 }],
  ])('takes its bounds from %s', (_, bytes, bounds) => {
    expect(parseMetafile(bytes).bounds).toMatchObject(bounds)
  })

  // Advances are stored per byte, not per character. The two bytes of a Chinese character
  // therefore add up to 10 + 10 = 20, while the one-byte sets keep 10.
  test.each([
    [134, [0xd6, 0xd0, 0xce, 0xc4], '中文', [20, 20]],
    [204, [0xcf, 0xf0], 'Пр', [10, 10]],
    [0, [0xe9], 'é', [10]],
  ])('8-bit text has the encoding of its font, whose character set is %i', (charset, bytes, text, dx) => {
    const name = [...bytes, ...Array.from({ length: 32 - bytes.length }, () => 0)]
    const font = [...shorts(-12, 0, 0, 0, 400), 0, 0, 0, charset, 0, 0, 0, 0, ...name]
    const advances = shorts(...bytes.map(() => 10))
    // The advances start on a 16-bit boundary, so text with an odd number of bytes needs a filling
    // byte.
    const odd = bytes.length % 2 ? [0] : []
    const output = [...shorts(5, 5, bytes.length, 0), ...bytes, ...odd, ...advances]
    const { records } = parseMetafile(
      wmf([
        [0x2fb, font],
        [0x12d, shorts(0)],
        [0xa32, output],
      ]),
    )
    // The record in the middle selects the font; without it, the text wouldn't be tied to the
    // character set.
    const [created, , drawn] = records.map(({ command }) => command)
    expect(created).toMatchObject({ object: { faceName: text } })
    expect(drawn).toMatchObject({ text, dx })
  })

  test('reads sizes whose upper half holds rubbish', () => {
    const bytes = wmf([pen, pen])
    // The file header takes 18 bytes and the first pen 16, so this is the third byte of the second
    // pen's size. Taken at its word, that size would run far past the end of the file.
    bytes[18 + 16 + 2] = 0x4a
    expect(kindsOf(parseMetafile(bytes))).toEqual(['create-object', 'create-object', undefined])
  })

  test('draws a newer picture within it, and not both', () => {
    const inner = [...emf(LINE_TO)]
    const pieces = [inner.slice(0, 60), inner.slice(60)].map((piece, index) => {
      // The inner picture has 88 + 16 + 20 = 124 bytes. The first piece holds 60 and announces the
      // 64 still to come, the second announces 0.
      const rest = index === 0 ? inner.length - 60 : 0
      const data = [...u32(0x43464d57, 1), ...shorts(0, 0, 0), ...u32(0, 2, piece.length, rest, inner.length)]
      return [0x626, [...shorts(15, data.length + piece.length), ...data, ...piece]] as const
    })
    const document = parseMetafile(wmf([...pieces, [0x213, shorts(5, 5)]]))
    // The picture appears at the piece that completes it. The line after it belongs to the older
    // copy and is dropped.
    expect(kindsOf(document)).toEqual(['noop', 'embedded-metafile', 'noop', undefined])
    expect(commandsOf(document)[1]).toMatchObject({ data: Uint8Array.from(inner) })
  })
})

// Six bytes are the least that can be told apart: type, header length in words and version. With
// 10 in place of 9 the same bytes aren't accepted.
test.each([
  ['', null],
  [[1, 0, 9, 0, 0], null],
  [[2, 0, 9, 0, 0, 3], 'wmf'],
  [[2, 0, 10, 0, 0, 3], null],
  [emf(), 'emf'],
])('tells formats apart (%#)', (bytes, format) => {
  expect(detectMetafileFormat(Uint8Array.from(bytes as number[]))).toBe(format)
})

describe('bitmaps', () => {
  // A negative height means that the rows are stored from the top down.
  const header = (width: number, height: number, bits: number, compression = 0, colors = 0): number[] => [
    ...u32(40, width, height),
    ...shorts(1, bits),
    ...u32(compression, 0, 0, 0, colors, 0),
  ]
  const white = [255, 255, 255, 255]
  const black = [0, 0, 0, 255]

  // Rows are filled up to 4 bytes. In the 4-bit case the row stored first is the lower one, so its
  // white pixel comes last in the result. The 24-bit pixels are stored blue, green, red. The run
  // covers two of three pixels, and the one left over stays transparent.
  test.each<[string, number[], number[][]]>([
    ['1 bit', [...header(2, 1, 1), ...u32(0, 0xff0000), 0x40, 0, 0, 0], [black, [255, 0, 0, 255]]],
    ['4 bits from below', [...header(1, 2, 4, 0, 2), ...u32(0, 0xffffff), 0x10, 0, 0, 0, 0, 0, 0, 0], [black, white]],
    ['16 bits', [...header(1, 1, 16), 0xff, 0x7f, 0, 0], [white]],
    [
      '24 bits from above',
      [...header(1, -2, 24), 1, 2, 3, 0, 4, 5, 6, 0],
      [
        [3, 2, 1, 255],
        [6, 5, 4, 255],
      ],
    ],
    ['masks', [...header(1, 1, 32, 3), ...u32(0xff, 0xff00, 0xff0000), 1, 2, 3, 9], [[1, 2, 3, 255]]],
    [
      'runs',
      [...header(3, 1, 8, 1, 1), ...u32(0x010203), 2, 0, 0, 1],
      [
        [1, 2, 3, 255],
        [1, 2, 3, 255],
        [0, 0, 0, 0],
      ],
    ],
  ])('decodes %s', (_, bytes, pixels) => {
    expect([...decodeDib(Uint8Array.from(bytes), DEFAULT_LIMITS).pixels]).toEqual(pixels.flat())
  })

  test('refuses sizes before it takes memory', () => {
    const decode = (bytes: number[]) => () => decodeDib(Uint8Array.from(bytes), DEFAULT_LIMITS)
    // Each side is below the limit of 32,768, but 900 million pixels are above the 64 million
    // allowed. No pixel data follows the header, so a check made after reading would report a
    // truncated record instead.
    expect(decode(header(30_000, 30_000, 32))).toThrow('DIB dimensions exceed configured limits')
    expect(decode(header(1, -1, 4, 2))).toThrow('RLE-compressed DIBs cannot be top-down')
    expect(decode(header(9, 9, 24))).toThrow('record is truncated')
  })
})

test('the code of a raster operation is its own table of answers', () => {
  // The bits of 0xf0, 0xcc and 0xaa run through the eight combinations of three inputs. Each bit
  // of the result thus answers one combination, and together they spell the code.
  for (let code = 0; code < 256; code++) expect(evaluateRop3Byte(code, 0xf0, 0xcc, 0xaa)).toBe(code)
})

test('combines rectangles to the fewest that cover the area', () => {
  const square = { left: 0, top: 0, right: 10, bottom: 10 }
  const hole = { left: 4, top: 4, right: 6, bottom: 6 }
  const around = combineRectangleSets([square], [hole], (a, b) => a && !b)!
  // The bands above and below the hole are whole, and the one beside it splits in two. The area is
  // 100 - 4 = 96.
  expect(around).toHaveLength(4)
  const area = around.reduce((sum, { left, top, right, bottom }) => sum + (right - left) * (bottom - top), 0)
  expect(area).toBe(96)
})

test('output sizes follow what is asked for', () => {
  // 200 by 100 units at 96 per inch give 200 by 100 pixels, so 192 dpi doubles both sides.
  const document = parseMetafile(wmf([], [0, 0, 200, 100, 96]))
  const size = (options: object): number[] => Object.values(metafileOutputSize(document, options))
  expect(size({})).toEqual([200, 100])
  expect(size({ scale: 1.5 })).toEqual([300, 150])
  expect(size({ width: 50 })).toEqual([50, 25])
  expect(size({ dpi: 192 })).toEqual([400, 200])
  expect(size({ scale: 0.0001 })).toEqual([1, 1])
  expect(() => size({ width: -1 })).toThrow('width must be a positive finite number')
  expect(() => size({ dpi: 4801 })).toThrow('dpi must be')
})

// The columns are the requested number, the saved states and how many of them go. The second case
// is cut to the depth.
test.each([
  [-1, 0, 0],
  [-3, 2, 2],
  [2, 5, 4],
  [6, 5, 0],
  [1.5, 5, 0],
])('restore %d of %d saved states takes %d', (relative, depth, count) => {
  expect(metafileRestoreCount(relative, depth)).toBe(count)
})
