/*
 * Turns an EMF comment into a command: public and private comments become no-ops, while one with
 * EMF+ data becomes a group. The embedded records are walked in file order and handed one by one
 * to the EMF+ dispatcher, together with the parse state from the context, so later records and
 * later comments build on what earlier ones left there. If one embedded record can't be decoded,
 * the whole comment gives undefined.
 */
import type { BinaryReader } from '../binary-reader'
import type { MetafileCommand } from '../command'
import type { EmfPlusParseState, EmfPlusRecord } from '../emf-plus/parse-state'
import { dispatchEmfPlusRecord } from '../emf-plus/records'
import { MetafileParseError } from '../parse-error'
import type { EmfDecoder } from './decoder'

const PUBLIC_COMMENT = 0x43494447
const EMF_PLUS = 0x2b464d45

/** Comments carry newer drawing records; those of one comment become one group. */
export const commentRecord: EmfDecoder = (reader, { plus }) => {
  const dataSize = reader.u32(8)
  if (dataSize < 4 || dataSize > reader.length - 12) return undefined
  const identifier = reader.u32(12)
  if (identifier === PUBLIC_COMMENT) return { kind: 'noop', reason: 'GDI public comment' }
  if (identifier !== EMF_PLUS) return { kind: 'noop', reason: `EMF private comment 0x${identifier.toString(16)}` }
  const commands: MetafileCommand[] = []
  // Offsets count from the start of the EMF record: the data begins at 12 and its identifier fills
  // the first four bytes. A dataSize of 28 ends at 40, which leaves room for 24 bytes of embedded
  // records.
  for (let offset = 16; offset + 12 <= 12 + dataSize;) {
    const size = reader.u32(offset + 4)
    const recordData = reader.u32(offset + 8)
    if (size < 12 || size % 4 !== 0 || recordData > size - 12 || !reader.contains(offset, size)) return undefined
    const record = {
      type: reader.u16(offset),
      flags: reader.u16(offset + 2),
      data: reader.child(offset + 12, recordData),
    }
    const decoded = dispatch(record, plus)
    if (!decoded) return undefined
    commands.push(...decoded)
    offset += size
  }
  return { kind: 'group', commands, graphicsMode: 'emf-plus' }
}

export function isEmfPlusComment(reader: BinaryReader): boolean {
  return reader.length >= 16 && reader.u32(12) === EMF_PLUS
}

/** A record that is too short can't be understood; it is no fault of the file around it. */
function dispatch(record: EmfPlusRecord, state: EmfPlusParseState): readonly MetafileCommand[] | undefined {
  try {
    return dispatchEmfPlusRecord(record, state)
  } catch (error) {
    if (error instanceof MetafileParseError && error.code === 'truncated-record') return undefined
    throw error
  }
}
