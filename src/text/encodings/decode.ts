import { TextEncodingError } from './encoding-error'

/** What the platform's decoder for windows-1252 gives for 80h to 9Fh; Node's gives control characters. */
const windows1252 = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ'

/** The lower-case name of an encoding that goes by many, such as "latin1" or "sjis". */
export function normalizeEncodingName(label: string): string {
  try {
    return new TextDecoder(label).encoding
  } catch {
    throw new TextEncodingError('InvalidEncoding', `The text encoding ${label} is not known.`)
  }
}

/**
 * The text of bytes in that encoding, or nothing where a byte doesn't belong there. A mark at the
 * beginning counts as a character.
 */
export function decodeStrictly(bytes: Uint8Array, encoding: string): string | undefined {
  let text: string
  try {
    text = new TextDecoder(encoding, { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    return undefined
  }
  return restoreCharacters(text, encoding)
}

/** The same for showing only: bytes that don't belong there become U+FFFD. */
export function decodeLeniently(bytes: Uint8Array, encoding: string): string {
  const text = new TextDecoder(encoding, { ignoreBOM: true }).decode(bytes)
  return restoreCharacters(text, encoding) ?? text.replace(accidents, '\ufffd')
}

/**
 * What decoders of double-byte encodings make of some codes that don't exist, even strict ones:
 * Node gives the bytes as control characters, Chromium halves of surrogate pairs.
 */
const accidents = /[\x80-\x9f\p{Surrogate}]/gu

/** Evens out what platforms make of bytes that stand for controls or seldom used signs. */
function restoreCharacters(text: string, encoding: string): string | undefined {
  if (encoding === 'windows-1252') {
    return text.replace(/[\x80-\x9f]/g, (character) => windows1252[character.charCodeAt(0) - 0x80]!)
  }
  if (/^(big5|shift_jis|euc-kr|euc-jp)$/.test(encoding) && text.search(accidents) >= 0) return undefined
  if (encoding === 'shift_jis' && rotatesControls()) {
    // oxlint-disable-next-line no-control-regex
    return text.replace(/[\x1a\x1c\x7f]/g, (control) => ({ '\x1a': '\x7f', '\x1c': '\x1a' })[control] ?? '\x1c')
  }
  return text
}

/** Node's decoder for Shift_JIS swaps three control characters. */
let rotates: boolean | undefined
function rotatesControls(): boolean {
  return (rotates ??= new TextDecoder('shift_jis').decode(new Uint8Array([0x7f])) === '\x1a')
}
