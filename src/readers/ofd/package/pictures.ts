import { throwIfEditorTaskAborted } from '@/core/artifacts'
import type { OfdArchive } from './archive'
import { children, descendants, firstText, readOfdAttribute, resolveArchivePath } from './markup'

/** Makes a PNG or JPEG of a picture that the kernel can't read. */
export type PictureDecoder = (
  bytes: Uint8Array,
  format: string,
  path: string,
) => Promise<Uint8Array | ArrayBuffer> | Uint8Array | ArrayBuffer

export interface PictureOptions {
  readonly documentIndex?: number
  readonly version?: string
  readonly decodeImage?: PictureDecoder
  readonly signal?: AbortSignal
}

/** The document part that a `DocBody` stands for. */
export function resolveOfdDocumentPath(archive: OfdArchive, body: Element, version?: string): string {
  const parent = body.parentElement
  if (!parent) throw new Error('Unknown OFD document.')
  const index = children(parent, 'DocBody').indexOf(body)
  return archive.kernel.request<{ path: string }>({ op: 'documentPath', index, ...(version && { version }) }).path
}

const startsWith = (bytes: Uint8Array, ...start: number[]) => start.every((byte, index) => bytes[index] === byte)
const isWebPicture = (bytes: Uint8Array) =>
  startsWith(bytes, 0x89, 0x50, 0x4e, 0x47) || startsWith(bytes, 0xff, 0xd8, 0xff)
/** BMP and TIFF, which the kernel reads itself. */
const isKernelPicture = (bytes: Uint8Array) =>
  startsWith(bytes, 0x42, 0x4d) || startsWith(bytes, 0x49, 0x49) || startsWith(bytes, 0x4d, 0x4d)

/** The path of a file that a resource part names. */
export function resourceFile(part: string, base: string, file: string): string {
  return resolveArchivePath(part, file.startsWith('/') || !base ? file : `${base}/${file}`)
}

/**
 * Finds the resource parts of the documents, and lets the host decode pictures. The paths come back, because colour
 * profiles stand there too.
 */
export async function prepareOfdImages(archive: OfdArchive, options: PictureOptions): Promise<Set<string>> {
  const resources = new Set<string>()
  const visited = new Set<string>()
  const visit = (path: string) => {
    if (visited.has(path) || !archive.has(path)) return
    visited.add(path)
    try {
      findResources(path)
    } catch {
      // The kernel says what is damaged, and shows the rest.
    }
  }
  const findResources = (path: string) => {
    // Most pages have no resources of their own: no need to read them twice.
    const text = archive.text(path)
    if (!/Res>|<(?:\w+:)?(?:Page|TemplatePage)\s/.test(text)) return
    const root = archive.xml(path)
    for (const name of ['PublicRes', 'DocumentRes', 'PageRes']) {
      for (const element of descendants(root, name)) {
        const reference = element.textContent?.trim()
        if (reference) resources.add(resolveArchivePath(path, reference))
      }
    }
    for (const page of [...descendants(root, 'Page'), ...descendants(root, 'TemplatePage')]) {
      const location = readOfdAttribute(page, 'BaseLoc')
      if (location) visit(resolveArchivePath(path, location))
    }
  }
  const { documentIndex, version } = options
  children(archive.xml('OFD.xml'), 'DocBody').forEach((body, index) => {
    if (documentIndex === undefined || documentIndex === index) visit(resolveOfdDocumentPath(archive, body, version))
  })
  if (options.decodeImage) await decodePictures(archive, resources, options.decodeImage, options.signal)
  return resources
}

async function decodePictures(
  archive: OfdArchive,
  resources: ReadonlySet<string>,
  decode: PictureDecoder,
  signal?: AbortSignal,
): Promise<void> {
  const handled = new Set<string>()
  for (const part of resources) {
    if (!archive.has(part)) continue
    const root = archive.xml(part)
    for (const media of descendants(root, 'MultiMedia')) {
      const file = readOfdAttribute(media, 'Type', 'Image') === 'Image' && firstText(media, 'MediaFile')
      if (!file) continue
      const path = resourceFile(part, readOfdAttribute(root, 'BaseLoc'), file)
      const bytes = handled.has(path) ? undefined : archive.bytes(path)
      if (!bytes || isWebPicture(bytes) || isKernelPicture(bytes)) continue
      handled.add(path)
      throwIfEditorTaskAborted(signal)
      const decoded = new Uint8Array(await decode(bytes.slice(), readOfdAttribute(media, 'Format'), path))
      if (!isWebPicture(decoded)) throw new Error('decodeImage must return PNG or JPEG bytes.')
      archive.renderOverrides.set(path, decoded)
      throwIfEditorTaskAborted(signal)
    }
  }
}
