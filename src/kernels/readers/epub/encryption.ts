/*
 * Reads which entries of a book are hidden and by which method, and reveals fonts hidden by one of
 * the two reversible ones. Revealing combines the start of the font with a repeating key made from
 * the book's identifier.
 */
import { sha1 } from '@noble/hashes/legacy.js'
import { findAll, readMarkup, resolveEntry } from './markup'

/** How an entry is hidden: by one of the two ways that only keep fonts from being copied, or for real. */
export type Hiding = 'idpf' | 'adobe' | 'locked'

const methods: Readonly<Record<string, Hiding>> = {
  'http://www.idpf.org/2008/embedding': 'idpf',
  'http://ns.adobe.com/pdf/enc#RC': 'adobe',
}

/** Which entries `META-INF/encryption.xml` names. */
export function readHiding(source: string | undefined): ReadonlyMap<string, Hiding> {
  const entries = source ? findAll(readMarkup(source), 'encrypteddata') : []
  return new Map(
    entries.flatMap((entry) => {
      const [method] = findAll(entry, 'encryptionmethod')
      // A method that is missing or not in the table counts as locked, so it is not taken for a
      // hidden font.
      const hiding = methods[method?.attributes.algorithm ?? ''] ?? 'locked'
      return findAll(entry, 'cipherreference').flatMap(({ attributes }): [string, Hiding][] => {
        const path = resolveEntry(attributes.uri ?? '', '')?.path
        return path ? [[path, hiding]] : []
      })
    }),
  )
}

/** The font that stands behind the hidden one. */
export function revealFont(bytes: Uint8Array, hiding: 'idpf' | 'adobe', identifier: string): Uint8Array {
  const key =
    hiding === 'idpf' ? sha1(new TextEncoder().encode(identifier.replace(/[ \t\r\n]/g, ''))) : uuidBytes(identifier)
  // An identifier that yields no key leaves the font as it is, and the same array is returned, not
  // a copy.
  if (key.length === 0) return bytes
  const font = bytes.slice()
  const hidden = Math.min(font.length, hiding === 'idpf' ? 1040 : 1024)
  // The key repeats: with 16 bytes, byte 16 of the font meets key byte 0 again. Bytes past the
  // limit stay as copied.
  for (let index = 0; index < hidden; index++) font[index]! ^= key[index % key.length]!
  return font
}

function uuidBytes(identifier: string): Uint8Array {
  // The prefix must go first, because the `d` in `uuid` would otherwise be kept as a hex digit and
  // make 33 of them.
  const digits = identifier.replace(/^urn:uuid:/i, '').replace(/[^\da-f]/gi, '')
  if (digits.length !== 32) return new Uint8Array()
  return Uint8Array.from({ length: 16 }, (_, index) => parseInt(digits.slice(2 * index, 2 * index + 2), 16))
}
