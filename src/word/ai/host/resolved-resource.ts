/*
 * Turns the path in a command into a blob with a name and a MIME type. The resolver is asked first
 * and its answer is checked; it brings either the bytes themselves or a URL, which is then
 * downloaded here. The budget is applied to the stated size, to the running total of the chunks
 * and to the finished blob.
 */
import { checkAiResolvedResource } from '@/core/ai'
import { assertMemoryBudget } from '@/word/model'
import { invalid, refusal } from '../errors'

export interface ResourceRequest {
  readonly path: string
  readonly kind: 'image' | 'document'
  readonly operation: 'insert' | 'replace'
  /** MIME types. */
  readonly accept: readonly string[]
}

/** The host reads its files itself, so that no bytes travel in commands and no command opens a path of its own. */
export type ResolveResource = (request: ResourceRequest, context: unknown) => unknown

export interface HostFile {
  readonly blob: Blob
  readonly fileName: string
  readonly mimeType: string
}

/** Reads no more than the budget allows, whatever the server says of the size. */
async function download(url: string, budget: number): Promise<Blob> {
  const label = 'AI resource download'
  const response = await fetch(url)
  if (!response.ok) throw refusal('ActionFailed', `Resource download failed with HTTP ${response.status}.`)
  const reader = response.body?.getReader()
  if (!reader) throw refusal('ActionFailed', 'The resource response has no readable body.')
  const chunks: Uint8Array<ArrayBuffer>[] = []
  try {
    const announced = Number(response.headers.get('content-length') ?? 0)
    // A missing header counts as 0, and so does one that is no number; the running total below
    // decides then.
    assertMemoryBudget(Number.isFinite(announced) ? announced : 0, budget, label)
    let total = 0
    for (;;) {
      const { done, value } = await reader.read()
      if (done) break
      total += value.length
      assertMemoryBudget(total, budget, label)
      chunks.push(value)
    }
  } catch (error) {
    // Cancelling comes before the lock is released, since a released reader can't cancel. Its own
    // failure is dropped, so that callers see the first error.
    await reader.cancel().catch(() => undefined)
    throw error
  } finally {
    reader.releaseLock()
  }
  return new Blob(chunks, { type: response.headers.get('content-type') ?? '' })
}

const IMAGE_TYPES: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
}

export async function readHostFile(
  resolve: ResolveResource,
  request: ResourceRequest,
  context: unknown,
  budget: number,
): Promise<HostFile> {
  const resolved = checkAiResolvedResource(await resolve(request, context), invalid)
  const label = 'Resolved AI resource'
  assertMemoryBudget(resolved.size ?? 0, budget, label)
  const blob = resolved.blob ?? (await download(resolved.url!, budget))
  assertMemoryBudget(blob.size, budget, label)
  // Both slashes split: "a\b/Pic.PNG" gives "Pic.PNG". A path that ends in a slash gives an empty
  // part, and the kind becomes the name.
  const fileName = resolved.fileName ?? (request.path.split(/[\\/]/).at(-1) || request.kind)
  const extension = fileName.split('.').at(-1)!.toLowerCase()
  // An empty blob type counts as missing. "Pic.PNG" then finds image/png by "png"; an extension
  // that isn't listed leaves the type empty.
  return { blob, fileName, mimeType: resolved.mimeType ?? (blob.type || IMAGE_TYPES[extension] || '') }
}
