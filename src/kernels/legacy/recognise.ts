import { CompoundFileReader, ConvertError, isCompoundFile } from '@/ooxml'

export type LegacyKind = 'xls' | 'jmp' | 'rtf' | 'doc'

/** The first bytes of a data table of that program. */
const JMP_SIGNATURE = [0xff, 0xff, 0, 0, 7, 0, 0, 0, 4, 0, 0, 0, 1, 0, 1, 0, 2, 0]

/** "{\rtf" */
const RTF_START = [0x7b, 0x5c, 0x72, 0x74, 0x66]

const COMPOUND_START = [0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1]

/** Whether less of a file is here than it takes to know its kind, though it begins like one. */
const isCutOff = (bytes: Uint8Array): boolean =>
  (bytes.length < 512 && startsLike(bytes, COMPOUND_START)) ||
  [JMP_SIGNATURE, RTF_START].some((start) => bytes.length < start.length && startsLike(bytes, start))

const startsLike = (bytes: Uint8Array, start: readonly number[]) =>
  bytes.subarray(0, start.length).every((byte, index) => byte === start[index])

/** What kind of file this is, by its content; undefined for one that isn't converted here. */
export function recognise(bytes: Uint8Array): LegacyKind | undefined {
  if (JMP_SIGNATURE.every((byte, index) => bytes[index] === byte)) return 'jmp'
  if (RTF_START.every((byte, index) => bytes[index] === byte)) return 'rtf'
  if (!isCompoundFile(bytes)) return undefined
  const file = CompoundFileReader.open(bytes)
  if (file.exists('Workbook') || file.exists('Book')) return 'xls'
  if (file.exists('WordDocument')) return 'doc'
  // Newer documents with a password look like older ones from outside.
  if (file.exists('EncryptedPackage')) throw ConvertError.encrypted()
  return undefined
}

/** The same for a file that is to be read: one of which too little has come is refused as damaged. */
export function knownKind(bytes: Uint8Array): LegacyKind | undefined {
  const kind = recognise(bytes)
  if (!kind && isCutOff(bytes)) throw ConvertError.malformed('the file is cut off')
  return kind
}
