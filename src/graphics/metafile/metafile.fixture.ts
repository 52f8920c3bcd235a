/** Builds small pictures record by record. */

const words = (...values: readonly number[]): number[] =>
  values.flatMap((value) => [value & 255, (value >> 8) & 255, (value >> 16) & 255, (value >>> 24) & 255])

/**
 * Low byte first, and the upper bits are dropped: -3 becomes 0xfd, 0xff.
 */
export const shorts = (...values: readonly number[]): number[] =>
  values.flatMap((value) => [value & 255, (value >> 8) & 255])

export const floats = (...values: readonly number[]): number[] => [...new Uint8Array(Float32Array.from(values).buffer)]

export { words as u32 }

export type EmfRecord = readonly [type: number, data?: readonly number[]]

/**
 * The size counts the 8 bytes of type and size too, so 8 bytes of data make a record of 16.
 */
export const emfRecord = ([type, data = []]: EmfRecord): number[] => [...words(type, 8 + data.length), ...data]

/** 100 by 100 pixels; the end is added. */
export function emf(...records: readonly EmfRecord[]): Uint8Array<ArrayBuffer> {
  // The end record has 12 bytes of data, and its last number repeats its full size of 20.
  const body = [...records, [14, words(0, 16, 20)] as const].flatMap(emfRecord)
  const frame = Math.round((100 * 2540) / 96)
  // The header is 88 bytes long. The length covers the whole file, and the record count adds the
  // header and the end.
  const header = [
    ...words(1, 88, 0, 0, 99, 99, 0, 0, frame, frame, 0x464d4520, 0x10000, 88 + body.length, records.length + 2),
    ...shorts(9, 0),
    ...words(0, 0, 0, 9600, 9600, 2540, 2540),
  ]
  return Uint8Array.from([...header, ...body])
}

export type EmfPlusRecord = readonly [type: number, flags: number, data?: readonly number[]]

/** The comment that holds newer drawing records. */
export function emfPlus(...records: readonly EmfPlusRecord[]): EmfRecord {
  // The inner size includes 12 bytes of record header, while the number after it counts the
  // content alone.
  const data = records.flatMap(([type, flags, content = []]) => [
    ...shorts(type, flags),
    ...words(12 + content.length, content.length),
    ...content,
  ])
  return [70, [...words(4 + data.length, 0x2b464d45), ...data]]
}

export type WmfRecord = readonly [type: number, data?: readonly number[]]

export function wmf(
  records: readonly WmfRecord[],
  placeable?: readonly number[],
  filling = 0,
): Uint8Array<ArrayBuffer> {
  // Sizes count 16-bit words, three of them for size and type, so data must have an even number of
  // bytes.
  const body = [...records, [0] as const].flatMap(([type, data = []]) => [
    ...words(3 + data.length / 2),
    ...shorts(type),
    ...data,
  ])
  const header = [...shorts(1, 9, 0x300), ...words(9 + body.length / 2), ...shorts(4), ...words(50), ...shorts(0)]
  // `filling` puts that many zero bytes between this 22-byte block and the ordinary header.
  const key = placeable ? [...words(0x9ac6cdd7), ...shorts(0, ...placeable), ...words(0), ...shorts(0)] : []
  return Uint8Array.from([...key, ...Array<number>(filling).fill(0), ...header, ...body])
}
