import { mayLoadPicture } from '@/core/host'
import { isMetafileMimeType } from '@/graphics/metafile'
import { type OpenXmlPackage, readableBytes, toDataUrl } from '@/ooxml'
import type { WordMediaAsset } from './media-asset'

/** What a picture says about where its bytes are: an inline picture, or the image in a drawing. */
export interface PictureReference {
  readonly src?: string
  readonly assetId?: string
  readonly relationshipId?: string
}

/** What web views draw without help. */
const SHOWN = /^image\/(?:png|jpeg|jpg|gif|webp|bmp|svg\+xml|avif|x-icon|vnd\.microsoft\.icon)$/i

const MAIN_PART = 'word/document.xml'

function relationshipOf(file: OpenXmlPackage, { relationshipId }: PictureReference, partPath = MAIN_PART) {
  if (relationshipId === undefined) return undefined
  const owner = partPath === MAIN_PART ? (file.mainPart ?? MAIN_PART) : partPath
  return file.loadRelationships(owner).find(({ id }) => id === relationshipId)
}

/** The part of the package that a picture shows. */
export const partPictureOf = (file: OpenXmlPackage, picture: PictureReference, partPath?: string) =>
  relationshipOf(file, picture, partPath)?.partPath

export interface PicturePorts {
  /** The package that the document was read from. */
  package(): OpenXmlPackage | undefined
  asset(id: string): WordMediaAsset | undefined
  /** Begins to fetch a medium that isn't there. */
  fetchAsset(id: string): void
  /** A form that every web view shows, for pictures in other formats. Nothing for those that can't be read. */
  preview(data: Uint8Array<ArrayBuffer>, mimeType: string): Promise<Blob | undefined>
  /** A picture can be shown now that couldn't before, or is known not to come. */
  onReady(): void
}

/** Gives pictures addresses that the page can show. Bytes are read when a picture is first drawn. */
export class PictureSources {
  /** By part of the package or asset: empty while it is being read, and null for good. */
  private readonly urls = new Map<string, string | null>()
  private readonly pending = new Set<Promise<void>>()
  /** What is shown for pictures that web views can't draw, and pictures outside the package; by part, asset or address. */
  private readonly previews = new Map<string, { readonly data: Uint8Array; readonly type: string }>()
  /** What failed on its way. Without a connection even the code that draws it may be missing, and comes later. */
  private readonly missed = new Set<string>()

  constructor(private readonly ports: PicturePorts) {}

  /** Empty while a picture is being read. `partPath` is the part that it stands in: the main part when absent. */
  url({ src, assetId, relationshipId }: PictureReference, partPath = MAIN_PART): string | undefined {
    if (src) return src
    if (assetId !== undefined) {
      const asset = this.ports.asset(assetId)
      if (!asset) return void this.ports.fetchAsset(assetId)
      const { data, mimeType, previewData, previewMimeType = 'image/png' } = asset
      const key = `asset ${assetId}`
      return previewData ? this.show(key, previewData, previewMimeType) : this.show(key, data, mimeType)
    }
    const file = this.ports.package()
    const relationship = file && relationshipOf(file, { relationshipId }, partPath)
    if (!relationship) return undefined
    if (relationship.isExternal) return this.external(relationship.target)
    const { partPath: part } = relationship
    const entry = part === undefined ? undefined : file.get(part)
    if (!entry || part === undefined) return undefined
    const known = this.urls.get(part)
    if (known !== undefined) return known ?? undefined
    return this.show(part, new Uint8Array(readableBytes(entry)), pictureMimeType(file.contentType(part), part))
  }

  /** The bytes of a picture in an address, for documents that know neither this package nor the page. */
  data(picture: PictureReference, partPath = MAIN_PART): string | undefined {
    const { src, assetId } = picture
    if (src?.startsWith('data:')) return src
    const asset = assetId === undefined ? undefined : this.ports.asset(assetId)
    const file = asset ? undefined : this.ports.package()
    const relationship = file && relationshipOf(file, picture, partPath)
    const { partPath: part } = relationship ?? {}
    const entry = part === undefined ? undefined : file!.get(part)
    const data = asset?.data ?? (entry && readableBytes(entry))
    const type = asset?.mimeType ?? (part === undefined ? '' : pictureMimeType(file!.contentType(part), part))
    if (data && SHOWN.test(type)) return toDataUrl(new Uint8Array(data), type)
    const made = this.previews.get(asset ? `asset ${assetId}` : (part ?? relationship?.target ?? ''))
    const preview = asset?.previewData ?? made?.data
    if (preview) return toDataUrl(preview, asset?.previewMimeType ?? made?.type ?? 'image/png')
    // Those that nobody has looked at aren't drawn yet: whoever takes them draws them.
    return data && (isMetafileMimeType(type) || /^image\/tiff?$/i.test(type))
      ? toDataUrl(new Uint8Array(data), type)
      : undefined
  }

  private show(key: string, data: Uint8Array<ArrayBuffer>, mimeType: string): string | undefined {
    const known = this.urls.get(key)
    if (known !== undefined) return known ?? undefined
    if (SHOWN.test(mimeType)) {
      const url = URL.createObjectURL(new Blob([data], { type: mimeType }))
      this.urls.set(key, url)
      return url
    }
    return this.await(key, () => this.ports.preview(data, mimeType))
  }

  /** A picture that stays outside the package. */
  private external(url: string): string | undefined {
    if (!/^https?:/i.test(url) || !mayLoadPicture(url)) return undefined
    const known = this.urls.get(url)
    if (known !== undefined) return known ?? undefined
    return this.await(url, async () => {
      const response = await fetch(url)
      return response.ok ? response.blob() : undefined
    })
  }

  private await(key: string, load: () => Promise<Blob | undefined>): string {
    this.urls.set(key, '')
    const done = this.load(key, load).finally(() => this.pending.delete(done))
    this.pending.add(done)
    return ''
  }

  /** Settles once every picture that was asked for is there, or known not to come. */
  async ready(): Promise<void> {
    while (this.pending.size > 0) await Promise.all(this.pending)
  }

  private async load(key: string, load: () => Promise<Blob | undefined>): Promise<void> {
    const blob = await load().catch(() => {
      if (this.missed.size === 0) globalThis.addEventListener?.('online', this.askAgain)
      this.missed.add(key)
      return undefined
    })
    // The document may have been closed or replaced meanwhile.
    const data = blob && new Uint8Array(await blob.arrayBuffer())
    if (this.urls.get(key) !== '') return
    if (data) this.previews.set(key, { data, type: blob.type || 'image/png' })
    this.urls.set(key, blob ? URL.createObjectURL(blob) : null)
    this.ports.onReady()
  }

  private readonly askAgain = () => {
    this.forgetMissed()
    this.ports.onReady()
  }

  private forgetMissed(): void {
    globalThis.removeEventListener?.('online', this.askAgain)
    for (const key of this.missed) if (this.urls.get(key) === null) this.urls.delete(key)
    this.missed.clear()
  }

  /** Ends all addresses, as another document comes or none. */
  clear(): void {
    this.forgetMissed()
    for (const url of this.urls.values()) if (url) URL.revokeObjectURL(url)
    this.urls.clear()
    this.previews.clear()
  }
}

const BY_EXTENSION: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  bmp: 'image/bmp',
  webp: 'image/webp',
  svg: 'image/svg+xml',
  tif: 'image/tiff',
  tiff: 'image/tiff',
  emf: 'image/x-emf',
  wmf: 'image/x-wmf',
}

/** By the file's ending. */
export const imageMimeType = (path: string): string | undefined => BY_EXTENSION[/[^.]*$/.exec(path)![0].toLowerCase()]

const pictureMimeType = (contentType: string, part: string) =>
  contentType.startsWith('image/') ? contentType : (imageMimeType(part) ?? contentType)
