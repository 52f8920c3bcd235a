import { encodePng } from '@/graphics/pictures'

/** The colour of each icon's band. */
const BANDS = {
  docx: [43, 87, 154],
  xlsx: [33, 115, 70],
  pptx: [196, 62, 28],
  vsdx: [55, 71, 156],
  pdf: [198, 40, 40],
  file: [107, 114, 128],
} as const

export type ObjectIconKind = keyof typeof BANDS

const SIZE = 64
const WHITE = [255, 255, 255] as const
const EDGE = [138, 143, 152] as const

export function objectIconKind(kind: string, fileName: string): ObjectIconKind {
  if (kind !== 'package') return kind as ObjectIconKind
  return /\.pdf$/i.test(fileName) ? 'pdf' : 'file'
}

/** A sheet of paper with a folded corner and a coloured band: what stands for an object without a picture. */
export function objectIconPng(kind: ObjectIconKind): Uint8Array<ArrayBuffer> {
  const pixels = new Uint8Array(SIZE * SIZE * 4)
  for (let y = 4; y <= 59; y++) {
    for (let x = 12; x <= 51; x++) {
      const isCorner = x >= 40 && y < 16
      if (isCorner && x - 40 > y - 4) continue
      const isEdge = x === 12 || x === 51 || y === 4 || y === 59 || (isCorner && x - 40 === y - 4)
      const isBand = y >= 36 && y <= 49
      pixels.set([...(isBand ? BANDS[kind] : isEdge ? EDGE : WHITE), 255], (y * SIZE + x) * 4)
    }
  }
  return new Uint8Array(encodePng(pixels, SIZE, SIZE))
}
