/** Operators after which a glyph's numbers are used up, and how many of them are not its width. */
const CLEARING = { 1: 'even', 3: 'even', 18: 'even', 23: 'even', 19: 'even', 20: 'even', 4: 1, 21: 2, 22: 1, 14: 0 }

/**
 * How wide the glyphs of a compact font program (CFF) are by the program itself, and which glyph each number of a
 * composite font draws. Lengths are in thousandths of the font's size.
 *
 * @param {Buffer} bytes
 * @returns {(code: number) => number | undefined}
 */
export function compactFontWidths(bytes) {
  const index = (at) => {
    const count = bytes.readUInt16BE(at)
    if (count === 0) return { entries: [], end: at + 2 }
    const size = bytes[at + 2]
    const start = at + 2 + (count + 1) * size
    const offset = (entry) => start + bytes.readUIntBE(at + 3 + entry * size, size)
    return {
      entries: Array.from({ length: count }, (_, entry) => bytes.subarray(offset(entry), offset(entry + 1))),
      end: offset(count),
    }
  }
  const names = index(bytes[2])
  const tops = index(names.end)
  const strings = index(tops.end)
  const shared = index(strings.end).entries
  const top = dictionary(tops.entries[0])
  const glyphs = index(top[17][0]).entries
  const fonts = (top[1236] ? index(top[1236][0]).entries.map(dictionary) : [top]).map((font) => {
    const [size, at] = font[18] ?? [0, 0]
    const own = dictionary(bytes.subarray(at, at + size))
    return {
      own: own[19] ? index(at + own[19][0]).entries : [],
      usual: own[20]?.[0] ?? 0,
      nominal: own[21]?.[0] ?? 0,
      scale: 1000 * ((top[1207] ?? font[1207])?.[0] ?? 0.001),
    }
  })
  const fontOf = fontSelection(bytes, top[1237]?.[0], glyphs.length)
  const glyphOf = top[1230] ? numbering(bytes, top[15]?.[0] ?? 0, glyphs.length) : undefined
  return (code) => {
    const glyph = glyphOf ? glyphOf.get(code) : code
    if (glyph === undefined || !glyphs[glyph]) return undefined
    const { own, usual, nominal, scale } = fonts[fontOf(glyph)]
    const before = firstNumber(glyphs[glyph], { own, shared })
    return (before === undefined ? usual : nominal + before) * scale
  }
}

/** What stands before a glyph's own numbers: the difference from the nominal width. */
function firstNumber(program, { own, shared }) {
  const stack = []
  const run = (data) => {
    for (let at = 0; at < data.length;) {
      const first = data[at++]
      if (first === 28 || first >= 32) {
        const [value, end] = number(data, first, at, true)
        stack.push(value)
        at = end
      } else if (first === 10 || first === 29) {
        const routines = first === 10 ? own : shared
        const bias = routines.length < 1240 ? 107 : routines.length < 33900 ? 1131 : 32768
        const found = run(routines[stack.pop() + bias])
        if (found) return found
      } else if (first === 11) return undefined
      else {
        const expected = CLEARING[first] === 'even' ? stack.length & ~1 : CLEARING[first]
        // The end of a glyph may have four numbers, of an accent.
        const isAccented = first === 14 && stack.length >= 4
        return { width: stack.length > (isAccented ? 4 : expected) ? stack[0] : undefined }
      }
    }
    return undefined
  }
  return run(program)?.width
}

function number(data, first, at, isGlyph) {
  if (first === 28) return [data.readInt16BE(at), at + 2]
  if (first <= 246) return [first - 139, at]
  if (first <= 250) return [(first - 247) * 256 + data[at] + 108, at + 1]
  if (first <= 254) return [-(first - 251) * 256 - data[at] - 108, at + 1]
  return isGlyph ? [data.readInt32BE(at) / 65536, at + 4] : [0, at]
}

/** Operators of two bytes are 1200 and the second byte. */
function dictionary(data) {
  const found = {}
  let values = []
  for (let at = 0; at < data.length;) {
    const first = data[at++]
    if (first <= 21) {
      found[first === 12 ? 1200 + data[at++] : first] = values
      values = []
    } else if (first === 29) {
      values.push(data.readInt32BE(at))
      at += 4
    } else if (first === 30) {
      let text = ''
      do text += data[at].toString(16)
      while (!/f/.test(data[at++].toString(16)))
      const signs = { a: '.', b: 'E', c: 'E-', e: '-' }
      values.push(Number(text.replace(/f.*/, '').replace(/[abce]/g, (digit) => signs[digit])))
    } else {
      const [value, end] = number(data, first, at, false)
      values.push(value)
      at = end
    }
  }
  return found
}

function fontSelection(bytes, at, glyphs) {
  if (!at) return () => 0
  if (bytes[at] === 0) return (glyph) => bytes[at + 1 + glyph]
  const fonts = new Uint8Array(glyphs)
  for (let range = at + 3, left = bytes.readUInt16BE(at + 1); left > 0; left--, range += 3) {
    fonts.fill(bytes[range + 2], bytes.readUInt16BE(range), bytes.readUInt16BE(range + 3))
  }
  return (glyph) => fonts[glyph]
}

/** Which glyph has which number of its collection. */
function numbering(bytes, at, glyphs) {
  const found = new Map([[0, 0]])
  const format = bytes[at]
  for (let glyph = 1, place = at + 1; glyph < glyphs; place += 2 + format) {
    const first = bytes.readUInt16BE(place)
    const more = format === 0 ? 0 : bytes.readUIntBE(place + 2, format)
    for (let next = 0; next <= more && glyph < glyphs; next++) found.set(first + next, glyph++)
  }
  return found
}
