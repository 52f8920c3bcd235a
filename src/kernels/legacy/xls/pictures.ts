/*
 * Gathers the pieces of a workbook's shared drawing data and hands out its pictures by number as
 * data URLs. The pieces are joined and split into entries at the first request and kept, so all of
 * them must be added before that. Each picture is read once, when first asked for.
 */
import { toDataUrl } from '@/ooxml'
import { readBlip } from '../blips'
import type { Warnings } from '../warnings'
import { drawingRecords } from './drawing-records'

/** Bytes that packed pictures may come to, all together. */
const MOST_BYTES = 512 * 2 ** 20

export interface XlsPicture {
  readonly data: string
  readonly contentType: string
}

const CONTENT_TYPES = {
  png: 'image/png',
  jpeg: 'image/jpeg',
  tiff: 'image/tiff',
  emf: 'image/x-emf',
  wmf: 'image/x-wmf',
} as const

/** The pictures that the drawings of a workbook share. */
export class XlsPictures {
  private readonly data: Uint8Array[] = []
  private blips: (Uint8Array | undefined)[] | undefined
  /**
   * Holds failures too, as undefined, so a bad picture isn't read and counted again.
   */
  private readonly known = new Map<number, XlsPicture | undefined>()
  /**
   * Runs on over all pictures, so many middling ones can reach the limit together.
   */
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
        // The picture follows 36 fixed bytes and a name whose length is in byte 33: with 4, it
        // begins at 40. An entry with nothing behind that stays undefined but keeps its number.
        return content.length > 36 + name ? content.subarray(36 + name) : undefined
      }),
    ))
  }

  private read(number: number): XlsPicture | undefined {
    const entry = this.entries[number - 1]
    const [blip] = entry ? drawingRecords(entry) : []
    // An empty entry or an unknown number gives no warning.
    if (!blip) return undefined
    try {
      const picture = readBlip(blip, (bytes) => {
        this.bytes += bytes
        if (this.bytes > MOST_BYTES) throw new RangeError('The pictures are too large')
      })
      if (picture) {
        const contentType = CONTENT_TYPES[picture.extension]
        return { data: toDataUrl(picture.bytes, contentType), contentType }
      }
    } catch {
      // Falls through: a damaged picture is left out like one of an unknown kind.
    }
    this.warnings.add('Pictures of kinds that aren’t supported were left out')
    return undefined
  }
}
