/**
 * Tells from the headers of a PNG or JPEG whether it can go into the PDF untouched; no pixels are
 * decoded. The walk for its type steps from block to block and stops at the first one that settles
 * the answer. Files that end before that count as plain.
 */
const textAt = (bytes: Uint8Array, at: number, length: number) =>
  String.fromCharCode(...bytes.subarray(at, at + length))

/** Files that a PDF shows as the browser does. Others have colours of their own, or lie on their side. */
export function isPlainPicture(bytes: Uint8Array, type: string): boolean {
  return type === 'image/png' ? isPlainPng(bytes) : isPlainJpeg(bytes)
}

function isPlainPng(bytes: Uint8Array): boolean {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  // The signature takes 8 bytes. Length, name and checksum add 12 to each chunk's content, so a
  // first chunk of 13 bytes leads on to 33.
  for (let at = 8; at + 12 <= bytes.length; at += 12 + view.getUint32(at)) {
    const chunk = textAt(bytes, at + 4, 4)
    if (chunk === 'iCCP' || chunk === 'cHRM' || chunk === 'acTL') return false
    if (chunk === 'IDAT') return true
  }
  return true
}

function isPlainJpeg(bytes: Uint8Array): boolean {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  for (let at = 2; at + 4 <= bytes.length && bytes[at] === 0xff;) {
    const [marker, length] = [bytes[at + 1]!, view.getUint16(at + 2)]
    const content = at + 4
    if (marker === 0xe1 && textAt(bytes, content, 4) === 'Exif' && isTurned(view, content + 6)) return false
    if (marker === 0xe2 && textAt(bytes, content, 11) === 'ICC_PROFILE') {
      // Profiles may write their name with two bytes a letter; without the zero bytes "sRGB" is
      // found either way.
      const profile = textAt(bytes, content, Math.min(length, 4000)).replaceAll('\0', '')
      if (!profile.includes('sRGB')) return false
    }
    // These markers start a frame, except 0xc4, 0xc8 and 0xcc, which lie in the same range.
    const isFrame = marker >= 0xc0 && marker <= 0xcf && marker !== 0xc4 && marker !== 0xc8 && marker !== 0xcc
    // Four colours are for printing presses.
    if (isFrame) return bytes[content + 5]! < 4
    // The length counts its own two bytes but not the marker's two.
    at += 2 + length
  }
  return true
}

/** Whether a camera was held another way. */
function isTurned(view: DataView, at: number): boolean {
  if (at + 8 > view.byteLength) return false
  const isLittle = view.getUint16(at) === 0x4949
  const entries = at + view.getUint32(at + 4, isLittle)
  if (entries + 2 > view.byteLength) return false
  const count = view.getUint16(entries, isLittle)
  for (let entry = entries + 2; entry < entries + 2 + 12 * count && entry + 12 <= view.byteLength; entry += 12) {
    // 0x0112 is the orientation, and 1 means upright.
    if (view.getUint16(entry, isLittle) === 0x0112) return view.getUint16(entry + 8, isLittle) > 1
  }
  return false
}
