import { mayLoadPicture } from '@/core/host'
import { sharedAssets } from '@/core/collaboration'
import { detectMetafileFormat } from '@/graphics/metafile'
import { withoutInkProfile } from '@/graphics/pictures'
import { parseDataUrl } from '@/ooxml'
import type { PptxPictureSource, PptxResource, PptxResourceInfo } from '../model'

export interface PartResource extends PptxResourceInfo {
  /** An address that the page can show. */
  readonly url?: string
}

/** Where slides get their pictures, sounds and films from. */
export interface SlideSource {
  /** A part by the part that refers to it; nothing when it is missing. */
  loadPartResourceInfo(sourcePath: string, relId: string): Promise<PartResource | undefined>
  /** Facts about an embedded object. */
  loadPartMetadata?(sourcePath: string, relId: string): Promise<Readonly<Record<string, unknown>> | undefined>
  /** What stands behind an asset reference; of a photo that its record brings along, a short address. */
  assetUrl?(reference: string): string | undefined
}

interface Known {
  readonly value: PartResource | undefined
}

/**
 * Parts that a drawing asks for again and again: the second time they come at once, so that a slide drawn anew doesn't
 * flicker.
 */
export class PartCache {
  private readonly known = new Map<string, Known>()
  private readonly loading = new Map<string, Promise<PartResource | undefined>>()

  /** Without `today`, dates that follow the calendar stand as the file has them. */
  constructor(
    readonly source: SlideSource,
    readonly today?: { readonly date: Date; readonly locale?: string },
  ) {}

  /** What was loaded before; nothing when it has to be waited for. */
  peek(sourcePath: string, relId: string): Known | undefined {
    return this.known.get(`${sourcePath}\0${relId}`)
  }

  load(sourcePath: string, relId: string): Promise<PartResource | undefined> {
    const key = `${sourcePath}\0${relId}`
    let loading = this.loading.get(key)
    if (!loading) {
      loading = this.source.loadPartResourceInfo(sourcePath, relId).catch(() => undefined)
      this.loading.set(key, loading)
      void loading.then((value) => this.known.set(key, { value }))
    }
    return loading
  }
}

/** The address of a picture whose bytes the record brings along. */
export function inlineAddress({ src }: PptxPictureSource, source: SlideSource): string | undefined {
  if (!src || !mayLoadPicture(src)) return undefined
  if (isAssetReference(src)) return source.assetUrl?.(src)
  return isPhoto(src) ? (source.assetUrl?.(src) ?? src) : src
}

const isAssetReference = (src: string): boolean => /^[^,]*;asset=/.test(src)
/** Pages take long to read addresses of millions of letters, and do so for each node that shows the picture. */
const isPhoto = (src: string): boolean => src.length > 100_000 && /^data:image\//i.test(src) && !isMetafileUrl(src)

export const isMetafileUrl = (url: string): boolean => /^data:image\/(?:x-)?[ew]mf/i.test(url)

/** Addresses of the pictures that pages can show in place of metafiles. */
const metafiles = new Map<string, Promise<string | undefined>>()

/** A metafile that a record brings along, as a picture that the page can show. Nothing when it is damaged. */
export function shownMetafile(url: string): Promise<string | undefined> {
  let shown = metafiles.get(url)
  if (!shown) {
    shown = drawnMetafile(url).catch(() => undefined)
    metafiles.set(url, shown)
  }
  return shown
}

const drawnMetafile = async (url: string) => URL.createObjectURL(await metafilePng(parseDataUrl(url)!.bytes))

/** Shows on a whole screen enlarge slides, and dense screens have more pixels. */
const sharpness = () => Math.min(3, Math.max(2, globalThis.devicePixelRatio))
const LONGEST_SIDE = 4096

/** A metafile as pixels. What can't be drawn of it is left out. */
async function metafilePng(content: Uint8Array): Promise<Blob> {
  const [{ parseMetafile }, { renderMetafileToPng }] = await Promise.all([
    import('@/graphics/metafile'),
    import('@/graphics/metafile/view'),
  ])
  const options = { errorMode: 'warn', limits: { maxDimension: 2 * LONGEST_SIDE } } as const
  const { width, height } = parseMetafile(content, options).size
  const scale = Math.min(sharpness(), LONGEST_SIDE / Math.max(width, height))
  const { blob } = await renderMetafileToPng(content, { ...options, scale })
  return blob
}

export interface PartSource extends SlideSource {
  /** Gives the addresses back. */
  dispose(): void
}

type ReadPart = (request: {
  readonly sourcePath: string
  readonly relId: string
}) => PptxResource | null | Promise<PptxResource | null>

/**
 * Serves parts straight from a kernel's `readResource`. Metafiles become pictures that the page can show. Parts that
 * stand in `file` as they are needn't be read for their address.
 */
export function createPartSource(read: ReadPart, file?: Blob): PartSource {
  const urls = new Map<string, string>()
  const photos = new Map<string, string>()
  /** Pictures that pages can show, whatever their files say. */
  const drawn = new Set<string>()
  let isDisposed = false
  const urlOf = async (key: string, file: Blob) => {
    const blob = file.type === 'image/jpeg' ? await withoutInkProfile(file) : file
    const url = URL.createObjectURL(blob)
    if (isDisposed) URL.revokeObjectURL(url)
    else urls.set(key, url)
    return url
  }
  return {
    assetUrl(reference) {
      const known = photos.get(reference)
      if (known) return known
      const shown = sharedAssets.displaySrc(reference)
      if (!isPhoto(shown) || isDisposed) return shown
      const { bytes, mediaType } = parseDataUrl(shown)!
      const url = URL.createObjectURL(new Blob([bytes], { type: mediaType }))
      photos.set(reference, url)
      return url
    },
    async loadPartResourceInfo(sourcePath, relId) {
      const resource = await read({ sourcePath, relId })
      if (!resource) return undefined
      const { info, sourceRange } = resource
      const key = info.path ?? `${sourcePath}\0${relId}`
      const known = urls.get(key)
      if (known) {
        return { ...info, browserSupportedImage: drawn.has(key) || (info.browserSupportedImage ?? true), url: known }
      }
      const type = info.contentType ?? ''
      const inFile = sourceRange && file?.slice(sourceRange.start, sourceRange.end, type)
      if (inFile && !info.nativeImageFormat && !/[ew]mf/i.test(type)) return { ...info, url: await urlOf(key, inFile) }
      const bytes = inFile ? new Uint8Array(await inFile.arrayBuffer()) : resource.bytes
      if (!bytes) {
        const { url, ...facts } = info
        return url === undefined || mayLoadPicture(url) ? info : facts
      }
      const content = Uint8Array.from(bytes)
      if (!detectMetafileFormat(content)) {
        return { ...info, url: await urlOf(key, new Blob([content], { type })) }
      }
      try {
        const picture = await metafilePng(content)
        drawn.add(key)
        return { ...info, browserSupportedImage: true, url: await urlOf(key, picture) }
      } catch (error) {
        console.warn(`[pptx] Built-in metafile conversion failed for ${info.path}`, error)
        return { ...info, browserSupportedImage: false }
      }
    },
    loadPartMetadata: async (sourcePath, relId) => (await read({ sourcePath, relId }))?.metadata,
    dispose() {
      isDisposed = true
      for (const url of [...urls.values(), ...photos.values()]) URL.revokeObjectURL(url)
      urls.clear()
      photos.clear()
    },
  }
}
