/*
 * Tells WMF from EMF by the first bytes and hands the input to the parser that fits.
 * `parseMetafile` starts with the same check that callers can run on its own, and unrecognized
 * input ends in a `MetafileParseError`. MIME types and file names are judged separately, without a
 * look at the bytes.
 */
import { BinaryReader, toUint8Array } from './binary-reader'
import type { MetafileDocument, MetafileParseOptions } from './document'
import { EMF_SIGNATURE, parseEmf } from './emf/parse-emf'
import { MetafileParseError } from './parse-error'
import { parseWmf, PLACEABLE_WMF_KEY } from './wmf/parse-wmf'

export function detectMetafileFormat(input: ArrayBufferLike | ArrayBufferView): 'emf' | 'wmf' | null {
  const reader = new BinaryReader(toUint8Array(input))
  if (reader.length < 6) return null
  const key = reader.u32(0)
  // The signature takes bytes 40 to 43, hence the 44. A first number of 1 alone isn't enough to
  // make it an EMF.
  if (reader.length >= 44 && key === 1 && reader.u32(40) === EMF_SIGNATURE) return 'emf'
  if (key === PLACEABLE_WMF_KEY) return 'wmf'
  const isHeader = [1, 2].includes(reader.u16(0)) && reader.u16(2) === 9 && [0x100, 0x300].includes(reader.u16(4))
  return isHeader ? 'wmf' : null
}

export function parseMetafile(
  input: ArrayBufferLike | ArrayBufferView,
  options: MetafileParseOptions = {},
): MetafileDocument {
  switch (detectMetafileFormat(input)) {
    case 'emf':
      return parseEmf(input, options)
    case 'wmf':
      return parseWmf(input, options)
    default:
      throw new MetafileParseError('Input is not a recognized WMF or EMF file', 0, 'invalid-header')
  }
}

const MIME_TYPES = [
  'application/emf',
  'application/wmf',
  'application/x-emf',
  'application/x-msmetafile',
  'application/x-wmf',
  'image/emf',
  'image/wmf',
  'image/x-emf',
  'image/x-wmf',
]

/**
 * Parameters and case don't count: `Image/X-EMF; a=b` is cut at the semicolon and becomes
 * `image/x-emf`. Without a type the answer is false.
 */
export const isMetafileMimeType = (type = ''): boolean =>
  MIME_TYPES.includes(type.split(';', 1)[0]!.trim().toLowerCase())

export const isMetafileFileName = (name: string): boolean => /\.[ew]mf$/i.test(name.trim())
