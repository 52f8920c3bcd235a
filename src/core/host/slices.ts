/** How many bytes cross to or from the native host at a time. */
export const SLICE_SIZE = 196_608

/**
 * Sends a blob as base64 slices, strictly in order and one in memory at a time.
 * Gives false as soon as one is refused; an empty blob sends none.
 */
export async function sendSlices(
  blob: Blob,
  send: (base64: string) => boolean | Promise<boolean>,
  signal?: AbortSignal,
): Promise<boolean> {
  for (let offset = 0; offset < blob.size; offset += SLICE_SIZE) {
    const bytes = new Uint8Array(await blob.slice(offset, offset + SLICE_SIZE).arrayBuffer())
    signal?.throwIfAborted()
    if (!(await send(encodeBase64(bytes)))) return false
    signal?.throwIfAborted()
  }
  return true
}

/** Reads `size` bytes in slices; nothing when the other side leaves one out or sends another length than asked for. */
export async function readSlices(
  size: number,
  read: (offset: number, length: number) => string | Promise<string>,
): Promise<Uint8Array<ArrayBuffer>[] | undefined> {
  const slices: Uint8Array<ArrayBuffer>[] = []
  for (let offset = 0; offset < size; offset += SLICE_SIZE) {
    const length = Math.min(SLICE_SIZE, size - offset)
    const base64 = await read(offset, length)
    const bytes = base64 ? decodeBase64(base64) : undefined
    if (bytes?.length !== length) return undefined
    slices.push(bytes)
  }
  return slices
}

export function encodeBase64(bytes: Uint8Array): string {
  const native = (bytes as { toBase64?: () => string }).toBase64
  if (native) return native.call(bytes)
  let text = ''
  // In pieces, because all bytes at once would be too many arguments.
  for (let start = 0; start < bytes.length; start += 8192) {
    text += String.fromCharCode(...bytes.subarray(start, start + 8192))
  }
  return btoa(text)
}

export function decodeBase64(base64: string): Uint8Array<ArrayBuffer> {
  const native = (Uint8Array as { fromBase64?: (text: string) => Uint8Array<ArrayBuffer> }).fromBase64
  if (native) return native.call(Uint8Array, base64)
  const text = atob(base64)
  const bytes = new Uint8Array(text.length)
  for (let index = 0; index < text.length; index++) bytes[index] = text.charCodeAt(index)
  return bytes
}
