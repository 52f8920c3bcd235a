import { toDataUrl } from '@/ooxml'

/** So many copies take seconds to draw already. */
const MOST_COPIES = 500_000

/**
 * Where an image element finds a drawing so that a canvas may be read afterwards: from other addresses than these,
 * labels in HTML lock it. Drawings that repeat themselves beyond what can be drawn are refused with the code
 * "tooComplex".
 */
export async function svgSource(svg: Blob): Promise<string> {
  if (countCopies(await svg.text()) > MOST_COPIES) {
    throw Object.assign(new RangeError('The drawing repeats its shapes too often.'), { code: 'tooComplex' })
  }
  return toDataUrl(new Uint8Array(await svg.arrayBuffer()), 'image/svg+xml')
}

/** How many elements are drawn only because `use` elements repeat them. */
export function countCopies(text: string): number {
  if (!/<(?:[\w.-]+:)?use\b/.test(text)) return 0
  const root = new DOMParser().parseFromString(text, 'image/svg+xml').documentElement
  const known = new Map<Element, number>()
  /** With what it repeats. An element that leads back to itself isn't drawn. */
  const size = (element: Element): number => {
    const found = known.get(element)
    if (found !== undefined) return found
    known.set(element, 0)
    const link = element.localName === 'use' && (element.getAttribute('href') ?? element.getAttribute('xlink:href'))
    const target = link && link.startsWith('#') ? root.ownerDocument.getElementById(link.slice(1)) : null
    let total = 1 + (target ? size(target) : 0)
    for (const child of element.children) total += size(child)
    known.set(element, total)
    return total
  }
  return size(root) - root.querySelectorAll('*').length - 1
}
