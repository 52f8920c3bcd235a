/** Older metafiles say their size in a header that drawings keep apart. `width` is in units of 12700 a point. */
export function placeable(
  bytes: Uint8Array,
  [left, top, right, bottom]: readonly [number, number, number, number],
  width: number,
): Uint8Array {
  if (new DataView(bytes.buffer, bytes.byteOffset).getUint32(0, true) === 0x9ac6cdd7) return bytes
  const file = new Uint8Array(22 + bytes.length)
  const view = new DataView(file.buffer)
  view.setUint32(0, 0x9ac6cdd7, true)
  ;[left, top, right, bottom].forEach((side, index) => view.setInt16(6 + index * 2, side, true))
  const perInch = width > 0 ? Math.round(((right - left) * 914_400) / width) : 96
  view.setUint16(14, Math.min(Math.max(perInch, 1), 65_535), true)
  let sum = 0
  for (let at = 0; at < 20; at += 2) sum ^= view.getUint16(at, true)
  view.setUint16(20, sum, true)
  file.set(bytes, 22)
  return file
}
