/*
 * Draws small pictures built from raw records in a real canvas and checks single pixels, so parser
 * and renderer are tested together. Most tests pass bytes from the fixture builders to `pixelsOf`
 * and choose points on both sides of an expected edge. Expected colours rest on the white
 * background that `pixelsOf` sets. Texts are checked by where dark pixels lie rather than by exact
 * shapes, since the fonts differ between machines.
 */
import { expect, test } from 'vitest'
import { emf, emfPlus, type EmfRecord, floats, shorts, u32, wmf, type WmfRecord } from '../metafile.fixture'
import { createMetafileCanvas, createMetafileCanvasAsync, renderMetafileBlobToPng } from './index'
import type { MetafileRenderOptions } from './render-options'

/**
 * Renders once and returns a reader of single pixels. Alpha is cut off, so colours compare as
 * three numbers.
 */
function pixelsOf(bytes: Uint8Array, options: MetafileRenderOptions = {}): (x: number, y: number) => number[] {
  const { canvas } = createMetafileCanvas(bytes, { backgroundColor: 'white', ...options })
  const context = canvas.getContext('2d') as CanvasRenderingContext2D
  return (x, y) => [...context.getImageData(x, y, 1, 1).data.subarray(0, 3)]
}

const WHITE = [255, 255, 255]
const BLACK = [0, 0, 0]
const RED = [255, 0, 0]

const redBrush: EmfRecord[] = [
  [39, u32(1, 0, 0xff, 0)],
  [37, u32(1)],
  [37, u32(0x80000008)],
]
const rectangle = (left: number, top: number, right: number, bottom: number): EmfRecord => [
  43,
  u32(left, top, right, bottom),
]
const everywhere = rectangle(0, 0, 100, 100)

test('a restored clip is as wide as when it was saved', () => {
  // The second clip leaves only the corner up to 10 for the first fill. After the restore, the
  // rectangle from 20 to 99 is cut at 50 again, so 30 is red and 70 stays white.
  const at = pixelsOf(
    emf(
      ...redBrush,
      [30, u32(0, 0, 50, 50)],
      [33],
      [30, u32(0, 0, 10, 10)],
      everywhere,
      [34, u32(-1)],
      rectangle(20, 20, 99, 99),
    ),
  )
  expect([at(5, 5), at(15, 15), at(30, 30), at(70, 70)]).toEqual([RED, WHITE, RED, WHITE])
})

test('raster operations combine with what is there', () => {
  const inverted: EmfRecord[] = [[20, u32(6)], rectangle(0, 0, 50, 100)]
  const at = pixelsOf(emf(...redBrush, ...inverted))
  expect([at(20, 50), at(80, 50)]).toEqual([BLACK, WHITE])
  // White combined with red by exclusive or gives cyan. Where the two rectangles overlap, from 50
  // to 60, the second one brings white back.
  const moved = pixelsOf(emf(...redBrush, [20, u32(7)], rectangle(40, 40, 60, 60), rectangle(50, 50, 80, 80)))
  const cyan = [0, 255, 255]
  expect([moved(45, 45), moved(55, 55), moved(70, 70), moved(30, 30)]).toEqual([cyan, WHITE, cyan, WHITE])
  // A colour within an outline, in two steps that meet between pixels.
  const run = [rectangle(0, 0, 100, 45), rectangle(0, 45, 100, 100)]
  const brush = (color: number): EmfRecord[] => [
    [39, u32(1, 0, color, 0)],
    [37, u32(1)],
  ]
  // The first red run turns white to cyan, the square is then made black, and the second run turns
  // cyan back to white and black to red. At 77 pixels for 100 units the seam at 45 falls on 34.65,
  // so rows 34 and 35 would show a gap or an overlap.
  const within = pixelsOf(
    emf(
      [37, u32(0x80000008)],
      [20, u32(7)],
      ...brush(0xff),
      ...run,
      [20, u32(13)],
      ...brush(0),
      rectangle(20, 20, 80, 80),
      [20, u32(7)],
      ...brush(0xff),
      ...run,
    ),
    { width: 77, height: 77 },
  )
  expect([within(5, 5), within(38, 34), within(38, 35), within(38, 50)]).toEqual([WHITE, RED, RED, RED])
  const patBlt = (rop: number) => [0x61d, [...u32(rop), ...shorts(100, 50, 0, 0)]] as const
  const old = pixelsOf(wmf([patBlt(0x42), patBlt(0x550009)], [0, 0, 100, 100, 96]))
  expect([old(20, 50), old(80, 50)]).toEqual([WHITE, WHITE])
})

test.each<[string, WmfRecord]>([
  ['old bitmaps', [0x922, [...u32(0xf00021), ...shorts(0, 0, 0, 100, 50, 0, 10)]]],
  ['bitmaps', [0x940, [...u32(0xf00021), ...shorts(0, 0, 0, 100, 50, 0, 10)]]],
  ['stretched bitmaps', [0xb41, [...u32(0xf00021), ...shorts(100, 50, 0, 0, 0, 100, 50, 0, 10)]]],
])('records for %s without one fill with the brush', (_, record) => {
  const brush: WmfRecord = [0x2fc, [...shorts(0), ...u32(0xff), ...shorts(0)]]
  // The fill starts at 10 and is 50 wide, so 5 and 80 lie outside it and 30 lies within.
  const at = pixelsOf(wmf([brush, [0x12d, shorts(0)], record], [0, 0, 100, 100, 96]))
  expect([at(5, 50), at(30, 50), at(80, 50)]).toEqual([WHITE, RED, WHITE])
})

test('pies open against the clock unless the file says otherwise', () => {
  // The two rays point from the centre to the right and to the top. Against the clock they enclose
  // the upper right quarter, and the other way round the remaining three.
  const pie: EmfRecord = [47, u32(0, 0, 100, 100, 100, 50, 50, 0)]
  const quarter = pixelsOf(emf(...redBrush, pie))
  expect([quarter(70, 30), quarter(30, 70)]).toEqual([RED, WHITE])
  const rest = pixelsOf(emf(...redBrush, [57, u32(2)], pie))
  expect([rest(70, 30), rest(30, 70)]).toEqual([WHITE, RED])
})

test('an opaque text covers what lies behind it and nothing else', () => {
  // The text is two spaces, so any change of colour comes from its background and not from ink.
  const text: EmfRecord = [84, [...u32(0, 0, 0, 0, 0, 0, 0, 50, 50, 2, 76, 0, 0, 0, 0, 0, 0), ...shorts(0x20, 0x20)]]
  const at = pixelsOf(emf(...redBrush, everywhere, [22, u32(24)], text))
  expect(at(52, 45)).toEqual(RED)
  const opaque = pixelsOf(emf(...redBrush, everywhere, [22, u32(24)], [18, u32(2)], text))
  expect([opaque(52, 45), opaque(52, 60)]).toEqual([WHITE, RED])
})

test('newer records keep their own transform from one comment to the next', () => {
  const fill = [0x400a, 0xc000, [...u32(0xffff0000, 1), ...shorts(0, 0, 10, 10)]] as const
  const scale = [0x402a, 0, floats(5, 0, 0, 5, 0, 0)] as const
  // The scale comes before the old records and the fill after them. The fill of 10 units must
  // still reach 50, while the old rectangle at 80 to 90 must stay unscaled.
  const at = pixelsOf(emf(emfPlus(scale), ...redBrush, rectangle(80, 80, 90, 90), emfPlus(fill)))
  expect([at(40, 40), at(60, 60), at(85, 85)]).toEqual([RED, WHITE, RED])
})

/** A picture that shows another one all over, so many times. */
function nest(inner: Uint8Array, times: number): Uint8Array<ArrayBuffer> {
  // Pads the inner file to a multiple of four bytes: a length of 10 gets 2 zeros, and one of 12
  // none.
  const filling = Array<number>((4 - (inner.length % 4)) % 4).fill(0)
  const image = [...u32(0xdbc01002, 2, 3, inner.length), ...inner, ...filling]
  const draw = [0x401a, 1, [...u32(0, 2), ...floats(0, 0, 100, 100), ...floats(0, 0, 100, 100)]] as const
  // The image is stored once and drawn by repeated records, which keeps the file small however
  // often it's shown.
  return emf(emfPlus([0x4008, 0x501, image]), ...Array.from({ length: times }, () => emfPlus(draw)))
}

test('a picture within a picture shows its frame, however far it draws', () => {
  const inner = emf(...redBrush, rectangle(50, 50, 100, 100))
  const bounds = new DataView(inner.buffer)
  // Overwrites the box at byte 8 of the inner header. If that box set the scale, the edge at 50
  // would land near 31, as (50 + 352) / 1294 of the width, and the point at 52 would be white.
  for (const [index, edge] of [-352, -352, 942, 942].entries()) bounds.setInt32(8 + 4 * index, edge, true)
  const at = pixelsOf(nest(inner, 1))
  expect([at(25, 25), at(48, 75), at(52, 52), at(95, 95)]).toEqual([WHITE, WHITE, RED, RED])
})

test('pictures within pictures share one number of records', async () => {
  let bomb = emf(...redBrush, everywhere)
  expect(pixelsOf(nest(bomb, 30))(50, 50)).toEqual(RED)
  // Five more levels of 30 would draw the innermost picture 30 to the fifth, or 24.3 million,
  // times. Each file alone has far fewer than 2000 records, so only a count shared by all levels
  // stops it.
  for (let depth = 0; depth < 5; depth++) bomb = nest(bomb, 30)
  await expect(createMetafileCanvasAsync(bomb, { limits: { maxRecords: 2000 } })).rejects.toThrow(
    'Record count exceeds 2000',
  )
})

test('makes PNG pictures of a size that fits, and of nothing else', async () => {
  const large = wmf([], [0, 0, 10_000, 5000, 96])
  // The longer side is brought from 10,000 to 400, and the same factor of 0.04 makes 200 of 5000.
  expect(await renderMetafileBlobToPng(new Blob([large]), { maxOutputDimension: 400 })).toMatchObject({
    format: 'wmf',
    width: 400,
    height: 200,
    sourceWidth: 10_000,
    blob: { type: 'image/png' },
  })
  expect(await renderMetafileBlobToPng(new Blob(['GIF89a']))).toBeNull()
  // A size asked for outright is refused, not shrunk.
  expect(() => pixelsOf(large, { width: 32_768, height: 32_768 })).toThrow('Output dimensions exceed configured limits')
})

test('old equations have dots above their letters', () => {
  const name = [...'MT Extra\0\0'].map((letter) => letter.charCodeAt(0))
  const font: WmfRecord = [0x2fb, [...shorts(-60, 0, 0, 0, 400), 0, 0, 0, 2, 0, 0, 0, 0, ...name]]
  const dot: WmfRecord = [0x521, [...shorts(1), 0x26, 0, ...shorts(10, 10)]]
  const at = pixelsOf(wmf([font, [0x12d, shorts(0)], dot], [0, 0, 100, 100, 96]))
  const isDrawn = (from: number, to: number) =>
    Array.from({ length: 100 * (to - from) }, (_, index) => at(index % 100, from + Math.floor(index / 100))).some(
      ([red]) => red! < 128,
    )
  // The letter is an ampersand, which at height 60 from y 10 would leave ink down to about 61.
  // Only the dot that replaces it stays above row 45.
  expect([isDrawn(0, 45), isDrawn(45, 100)]).toEqual([true, false])
})

test('letters that share one width stand beside each other', () => {
  const font = [...u32(1, -30, 0, 0, 0, 400), ...Array<number>(72).fill(0)]
  const inkIn = (from: number, to: number) => {
    const text = [0x49, 0x49, 0x49]
    const written = [
      ...u32(0, 0, 0, 0, 2, 0, 0, 5, 20, 3, 76, 0, 0, 0, 0, 0, 84),
      ...shorts(...text, 0),
      ...u32(60, 0, 0),
    ]
    const at = pixelsOf(emf([18, u32(1)], [82, font], [37, u32(1)], [84, written]))
    return Array.from({ length: to - from }, (_, x) => at(from + x, 35)[0]!).filter((red) => red < 128).length
  }
  expect([inkIn(5, 60) > 0, inkIn(60, 99)]).toEqual([true, 0])
})

test('a Hebrew text is read from the right, also where the file says how wide its letters are', () => {
  // A broad letter comes first, and so stands on the right.
  const text = [0x5e9, 0x5f3, 0x5f3, 0x5f3]
  // The advances add up to 85, so the text reaches from 5 to 90 and both halves hold some of it.
  const dx = [40, 15, 15, 15]
  const written = (options: number): EmfRecord => [
    84,
    [...u32(0, 0, 0, 0, 2, 0, 0, 5, 20, text.length, 76, options, 0, 0, 0, 0, 84), ...shorts(...text), ...u32(...dx)],
  ]
  const inkIn = (options: number, from: number, to: number) => {
    const font = [...u32(1, -50, 0, 0, 0, 400), ...Array<number>(72).fill(0)]
    const at = pixelsOf(emf([18, u32(1)], [82, font], [37, u32(1)], written(options)))
    let ink = 0
    for (let x = from; x < to; x++) for (let y = 0; y < 100; y++) if (at(x, y)[0]! < 128) ink++
    return ink
  }
  expect(inkIn(0, 50, 95)).toBeGreaterThan(inkIn(0, 0, 50))
  // With this option the letters already stand as seen, so the broad one keeps the left side.
  expect(inkIn(0x1000, 0, 50)).toBeGreaterThan(inkIn(0x1000, 50, 95))
})
