import { pdfDataUrl } from 'virtual:pdf-data'
import { type FontResolution, type FontResolveRequest, mergeFontSlices, readSfntCmapCoverage } from '@/text/fonts'

let loading: Promise<Uint8Array> | undefined

async function load(): Promise<Uint8Array> {
  const response = await fetch(`${pdfDataUrl}fonts/NotoSansHans-Regular.otf`)
  if (!response.ok) throw Object.assign(new Error('文档字体读取失败，请重试。'), { code: 'FontUnavailable' })
  return new Uint8Array(await response.arrayBuffer())
}

/** Says in the page under which terms the font may be used. */
function nameLicense(): void {
  if (typeof document === 'undefined' || document.querySelector('link[data-mobile-font-license]')) return
  const link = Object.assign(document.createElement('link'), { rel: 'license', href: `${pdfDataUrl}licenses/LICENSE` })
  link.dataset.mobileFontLicense = 'true'
  document.head.append(link)
}

/**
 * The letters that readers draw most answers in are Helvetica's. Names with others, such as ł or ș, stand beside them in a
 * font that looks the same, if it has all that is asked for.
 */
async function plainFont(request: FontResolveRequest, characters: string): Promise<FontResolution | undefined> {
  const { createOpenFontResolver } = await import('@/text/fonts/view')
  const answer = await createOpenFontResolver().resolve({ ...request, family: 'Arimo', characters, purpose: 'export' })
  return answer.source instanceof Uint8Array && hasAll(answer.source, characters) ? answer : undefined
}

/** Many languages need letters that the first font lacks, such as ł, ğ or ή. */
const widerFamilies = ['Noto Sans SC', 'Noto Sans']

async function widerFont(request: FontResolveRequest, characters: string): Promise<FontResolution | undefined> {
  const { createOpenFontResolver } = await import('@/text/fonts/view')
  const fonts = createOpenFontResolver()
  const found: Uint8Array[] = []
  for (const family of widerFamilies) {
    const answer = await fonts.resolve({ ...request, family, characters, purpose: 'export' })
    if (!(answer.source instanceof Uint8Array)) continue
    found.push(answer.source)
    // They are drawn at one scale, so that together they make one font for a form in two languages.
    const source = mergeFontSlices(found)
    if (hasAll(source, characters)) return { ...answer, source }
  }
  return undefined
}

/** Other scripts have families of their own. */
async function scriptFont(request: FontResolveRequest): Promise<FontResolution | undefined> {
  if (widerFamilies.includes(request.family)) return undefined
  const { createOpenFontResolver } = await import('@/text/fonts/view')
  const answer = await createOpenFontResolver().resolve({ ...request, purpose: 'export' })
  return answer.source instanceof Uint8Array ? answer : undefined
}

function hasAll(font: Uint8Array, characters: string): boolean {
  const isShown = readSfntCmapCoverage(font)
  return [...characters].every((character) => /\s/.test(character) || isShown?.(character.codePointAt(0)!))
}

/**
 * One font for whatever somebody writes on a page. The one with Latin and Chinese letters is fetched once, with the first
 * text that needs it.
 */
export const mobileGlyphFont = {
  async resolve(request: FontResolveRequest): Promise<FontResolution> {
    const { family, signal, characters = '' } = request
    signal?.throwIfAborted()
    const plain = await plainFont(request, characters)
    signal?.throwIfAborted()
    if (plain) return { ...plain, requestedFamily: family }
    nameLicense()
    loading ??= load().catch((error: unknown) => {
      loading = undefined
      throw error
    })
    const source = await loading
    signal?.throwIfAborted()
    const wider = hasAll(source, characters)
      ? undefined
      : ((await widerFont(request, characters)) ?? (await scriptFont(request)))
    if (wider) return { ...wider, requestedFamily: family }
    return {
      requestedFamily: family,
      resolvedFamily: 'Noto Sans SC',
      source,
      format: 'otf',
      embeddingAllowed: true,
      reason: 'GLYPH_FALLBACK',
      coverage: 'known',
    }
  },
}
