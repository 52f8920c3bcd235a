import { PdfString, type PdfValue } from './objects'

/** The characters of PDFDocEncoding that aren't those of Latin 1. */
const special: Readonly<Record<number, number>> = Object.fromEntries([
  ...[0x2d8, 0x2c7, 0x2c6, 0x2d9, 0x2dd, 0x2db, 0x2da, 0x2dc].map((code, index) => [0x18 + index, code]),
  ...[
    0x2022, 0x2020, 0x2021, 0x2026, 0x2014, 0x2013, 0x192, 0x2044, 0x2039, 0x203a, 0x2212, 0x2030, 0x201e, 0x201c,
    0x201d, 0x2018, 0x2019, 0x201a, 0x2122, 0xfb01, 0xfb02, 0x141, 0x152, 0x160, 0x178, 0x17d, 0x131, 0x142, 0x153,
    0x161, 0x17e,
  ].map((code, index) => [0x80 + index, code]),
  [0xa0, 0x20ac],
])
const encoded = new Map(Object.entries(special).map(([byte, code]) => [code, Number(byte)]))

const decoders = {
  littleEndian: new TextDecoder('utf-16le'),
  utf8: new TextDecoder(),
}

/** The text of a string outside of content streams; "" for anything else. */
export function textOf(value: PdfValue | undefined): string {
  if (!(value instanceof PdfString)) return ''
  const { bytes } = value
  if (bytes[0] === 0xfe && bytes[1] === 0xff) {
    let text = ''
    for (let index = 2; index + 1 < bytes.length; index += 2) {
      text += String.fromCharCode((bytes[index]! << 8) | bytes[index + 1]!)
    }
    // A language mark stands between two escape characters.
    return text
      .split('\u001b')
      .filter((_, index) => index % 2 === 0)
      .join('')
  }
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return decoders.littleEndian.decode(bytes.subarray(2))
  if (bytes[0] === 0xef && bytes[1] === 0xbb && bytes[2] === 0xbf) return decoders.utf8.decode(bytes.subarray(3))
  let text = ''
  for (const byte of bytes) text += String.fromCharCode(special[byte] ?? byte)
  return text
}

/** The shortest form that holds the text: one byte for each character where they allow it. */
export function textString(text: string): PdfString {
  const bytes = new Uint8Array(text.length)
  for (let index = 0; index < text.length; index++) {
    const code = text.charCodeAt(index)
    const byte = encoded.get(code) ?? (code < 0x100 && special[code] === undefined ? code : undefined)
    if (byte === undefined || (code > 0x7e && code < 0xa1 && !encoded.has(code))) return wide(text)
    bytes[index] = byte
  }
  // These beginnings would be taken for marks of other encodings.
  const [first, second] = bytes
  const isMarked = (first === 0xfe && second === 0xff) || (first === 0xff && second === 0xfe) || first === 0xef
  return isMarked ? wide(text) : new PdfString(bytes)
}

function wide(text: string): PdfString {
  const bytes = new Uint8Array(text.length * 2 + 2)
  bytes.set([0xfe, 0xff])
  for (let index = 0; index < text.length; index++) {
    const code = text.charCodeAt(index)
    bytes[index * 2 + 2] = code >> 8
    bytes[index * 2 + 3] = code & 0xff
  }
  return new PdfString(bytes)
}

/** A date such as D:20260102030405+01'00' as ISO 8601 in UTC; "" where it can't be read. */
export function isoDate(value: PdfValue | undefined): string {
  const match = /^\s*(?:D:)?(\d{4})(\d{2})?(\d{2})?(\d{2})?(\d{2})?(\d{2})?(?:([Zz+-])(\d{2})?'?(\d{2})?'?)?/.exec(
    textOf(value),
  )
  if (!match) return ''
  const [year, month = 1, day = 1, hour = 0, minute = 0, second = 0] = match
    .slice(1, 7)
    .map((part) => (part === undefined ? undefined : Number(part)))
  const offset = (Number(match[8] ?? 0) * 60 + Number(match[9] ?? 0)) * (match[7] === '-' ? 1 : -1)
  const time = Date.UTC(year!, month - 1, day, hour, minute + offset, second)
  return Number.isNaN(time) ? '' : new Date(time).toISOString()
}

export function dateString(time: number): PdfString {
  const digits = new Date(time).toISOString().replaceAll(/\D/g, '').slice(0, 14)
  return textString(`D:${digits}Z`)
}
