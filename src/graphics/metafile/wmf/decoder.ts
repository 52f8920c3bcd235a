import type { BinaryReader } from '../binary-reader'
import type { MetafileCommand } from '../command'
import type { Point, Rect } from '../geometry'

export interface WmfContext {
  readonly charset: string
  /** Objects take the lowest free number; their records don't say which. */
  readonly objects: Set<number>
  /** A newer picture that comes in pieces within comments. */
  readonly embedded: { readonly chunks: Uint8Array[]; total: number }
}

export type WmfDecoder = (reader: BinaryReader, context: WmfContext) => MetafileCommand | undefined

export type WmfDecoders = Readonly<Record<number, WmfDecoder>>

export function takeLowestFreeIndex(objects: Set<number>): number {
  let index = 0
  while (objects.has(index)) index++
  objects.add(index)
  return index
}

/** Coordinates of this format stand with y first. */
export function readWmfPoint(reader: BinaryReader, offset: number): Point {
  const { x: y, y: x } = reader.shortPoint(offset)
  return { x, y }
}

export function readWmfRect(reader: BinaryReader, offset: number): Rect {
  const { x: right, y: bottom } = readWmfPoint(reader, offset)
  const { x: left, y: top } = readWmfPoint(reader, offset + 4)
  return { left, top, right, bottom }
}
