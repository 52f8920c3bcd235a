/*
 * Turns one face of an OpenType collection into a font file of its own, or returns other bytes
 * untouched. The header gives the face offsets, which become a sorted list of table directories;
 * the wanted PostScript name is then looked up face by face, and the chosen face's tables are
 * checked for layout and embedding rights before anything is written. The order matters: the name
 * search reads each directory first, and the later table check relies on that reading having
 * succeeded.
 */
import { FS_TYPE, readFsType, readTableDirectory, type SfntTable, tagAt, viewOf, writeSfnt } from '../sfnt'

const MAX_SIZE = 256 * 1024 * 1024
/**
 * The limit for all faces together, not for each one.
 */
const MAX_NAME_RECORDS = 65535
const FACE_VERSIONS = new Set(['\0\x01\0\0', 'OTTO', 'true'])

interface CollectionFace {
  readonly offset: number
  /** End of the table directory. */
  readonly end: number
}

/**
 * The face with this PostScript name as a font file of its own; bytes that are no collection come back as they are.
 * The face's rights are checked here, because the standalone file may be subset only.
 */
export function selectCollectionFace(bytes: Uint8Array, postScriptName?: string): Uint8Array {
  const view = viewOf(bytes)
  if (bytes.length < 4 || tagAt(view, 0) !== 'ttcf') return bytes
  // Only printable ASCII without spaces passes, so the name search may compare one character with
  // one byte or one UTF-16 unit.
  if (!postScriptName || !/^[!-~]{1,63}$/.test(postScriptName)) {
    throw new Error("An OpenType collection requires the host's PostScript face name.")
  }
  if (bytes.length < 12 || bytes.length > MAX_SIZE) throw new Error('Invalid OpenType collection size.')
  const version = view.getUint32(4)
  const count = view.getUint32(8)
  // Version 2 adds three 32-bit signature fields after the offsets. Two faces thus end the header
  // at 12 + 8 = 20 bytes in version 1 and at 32 in version 2.
  const headerEnd = 12 + 4 * count + (version === 0x00020000 ? 12 : 0)
  if ((version !== 0x00010000 && version !== 0x00020000) || count < 1 || count > 4095 || headerEnd > bytes.length) {
    throw new Error('Invalid OpenType collection header.')
  }
  const faces = readFaces(view, count, headerEnd)
  const face = findFace(bytes, faces, postScriptName)
  const tables = faceTables(bytes, face, faces, headerEnd)

  const rights = readFsType(bytes, tables)
  // Stricter than checkEmbeddingPermission, which lets a TrueType program without readable rights
  // through.
  if (rights === undefined) throw new Error('The selected collection face has no embedding permissions.')
  if (rights & (FS_TYPE.restricted | FS_TYPE.bitmapsOnly)) {
    throw new Error('The selected collection face forbids embedding its outlines.')
  }
  if (rights & FS_TYPE.noSubsetting) throw new Error('The selected collection face forbids subsetting its outlines.')
  return writeSfnt(bytes, tables, face.offset)
}

function readFaces(view: DataView, count: number, headerEnd: number): CollectionFace[] {
  const faces = Array.from({ length: count }, (_, index) => {
    const offset = view.getUint32(12 + 4 * index)
    // The 12 bytes before the table records must lie inside the file, or reading the table count
    // would throw a RangeError. A bad offset or version counts as zero tables instead and ends in
    // the error below.
    const isInside = offset >= headerEnd && offset + 12 <= view.byteLength
    const tables = isInside && FACE_VERSIONS.has(tagAt(view, offset)) ? view.getUint16(offset + 4) : 0
    const end = offset + 12 + 16 * tables
    if (tables < 1 || tables > 4095 || end > view.byteLength) {
      throw new Error('Invalid OpenType collection face directory.')
    }
    return { offset, end }
  }).sort((a, b) => a.offset - b.offset)
  // Sorting makes it enough to compare neighbours. Two entries with the same offset are refused as
  // well.
  if (faces.some(({ offset }, index) => index > 0 && offset < faces[index - 1]!.end)) {
    throw new Error('Overlapping OpenType collection face directories.')
  }
  return faces
}

function findFace(bytes: Uint8Array, faces: readonly CollectionFace[], postScriptName: string): CollectionFace {
  // Faces may share one name table. Its result is kept by offset and length, so it is scanned and
  // charged to the budget only once.
  const examined = new Map<string, boolean>()
  let budget = MAX_NAME_RECORDS
  let found: CollectionFace | undefined
  for (const face of faces) {
    const tables = readTableDirectory(bytes, face.offset)
    if (!tables) throw new Error('Invalid OpenType collection table bounds.')
    const name = tables.find(({ tag }) => tag === 'name')
    if (!name) continue
    const key = `${name.offset} ${name.length}`
    let matches = examined.get(key)
    if (matches === undefined) {
      const table = bytes.subarray(name.offset, name.offset + name.length)
      if (table.length >= 6) budget -= viewOf(table).getUint16(2)
      if (budget < 0) throw new Error('Too many OpenType collection name records.')
      matches = hasPostScriptName(table, postScriptName)
      examined.set(key, matches)
    }
    if (!matches) continue
    // The search goes on after a hit to notice this case; two faces that share a matching name
    // table end here, too.
    if (found) throw new Error('The PostScript name identifies multiple collection faces.')
    found = face
  }
  if (!found) throw new Error('The supplied collection does not contain the selected PostScript face.')
  return found
}

function hasPostScriptName(table: Uint8Array, name: string): boolean {
  if (table.length < 6) return false
  const view = viewOf(table)
  const count = view.getUint16(2)
  const strings = view.getUint16(4)
  // With the strings starting after the last record and inside the table, no record read in the
  // loop can leave the table.
  if (view.getUint16(0) > 1 || strings < 6 + 12 * count || strings > table.length) return false
  for (let record = 6; record < 6 + 12 * count; record += 12) {
    const platform = view.getUint16(record)
    const isWide = platform === 0 || platform === 3
    // Name 6 is the PostScript name. Platforms 0 and 3 store it in UTF-16, platform 1 with
    // encoding 0 in single bytes.
    if (view.getUint16(record + 6) !== 6 || !(isWide || (platform === 1 && view.getUint16(record + 2) === 0))) continue
    const length = view.getUint16(record + 8)
    const start = strings + view.getUint16(record + 10)
    if (length !== name.length * (isWide ? 2 : 1) || start + length > table.length) continue
    const codeAt = (index: number) => (isWide ? view.getUint16(start + 2 * index) : view.getUint8(start + index))
    if (Array.from(name).every((character, index) => codeAt(index) === character.charCodeAt(0))) return true
  }
  return false
}

function faceTables(
  bytes: Uint8Array,
  face: CollectionFace,
  faces: readonly CollectionFace[],
  headerEnd: number,
): SfntTable[] {
  const tables = readTableDirectory(bytes, face.offset)!.filter(({ tag }) => tag !== 'DSIG')
  // The directories of all faces count, but only the tables of the chosen one, since faces may
  // share tables. Empty tables take no room and are left out.
  const areas = [
    ...faces.map(({ offset, end }) => ({ start: offset, end })),
    ...tables.filter(({ length }) => length > 0).map(({ offset, length }) => ({ start: offset, end: offset + length })),
  ].sort((a, b) => a.start - b.start)
  // A 12-byte header, 16 bytes for each record and each table padded to four bytes: a single table
  // of 54 bytes gives 12 + 16 + 56 = 84.
  const size = tables.reduce((sum, { length }) => sum + 16 + ((length + 3) & ~3), 12)
  const isValid =
    new Set(tables.map(({ tag }) => tag)).size === tables.length &&
    tables.some(({ tag, length }) => tag === 'head' && length >= 54) &&
    areas[0]!.start >= headerEnd &&
    areas.every(({ start }, index) => index === 0 || start >= areas[index - 1]!.end) &&
    size <= bytes.length
  if (!isValid) throw new Error('Invalid selected OpenType collection face.')
  return tables
}
