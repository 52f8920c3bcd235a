const MOST_PAGES = 5000
/** Bytes of one value, by its type. */
const SIZES = [0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8, 4]
/** Lists of further directories, which may lead back to where they stand, and notes of camera makers. None is a page. */
const ASIDE = new Set([330, 34665, 34853, 37500, 50740, 61440])

/**
 * Makes the list of pages safe to be read: it ends, and what a page says about itself lies within the file. Fields that
 * don't are taken out of the bytes. Answers whether the list can be read at all.
 */
export function secureDirectories(bytes: Uint8Array): boolean {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const isLittle = bytes[0] === 0x49
  const { length } = bytes
  const seen = new Set<number>()
  let values = 0
  for (let at = length < 8 ? 0 : view.getUint32(4, isLittle); at !== 0;) {
    if (at + 2 > length || seen.has(at) || seen.size >= MOST_PAGES) return false
    seen.add(at)
    const next = at + 2 + view.getUint16(at, isLittle) * 12
    if (next + 4 > length) return false
    for (let field = at + 2; field < next; field += 12) {
      const size = view.getUint32(field + 4, isLittle) * (SIZES[view.getUint16(field + 2, isLittle)] ?? 0)
      const isOutside = size > 4 && view.getUint32(field + 8, isLittle) + size > length
      if (isOutside || ASIDE.has(view.getUint16(field, isLittle))) {
        view.setUint16(field, 0, isLittle)
        view.setUint16(field + 2, 1, isLittle)
        view.setUint32(field + 4, 0, isLittle)
      } else values += size
    }
    // Many fields may share the same bytes, and all would be unpacked.
    if (values > 4 * length) return false
    at = view.getUint32(next, isLittle)
  }
  return seen.size > 0
}
