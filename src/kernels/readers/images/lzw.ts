const CLEAR = 256
const END = 257
const MOST_CODES = 4096

/** Unpacks a strip of a TIFF page. Where the data is damaged, the rest stays as it is. */
export function decodeLzw(data: Uint8Array, start: number, length: number, target: Uint8Array, to: number): void {
  /** Each code stands for what another one does, and one byte more. */
  const before = new Uint16Array(MOST_CODES)
  const last = new Uint8Array(MOST_CODES)
  const sizes = new Uint16Array(MOST_CODES)
  for (let code = 0; code < CLEAR; code++) [last[code], sizes[code]] = [code, 1]
  const end = Math.min(data.length, start + length)
  let [known, width, previous] = [END + 1, 9, -1]
  let [bits, held, at] = [0, 0, to]
  for (let from = start; from < end || held >= width;) {
    while (held < width && from < end) {
      bits = ((bits << 8) | data[from++]!) & 0xffffff
      held += 8
    }
    if (held < width) return
    held -= width
    const code = (bits >>> held) & ((1 << width) - 1)
    if (code === END) return
    if (code === CLEAR) {
      ;[known, width, previous] = [END + 1, 9, -1]
      continue
    }
    if (code > known || (code === known && previous < 0)) return
    if (previous >= 0 && known < MOST_CODES) {
      before[known] = previous
      sizes[known] = sizes[previous]! + 1
      // A code may stand for what it is just being made of.
      let first = code === known ? previous : code
      while (first >= CLEAR) first = before[first]!
      last[known++] = first
    }
    const size = sizes[code]!
    for (let each = code, place = at + size - 1; place >= at; place--) {
      if (place < target.length) target[place] = last[each]!
      each = before[each]!
    }
    at += size
    if (at >= target.length) return
    previous = code
    // The width grows one code early.
    if (known + 1 >= 1 << width && width < 12) width++
  }
}
