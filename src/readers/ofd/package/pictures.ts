import { throwIfEditorTaskAborted } from '@/core/artifacts'
import type { OfdArchive } from './archive'
import { descendants, firstText, readOfdAttribute, resolveArchivePath } from './markup'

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
export async function prepareOfdImages(archive: OfdArchive, options: PictureOptions): Promise<readonly string[]> {
  const { documentIndex: index, version } = options
  const { paths } = archive.kernel.request<{ paths: string[] }>({ op: 'resourceParts', index, version })
  if (options.decodeImage) await decodePictures(archive, paths, options.decodeImage, options.signal)
  return paths
}

async function decodePictures(
  archive: OfdArchive,
  resources: readonly string[],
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
