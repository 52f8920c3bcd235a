/*
 * Finds how high a line becomes when several fonts share it, by letting the page lay it out. One
 * hidden box holds a sample in each font, a second one the same sample in the strut font alone.
 * What the first is higher by is added to the base height that the caller gave.
 */
import { measurementState } from './measurement-state'
import { probe } from './text-width'

const sizeOf = (font: string): string | undefined => /[\d.]+px/.exec(font)?.[0]

/**
 * The height of a line that holds several fonts, as the page lays it out. A key is a font, followed by "\0" and a
 * vertical alignment where the text is raised or lowered. Nothing without a page.
 */
export function mixedFontLineHeight(
  strut: string,
  keys: readonly string[],
  base: number,
  zoom: number,
  {
    fontLineHeights = {},
    alignSameSize = false,
  }: { readonly fontLineHeights?: Readonly<Record<string, number>>; readonly alignSameSize?: boolean } = {},
): number | undefined {
  if (typeof document === 'undefined' || !document.body) return undefined
  const { lineHeights } = measurementState()
  const cacheKey = JSON.stringify([strut, keys, base, zoom, fontLineHeights, alignSameSize])
  const known = lineHeights.get(cacheKey)
  if (known !== undefined) return known
  const container = document.createElement('div')
  container.style.cssText =
    'all: initial; position: absolute; visibility: hidden; pointer-events: none; left: -10000px; top: 0; white-space: nowrap'
  container.style.font = strut
  container.style.lineHeight = `${base}px`
  container.style.zoom = String(zoom)
  // A shallow copy taken once the styles are set, so both boxes share font, line height and zoom
  // and differ just in content.
  const reference = container.cloneNode() as HTMLElement
  reference.textContent = 'Hg'
  for (const key of keys) {
    const [font = '', alignment] = key.split('\0')
    // Compares pixel sizes alone, so another family at the strut's size adds no sample when this
    // option is on, unless it is raised or lowered.
    if (alignSameSize && !alignment && sizeOf(font) === sizeOf(strut)) continue
    const child = container.appendChild(document.createElement('span'))
    child.style.cssText = 'all: unset'
    child.style.font = font
    // Heights are looked up by the whole key, with its alignment, not by the font alone.
    child.style.lineHeight = fontLineHeights[key] === undefined ? 'inherit' : `${fontLineHeights[key]}px`
    if (alignment) child.style.verticalAlign = alignment
    child.textContent = 'Hg'
  }
  const height = (element: HTMLElement) => element.getBoundingClientRect().height
  const added = probe(reference, () => probe(container, () => height(container) - height(reference)))
  // With a base of 20, a zoom of 2 and boxes of 46 and 40, the 6 extra pixels become 3 and the
  // result 23. A mixed line is never reported lower than the base.
  const result = base + Math.max(0, added / zoom)
  lineHeights.set(cacheKey, result)
  return result
}
