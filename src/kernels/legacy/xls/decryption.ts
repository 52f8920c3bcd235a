/*
 * Walks a workbook's stream record by record and, once a lock record has named the method,
 * decrypts contents in a copy. `cipherOf` picks one of three ciphers from that record. Each checks
 * the password against stored values first and then returns a closure, which the walk calls with
 * rising offsets. Two of the ciphers share `blockCipher` and `KeyStream`, which remember their
 * position between calls, while the third works from offset and length alone.
 */
import { md5, sha1 } from '@noble/hashes/legacy.js'
import { ConvertError } from '@/ooxml'
import { R, RecordReader } from './record'

/** With this password programs lock workbooks that are only protected against changes. */
const USUAL_PASSWORD = 'VelvetSweatshop'

/** Bytes after which a new key holds. */
const BLOCK = 1024

/** Records that stand in the clear also in locked files. */
const CLEAR = new Set<number>([R.begin, R.filePass, 0x0194, 0x0195, 0x00e1, 0x0138, 0x0196])

/** Changes the bytes of a record's content in place. `offset` is where it stands in the stream. */
type Cipher = (content: Uint8Array, offset: number) => void

/**
 * The stream with all records in the clear. A workbook that was locked with another password than the usual one is
 * refused.
 */
export function unlocked(stream: Uint8Array, password = USUAL_PASSWORD): Uint8Array {
  // Types and lengths are read from the locked stream throughout, because record heads are never
  // encrypted.
  const view = new DataView(stream.buffer, stream.byteOffset, stream.byteLength)
  let cipher: Cipher | undefined
  let open: Uint8Array | undefined
  for (let at = 0; at + 4 <= stream.length;) {
    const type = view.getUint16(at, true)
    // A record that claims 100 bytes when 20 are left is handled as one of 20.
    const length = Math.min(view.getUint16(at + 2, true), stream.length - at - 4)
    const start = at + 4
    if (type === R.filePass && !cipher) {
      cipher = cipherOf(new RecordReader(stream.subarray(start, start + length)), password)
      // The copy has a buffer of its own that starts at 0, so `at` can index it directly below.
      open = stream.slice()
      // What follows is read as if nothing had been locked.
      new DataView(open.buffer).setUint16(at, 0xffff, true)
    } else if (cipher && !CLEAR.has(type)) {
      const content = open!.subarray(start, start + length)
      // The place of a sheet in the stream isn't locked with its name.
      const isSheet = type === R.sheet && length > 4
      // Copied, since the cipher overwrites these bytes. It still runs over the whole content
      // because `xorCipher` derives its start from the full length.
      const place = isSheet ? content.slice(0, 4) : undefined
      cipher(content, start)
      if (place) content.set(place)
    }
    at = start + length
  }
  return open ?? stream
}

/**
 * A wrong password and an unsupported method end in the same error.
 */
const refusal = () => ConvertError.encrypted()

function cipherOf(reader: RecordReader, password: string): Cipher {
  // Four bytes are just key and verifier, without a kind in front. Arguments are evaluated from
  // left to right, so the key is read first.
  if (reader.data.length === 4) return xorCipher(reader.u16(), reader.u16(), password)
  const kind = reader.u16()
  if (kind === 0) return xorCipher(reader.u16(), reader.u16(), password)
  const major = reader.u16()
  reader.u16()
  if (kind !== 1) throw refusal()
  return major === 1 ? plainCipher(reader, password) : newerCipher(reader, password)
}

const letters = (text: string) => {
  const bytes = new Uint8Array(text.length * 2)
  for (let index = 0; index < text.length; index++) {
    bytes[index * 2] = text.charCodeAt(index) & 255
    bytes[index * 2 + 1] = text.charCodeAt(index) >> 8
  }
  return bytes
}

const joined = (...parts: readonly Uint8Array[]) => {
  const all = new Uint8Array(parts.reduce((sum, part) => sum + part.length, 0))
  let at = 0
  for (const part of parts) {
    all.set(part, at)
    at += part.length
  }
  return all
}

/**
 * Lowest byte first. The array keeps the low eight bits of each value, so 258 becomes 2, 1, 0, 0.
 */
const word = (value: number) => new Uint8Array([value, value >> 8, value >> 16, value >> 24])

const isEqual = (one: Uint8Array, other: Uint8Array) => one.every((byte, index) => byte === other[index])

function plainCipher(reader: RecordReader, password: string): Cipher {
  const salt = reader.bytes(16)
  const verifier = reader.bytes(16).slice()
  const hash = reader.bytes(16).slice()
  const start = md5(letters(password)).subarray(0, 5)
  // Sixteen rounds of 5 password bytes and 16 salt bytes make 336 bytes to hash. Five bytes of the
  // result, with the block number, give each block's key.
  const base = md5(joined(...Array.from({ length: 16 }, () => [start, salt]).flat())).subarray(0, 5)
  const keyOf = (block: number) => md5(joined(base, word(block)))
  // Verifier and hash lie in one run of block 0's key stream, so the same instance must decrypt
  // them in this order.
  const stream = new KeyStream(keyOf(0))
  stream.apply(verifier)
  stream.apply(hash)
  if (!isEqual(md5(verifier), hash)) throw refusal()
  return blockCipher(keyOf)
}

function newerCipher(reader: RecordReader, password: string): Cipher {
  reader.skip(4)
  const headerSize = reader.u32()
  const headerEnd = reader.at + headerSize
  reader.skip(8)
  const algorithm = reader.u32()
  reader.skip(4)
  const keySize = reader.u32() || 40
  // The header states its own size, so fields that aren't read here are passed over whatever their
  // length.
  reader.at = headerEnd
  if (algorithm !== 0x6801) throw refusal()
  const salt = reader.bytes(reader.u32())
  const verifier = reader.bytes(16).slice()
  reader.skip(4)
  const hash = reader.bytes(20).slice()
  const base = sha1(joined(salt, letters(password)))
  const keyOf = (block: number) => {
    // A key of 128 bits takes 16 bytes. One of 40 bits takes 5 and is filled with zeros to 16,
    // which matters because `KeyStream` repeats the key by its length.
    const key = sha1(joined(base, word(block))).subarray(0, keySize / 8)
    return keySize === 40 ? joined(key, new Uint8Array(11)) : key
  }
  const stream = new KeyStream(keyOf(0))
  stream.apply(verifier)
  stream.apply(hash)
  if (!isEqual(sha1(verifier), hash)) throw refusal()
  return blockCipher(keyOf)
}

/** Each stretch of the stream has its key; bytes in the clear count too. */
function blockCipher(keyOf: (block: number) => Uint8Array): Cipher {
  // No place lies in block -1, so the first call always makes a real key stream.
  let block = -1
  let stream = new KeyStream(new Uint8Array([0]))
  let at = 0
  return (content, offset) => {
    for (let done = 0; done < content.length;) {
      const place = offset + done
      // A key stream can't run backwards, so an earlier place in the same block starts it again.
      if (Math.floor(place / BLOCK) !== block || place < at) {
        block = Math.floor(place / BLOCK)
        stream = new KeyStream(keyOf(block))
        at = block * BLOCK
      }
      stream.skip(place - at)
      // Content at offset 1000 with 100 bytes takes 24 from block 0 and 76 from block 1.
      const count = Math.min(content.length - done, (block + 1) * BLOCK - place)
      stream.apply(content.subarray(done, done + count))
      done += count
      at = place + count
    }
  }
}

/** The RC4 cipher. */
class KeyStream {
  private readonly state = Uint8Array.from({ length: 256 }, (_, index) => index)
  private i = 0
  private j = 0

  constructor(key: Uint8Array) {
    const { state } = this
    for (let i = 0, j = 0; i < 256; i++) {
      j = (j + state[i]! + key[i % key.length]!) & 255
      ;[state[i], state[j]] = [state[j]!, state[i]!]
    }
  }

  private next(): number {
    const { state } = this
    this.i = (this.i + 1) & 255
    this.j = (this.j + state[this.i]!) & 255
    ;[state[this.i], state[this.j]] = [state[this.j]!, state[this.i]!]
    return state[(state[this.i]! + state[this.j]!) & 255]!
  }

  skip(count: number): void {
    for (let index = 0; index < count; index++) this.next()
  }

  apply(bytes: Uint8Array): void {
    for (let index = 0; index < bytes.length; index++) bytes[index]! ^= this.next()
  }
}

const FIRST_CODES = [
  0xe1f0, 0x1d0f, 0xcc9c, 0x84c0, 0x110c, 0x0e10, 0xf1ce, 0x313e, 0x1872, 0xe139, 0xd40f, 0x84f9, 0x280c, 0xa96a,
  0x4ec3,
]
/**
 * Seven entries for each of up to 15 characters, used from the end backwards.
 */
const MATRIX = [
  0xaefc, 0x4dd9, 0x9bb2, 0x2745, 0x4e8a, 0x9d14, 0x2a09, 0x7b61, 0xf6c2, 0xfda5, 0xeb6b, 0xc6f7, 0x9dcf, 0x2bbf,
  0x4563, 0x8ac6, 0x05ad, 0x0b5a, 0x16b4, 0x2d68, 0x5ad0, 0x0375, 0x06ea, 0x0dd4, 0x1ba8, 0x3750, 0x6ea0, 0xdd40,
  0xd849, 0xa0b3, 0x5147, 0xa28e, 0x553d, 0xaa7a, 0x44d5, 0x6f45, 0xde8a, 0xad35, 0x4a4b, 0x9496, 0x390d, 0x721a,
  0xeb23, 0xc667, 0x9cef, 0x29ff, 0x53fe, 0xa7fc, 0x5fd9, 0x47d3, 0x8fa6, 0x0f6d, 0x1eda, 0x3db4, 0x7b68, 0xf6d0,
  0xb861, 0x60e3, 0xc1c6, 0x93ad, 0x377b, 0x6ef6, 0xddec, 0x45a0, 0x8b40, 0x06a1, 0x0d42, 0x1a84, 0x3508, 0x6a10,
  0xaa51, 0x4483, 0x8906, 0x022d, 0x045a, 0x08b4, 0x1168, 0x76b4, 0xed68, 0xcaf1, 0x85c3, 0x1ba7, 0x374e, 0x6e9c,
  0x3730, 0x6e60, 0xdcc0, 0xa9a1, 0x4363, 0x86c6, 0x1dad, 0x3331, 0x6662, 0xccc4, 0x89a9, 0x0373, 0x06e6, 0x0dcc,
  0x1021, 0x2042, 0x4084, 0x8108, 0x1231, 0x2462, 0x48c4,
]
const PADDING = [0xbb, 0xff, 0xff, 0xba, 0xff, 0xff, 0xb9, 0x80, 0x00, 0xbe, 0x0f, 0x00, 0xbf, 0x0f, 0x00]

/** The weak cipher of the oldest files. */
function xorCipher(key: number, verifier: number, text: string): Cipher {
  const password = Array.from(text.slice(0, 15), (letter) => letter.charCodeAt(0) & 255)
  let check = 0
  // The extra round at -1 mixes in the password's length.
  for (let index = password.length - 1; index >= -1; index--) {
    const byte = index < 0 ? password.length : password[index]!
    // Turns 15 bits left by one before mixing: 0x4001 becomes 3.
    check = (((check >> 14) & 1) | ((check << 1) & 0x7fff)) ^ byte
  }
  if ((check ^ 0xce4b) !== verifier) throw refusal()
  let code = FIRST_CODES[password.length - 1]!
  let element = 104
  for (let index = password.length - 1; index >= 0; index--) {
    for (let bit = 0, letter = password[index]!; bit < 7; bit++, letter <<= 1) {
      if (letter & 0x40) code ^= MATRIX[element]!
      // Moves on for unset bits too, so that each character keeps its own seven entries.
      element--
    }
  }
  if (code !== key) throw refusal()
  const mask = [...password, ...PADDING].slice(0, 16).map((byte, index) => {
    const mixed = byte ^ (index & 1 ? key >> 8 : key & 255)
    return ((mixed << 2) | (mixed >> 6)) & 255
  })
  return (content, offset) => {
    // The mask starts by where the content ends: offset 20 with 10 bytes begins at 30 % 16 = 14.
    let at = (offset + content.length) % 16
    for (let index = 0; index < content.length; index++, at = (at + 1) % 16) {
      const byte = content[index]!
      content[index] = (((byte << 3) | (byte >> 5)) & 255) ^ mask[at]!
    }
  }
}
