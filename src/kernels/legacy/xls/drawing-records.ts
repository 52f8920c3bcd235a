import { ConvertError } from '@/ooxml'
import { RecordReader } from './record'

/** One record of a drawing; containers hold others. */
export interface DrawingRecordNode {
  readonly type: number
  readonly instance: number
  readonly content: Uint8Array
  readonly children: readonly DrawingRecordNode[]
}

const MOST_LEVELS = 64

/** Reads records that may lie in one another. What is cut off is read as far as it goes. */
export function drawingRecords(data: Uint8Array, level = 0): DrawingRecordNode[] {
  if (level > MOST_LEVELS) throw ConvertError.resourceLimit('nesting', 'a drawing is nested too deeply')
  const reader = new RecordReader(data)
  const nodes: DrawingRecordNode[] = []
  while (reader.left >= 8) {
    const head = reader.u16()
    const type = reader.u16()
    const content = reader.bytes(Math.min(reader.u32(), reader.left))
    const isContainer = (head & 15) === 15
    nodes.push({ type, instance: head >> 4, content, children: isContainer ? drawingRecords(content, level + 1) : [] })
  }
  return nodes
}

/** Properties of a shape by number: a number, or the bytes that stand behind the list. */
export function shapeProperties(nodes: readonly DrawingRecordNode[]): Map<number, number | Uint8Array> {
  const properties = new Map<number, number | Uint8Array>()
  for (const { type, instance, content } of nodes) {
    if (type !== 0xf00b && type !== 0xf122) continue
    const reader = new RecordReader(content)
    const complex: [number, number][] = []
    for (let count = instance; count > 0 && reader.left >= 6; count--) {
      const key = reader.u16()
      const value = reader.u32()
      if (key & 0x8000) complex.push([key & 0x3fff, value])
      else properties.set(key & 0x3fff, value)
    }
    for (const [key, length] of complex) properties.set(key, reader.bytes(Math.min(length, reader.left)))
  }
  return properties
}
