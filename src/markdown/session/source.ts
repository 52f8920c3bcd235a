import { readSourceBytes } from '@/core/host'
import { decodeText, encodeTextFile, UnstorableCharacterError, type DecodedText } from '@/text/encodings'

export type MarkdownSource = string | Uint8Array | ArrayBuffer | Blob

/** How a file was written, so that it can be written again in the same way. */
export type FileForm = Omit<DecodedText, 'text'>

export const plainFile: FileForm = { encoding: 'utf-8', hasByteOrderMark: false }

export async function readMarkdownSource(source: unknown): Promise<DecodedText> {
  if (typeof source === 'string') return { text: source, ...plainFile }
  const isBinary = source instanceof Blob || source instanceof ArrayBuffer || ArrayBuffer.isView(source)
  if (!isBinary) throw new TypeError('Markdown source must be a string, Uint8Array, ArrayBuffer or Blob.')
  return decodeText(await readSourceBytes(source as Blob | Uint8Array | ArrayBuffer))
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
