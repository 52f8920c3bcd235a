import { sha256Sync } from '@/core/ai'

/** Archives keep the checksums of all their parts at their end. */
const END = 65_536

/** In place of a content's name: the document was begun here, and no file has it yet. */
export const NEW_DOCUMENT = 'new'

/** Names the content of a file, as far as that can be told without reading all of it. */
export async function contentTag(file: Blob): Promise<string> {
  const end = new Uint8Array(await file.slice(Math.max(0, file.size - END)).arrayBuffer())
  return `${file.size}-${sha256Sync(end).slice(0, 24)}`
}
