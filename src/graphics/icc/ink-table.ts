type Three = [number, number, number]

/** What a profile says about inks: a grid of measured colours, and the curves before and after it. */
interface InkTable {
  readonly points: number
  readonly inputCurves: readonly Float64Array[]
  readonly outputCurves: readonly Float64Array[]
  readonly grid: Float64Array
  /** Lab colours are stored in two ways: in bytes, and in two bytes with a little room above white. */
  readonly isWide: boolean
}

export type InkConverter = (cyan: number, magenta: number, yellow: number, black: number) => Three

const INKS = 4
const WHITE: Three = [0.9642, 1, 0.8249]
/** From the profiles' own space, whose white is that of print, to the screen's red, green and blue. */
const TO_SCREEN = [
  [3.1338561, -1.6168667, -0.4906146],
  [-0.9787684, 1.9161415, 0.033454],
  [0.0719453, -0.2289914, 1.4052427],
] as const

const textAt = (bytes: Uint8Array, offset: number): string => String.fromCharCode(...bytes.subarray(offset, offset + 4))

/** The table of a profile from inks to Lab; undefined for profiles that are made in another way. */
function readInkTable(profile: Uint8Array): InkTable | undefined {
  const view = new DataView(profile.buffer, profile.byteOffset, profile.byteLength)
  if (profile.length < 132 || textAt(profile, 16) !== 'CMYK' || textAt(profile, 20) !== 'Lab ') return undefined
  const tags = Array.from({ length: Math.min(view.getUint32(128), 100) }, (_, index) => 132 + 12 * index)
  const tag = tags.find((at) => at + 12 <= profile.length && textAt(profile, at) === 'A2B0')
  if (tag === undefined) return undefined
  const start = view.getUint32(tag + 4)
  if (start + 52 > profile.length) return undefined
  const kind = textAt(profile, start)
  const isWide = kind === 'mft2'
  if ((!isWide && kind !== 'mft1') || profile[start + 8] !== INKS || profile[start + 9] !== 3) return undefined

  const points = profile[start + 10]!
  const inputSize = isWide ? view.getUint16(start + 48) : 256
  const outputSize = isWide ? view.getUint16(start + 50) : 256
  let at = start + (isWide ? 52 : 48)
  const width = isWide ? 2 : 1
  const count = INKS * inputSize + points ** INKS * 3 + 3 * outputSize
  if (points < 2 || inputSize < 2 || outputSize < 2 || at + count * width > profile.length) return undefined
  const read = (length: number) => {
    const values = new Float64Array(length)
    for (let index = 0; index < length; index++, at += width) {
      values[index] = isWide ? view.getUint16(at) / 65_535 : view.getUint8(at) / 255
    }
    return values
  }
  const inputCurves = Array.from({ length: INKS }, () => read(inputSize))
  const grid = read(points ** INKS * 3)
  return { points, inputCurves, grid, outputCurves: Array.from({ length: 3 }, () => read(outputSize)), isWide }
}

function onCurve(curve: Float64Array, value: number): number {
  const place = Math.min(1, Math.max(0, value)) * (curve.length - 1)
  const below = Math.min(Math.floor(place), curve.length - 2)
  return curve[below]! + (curve[below + 1]! - curve[below]!) * (place - below)
}

/** Mixes the grid's colours: along the first ink evenly, among the others within the tetrahedron that holds the colour. */
function mixGrid({ points, grid }: InkTable, inks: readonly number[]): Three {
  const places = inks.map((ink) => ink * (points - 1))
  const cells = places.map((place) => Math.min(Math.floor(place), points - 2))
  const steps = [points ** 3, points ** 2, points, 1].map((step) => step * 3)
  const rests = places.map((place, index) => place - cells[index]!)
  const origin = cells.reduce((sum, cell, index) => sum + cell * steps[index]!, 0)
  // The edge of the cell along which the colour changes most comes first.
  const order = [1, 2, 3].sort((a, b) => rests[b]! - rests[a]!)
  const mixed: Three = [0, 0, 0]
  for (const [corner, share] of [
    [origin, 1 - rests[0]!],
    [origin + steps[0]!, rests[0]!],
  ] as const) {
    let at = corner
    let before = 1
    for (const ink of [...order, -1]) {
      const rest = ink < 0 ? 0 : rests[ink]!
      for (let channel = 0; channel < 3; channel++) mixed[channel]! += share * (before - rest) * grid[at + channel]!
      before = rest
      if (ink >= 0) at += steps[ink]!
    }
  }
  return mixed
}

function labToXyz([lightness, a, b]: Three): Three {
  const middle = (lightness + 16) / 116
  const linear = (value: number) => (value > 6 / 29 ? value ** 3 : (108 / 841) * (value - 4 / 29))
  return [WHITE[0] * linear(middle + a / 500), linear(middle), WHITE[2] * linear(middle - b / 200)]
}

const screenLevel = (light: number): number => {
  const value = Math.min(1, Math.max(0, light))
  return 255 * (value <= 0.003_130_8 ? 12.92 * value : 1.055 * value ** (1 / 2.4) - 0.055)
}

/**
 * Turns amounts of ink, 0 to 1, into red, green and blue, 0 to 255. The darkest print becomes the screen's black, so that
 * shadows keep their drawing. Undefined where the profile has no table of inks.
 */
export function createInkConverter(profile: Uint8Array): InkConverter | undefined {
  const table = readInkTable(profile)
  if (!table) return undefined
  const scale = table.isWide ? 65_535 / 65_280 : 1
  const labOf = (inks: readonly number[]): Three => {
    const curved = inks.map((ink, index) => onCurve(table.inputCurves[index]!, ink))
    const [lightness, a, b] = mixGrid(table, curved).map(
      (value, channel) => onCurve(table.outputCurves[channel]!, value) * scale,
    ) as Three
    return [lightness * 100, a * 255 - 128, b * 255 - 128]
  }
  const darkest = labToXyz([Math.min(50, labOf([1, 1, 1, 1])[0]), 0, 0])
  return (...inks) => {
    const light = labToXyz(labOf(inks)).map(
      (value, index) => ((value - darkest[index]!) * WHITE[index]!) / (WHITE[index]! - darkest[index]!),
    )
    return TO_SCREEN.map((row) =>
      screenLevel(row.reduce((sum, factor, index) => sum + factor * light[index]!, 0)),
    ) as Three
  }
}
