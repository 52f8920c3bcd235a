export interface DownloadOptions {
  /** `total` is left out while it isn't known, or once more has come than was announced. */
  readonly onProgress?: (progress: { readonly loaded: number; readonly total?: number }) => void
  /** Larger downloads, and those of unknown size, are received in one piece and reported once, at their end. */
  readonly progressBufferLimitBytes?: number
  readonly signal?: AbortSignal
  readonly init?: RequestInit
}

/** Fetches a file. An abort is passed on as it is. */
export async function downloadToBlob(url: string, options: DownloadOptions = {}): Promise<Blob> {
  const { onProgress, progressBufferLimitBytes: limit = Infinity, signal, init } = options
  const response = await request(url, signal ? { ...init, signal } : init)
  if (!response.ok) throw new Error(`Failed to download "${url}": ${response.status} ${response.statusText}`)
  const announced = Number(response.headers.get('content-length'))
  const total = Number.isFinite(announced) && announced > 0 ? announced : undefined
  const isReceivedWhole = options.progressBufferLimitBytes !== undefined && (total === undefined || total > limit)
  if (!response.body || !onProgress || isReceivedWhole) {
    const blob = await response.blob()
    onProgress?.({ loaded: blob.size, total: total ?? blob.size })
    return blob
  }
  const chunks: Uint8Array<ArrayBuffer>[] = []
  const reader = response.body.getReader()
  let loaded = 0
  for (;;) {
    const { done, value } = await reader.read()
    if (done) break
    if (!value.length) continue
    chunks.push(value)
    loaded += value.length
    onProgress(total !== undefined && loaded <= total ? { loaded, total } : { loaded })
  }
  return new Blob(chunks, { type: response.headers.get('content-type') ?? '' })
}

async function request(url: string, init: RequestInit | undefined): Promise<Response> {
  try {
    return await fetch(url, init)
  } catch (cause) {
    if (init?.signal?.aborted) throw cause
    const reason = cause instanceof Error ? cause.message : String(cause)
    throw new Error(`Failed to download "${url}": ${reason}`, { cause })
  }
}
