import { sha256Sync } from '@/core/ai'

/** Archives keep the checksums of all their parts at their end. */
const END = 65_536

/** In place of a content's name: the document was begun here, and no file has it yet. */
export const NEW_DOCUMENT = 'new'

/**
 * The end of a file, which fails when that can't be read. After a crash, the data of a stored file may be gone: browsers
 * leave its `arrayBuffer` without an answer then.
 */
export async function readEnd(file: Blob, length: number): Promise<Uint8Array> {
  const end = file.slice(Math.max(0, file.size - length))
  const bytes = await new Response(end).arrayBuffer().catch(() => undefined)
  if (bytes?.byteLength !== end.size) throw new DOMException('The data of the file is gone.', 'NotReadableError')
  return new Uint8Array(bytes)
}

/** Names the content of a file, as far as that can be told without reading all of it. */
export async function contentTag(file: Blob): Promise<string> {
  return `${file.size}-${sha256Sync(await readEnd(file, END)).slice(0, 24)}`
}
