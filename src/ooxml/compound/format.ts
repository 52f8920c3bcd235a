/* What reading and writing of compound files have in common: the marks of the published format (MS-CFB). */

export const SIGNATURE: readonly number[] = [0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1]

/** Sector numbers above this one are marks. */
export const LAST_SECTOR = 0xfffffffa
export const DIFAT_SECTOR = 0xfffffffc
export const FAT_SECTOR = 0xfffffffd
export const END_OF_CHAIN = 0xfffffffe
/** An unused sector, and "none" among directory entries. */
export const FREE = 0xffffffff

export const UNUSED_ENTRY = 0
export const STORAGE_ENTRY = 1
export const STREAM_ENTRY = 2
export const ROOT_ENTRY = 5

export const ENTRY_SIZE = 128
/** So many sectors of the allocation table are named in the header; more are named in sectors of their own. */
export const HEADER_DIFAT_LENGTH = 109

/** Whether bytes begin like a compound file: an office document before 2007, or an encrypted one since. */
export function isCompoundFile(bytes: Uint8Array): boolean {
  return bytes.length >= 512 && SIGNATURE.every((byte, i) => bytes[i] === byte)
}
