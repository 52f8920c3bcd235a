import { allFormatsOf, normalizeMimeType } from './clipboard-content'
import type { ClipboardContent, ClipboardReadResult } from './clipboard-content'

/** A copy that the browser refused to hand to the system. It is pasted here until something else is copied. */
let kept: ClipboardContent | undefined
let listening: AbortController | undefined

/** So long a window that lost the focus may get it back before it counts as left, in milliseconds. */
const LEFT = 250

export function forgetCopy(): void {
  kept = undefined
  listening?.abort()
  listening = undefined
}

export function keepCopy(content: ClipboardContent): void {
  forgetCopy()
  if (typeof document === 'undefined') return
  kept = content
  listening = new AbortController()
  const { signal } = listening
  // What is copied in a text or another program is newer.
  document.addEventListener('copy', forgetCopy, { capture: true, signal })
  document.addEventListener('cut', forgetCopy, { capture: true, signal })
  const leave = () => void setTimeout(() => !signal.aborted && !document.hasFocus() && forgetCopy(), LEFT)
  window.addEventListener('blur', leave, { signal })
}

/** As a paste finds it. */
export function keptCopy(mimeTypes: readonly string[]): ClipboardReadResult | undefined {
  if (!kept) return undefined
  const payloads = new Map(allFormatsOf(kept).map(({ mime, payload }) => [normalizeMimeType(mime), payload]))
  const custom = mimeTypes.flatMap((type) => {
    const payload = payloads.get(normalizeMimeType(type))
    return payload === undefined ? [] : [[type, payload] as const]
  })
  const { plainText, html = '' } = kept
  return { plainText, html, custom: Object.fromEntries(custom), images: [], readStatus: 'success' }
}
