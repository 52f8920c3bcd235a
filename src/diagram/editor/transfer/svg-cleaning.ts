/** Elements that do something, or bring other documents along. */
const ACTIVE = 'script, foreignObject, iframe, object, embed, audio, video'

/**
 * An SVG document without scripts, handlers and addresses of the network, and its size in pixels. Nothing when the text
 * is none.
 */
export function cleanSvg(
  text: string,
): { readonly text: string; readonly size: { readonly width: number; readonly height: number } } | undefined {
  // Browsers don't throw on broken XML but answer with a document containing `parsererror`.
  const document = new DOMParser().parseFromString(text, 'image/svg+xml')
  const root = document.documentElement
  if (document.querySelector('parsererror') || root.localName !== 'svg') return undefined
  for (const element of Array.from(root.querySelectorAll(ACTIVE))) element.remove()
  // `querySelectorAll` leaves out the root itself, which can carry handlers too.
  for (const element of [root, ...Array.from(root.querySelectorAll('*'))]) {
    // A copy, because the list of attributes is live and removing from it would skip the next one.
    for (const { name, value } of Array.from(element.attributes)) {
      const isLink = /(?:^|:)href$/i.test(name) && !/^\s*(?:#|data:image\/)/i.test(value)
      const loads = name.toLowerCase() === 'style' && /(?:url|expression)\s*\(/i.test(value)
      if (/^on/i.test(name) || isLink || loads) element.removeAttribute(name)
    }
  }
  const box = (root.getAttribute('viewBox') ?? '').trim().split(/[\s,]+/)
  // The element's own length comes first, then the `viewBox`, then the fallback: `width="100%"`
  // with `0 0 24 12` gives 24.
  const side = (name: string, boxIndex: number, fallback: number) => {
    const own = pixelsOf(root.getAttribute(name))
    if (own !== undefined) return own
    const boxed = box.length === 4 ? Number(box[boxIndex]) : NaN
    return Number.isFinite(boxed) && boxed > 0 ? boxed : fallback
  }
  return {
    text: new XMLSerializer().serializeToString(root),
    size: { width: side('width', 2, 320), height: side('height', 3, 180) },
  }
}

/**
 * Pixels for each unit, at 96 to the inch as in CSS.
 */
const PIXELS: Readonly<Record<string, number>> = {
  '': 1,
  px: 1,
  pt: 4 / 3,
  pc: 16,
  in: 96,
  cm: 96 / 2.54,
  mm: 96 / 25.4,
}

/**
 * `72pt` gives 96. Percentages, unknown units, zero and a missing attribute all give nothing,
 * since NaN is not above 0 either.
 */
function pixelsOf(length: string | null): number | undefined {
  const [, number, unit = ''] = /^\s*(\d*\.?\d+)\s*([a-z]*)\s*$/i.exec(length ?? '') ?? []
  const factor = PIXELS[unit.toLowerCase()]
  const pixels = Number(number) * (factor ?? NaN)
  return pixels > 0 ? pixels : undefined
}
