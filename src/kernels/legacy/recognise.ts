import { CompoundFileReader, ConvertError, isCompoundFile } from '@/ooxml'

export type LegacyKind = 'xls' | 'jmp' | 'rtf' | 'doc'

/** The first bytes of a data table of that program. */
const JMP_SIGNATURE = [0xff, 0xff, 0, 0, 7, 0, 0, 0, 4, 0, 0, 0, 1, 0, 1, 0, 2, 0]

/** "{\rtf" */
const RTF_START = [0x7b, 0x5c, 0x72, 0x74, 0x66]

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
