import { zlibSync } from 'fflate'

const crcTable = Uint32Array.from({ length: 256 }, (_, byte) => {
  let value = byte
  for (let bit = 0; bit < 8; bit++) value = value & 1 ? 0xedb88320 ^ (value >>> 1) : value >>> 1
  return value
})

function checksum(bytes: Uint8Array): number {
  let value = 0xffffffff
  for (const byte of bytes) value = crcTable[(value ^ byte) & 255]! ^ (value >>> 8)
  return ~value >>> 0
}

/** One of the pieces that a PNG file is made of. */
export function pngChunk(type: string, body: Uint8Array): Uint8Array {
  const bytes = new Uint8Array(body.length + 12)
  const view = new DataView(bytes.buffer)
  view.setUint32(0, body.length)
  for (let index = 0; index < 4; index++) bytes[4 + index] = type.charCodeAt(index)
  bytes.set(body, 8)
  view.setUint32(body.length + 8, checksum(bytes.subarray(4, body.length + 8)))
  return bytes
}

/** A colour profile has a name, and tells that it is packed. */
function profileChunk(profile: Uint8Array): Uint8Array {
  const packed = zlibSync(profile)
  const body = new Uint8Array(5 + packed.length)
  for (let index = 0; index < 3; index++) body[index] = 'ICC'.charCodeAt(index)
  body.set(packed, 5)
  return pngChunk('iCCP', body)
}

/**
 * Rows of red, green, blue and alpha as a PNG file; one without any transparency gets no alpha. The colour profile, if
 * there is one, tells which colours the numbers mean.
 */
export function encodePng(rgba: Uint8Array, width: number, height: number, profile?: Uint8Array): Uint8Array {
  let isOpaque = true
  for (let at = 3; at < rgba.length && isOpaque; at += 4) isOpaque = rgba[at] === 255
  const channels = isOpaque ? 3 : 4
  const rows = new Uint8Array(height * (1 + width * channels))
  for (let y = 0, to = 0, from = 0; y < height; y++) {
    // Each row tells the difference to the pixel before, which packs photographs much smaller.
    rows[to++] = 1
    for (let x = 0; x < width; x++, from += 4) {
      for (let channel = 0; channel < channels; channel++) {
        rows[to++] = rgba[from + channel]! - (x > 0 ? rgba[from + channel - 4]! : 0)
      }
    }
  }
  const header = new Uint8Array(13)
  const view = new DataView(header.buffer)
  view.setUint32(0, width)
  view.setUint32(4, height)
  header.set([8, isOpaque ? 2 : 6], 8)
  const parts = [
    Uint8Array.of(137, 80, 78, 71, 13, 10, 26, 10),
    pngChunk('IHDR', header),
    ...(profile ? [profileChunk(profile)] : []),
    pngChunk('IDAT', zlibSync(rows, { level: 4 })),
    pngChunk('IEND', new Uint8Array()),
  ]
  const file = new Uint8Array(parts.reduce((size, part) => size + part.length, 0))
  let offset = 0
  for (const part of parts) {
    file.set(part, offset)
    offset += part.length
  }
  return file
}
