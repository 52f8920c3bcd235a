import { viewOf } from '../sfnt'
import { unpackFont } from './container'

const FLAG = { compressed: 0x4, xored: 0x10000000 } as const
const XOR_KEY = 0x50
const HEADER_SIZE = 82

/**
 * The plain font inside an Embedded OpenType file. Throws a RangeError for a damaged one and for one that would
 * exceed `limit` bytes.
 */
export function decodeEot(bytes: Uint8Array, limit: number): Uint8Array {
  const view = viewOf(bytes)
  if (bytes.length < HEADER_SIZE || view.getUint16(34, true) !== 0x504c) throw new RangeError('This is no EOT font.')
  const size = view.getUint32(0, true)
  const dataSize = view.getUint32(4, true)
  const flags = view.getUint32(12, true)
  if (size > bytes.length || dataSize > size - HEADER_SIZE) throw new RangeError('The EOT font is cut off.')
  let data = bytes.subarray(size - dataSize, size)
  if (flags & FLAG.xored) data = data.map((byte) => byte ^ XOR_KEY)
  if (flags & FLAG.compressed) return unpackFont(data, limit)
  if (data.length > limit) throw new RangeError('The font is too large.')
  return data
}
