/*
 * Turns a picture's source into a relationship from a page part to a media part. The bytes come
 * from a data URL or, for an asset address, from the base64 texts given to the constructor. A
 * media part is then found or written, and a relationship that the page already has to it is used
 * again. Paths of written parts are remembered by source, so pages share parts only when they go
 * through the same writer.
 */
import type { VsdxImage } from '@/diagram/model'
import { vsdxAssetOf } from '@/diagram/model'
import { decodeBase64, type PackageEditor, parseDataUrl } from '@/ooxml'
import { KernelFailure } from '@/kernels/frame'

/** Base64 texts of pictures that the pages name by their digest, and PNG pictures for SVG ones. */
export interface PictureBytes {
  readonly assets?: Readonly<Record<string, string>>
  readonly fallbacks?: Readonly<Record<string, string>>
}

export const PICTURE_EXTENSIONS: Readonly<Record<string, string>> = {
  'image/png': 'png',
  'image/jpeg': 'jpeg',
  'image/gif': 'gif',
  'image/bmp': 'bmp',
  'image/svg+xml': 'svg',
  'image/webp': 'webp',
  'image/emf': 'emf',
  'image/x-emf': 'emf',
  'image/wmf': 'wmf',
  'image/x-wmf': 'wmf',
  'image/tiff': 'tiff',
}

const PICTURE_TYPES: Readonly<Record<string, string>> = {
  'image/jpeg': 'JPEG',
  'image/gif': 'GIF',
  'image/emf': 'EnhMetaFile',
  'image/x-emf': 'EnhMetaFile',
  'image/wmf': 'MetaFile',
  'image/x-wmf': 'MetaFile',
}

const IMAGE = 'image'

/** Puts pictures into the package, equal ones once. */
export class MediaWriter {
  /**
   * Keyed by the source text, not by the bytes: the same picture under two different addresses is
   * looked up twice.
   */
  private readonly parts = new Map<string, string>()

  constructor(
    private readonly editor: PackageEditor,
    /** The part of the file that a picture's address was read from. */
    private readonly knownPart: (src: string) => string | undefined,
    private readonly bytes: PictureBytes,
  ) {}

  /** Relates the page to the picture. An SVG picture gets a PNG beside it that every program shows. */
  relate(pagePart: string, image: VsdxImage): { relationshipId: string; svgId?: string; type: string } {
    const { src } = image
    const data = this.dataOf(src)
    // Without bytes there is nothing to store, so the relationship names the address itself and no
    // part is written.
    if (!data) return { relationshipId: this.editor.relate(pagePart, IMAGE, src, true), type: 'PNG' }
    const relationshipId = this.relateTo(pagePart, this.partOf(src, data))
    const type = PICTURE_TYPES[data.mediaType] ?? 'PNG'
    if (data.mediaType !== 'image/svg+xml') return { relationshipId, type }
    // Fallbacks are keyed by the SVG's whole source; without one the SVG's own relationship is
    // returned alone.
    const png = this.bytes.fallbacks?.[src]
    if (!png) return { relationshipId, type }
    const fallback = this.partOf(`data:image/png;base64,${png}`, { mediaType: 'image/png', bytes: decodeBase64(png) })
    // The PNG takes the main id and the SVG moves to `svgId`, so callers have to write both to
    // keep the vector picture.
    return { relationshipId: this.relateTo(pagePart, fallback), svgId: relationshipId, type: 'PNG' }
  }

  private relateTo(pagePart: string, part: string): string {
    // A picture that stands twice on a page gets one relationship, whose id both places name.
    const known = this.editor.relationshipsOf(pagePart, IMAGE).find(([, target]) => target === part)
    return known?.[0] ?? this.editor.relate(pagePart, IMAGE, part)
  }

  private dataOf(src: string): { mediaType: string; bytes: Uint8Array } | undefined {
    const asset = vsdxAssetOf(src)
    if (!asset) return parseDataUrl(src)
    const base64 = this.bytes.assets?.[asset.id]
    // Only undefined counts as missing. Failing here stops the write before a page can point to a
    // picture without bytes.
    if (base64 === undefined) {
      const message = `KernelAssetUnavailable: the bytes of asset ${asset.id} are not held`
      throw new KernelFailure('KernelAssetUnavailable', message, { assetId: asset.id })
    }
    return { mediaType: asset.mediaType, bytes: decodeBase64(base64) }
  }

  private partOf(src: string, { mediaType, bytes }: { mediaType: string; bytes: Uint8Array }): string {
    const known = this.parts.get(src) ?? this.knownPart(src)
    // A remembered path counts only while the package still has that part; otherwise the picture
    // is written anew under a fresh number.
    if (known && this.editor.has(known)) return known
    const extension = PICTURE_EXTENSIONS[mediaType] ?? 'png'
    // Numbers are shared across extensions: with `image2.png` and `image7.emf` the next is 8. The
    // 0 below covers a package without pictures, which starts at 1.
    const numbers = this.editor.paths(/^visio\/media\/image\d+\./).map((path) => Number(/\d+/.exec(path)![0]))
    const path = `visio/media/image${Math.max(0, ...numbers) + 1}.${extension}`
    this.editor.ensureDefaultType(extension, mediaType)
    this.editor.write(path, bytes)
    this.parts.set(src, path)
    return path
  }
}
