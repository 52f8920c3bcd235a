import { workInSlices } from '@/core/artifacts'
import type { ImageAdjustments } from '../model'

/** Rows of a matrix that makes the new red, green and blue of the old ones. */
type ColorMatrix = readonly [number, number, number, number, number, number, number, number, number]

/** What a share of `amount` of a colour change does; the functions are those of the page's own filters. */
const saturate = (s: number): ColorMatrix =>
  [
    0.213 + 0.787 * s,
    0.715 - 0.715 * s,
    0.072 - 0.072 * s,
    0.213 - 0.213 * s,
    0.715 + 0.285 * s,
    0.072 - 0.072 * s,
    0.213 - 0.213 * s,
    0.715 - 0.715 * s,
    0.072 + 0.928 * s,
  ] as unknown as ColorMatrix

const grayscale = (amount: number): ColorMatrix => {
  const s = 1 - amount
  return [
    0.2126 + 0.7874 * s,
    0.7152 - 0.7152 * s,
    0.0722 - 0.0722 * s,
    0.2126 - 0.2126 * s,
    0.7152 + 0.2848 * s,
    0.0722 - 0.0722 * s,
    0.2126 - 0.2126 * s,
    0.7152 - 0.7152 * s,
    0.0722 + 0.9278 * s,
  ] as unknown as ColorMatrix
}

const sepia = (amount: number): ColorMatrix => {
  const s = 1 - amount
  return [
    0.393 + 0.607 * s,
    0.769 - 0.769 * s,
    0.189 - 0.189 * s,
    0.349 - 0.349 * s,
    0.686 + 0.314 * s,
    0.168 - 0.168 * s,
    0.272 - 0.272 * s,
    0.534 - 0.534 * s,
    0.131 + 0.869 * s,
  ] as unknown as ColorMatrix
}

const rotateHue = (degrees: number): ColorMatrix => {
  const angle = (degrees * Math.PI) / 180
  const [c, s] = [Math.cos(angle), Math.sin(angle)]
  return [
    0.213 + c * 0.787 - s * 0.213,
    0.715 - c * 0.715 - s * 0.715,
    0.072 - c * 0.072 + s * 0.928,
    0.213 - c * 0.213 + s * 0.143,
    0.715 + c * 0.285 + s * 0.14,
    0.072 - c * 0.072 - s * 0.283,
    0.213 - c * 0.213 - s * 0.787,
    0.715 - c * 0.715 + s * 0.715,
    0.072 + c * 0.928 + s * 0.072,
  ] as unknown as ColorMatrix
}

const clampByte = (value: number): number => (value < 0 ? 0 : value > 255 ? 255 : value)

/** Brightness and contrast of each level. */
function levels({ brightness, contrast }: ImageAdjustments): Float32Array {
  return Float32Array.from({ length: 256 }, (_, level) => {
    const lit = clampByte(level * (1 + brightness))
    return clampByte((lit - 127.5) * (1 + contrast) + 127.5)
  })
}

/** Pixels that are worked on without a pause. */
const AT_ONCE = 1 << 17

/**
 * Colours pixels as the page's filters show the adjustments, on every web view alike. A blur is `scale` times as wide
 * as in the picture's full size. The page lives on meanwhile.
 */
export async function adjustPixels(
  pixels: ImageData,
  adjustments: ImageAdjustments,
  scale = 1,
  signal?: AbortSignal,
): Promise<void> {
  const { data } = pixels
  const { brightness, contrast, saturation, temperature, grayscale: grey, sepia: brown, blur } = adjustments
  const steps = [
    saturation !== 0 && saturate(1 + saturation),
    grey > 0 && grayscale(grey),
    brown > 0 && sepia(brown),
    temperature !== 0 && rotateHue(12 * temperature),
  ].filter((step) => step !== false)
  if (brightness !== 0 || contrast !== 0 || steps.length) {
    const table = levels(adjustments)
    let start = 0
    await workInSlices(() => {
      const end = Math.min(data.length, start + AT_ONCE * 4)
      colorPixels(data, start, end, table, steps)
      start = end
      return start < data.length
    }, signal)
  }
  if (blur > 0) await blurPixels(pixels, blur * scale, signal)
}

function colorPixels(
  data: Uint8ClampedArray,
  start: number,
  end: number,
  table: Float32Array,
  steps: readonly ColorMatrix[],
): void {
  for (let at = start; at < end; at += 4) {
    if (data[at + 3] === 0) continue
    let red = table[data[at]!]!
    let green = table[data[at + 1]!]!
    let blue = table[data[at + 2]!]!
    for (const matrix of steps) {
      const [r, g, b] = [red, green, blue]
      red = clampByte(matrix[0] * r + matrix[1] * g + matrix[2] * b)
      green = clampByte(matrix[3] * r + matrix[4] * g + matrix[5] * b)
      blue = clampByte(matrix[6] * r + matrix[7] * g + matrix[8] * b)
    }
    data[at] = red
    data[at + 1] = green
    data[at + 2] = blue
  }
}

/** Three passes of averages come close to a bell curve of that deviation. */
async function blurPixels({ data, width, height }: ImageData, deviation: number, signal?: AbortSignal): Promise<void> {
  const ideal = Math.sqrt((12 * deviation * deviation) / 3 + 1)
  const lower = Math.floor(ideal) - (Math.floor(ideal) % 2 === 0 ? 1 : 0)
  const lowerPasses = Math.round((12 * deviation * deviation - 3 * lower * lower - 12 * lower - 9) / (-4 * lower - 4))
  const radii = [0, 1, 2].map((pass) => (pass < lowerPasses ? lower - 1 : lower + 1) / 2)
  if (radii.every((radius) => radius < 1)) return
  const rowsAtOnce = Math.ceil(AT_ONCE / width)
  const lines = new LineBlur(width, radii)
  const averages = radii.filter((radius) => radius > 0).map((radius) => new RowAverage(width * 4, radius))
  const reach = averages.reduce((sum, { radius }) => sum + radius, 0)
  const values = new Float32Array(width * 4)
  let row = 0
  await workInSlices(() => {
    const end = Math.min(height + reach, row + rowsAtOnce)
    for (; row < end; row++) {
      if (row < height) {
        takeRow(data, row, values)
        lines.blur(values, width)
      } else values.fill(0)
      let blurred: Float32Array = values
      for (const average of averages) blurred = average.add(blurred)
      // It needs those below it, which have been read by now.
      if (row >= reach) putRow(data, row - reach, blurred)
    }
    return row < height + reach
  }, signal)
}

/** Colours count as much as they show, or transparent parts would darken their neighbours. */
function takeRow(data: Uint8ClampedArray, row: number, values: Float32Array): void {
  for (let at = 0, from = row * values.length; at < values.length; at += 4, from += 4) {
    const alpha = data[from + 3]! / 255
    values[at] = data[from]! * alpha
    values[at + 1] = data[from + 1]! * alpha
    values[at + 2] = data[from + 2]! * alpha
    values[at + 3] = data[from + 3]!
  }
}

function putRow(data: Uint8ClampedArray, row: number, values: Float32Array): void {
  for (let at = 0, to = row * values.length; at < values.length; at += 4, to += 4) {
    const alpha = values[at + 3]! / 255
    data[to] = alpha ? values[at]! / alpha : 0
    data[to + 1] = alpha ? values[at + 1]! / alpha : 0
    data[to + 2] = alpha ? values[at + 2]! / alpha : 0
    data[to + 3] = values[at + 3]!
  }
}

/** Averages each row with those within a radius above and below it. Before the first one all is transparent. */
class RowAverage {
  private readonly rows: readonly Float32Array[]
  private readonly sums: Float64Array
  private readonly average: Float32Array
  private oldest = 0

  constructor(
    length: number,
    readonly radius: number,
  ) {
    this.rows = Array.from({ length: 2 * radius + 1 }, () => new Float32Array(length))
    this.sums = new Float64Array(length)
    this.average = new Float32Array(length)
  }

  /** Takes the next row. Gives the average around the one that lies `radius` rows above it, until the next call. */
  add(row: Float32Array): Float32Array {
    const { sums, average, rows } = this
    const last = rows[this.oldest]!
    const share = 1 / rows.length
    for (let at = 0; at < row.length; at++) {
      const value = row[at]!
      const sum = sums[at]! + value - last[at]!
      last[at] = value
      sums[at] = sum
      average[at] = sum * share
    }
    this.oldest = (this.oldest + 1) % rows.length
    return average
  }
}

/** Beyond its ends a line is transparent, and what spreads there comes back with the next pass. */
class LineBlur {
  private readonly radii: readonly number[]
  private readonly margin: number
  private line: Float32Array
  private next: Float32Array

  constructor(longest: number, radii: readonly number[]) {
    this.radii = radii
    this.margin = radii.reduce((sum, radius) => sum + radius, 0)
    this.line = new Float32Array(longest + 2 * this.margin)
    this.next = new Float32Array(this.line.length)
  }

  /** A row of pixels with four channels each. */
  blur(values: Float32Array, length: number): void {
    const { margin } = this
    const end = length + 2 * margin
    for (let channel = 0; channel < 4; channel++) {
      this.line.fill(0, 0, end)
      for (let index = 0, at = channel; index < length; index++, at += 4) this.line[margin + index] = values[at]!
      for (const radius of this.radii) this.average(radius, end)
      for (let index = 0, at = channel; index < length; index++, at += 4) values[at] = this.line[margin + index]!
    }
  }

  private average(radius: number, end: number): void {
    if (radius < 1) return
    const [line, next] = [this.line, this.next]
    const share = 1 / (2 * radius + 1)
    let sum = 0
    for (let index = -radius; index < end; index++) {
      if (index + radius < end) sum += line[index + radius]!
      if (index > radius) sum -= line[index - radius - 1]!
      if (index >= 0) next[index] = sum * share
    }
    this.line = next
    this.next = line
  }
}
