/** What the numbers of a page mean, as TIFF files count it. */
export const SampleKind = { whiteIsZero: 0, blackIsZero: 1, rgb: 2, inks: 5 } as const
export type SampleKind = (typeof SampleKind)[keyof typeof SampleKind]

export interface PageSamples {
  readonly kind: SampleKind
  /** Each row begins with a byte of its own. */
  readonly data: Uint8Array
  readonly width: number
  readonly height: number
  /** Numbers of each pixel: its colours, and others that stand beside them. */
  readonly channels: number
  /** Bits of a number: 1, 2, 4, 8, 16 or 32. */
  readonly depth: number
  /** Where the highest byte of a number stands. */
  readonly isHighestLast: boolean
  /** What the first number beside the colours is: how solid the pixel is, in `premultiplied` also within its colours. */
  readonly beside?: 'premultiplied' | 'alpha' | undefined
}

/** Reads a row after the other into the same bytes, one for each number. */
function rowReader({ data, width, channels, depth, isHighestLast }: PageSamples): (y: number) => Uint8Array {
  const row = new Uint8Array(width * channels)
  const length = Math.ceil((row.length * depth) / 8)
  const size = depth >> 3
  const highest = isHighestLast ? size - 1 : 0
  const most = (1 << depth) - 1
  return (y) => {
    const start = y * length
    if (size) for (let i = 0, at = start + highest; i < row.length; i++, at += size) row[i] = data[at]!
    else {
      for (let i = 0, bit = 0; i < row.length; i++, bit += depth) {
        row[i] = (((data[start + (bit >> 3)]! >> (8 - depth - (bit & 7))) & most) * 255) / most
      }
    }
    return row
  }
}

/** The pixels of a page in red, green, blue and alpha. */
export function samplePixels(samples: PageSamples): Uint8Array {
  const { kind, width, height, channels, beside } = samples
  const colours = kind === SampleKind.inks ? 4 : kind === SampleKind.rgb ? 3 : 1
  const hasAlpha = beside !== undefined && channels > colours
  const pixels = new Uint8ClampedArray(width * height * 4)
  const readRow = rowReader(samples)
  for (let y = 0, to = 0; y < height; y++) {
    const row = readRow(y)
    for (let at = 0; at < row.length; at += channels, to += 4) {
      const alpha = hasAlpha ? row[at + colours]! : 255
      const scale = beside === 'premultiplied' && alpha ? 255 / alpha : 1
      const light = kind === SampleKind.inks ? 1 - row[at + 3]! / 255 : scale
      for (let i = 0; i < 3; i++) {
        const value = row[colours === 1 ? at : at + i]!
        pixels[to + i] = (kind === SampleKind.inks || kind === SampleKind.whiteIsZero ? 255 - value : value) * light
      }
      pixels[to + 3] = alpha
    }
  }
  return new Uint8Array(pixels.buffer)
}
