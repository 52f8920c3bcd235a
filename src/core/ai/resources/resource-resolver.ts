import { pictureTypeOf } from '@/graphics/pictures'
import { toDataUrl } from '@/ooxml'
import { AiError } from '../answers/error'

interface KeptResource {
  readonly blob: Blob
}

/** What documents, slides and drawings ask of a path. */
interface FileRequest {
  readonly path: string
}

/** What workbooks ask: they store the answer in the place of the path. */
interface ValueRequest {
  readonly kind: 'image' | 'externalLink' | 'hyperlink'
}

/** Schemes that links may lead to. An address without one is a file beside the document. */
const OPENED = /^(?:https?|mailto|tel|ftp|file)$/i

/**
 * Gives what stands behind the paths that callers name: handles of temporary resources, and object URLs of this page,
 * which its scripts make of pictures of their own. Nothing is fetched from elsewhere.
 */
export function createResourceResolver(restore: (handle: string) => KeptResource | undefined) {
  async function read(path: string): Promise<Blob> {
    const kept = restore(path)
    if (kept) return kept.blob
    if (path.startsWith('blob:')) {
      const response = await fetch(path).catch(() => undefined)
      if (response?.ok) return assertPicture(await response.blob(), path)
    }
    const message = `Nothing stands behind "${path}". Give the handle of a live resource, or a blob: address that this page has made.`
    throw new AiError('ResourceNotFound', message)
  }
  const dataUrl = async (path: string) => {
    const blob = await read(path)
    return toDataUrl(new Uint8Array(await blob.arrayBuffer()), blob.type)
  }

  return async (wanted: string | FileRequest, request?: unknown): Promise<unknown> => {
    if (typeof wanted === 'string') {
      const { kind } = request as ValueRequest
      return kind === 'image' ? dataUrl(wanted) : checkedAddress(wanted)
    }
    const blob = await read(wanted.path)
    const [type, format] = blob.type.split(/[/+;]/)
    return { blob, ...(type === 'image' && { fileName: `picture.${format}` }) }
  }
}

const PIXELS = /^image\/(?:png|jpe?g|gif|webp|bmp|tiff)$/i

/** Nobody could see what only calls itself a picture. */
async function assertPicture(blob: Blob, path: string): Promise<Blob> {
  if (!PIXELS.test(blob.type) || pictureTypeOf(new Uint8Array(await blob.slice(0, 12).arrayBuffer()))) return blob
  throw new AiError(
    'InvalidArgument',
    `What stands behind "${path}" calls itself ${blob.type}, but is no such picture.`,
  )
}

function checkedAddress(address: string): string {
  // oxlint-disable-next-line no-control-regex -- browsers overlook these in a scheme
  const scheme = /^([a-z][a-z\d+.-]*):/i.exec(address.replaceAll(/[\0-\x20]/g, ''))?.[1]
  // One letter is a drive.
  if (scheme === undefined || scheme.length === 1 || OPENED.test(scheme)) return address
  throw new AiError(
    'InvalidArgument',
    `Links of the kind "${scheme}:" are refused. Use http, https, mailto, tel, ftp or file.`,
  )
}
