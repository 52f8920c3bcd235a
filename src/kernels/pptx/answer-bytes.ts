import { encodeBase64 } from '@/ooxml'

/** Bytes that become a list of numbers where an answer is written as JSON. */
export function listedBytes(bytes: Uint8Array): Uint8Array {
  // A view of its own, so that nothing is hung on somebody else's.
  const view = new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  Object.defineProperty(view, 'toJSON', { value: () => Array.from(view) })
  return view
}

export const answeredBytes = (bytes: Uint8Array, acceptBase64: unknown) =>
  acceptBase64 === true ? { base64: encodeBase64(bytes) } : { bytes: listedBytes(bytes) }
