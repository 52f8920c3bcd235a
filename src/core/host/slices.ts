import { decodeBase64, encodeBase64 } from '@/ooxml'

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
