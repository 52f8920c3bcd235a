import { downloadToBlob } from '@/ooxml'

/** What an editor is given to open. A text is the address of a file. */
export type DocumentSource = string | Blob | ArrayBuffer | Uint8Array

/** What happens while a document opens, in this order. Only addresses are downloaded. */
export type OpeningStage = 'downloading' | 'parsing' | 'preparing' | 'rendering'

/** In bytes. */
export interface DownloadProgress {
  readonly loaded: number
  readonly total?: number
}

export interface OpeningWatch {
  /** With the part of it that is done in percent, where that is known. */
  readonly onStage?: (stage: OpeningStage, percent?: number) => void
  readonly onProgress?: (progress: DownloadProgress) => void
}

/** Downloads above this size are read without telling how far they are. */
const MOST_BUFFERED = 320 * 2 ** 20

/** The file behind a source: addresses are downloaded, everything else is there already. */
export async function resolveDocumentSource<Source>(
  source: Source,
  { signal, onStage, onProgress }: OpeningWatch & { readonly signal?: AbortSignal } = {},
): Promise<Exclude<Source, string> | Blob> {
  signal?.throwIfAborted()
  if (typeof source !== 'string') return source as Exclude<Source, string>
  onStage?.('downloading')
  return downloadToBlob(source, {
    progressBufferLimitBytes: MOST_BUFFERED,
    ...(signal && { signal }),
    ...(onProgress && { onProgress }),
  })
}

/** Lets the page show what is going on before the work that keeps it busy. */
export async function announceStage(stage: OpeningStage, onStage: OpeningWatch['onStage']): Promise<void> {
  if (!onStage) return
  onStage(stage)
  await new Promise((resolve) => setTimeout(resolve))
}
