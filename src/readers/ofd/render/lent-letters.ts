import { pdfDataUrl } from 'virtual:pdf-data'
import { isDrawnAsBox } from '@/text/fonts/view'

let loading: Promise<Uint8Array | undefined> | undefined

async function load(): Promise<Uint8Array | undefined> {
  if (typeof document === 'undefined' || !isDrawnAsBox('中')) return undefined
  const response = await fetch(`${pdfDataUrl}fonts/NotoSansHans-Regular.otf`)
  return response.ok ? new Uint8Array(await response.arrayBuffer()) : undefined
}

/**
 * A font with Chinese letters, for machines that have none: most documents don't bring theirs. Pages are pictures, which
 * can't use the fonts of the application's own page. Without it documents open all the same.
 */
export const lentLetters = (): Promise<Uint8Array | undefined> => (loading ??= load().catch(() => undefined))
