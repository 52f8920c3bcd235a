import { latin1Bytes, PdfDict, PdfName, PdfStream, type PdfValue } from '@/kernels/pdf-core'

export const number = (value: number): string => String(Math.round(value * 1e4) / 1e4)
export const numbers = (...values: readonly number[]): string => values.map(number).join(' ')

/** "#rrggbb" as the parts of a colour. */
export const colorParts = (color: string): [number, number, number] => {
  const value = parseInt(color.slice(1), 16)
  return [(value >> 16) / 255, ((value >> 8) & 255) / 255, (value & 255) / 255].map(
    (part) => Math.round(part * 1e4) / 1e4,
  ) as [number, number, number]
}

export type Rotation = 0 | 90 | 180 | 270

/** Turns what is drawn upright against the clock, so that it stands upright on a page or field that is turned. */
const matrices: Readonly<Record<Rotation, readonly number[] | undefined>> = {
  0: undefined,
  90: [0, 1, -1, 0, 0, 0],
  180: [-1, 0, 0, -1, 0, 0],
  270: [0, -1, 1, 0, 0, 0],
}

export interface Drawing {
  readonly width: number
  readonly height: number
  readonly rotation?: Rotation
  readonly content: string
  readonly resources?: Readonly<Record<string, PdfValue>>
}

/** A drawing as the appearance of an annotation: readers fit its box into the annotation's rectangle. */
export function appearanceStream({ width, height, rotation = 0, content, resources = {} }: Drawing): PdfStream {
  const matrix = matrices[rotation]
  const dict = PdfDict.of({
    Type: PdfName.of('XObject'),
    Subtype: PdfName.of('Form'),
    BBox: [0, 0, width, height].map((value) => Math.round(value * 1e4) / 1e4),
    ...(matrix && { Matrix: matrix }),
    Resources: PdfDict.of(resources),
  })
  return new PdfStream(dict, latin1Bytes(content))
}
