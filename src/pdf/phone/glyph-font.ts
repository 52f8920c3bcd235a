import { pdfDataUrl } from 'virtual:pdf-data'
import type { FontResolution, FontResolveRequest } from '@/text/fonts'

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

/** One font for whatever somebody writes on a page: it has Latin and Chinese letters. Fetched once, with the first text that needs it. */
export const mobileGlyphFont = {
  async resolve({ family, signal }: FontResolveRequest): Promise<FontResolution> {
    signal?.throwIfAborted()
    nameLicense()
    loading ??= load().catch((error: unknown) => {
      loading = undefined
      throw error
    })
    const source = await loading
    signal?.throwIfAborted()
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
