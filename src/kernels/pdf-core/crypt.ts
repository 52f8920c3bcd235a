/*
 * Derives a document's key from a password, and encrypts and decrypts streams and strings with it.
 * The constructor reads the settings of the encryption dictionary, tries the password in the forms
 * that the revision allows and leaves the key unset when none fits. Afterwards one method picks
 * the cipher for all data and, except with AES-256, derives a key for the object that holds it.
 * While the key is unset, data passes through unchanged.
 */
import { cbc } from '@noble/ciphers/aes.js'
import { md5 } from '@noble/hashes/legacy.js'
import { sha256, sha384, sha512 } from '@noble/hashes/sha2.js'
import { joinChunks } from '@/ooxml'
import { isDict, isName, latin1Bytes, PdfDict, PdfString, type PdfRef, type PdfValue } from './objects'

/**
 * The two AES methods share their cipher code and differ in the key: "aes" derives one for each
 * object, "aes256" takes the document's key as it is.
 */
type Method = 'none' | 'rc4' | 'aes' | 'aes256'

/** Fills passwords that are shorter than 32 bytes. */
const padding = Uint8Array.from([
  0x28, 0xbf, 0x4e, 0x5e, 0x4e, 0x75, 0x8a, 0x41, 0x64, 0x00, 0x4e, 0x56, 0xff, 0xfa, 0x01, 0x08, 0x2e, 0x2e, 0x00,
  0xb6, 0xd0, 0x68, 0x3e, 0x80, 0x2f, 0x0c, 0xa9, 0xfe, 0x64, 0x53, 0x69, 0x7a,
])
const salt = latin1Bytes('sAlT')

/**
 * Compares only the first bytes. An entry that is too short doesn't match, since its missing bytes
 * are undefined.
 */
const equal = (a: Uint8Array, b: Uint8Array, length: number) => {
  for (let index = 0; index < length; index++) if (a[index] !== b[index]) return false
  return true
}

/**
 * The same call encrypts and decrypts, because the data is only combined with the key stream by
 * XOR.
 */
export function rc4(key: Uint8Array, data: Uint8Array): Uint8Array {
  const state = Uint8Array.from({ length: 256 }, (_, index) => index)
  for (let i = 0, j = 0; i < 256; i++) {
    j = (j + state[i]! + key[i % key.length]!) & 255
    ;[state[i], state[j]] = [state[j]!, state[i]!]
  }
  const result = new Uint8Array(data.length)
  for (let index = 0, i = 0, j = 0; index < data.length; index++) {
    i = (i + 1) & 255
    const a = state[i]!
    j = (j + a) & 255
    const b = state[j]!
    state[i] = b
    state[j] = a
    result[index] = data[index]! ^ state[(a + b) & 255]!
  }
  return result
}

function aesDecrypt(key: Uint8Array, data: Uint8Array): Uint8Array {
  // The first 16 bytes are the start vector, and a partial last block is ignored: 50 bytes leave
  // 32 to decrypt.
  const length = (data.length - 16) & ~15
  if (length <= 0) return new Uint8Array()
  const clear = cbc(key, data.subarray(0, 16), { disablePadding: true }).decrypt(data.subarray(16, 16 + length))
  const added = clear[clear.length - 1]!
  // The last byte tells how many bytes were added. Where it makes no sense, the whole text is kept
  // instead of failing.
  return added >= 1 && added <= 16 ? clear.subarray(0, clear.length - added) : clear
}

function aesEncrypt(key: Uint8Array, data: Uint8Array): Uint8Array {
  // Each call takes a new start vector and puts it in front, where decrypting expects it. With the
  // padding, 16 bytes become 48.
  const start = crypto.getRandomValues(new Uint8Array(16))
  return joinChunks([start, cbc(key, start).encrypt(data)])
}

/** The hash of revision 6, slow on purpose. */
function hardenedHash(password: Uint8Array, saltBytes: Uint8Array, user: Uint8Array): Uint8Array {
  let key: Uint8Array = sha256(joinChunks([password, saltBytes, user]))
  // Runs 64 rounds at least, then on until the last byte is small enough: at most 32 after round
  // 64, 33 after the next. A byte is at most 255, so it ends by 287.
  for (let round = 0, last = 0; round < 64 || last > round - 32; round++) {
    const block = joinChunks([password, key, user])
    const repeated = new Uint8Array(block.length * 64)
    for (let index = 0; index < 64; index++) repeated.set(block, index * block.length)
    const mixed = cbc(key.subarray(0, 16), key.subarray(16, 32), { disablePadding: true }).encrypt(repeated)
    // Since 256 leaves 1 when divided by 3, the sum of the bytes has the same remainder as the 16
    // bytes read as one large number.
    const remainder = mixed.subarray(0, 16).reduce((sum, byte) => sum + byte, 0) % 3
    key = [sha256, sha384, sha512][remainder]!(mixed)
    last = mixed[mixed.length - 1]!
  }
  return key.subarray(0, 32)
}

/** Encryption by password. One that can't be opened has no key, and its file is locked. */
export class PdfCrypt {
  readonly permissions: number
  /** Whether the password was the owner's: nothing is forbidden then. */
  isOwner = false
  private key: Uint8Array | undefined
  private readonly streams: Method
  private readonly strings: Method
  private readonly encryptsMetadata: boolean

  constructor(
    /** Without references. */
    private readonly dict: PdfDict,
    private readonly fileId: Uint8Array,
    password: string,
  ) {
    const number = (key: string, fallback: number) => {
      const value = dict.raw(key)
      return typeof value === 'number' ? value : fallback
    }
    const version = number('V', 0)
    // Some files write the flags as an unsigned number. This makes 4294967292 into -4, the signed
    // form.
    this.permissions = number('P', -1) | 0
    this.encryptsMetadata = dict.raw('EncryptMetadata') !== false
    const named = (key: string): Method => {
      if (version < 4) return 'rc4'
      const name = dict.raw(key)
      const filters = dict.raw('CF')
      // A filter that isn't described leads to "none", so its data is left as it is.
      const filter = isDict(filters) && isName(name) ? filters.raw(name.text) : null
      const method = isDict(filter) ? filter.raw('CFM') : null
      return isName(method, 'V2')
        ? 'rc4'
        : isName(method, 'AESV2')
          ? 'aes'
          : isName(method, 'AESV3')
            ? 'aes256'
            : 'none'
    }
    this.streams = named('StmF')
    this.strings = named('StrF')
    // Another handler or version leaves the key unset, and the file counts as locked.
    if (!isName(dict.raw('Filter'), 'Standard') || version < 1 || version > 5) return
    const revision = number('R', 2)
    // In bytes, while the entry counts bits: 128 gives 16, and odd values are kept within 5 to 16.
    const length = version === 1 ? 5 : version === 4 ? 16 : Math.min(16, Math.max(5, number('Length', 40) >> 3))
    // Newer revisions take UTF-8, older ones one byte for each character.
    const utf8 = new TextEncoder().encode(password).subarray(0, 127)
    for (const bytes of revision >= 5 ? [utf8] : [latin1Bytes(password), utf8]) {
      if (revision >= 5) this.unlockNew(bytes, revision)
      else this.unlock(bytes, revision, length)
      if (this.key) return
    }
  }

  get isLocked(): boolean {
    return this.key === undefined
  }

  private bytes(key: string): Uint8Array {
    const value = this.dict.raw(key)
    return value instanceof PdfString ? value.bytes : new Uint8Array()
  }

  private padded(password: Uint8Array): Uint8Array {
    return joinChunks([password, padding]).subarray(0, 32)
  }

  /**
   * Tries the password as the user's first. Even if it fits, the owner's way is tried too, as both
   * may have the same password.
   */
  private unlock(password: Uint8Array, revision: number, length: number): void {
    this.key = this.userKey(password, revision, length)
    if (this.key) {
      this.isOwner = this.userOfOwner(password, revision, length) !== undefined
      return
    }
    this.key = this.userOfOwner(password, revision, length)
    this.isOwner = this.key !== undefined
  }

  /** The key that the owner's password leads to, by way of the user's password. */
  private userOfOwner(password: Uint8Array, revision: number, length: number): Uint8Array | undefined {
    // The "O" entry holds the user's padded password, encrypted with a key made from the owner's.
    let hash: Uint8Array = md5(this.padded(password))
    if (revision >= 3) for (let round = 0; round < 50; round++) hash = md5(hash)
    let user: Uint8Array = this.bytes('O').subarray(0, 32)
    // Undoes the rounds of encryption in reverse, from 19 down to 0, each with the key bytes
    // changed by its number.
    for (let round = revision >= 3 ? 19 : 0; round >= 0; round--) {
      user = rc4(
        hash.subarray(0, length).map((byte) => byte ^ round),
        user,
      )
    }
    return this.userKey(user, revision, length)
  }

  /**
   * Builds a candidate key and proves it by encrypting a known text, which must give the "U"
   * entry. The order of the hashed parts is fixed; any change gives another key.
   */
  private userKey(password: Uint8Array, revision: number, length: number): Uint8Array | undefined {
    const limits = new Uint8Array(4)
    new DataView(limits.buffer).setInt32(0, this.permissions, true)
    const marks = revision >= 4 && !this.encryptsMetadata ? [Uint8Array.of(255, 255, 255, 255)] : []
    let key: Uint8Array = md5(
      joinChunks([this.padded(password), this.bytes('O').subarray(0, 32), limits, this.fileId, ...marks]),
    )
    if (revision >= 3) for (let round = 0; round < 50; round++) key = md5(key.subarray(0, length))
    key = key.subarray(0, length)
    let check: Uint8Array = revision >= 3 ? md5(joinChunks([padding, this.fileId])) : padding
    for (let round = 0; round < (revision >= 3 ? 20 : 1); round++) {
      check = rc4(
        key.map((byte) => byte ^ round),
        check,
      )
    }
    // From revision 3 on only the first 16 bytes of the entry are meaningful.
    return equal(check, this.bytes('U'), revision >= 3 ? 16 : 32) ? key : undefined
  }

  /**
   * An entry is 32 bytes of hash, 8 bytes of salt for checking the password and 8 for the key that
   * unwraps the document's key. The owner's hash also covers the user's entry.
   */
  private unlockNew(password: Uint8Array, revision: number): void {
    const user = this.bytes('U').subarray(0, 48)
    const owner = this.bytes('O').subarray(0, 48)
    const hash = (start: Uint8Array, extra: Uint8Array) =>
      revision === 5 ? sha256(joinChunks([password, start, extra])) : hardenedHash(password, start, extra)
    for (const [entry, extra, wrapped] of [
      [owner, user, this.bytes('OE')],
      [user, new Uint8Array(), this.bytes('UE')],
    ] as const) {
      if (entry.length < 48 || !equal(hash(entry.subarray(32, 40), extra), entry, 32)) continue
      const key = hash(entry.subarray(40, 48), extra)
      this.key = cbc(key, new Uint8Array(16), { disablePadding: true }).decrypt(wrapped.subarray(0, 32))
      this.isOwner = entry === owner
      return
    }
  }

  private objectKey({ number, generation }: PdfRef, method: Method): Uint8Array {
    const key = this.key!
    if (method === 'aes256') return key
    // Low bytes come first, and the array keeps 8 bits of each: object 300 gives 44, 1, 0. A
    // 5-byte key leads to a 10-byte one, and 16 is the limit.
    const place = Uint8Array.of(number, number >> 8, number >> 16, generation, generation >> 8)
    const hash = md5(joinChunks(method === 'aes' ? [key, place, salt] : [key, place]))
    return hash.subarray(0, Math.min(16, key.length + 5))
  }

  private apply(data: Uint8Array, at: PdfRef, method: Method, encrypts: boolean): Uint8Array {
    if (method === 'none' || !this.key) return data
    const key = this.objectKey(at, method)
    return method === 'rc4' ? rc4(key, data) : encrypts ? aesEncrypt(key, data) : aesDecrypt(key, data)
  }

  private streamMethod(dict: PdfDict): Method {
    // Cross-reference streams are read before there is a key, so they are never encrypted.
    if (isName(dict.raw('Type'), 'XRef')) return 'none'
    if (!this.encryptsMetadata && isName(dict.raw('Type'), 'Metadata')) return 'none'
    const filter = dict.raw('Filter')
    const first: PdfValue | undefined = Array.isArray(filter) ? (filter as readonly PdfValue[])[0] : filter
    return isName(first, 'Crypt') ? 'none' : this.streams
  }

  /**
   * The reference must be the one that the object is stored under, as its number and generation
   * shape the key.
   */
  decryptStream = (data: Uint8Array, dict: PdfDict, at: PdfRef) => this.apply(data, at, this.streamMethod(dict), false)
  encryptStream = (data: Uint8Array, dict: PdfDict, at: PdfRef) => this.apply(data, at, this.streamMethod(dict), true)
  decryptString = (data: Uint8Array, at: PdfRef) => this.apply(data, at, this.strings, false)
  encryptString = (data: Uint8Array, at: PdfRef) => this.apply(data, at, this.strings, true)
}
