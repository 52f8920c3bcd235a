/** The bytes of a document as it is handed to an editor. Buffers and byte arrays are shared, not copied. */
export async function readSourceBytes(source: Blob | ArrayBuffer | Uint8Array): Promise<Uint8Array> {
  if (source instanceof Uint8Array) return source
  return new Uint8Array(source instanceof Blob ? await source.arrayBuffer() : source)
}
