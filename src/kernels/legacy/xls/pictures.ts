import { toDataUrl } from '@/ooxml'
import { decodeDib, DEFAULT_LIMITS } from '@/graphics/metafile'
import { encodePng } from '@/graphics/pictures'
import { inflateSync } from 'fflate'
import { placeable } from '../placeable'
import type { Warnings } from '../warnings'
import { drawingRecords } from './drawing-records'
import { RecordReader } from './record'

/** Bytes that packed pictures may come to, all together. */
const MOST_BYTES = 512 * 2 ** 20

export interface XlsPicture {
  readonly data: string
  readonly contentType: string
}

const BITMAPS: Readonly<Record<number, string>> = {
  0xf01d: 'image/jpeg',
  0xf01e: 'image/png',
  0xf029: 'image/tiff',
  0xf02a: 'image/jpeg',
}

/** The pictures that the drawings of a workbook share. */
export class XlsPictures {
  private readonly data: Uint8Array[] = []
  private blips: (Uint8Array | undefined)[] | undefined
  private readonly known = new Map<number, XlsPicture | undefined>()
  private bytes = 0

  constructor(private readonly warnings: Warnings) {}

  add(data: Uint8Array): void {
    this.data.push(data)
  }

  /** By the number that shapes have, from 1. */
  picture(number: number): XlsPicture | undefined {
    if (!this.known.has(number)) this.known.set(number, this.read(number))
    return this.known.get(number)
  }

  private get entries(): readonly (Uint8Array | undefined)[] {
    if (this.blips) return this.blips
    const size = this.data.reduce((sum, part) => sum + part.length, 0)
    const all = new Uint8Array(size)
    let at = 0
    for (const part of this.data) {
      all.set(part, at)
      at += part.length
    }
    const stores = drawingRecords(all).flatMap(({ children }) => children.filter(({ type }) => type === 0xf001))
    return (this.blips = stores.flatMap(({ children }) =>
      children.map(({ type, content }) => {
        if (type !== 0xf007) return content
        const name = content[33] ?? 0
        return content.length > 36 + name ? content.subarray(36 + name) : undefined
      }),
    ))
  }

  private read(number: number): XlsPicture | undefined {
    const entry = this.entries[number - 1]
    const [blip] = entry ? drawingRecords(entry) : []
    if (!blip) return undefined
    try {
      const { type, instance, content } = blip
      const reader = new RecordReader(content)
      // Some kinds have two marks of their content.
      reader.skip(instance & 1 ? 32 : 16)
      if (type === 0xf01a || type === 0xf01b) return this.metafile(reader, type === 0xf01a)
      reader.skip(1)
      const bytes = reader.bytes(reader.left)
      const contentType = BITMAPS[type]
      if (contentType) return { data: toDataUrl(bytes, contentType), contentType }
      if (type === 0xf01f) {
        const { width, height, pixels } = decodeDib(bytes, DEFAULT_LIMITS)
        const png = encodePng(new Uint8Array(pixels.buffer), width, height)
        return { data: toDataUrl(png, 'image/png'), contentType: 'image/png' }
      }
    } catch {
      // Falls through: a damaged picture is left out like one of an unknown kind.
    }
    this.warnings.add('Pictures of kinds that aren’t supported were left out')
    return undefined
  }

  private metafile(reader: RecordReader, isNewer: boolean): XlsPicture {
    const size = reader.u32()
    const bounds = [reader.i32(), reader.i32(), reader.i32(), reader.i32()] as const
    const width = reader.i32()
    reader.skip(8)
    const isPacked = reader.u8() === 0
    reader.skip(1)
    const packed = reader.bytes(reader.left)
    this.bytes += Math.max(size, packed.length)
    if (this.bytes > MOST_BYTES) throw new RangeError('The pictures are too large')
    const bytes = isPacked ? inflateSync(packed.subarray(2), { out: new Uint8Array(size) }) : packed
    const contentType = isNewer ? 'image/x-emf' : 'image/x-wmf'
    return { data: toDataUrl(isNewer ? bytes : placeable(bytes, bounds, width), contentType), contentType }
  }
}
