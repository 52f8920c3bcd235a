export type XmlEncoding = 'utf-8' | 'utf-16le' | 'utf-16be'

export interface XmlEncodingDetection {
  readonly encoding: XmlEncoding
  /** The byte order mark that was found; empty when there is none. */
  readonly bom: Uint8Array
}

/**
 * Tells the encoding of an XML part from its first bytes. The declaration's `encoding` isn't read: office packages
 * are UTF-8 or UTF-16 only.
 */
export function detectXmlEncoding(bytes: Uint8Array): XmlEncodingDetection {
  const [a, b, c, d] = bytes
  if (a === 0xef && b === 0xbb && c === 0xbf) return { encoding: 'utf-8', bom: bytes.slice(0, 3) }
  if (a === 0xff && b === 0xfe) return { encoding: 'utf-16le', bom: bytes.slice(0, 2) }
  if (a === 0xfe && b === 0xff) return { encoding: 'utf-16be', bom: bytes.slice(0, 2) }
  const none = new Uint8Array(0)
  if (a === 0x3c && b === 0 && c === 0x3f && d === 0) return { encoding: 'utf-16le', bom: none }
  if (a === 0 && b === 0x3c && c === 0 && d === 0x3f) return { encoding: 'utf-16be', bom: none }
  return { encoding: 'utf-8', bom: none }
}

// oxlint-disable-next-line no-control-regex -- these are what XML forbids
const CONTROL = /[\0-\x08\x0b\x0c\x0e-\x1f]/

/** Fails for control characters, which careless programs write and damage leaves: no other program would open the document. */
export function refuseControlCharacters(text: string): string {
  if (CONTROL.test(text)) throw new Error('The XML holds a control character')
  return text
}

/** The text of an XML part, without its byte order mark. Invalid bytes and characters fail; nothing is replaced. */
export function decodeXmlBytes(bytes: Uint8Array): string {
  const { encoding, bom } = detectXmlEncoding(bytes)
  const content = bytes.subarray(bom.length)
  if (encoding !== 'utf-8' && content.length % 2) throw new Error(`Invalid ${encoding} XML byte length`)
  return refuseControlCharacters(new TextDecoder(encoding, { fatal: true }).decode(content))
}

/** The text in the encoding of the bytes that it replaces, with the same byte order mark; UTF-8 when there are none. */
export function encodeXmlTextLike(text: string, previous?: Uint8Array | null): Uint8Array {
  const { encoding, bom } = detectXmlEncoding(previous ?? new Uint8Array(0))
  if (encoding === 'utf-8') {
    const content = new TextEncoder().encode(text)
    return bom.length ? joinBytes(bom, content) : content
  }
  const bytes = new Uint8Array(bom.length + text.length * 2)
  bytes.set(bom)
  const view = new DataView(bytes.buffer, bom.length)
  for (let i = 0; i < text.length; i++) view.setUint16(i * 2, text.charCodeAt(i), encoding === 'utf-16le')
  return bytes
}

/**
 * The text without the encoding that its declaration names, unless that is this one: changed, a part may be written in
 * another encoding than it was read from, and other programs believe what they are told.
 */
export const withoutOtherEncoding = (text: string, encoding: XmlEncoding = 'utf-8'): string =>
  text.replace(/^(<\?xml\b[^>]*?)\s+encoding\s*=\s*["']([^"'>]*)["']/i, (whole, start: string, declared: string) =>
    encoding.startsWith(declared.toLowerCase()) ? whole : start,
  )

/** The text of a whole part of an office package. */
export function decodeSourceXmlPart(bytes: Uint8Array): string {
  return decodeXmlBytes(bytes)
}

function joinBytes(first: Uint8Array, second: Uint8Array): Uint8Array {
  const joined = new Uint8Array(first.length + second.length)
  joined.set(first)
  joined.set(second, first.length)
  return joined
}
