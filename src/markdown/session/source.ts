import { readSourceBytes } from '@/core/host'
import {
  byteOrderMark,
  decodeLeniently,
  decodeText,
  encodeTextFile,
  markedEncoding,
  TextEncodingError,
  UnstorableCharacterError,
  type DecodedText,
} from '@/text/encodings'

export type MarkdownSource = string | Uint8Array | ArrayBuffer | Blob

/** How a file was written, so that it can be written again in the same way. */
export type FileForm = Omit<DecodedText, 'text'>

export const plainFile: FileForm = { encoding: 'utf-8', hasByteOrderMark: false }

/** Where somebody hears of it, a damaged file is read, too: U+FFFD stands for what is no character. */
export async function readMarkdownSource(source: unknown, onDamage?: () => void): Promise<DecodedText> {
  if (typeof source === 'string') return { text: source, ...plainFile }
  const isBinary = source instanceof Blob || source instanceof ArrayBuffer || ArrayBuffer.isView(source)
  if (!isBinary) throw new TypeError('Markdown source must be a string, Uint8Array, ArrayBuffer or Blob.')
  const bytes = await readSourceBytes(source as Blob | Uint8Array | ArrayBuffer)
  try {
    return decodeText(bytes)
  } catch (error) {
    const encoding = error instanceof TextEncodingError ? error.details?.encoding : undefined
    if (!onDamage || typeof encoding !== 'string') throw error
    const mark = markedEncoding(bytes)
    onDamage()
    return {
      text: decodeLeniently(mark ? bytes.subarray(byteOrderMark(mark).length) : bytes, encoding),
      encoding,
      hasByteOrderMark: mark !== undefined,
    }
  }
}

/**
 * A text as the bytes of a file. When the file's old encoding lacks a character that was written since, the file
 * becomes UTF-8, and a mark tells other programs so.
 */
export function writeMarkdownFile(
  text: string,
  form: FileForm,
): { readonly bytes: Uint8Array; readonly form: FileForm } {
  try {
    return { bytes: encodeTextFile({ text, ...form }), form }
  } catch (error) {
    if (!(error instanceof UnstorableCharacterError) || form.encoding.startsWith('utf-')) throw error
    const marked = { encoding: 'utf-8', hasByteOrderMark: true }
    return { bytes: encodeTextFile({ text, ...marked }), form: marked }
  }
}
