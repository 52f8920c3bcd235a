import { throwIfEditorTaskAborted, withEditorTaskAbort } from '@/core/artifacts'
import { readSourceBytes } from '@/core/host'
import { downloadToBlob, openWithMending } from '@/ooxml'
import type { PptxDocument } from '../model'
import { type KernelChoice, openPptxKernel } from './kernel'
import { PptxKernelSession } from './session'

/** A text is the address of a file. */
export type PptxSource = string | Blob | ArrayBuffer | Uint8Array

/** What happens while a presentation opens, in this order. Only addresses are downloaded. */
export type OpeningStage = 'downloading' | 'parsing' | 'preparing' | 'rendering'

export interface DownloadProgress {
  readonly loaded: number
  readonly total?: number
}

export interface OpeningWatch {
  readonly onStage?: (stage: OpeningStage) => void
  readonly onProgress?: (progress: DownloadProgress) => void
}

export interface OpenPptxOptions extends KernelChoice, OpeningWatch {
  /** What the deck is called. */
  readonly id?: string
}

/** Downloads above this size are read without telling how far they are. */
const MOST_BUFFERED = 320 * 2 ** 20

/** The file behind a source: addresses are downloaded, everything else is there already. */
export async function resolvePptxSource(
  source: PptxSource,
  { signal, onStage, onProgress }: OpeningWatch & Pick<KernelChoice, 'signal'> = {},
): Promise<Exclude<PptxSource, string>> {
  throwIfEditorTaskAborted(signal)
  if (typeof source !== 'string') return source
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

export async function openPptxEditing(
  source: PptxSource,
  { id = 'presentation.pptx', onStage, onProgress, ...choice }: OpenPptxOptions = {},
): Promise<PptxKernelSession> {
  const { signal } = choice
  const file = await resolvePptxSource(source, {
    ...(signal && { signal }),
    ...(onStage && { onStage }),
    ...(onProgress && { onProgress }),
  })
  await announceStage('parsing', onStage)
  const bytes = await withEditorTaskAbort(readSourceBytes(file), signal)
  const { opened, mendedParts } = await openWithMending(bytes, async (readable) =>
    PptxKernelSession.open(await openPptxKernel(choice), readable, id),
  )
  opened.mendedParts = mendedParts
  await announceStage('preparing', onStage)
  return opened
}

/** The bytes of a presentation with one title slide. */
export async function createPptx(choice: KernelChoice = {}): Promise<Uint8Array<ArrayBuffer>> {
  const empty: PptxDocument = { id: 'new', version: 1, slideSize: { width: 1280, height: 720 }, slides: [] }
  const kernel = await openPptxKernel(choice)
  let blank: Uint8Array<ArrayBuffer>
  try {
    kernel.request({ op: 'setGeneratedProperties', properties: { created: new Date().toISOString() } })
    kernel.request({ op: 'openModel', document: empty, generatedDocument: true })
    blank = kernel.save()
  } finally {
    kernel.close()
  }
  const session = PptxKernelSession.open(await openPptxKernel(choice), blank, 'new')
  try {
    const [layout] = session.peekDocument().layouts ?? []
    const plan = session.planEditorActions([{ type: 'createSlide', ...(layout && { layoutId: layout.id }) }])
    session.apply(plan.transaction)
    return session.saveBytes().bytes
  } finally {
    session.dispose()
  }
}
