import { onScopeDispose, shallowRef, type ShallowRef, watch } from 'vue'
import {
  chainFontResolvers,
  EditorFontSession,
  type FontDiagnostic,
  type FontResolver,
  normalizeFontFamilyKey,
  OfficeFontResolver,
  readFontLineHeight,
} from '@/text/fonts'
import {
  BrowserFontRegistration,
  createOfficeFontResolver,
  createOpenFontResolver,
  installOpenFonts,
  measureFontLineHeight,
} from '@/text/fonts/view'
import { type FontLineMetrics, forgetMeasurements } from '@/word/layout'
import type { WordDocument } from '@/word/model'
import { alternateFaces, alternateLookup, findAlternates } from './alternate-faces'
import { createWordEmbeddedFontResolver, type EmbeddedFontPackage } from './embedded-fonts'
import { WordFontUsage } from './font-usage'

const PAUSE_MS = 80
/** A file that doesn't come must not hold up the others. */
const LONGEST_WAIT_MS = 3000

/** Once the page has no font under way. */
const fontsAtRest = (): Promise<unknown> =>
  Promise.race([document.fonts.ready, new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT_MS))])

export interface DocxFontsOptions {
  readonly document: () => WordDocument
  /** The host's fonts. */
  readonly resolver: () => FontResolver | undefined
  /** What the host is told when it's asked for fonts. */
  readonly documentId?: () => string | undefined
  /** The fonts that the open document brings along: `controller.embeddedFonts()`. */
  readonly embeddedFonts: () => EmbeddedFontPackage
  readonly onError: (error: Error) => void
}

export interface DocxFonts {
  /**
   * How high lines of the loaded fonts are. Another function each time that fonts have arrived, so that whoever laid out
   * text with the former one does it again.
   */
  readonly fontLineMetrics: Readonly<ShallowRef<FontLineMetrics | undefined>>
  /** The families that the document names. */
  readonly documentFontFamilies: Readonly<ShallowRef<readonly string[]>>
  /** Loads what the document uses now. Calls in quick succession make one; `force` begins anew, for another document. */
  refreshDocumentFonts(force?: boolean): Promise<void>
  /** Loads more when a typed text has characters that the document hadn't before. */
  noteTypedText(text: string): void
  /** Settles when no font is under way any more. */
  ready(): Promise<void>
  /** Finds the same fonts for files that bring theirs along. */
  exportFontResolver(): FontResolver
  /** What a resolver has for the document's fonts; the host's own unless given. The page doesn't load them. */
  resolveFonts(resolver?: FontResolver): Promise<readonly FontDiagnostic[]>
}

/** Loads the fonts of an open document into the page, as long as its editor lives. */
export function useDocxFonts({ document, resolver, documentId, embeddedFonts, onError }: DocxFontsOptions): DocxFonts {
  const fontLineMetrics = shallowRef<FontLineMetrics>()
  const documentFontFamilies = shallowRef<readonly string[]>([])
  let session: EditorFontSession | undefined
  let usages = new WordFontUsage()
  let abort = new AbortController()
  let waiting: Promise<void> | undefined
  let collecting: Promise<unknown> | undefined
  /** What was loaded last, to tell whether anything is new. */
  let loaded = ''
  /** What the text was laid out with last. Most new letters stand in fonts that are there already. */
  let laidOut: { readonly facts: string; readonly faces: Set<FontFace> } | undefined

  function retire() {
    abort.abort()
    session?.dispose()
    session = undefined
    usages = new WordFontUsage()
    loaded = ''
    laidOut = undefined
  }

  /** Without a host's fonts, the open ones stand in for those that the device lacks. */
  let openFonts: FontResolver | undefined
  const provider = (): FontResolver =>
    chainFontResolvers(
      resolver() ?? (openFonts ??= createOpenFontResolver()),
      createWordEmbeddedFontResolver(embeddedFonts()),
    )

  async function load(): Promise<void> {
    // They stand behind every font that lacks letters of other scripts. The first page needn't wait for them.
    void installOpenFonts()
    const found = provider()
    abort = abort.signal.aborted ? new AbortController() : abort
    const id = documentId?.()
    session ??= new EditorFontSession({
      format: 'docx',
      ...(id && { documentId: id }),
      resolver: found,
      registry: new BrowserFontRegistration(),
    })
    const current = session
    try {
      const usage = await (collecting = usages.collectInSteps(document, abort.signal))
      if (current !== session) return
      documentFontFamilies.value = [...new Map(usage.map(({ family }) => [family.toLowerCase(), family])).values()]
      const key = JSON.stringify(usage)
      if (key === loaded) return
      const { signal } = abort
      const diagnostics = await current.resolve(usage, { signal })
      const measuring = new OfficeFontResolver({ provider: found })
      const request = { ...(id && { documentId: id }), signal }
      const asked = usages.ideographs.map((face) => findAlternates(measuring, face, request))
      const alternates = (await Promise.all(asked)).flat()
      const others = await current.resolve(alternateFaces(alternates), { signal })
      await fontsAtRest()
      if (current !== session) return
      loaded = key
      const alternate = alternateLookup(alternates)
      const heights = lineHeightsOf([...others, ...diagnostics])
      const facts = JSON.stringify([[...heights], alternates])
      const faces = [...globalThis.document.fonts].filter(({ status }) => status === 'loaded')
      const hasSameFaces = laidOut?.faces.size === faces.length && faces.every((face) => laidOut!.faces.has(face))
      if (hasSameFaces && laidOut!.facts === facts) return
      laidOut = { facts, faces: new Set(faces) }
      forgetMeasurements()
      const metrics: FontLineMetrics = (family, weight, isItalic) => heights.get(keyOf(family, weight, isItalic))
      fontLineMetrics.value = alternate ? Object.assign(metrics, { alternate }) : metrics
    } catch (error) {
      const isOver = current !== session || (error instanceof Error && error.name === 'AbortError')
      if (!isOver) onError(error instanceof Error ? error : new Error(String(error)))
    }
  }

  function refreshDocumentFonts(force = false): Promise<void> {
    if (force) {
      retire()
      return load()
    }
    waiting ??= new Promise<void>((resolve) => setTimeout(resolve, PAUSE_MS)).then(() => {
      waiting = undefined
      return load()
    })
    return waiting
  }

  // Layout hears itself of fonts that the page loads.
  const noteLoaded = ({ fontfaces }: FontFaceSetLoadEvent) => {
    for (const face of fontfaces) laidOut?.faces.add(face)
  }
  globalThis.document?.fonts?.addEventListener('loadingdone', noteLoaded)
  onScopeDispose(() => globalThis.document?.fonts?.removeEventListener('loadingdone', noteLoaded))

  watch(resolver, () => void refreshDocumentFonts(true))
  onScopeDispose(retire)
  return {
    fontLineMetrics,
    documentFontFamilies,
    refreshDocumentFonts,
    noteTypedText(text) {
      if (session && usages.hasNewCharacters(text)) void refreshDocumentFonts()
    },
    exportFontResolver: () => createOfficeFontResolver(provider()),
    async resolveFonts(asked = resolver()) {
      if (!asked) return []
      const probe = new EditorFontSession({ format: 'docx', resolver: asked })
      try {
        return await probe.resolve(new WordFontUsage().collect(document()))
      } finally {
        probe.dispose()
      }
    },
    async ready() {
      await waiting
      // Its failure is told where it happens.
      await collecting?.catch(() => undefined)
      await session?.ready()
    },
  }
}

const keyOf = (family: string, weight: number, isItalic: boolean) => `${family} ${weight} ${isItalic}`

/** Heights from the font files themselves. Layout knows those of common fonts without them. */
function lineHeightsOf(diagnostics: readonly FontDiagnostic[]): ReadonlyMap<string, number> {
  const heights = new Map<string, number>()
  for (const { family, weight = 400, style = 'normal', resolution, registeredFamily } of diagnostics) {
    const { source, missing, substituted } = resolution
    const bytes =
      source instanceof Uint8Array ? source : source instanceof ArrayBuffer ? new Uint8Array(source) : undefined
    if (missing || substituted || !registeredFamily || source === undefined || typeof source === 'string') continue
    const height = (bytes && readFontLineHeight(bytes)) ?? measureFontLineHeight(registeredFamily, weight, style)
    if (height) heights.set(keyOf(normalizeFontFamilyKey(family), weight, style === 'italic'), height)
  }
  return heights
}
