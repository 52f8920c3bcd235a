import { throwIfEditorTaskAborted } from '@/core/artifacts'
import { createIccConverter, type IccConverter } from '@/graphics/icc'
import { OfdArchive, type OfdOpenOptions } from '../package/archive'
import { OfdFailure } from '../package/failure'
import { descendants, readOfdAttribute } from '../package/markup'
import { type PictureDecoder, prepareOfdImages, resourceFile } from '../package/pictures'
import { limitNames, type OfdSource } from '../package/source'
import type { OfdDocument, OfdPage, OfdPageInfo } from './document'
import { lentLetters } from './lent-letters'

/** Gives red, green and blue from 0 to 255 for components from 0 to 1. */
export type ColorConverter = (
  components: readonly number[],
  source: { readonly type: string; readonly bitsPerComponent: number; readonly profile?: Uint8Array },
) => readonly number[]

export interface OfdRenderOptions extends OfdOpenOptions {
  /** Device pixels of a millimetre. */
  readonly paintScale?: number
  readonly useImageSubstitutions?: boolean
  /** Only this document of the package. */
  readonly documentIndex?: number
  readonly version?: string
  readonly intent?: 'view' | 'print'
  /** Font files by the font's name, its family or its path in the package. */
  readonly fonts?: ReadonlyMap<string, Uint8Array>
  readonly colorConverter?: ColorConverter
  readonly decodeImage?: PictureDecoder
}

const passedOptions = [
  'paintScale',
  'useImageSubstitutions',
  'documentIndex',
  'version',
  'intent',
  ...limitNames,
] as const

/** Colour profiles by their paths, as the resources of the documents name them. */
function colourProfiles(archive: OfdArchive, resources: readonly string[]): Map<string, Uint8Array> {
  const profiles = new Map<string, Uint8Array>()
  for (const part of resources) {
    if (!archive.has(part) || !/Profile\s*=/.test(archive.text(part))) continue
    const root = archive.xml(part)
    for (const space of descendants(root, 'ColorSpace')) {
      const profile = readOfdAttribute(space, 'Profile').trim()
      const path = profile && resourceFile(part, readOfdAttribute(root, 'BaseLoc'), profile)
      const bytes = path && archive.bytes(path)
      if (bytes) profiles.set(path, bytes)
    }
  }
  return profiles
}

/**
 * An open document whose pages are drawn when they're needed. Drawing a page takes the page's thread for some tens of
 * milliseconds; whoever wants many asks for one after the other.
 */
export class OfdRendering {
  private constructor(
    private readonly archive: OfdArchive,
    private readonly options: Readonly<Record<string, unknown>>,
    private readonly icc: IccConverter | undefined,
  ) {}

  static async open(source: OfdSource, options: OfdRenderOptions = {}): Promise<OfdRendering> {
    const archive = await OfdArchive.open(source, options)
    let icc: IccConverter | undefined
    try {
      if (!archive.has('OFD.xml')) throw new OfdFailure('InvalidPackage', 'The source is not an OFD document.')
      const resources = await prepareOfdImages(archive, options)
      const profiles = colourProfiles(archive, resources)
      if (profiles.size && !options.colorConverter) icc = await createIccConverter()
      throwIfEditorTaskAborted(options.signal)
      const convert = options.colorConverter ?? icc?.convert.bind(icc)
      const letters = await lentLetters()
      throwIfEditorTaskAborted(options.signal)
      begin(
        archive,
        letters ? { fonts: new Map([['*', letters], ...(options.fonts ?? [])]) } : options,
        convert,
        profiles,
      )
      const passed = passedOptions.flatMap((name) => (options[name] === undefined ? [] : [[name, options[name]]]))
      return new OfdRendering(archive, { ...Object.fromEntries(passed), colorConverter: !!convert }, icc)
    } catch (error) {
      archive.close()
      icc?.dispose()
      throw error
    }
  }

  /** What is known without drawing a page. */
  overview(): OfdDocument<OfdPageInfo> {
    return this.request({ pageIndexes: [] })
  }

  page(index: number): OfdPage {
    return this.request<OfdPage>({ pageIndexes: [index] }).pages[index]!
  }

  /** Without its drawing, which takes much less time. */
  pageText(index: number): Pick<OfdPage, 'text' | 'runs'> {
    return this.request<OfdPage>({ pageIndexes: [index], draw: false }).pages[index]!
  }

  /** All pages, drawn one after the other, so that the application stays alive meanwhile. */
  async whole(signal?: AbortSignal): Promise<OfdDocument> {
    const { pages: known } = this.overview()
    const pages: OfdPage[] = []
    for (const index of known.keys()) {
      throwIfEditorTaskAborted(signal)
      pages.push(this.page(index))
      await new Promise((resolve) => setTimeout(resolve))
    }
    throwIfEditorTaskAborted(signal)
    return { ...this.overview(), pages }
  }

  close(): void {
    this.archive.kernel.setColorProvider()
    this.archive.close()
    this.icc?.dispose()
  }

  private request<Page extends OfdPageInfo>(pages: {
    pageIndexes: readonly number[]
    draw?: boolean
  }): OfdDocument<Page> {
    return this.archive.kernel.request({ op: 'render', options: { ...this.options, ...pages } })
  }
}

function begin(
  { kernel, renderOverrides }: OfdArchive,
  { fonts }: OfdRenderOptions,
  convert: ColorConverter | undefined,
  profiles: ReadonlyMap<string, Uint8Array>,
): void {
  if (kernel.request<{ hostVersion: number }>({ op: 'renderBegin' }).hostVersion !== 1) {
    throw new Error('Unsupported OFD render host version.')
  }
  for (const [path, bytes] of renderOverrides) kernel.setPart(path, bytes, true)
  for (const [key, bytes] of fonts ?? []) kernel.setRenderAsset(key, bytes)
  if (!convert) return
  kernel.setColorProvider(({ components, type, bitsPerComponent, profilePath }) => {
    const profile = profilePath === undefined ? undefined : profiles.get(profilePath)
    return convert(components, { type, bitsPerComponent, ...(profile && { profile }) })
  })
}

/** The whole document, drawn. */
export async function renderOfdDocument(source: OfdSource, options: OfdRenderOptions = {}): Promise<OfdDocument> {
  const rendering = await OfdRendering.open(source, options)
  try {
    return await rendering.whole(options.signal)
  } finally {
    rendering.close()
  }
}
