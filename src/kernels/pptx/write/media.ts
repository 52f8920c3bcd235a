import { decodeBase64, type PackageEditor, parseDataUrl } from '@/ooxml'
import { KernelFailure } from '@/kernels/frame'

const EXTENSIONS: Readonly<Record<string, string>> = {
  'image/png': 'png',
  'image/jpeg': 'jpeg',
  'image/gif': 'gif',
  'image/svg+xml': 'svg',
  'image/webp': 'webp',
  'image/bmp': 'bmp',
  'image/tiff': 'tiff',
  'image/x-emf': 'emf',
  'image/emf': 'emf',
  'image/x-wmf': 'wmf',
  'image/wmf': 'wmf',
  'video/mp4': 'mp4',
  'video/quicktime': 'mov',
  'video/webm': 'webm',
  'video/x-ms-wmv': 'wmv',
  'audio/mpeg': 'mp3',
  'audio/mp3': 'mp3',
  'audio/mp4': 'm4a',
  'audio/wav': 'wav',
  'audio/x-wav': 'wav',
  'audio/ogg': 'ogg',
}

const ASSET = /^data:([^;,]*);asset=(sha256-[\da-f]{64}),/

/** Bytes that come with a data URL or stand for an asset; undefined for any other address. */
export function mediaBytes(
  src: string,
  assets: ReadonlyMap<string, Uint8Array>,
): { readonly bytes: Uint8Array; readonly type: string } | undefined {
  const asset = ASSET.exec(src)
  if (asset) {
    const [, type, id] = asset
    const bytes = assets.get(id!)
    if (!bytes) {
      const message = `KernelAssetUnavailable: the bytes of asset ${id} are not at hand.`
      throw new KernelFailure('KernelAssetUnavailable', message, { assetId: id })
    }
    return { bytes, type: type! }
  }
  if (!src.startsWith('data:')) return undefined
  const parsed = parseDataUrl(src)
  return parsed && { bytes: parsed.bytes, type: parsed.mediaType }
}

function areEqual(one: Uint8Array, other: Uint8Array): boolean {
  if (one.length !== other.length) return false
  for (let index = 0; index < one.length; index++) if (one[index] !== other[index]) return false
  return true
}

/**
 * New media of one save. Equal bytes are written once: they are compared, since photos are large and a digest of each
 * would hold up whoever writes while a copy of the deck is kept.
 */
export class Media {
  private readonly written: { readonly bytes: Uint8Array; readonly path: string }[] = []

  constructor(
    private readonly editor: PackageEditor,
    private readonly assets: ReadonlyMap<string, Uint8Array>,
  ) {}

  /** The part that holds the bytes of an address; undefined for an outside one. */
  partOf(src: string, usualType = 'image/png'): string | undefined {
    const found = mediaBytes(src, this.assets)
    if (!found) return undefined
    const known = this.written.find(({ bytes }) => areEqual(bytes, found.bytes))
    if (known) return known.path
    const type = found.type || usualType
    const extension = EXTENSIONS[type] ?? /\/([\w-]+)/.exec(type)?.[1] ?? 'bin'
    const path = nextPath(this.editor, type.startsWith('image/') ? 'ppt/media/image' : 'ppt/media/media', extension)
    this.editor.ensureDefaultType(extension, type)
    this.editor.write(path, found.bytes)
    this.written.push({ bytes: found.bytes, path })
    return path
  }
}

/** The next number above all that parts of this name have. */
export function nextPath(editor: PackageEditor, prefix: string, extension: string): string {
  const pattern = new RegExp(`^/?${prefix.replaceAll('/', '\\/')}(\\d+)\\.[^./]+$`, 'i')
  const numbers = editor.paths(pattern).map((path) => Number(pattern.exec(path)![1]))
  const pathOf = (number: number) => `${prefix}${number}.${extension}`
  let number = Math.max(0, ...numbers) + 1
  while (!editor.isFree(pathOf(number))) number++
  return pathOf(number)
}

export const stagedAssets = (assets: Readonly<Record<string, string>>): ReadonlyMap<string, Uint8Array> =>
  new Map(Object.entries(assets).map(([id, text]) => [id, decodeBase64(text)]))
