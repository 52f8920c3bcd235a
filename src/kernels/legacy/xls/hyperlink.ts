/*
 * Reads the target, place and shown text of a link from one record. Flags tell which parts are
 * there, and each must be read in order, even an unused one, because the next begins where it
 * ends.
 */
import type { CellHyperlink } from '@/spreadsheet/session/model'
import type { RecordReader } from './record'

const utf16 = new TextDecoder('utf-16le')
/**
 * Texts end at the first zero character; what follows is dropped.
 */
const plain = (text: string) => text.replace(/\0.*$/s, '')

const text = (reader: RecordReader) => plain(utf16.decode(reader.bytes(reader.u32() * 2)))

/** Reads where a link leads; undefined when it leads nowhere. */
export function linkOf(reader: RecordReader): CellHyperlink | undefined {
  reader.skip(20)
  const flags = reader.u32()
  const display = flags & 0x10 ? text(reader) : ''
  // Read only to move past it.
  if (flags & 0x80) text(reader)
  let target = ''
  if (flags & 0x100) target = text(reader)
  else if (flags & 1) target = moniker(reader)
  const location = flags & 8 ? text(reader) : ''
  if (!target && !location) return undefined
  return {
    ...(target ? { target: location && /^[a-z]+:/i.test(target) ? `${target}#${location}` : target } : {}),
    ...(location && !/^[a-z]+:/i.test(target) ? { location } : {}),
    ...(display ? { display } : {}),
  }
}

/** First bytes of the marks for kinds of addresses. */
const URL_KIND = 0xe0
const FILE_KIND = 0x03

function moniker(reader: RecordReader): string {
  const kind = reader.bytes(16)
  // This length counts bytes, while the other texts count letters of two bytes.
  if (kind[0] === URL_KIND) return plain(utf16.decode(reader.bytes(reader.u32())))
  if (kind[0] !== FILE_KIND) return ''
  const up = reader.u16()
  const short = new TextDecoder('windows-1252').decode(reader.bytes(reader.u32()))
  reader.skip(24)
  let long = ''
  if (reader.u32() > 0) {
    const length = reader.u32()
    reader.skip(2)
    long = utf16.decode(reader.bytes(length))
  }
  // The long name wins over the short one, and at most 32 steps up are written.
  return '../'.repeat(Math.min(up, 32)) + (long || plain(short)).replaceAll('\\', '/')
}
