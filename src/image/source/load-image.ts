import { editorTaskAbortError, throwIfEditorTaskAborted } from '@/core/artifacts'
import { isHeic } from '@/graphics/pictures'
import { shownUpright } from '@/graphics/pictures/view'
import { importedPicture } from '../import'
import { detectImageMimeType, isAnimation, isCutOff, type ImageSize } from '../model'
import { parseMetafileSession, renderMetafilePreview, type MetafileSession } from '../vector/session'

/** A file, its bytes, or an address that the page can fetch. */
export type ImageSource = Blob | ArrayBuffer | Uint8Array | string

export interface LoadedImage {
  readonly blob: Blob
  /** What the page shows. */
  readonly preview: Blob
  readonly size: ImageSize
  /** For vector pictures. */
  readonly session?: MetafileSession
  /** It moves, but only its first picture can be edited. */
  readonly isAnimation?: boolean
  /** The file has lost its end. */
  readonly isCutOff?: boolean
}

export interface LoadImageOptions {
  readonly fileName?: string
  readonly signal?: AbortSignal
  /** Resolution of a vector picture's preview. */
  readonly dpi?: number
  readonly texts: Readonly<Record<'noSource' | 'decodeFailed' | 'unsupportedSource', string>>
}

export async function loadImageSource(
  source: ImageSource | undefined,
  { fileName = '', signal, dpi, texts }: LoadImageOptions,
): Promise<LoadedImage> {
  throwIfEditorTaskAborted(signal)
  if (source === undefined || source === null || source === '') throw new Error(texts.noSource)
  const file = await blobOf(source, signal)
  // Clouds hand over photos of phones under the ending of another kind.
  const isPhoto = isHeic(new Uint8Array(await file.slice(0, 12).arrayBuffer()))
  const type = isPhoto ? 'image/heic' : detectImageMimeType(file.type, fileName)
  if (type === 'image/png' || type === 'image/jpeg' || type === 'image/webp') {
    const blob = file.type === type ? file : new Blob([file], { type })
    const size = await decodeImageSize(blob, texts.decodeFailed, signal)
    const preview = await shownUpright(blob)
    const facts = { blob, preview, isCutOff: await isCutOff(blob) }
    if (preview === blob) return { ...facts, size, isAnimation: await isAnimation(blob) }
    return { ...facts, size: await decodeImageSize(preview, texts.decodeFailed, signal) }
  }
  // A phone keeps such files as they came; its browser may open them on a wider screen.
  const imported = await importedPicture(file)
  throwIfEditorTaskAborted(signal)
  if (imported)
    return { blob: imported, preview: imported, size: await decodeImageSize(imported, texts.decodeFailed, signal) }
  try {
    const session = await parseMetafileSession(file)
    const blob = new Blob([file], { type: `image/${session.format}` })
    const preview = await renderMetafilePreview(session, dpi)
    return { blob, preview, size: session.sourceSize, session }
  } catch (cause) {
    throwIfEditorTaskAborted(signal)
    throw new Error(texts.unsupportedSource, { cause })
  }
}

async function blobOf(source: ImageSource, signal: AbortSignal | undefined): Promise<Blob> {
  if (source instanceof Blob) return source
  if (typeof source !== 'string') return new Blob([source as BlobPart])
  const response = await fetch(source, { signal })
  if (!response.ok) throw new Error(`Image request failed (${response.status}).`)
  return response.blob()
}

/** The size as a web view shows the picture; fails with the given sentence when it can't. */
export async function decodeImageSize(picture: Blob, failure: string, signal?: AbortSignal): Promise<ImageSize> {
  const address = URL.createObjectURL(picture)
  const image = new Image()
  try {
    return await new Promise((resolve, reject) => {
      image.onload = () => resolve({ width: image.naturalWidth, height: image.naturalHeight })
      image.onerror = () => reject(new Error(failure))
      signal?.addEventListener('abort', () => reject(editorTaskAbortError(signal) as Error), { once: true })
      image.src = address
    })
  } finally {
    image.onload = image.onerror = null
    if (signal?.aborted) image.src = ''
    URL.revokeObjectURL(address)
  }
}
