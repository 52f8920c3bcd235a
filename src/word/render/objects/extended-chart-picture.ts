/*
 * Renders a chart into a PNG data address by way of a temporary SVG in the document. The shapes
 * are computed first, then built as elements off screen, turned into an image together with their
 * fonts, and painted onto a canvas at three times the size. The temporary elements are removed
 * whether or not that succeeds.
 */
import { contentPicture } from '@/graphics/pictures/view'
import { fontKeys, openFontFaces } from '@/text/fonts/view'
import type { ExtendedChart } from '@/word/model'
import { type ExtendedChartLayout, extendedChartShapes } from './extended-chart'

/** Pixels for each of the page's, so that prints are sharp. */
const SCALE = 3
const SVG = 'http://www.w3.org/2000/svg'

/** A chart as pages show it, as a PNG picture in an address that holds it. Nothing when it can't be laid out. */
export async function extendedChartPicture(
  layout: ExtendedChartLayout,
  chart: ExtendedChart,
  size: { readonly width: number; readonly height: number },
): Promise<string | undefined> {
  const drawing = extendedChartShapes(layout, chart, size)
  // Nothing has been added to the document yet, so there is nothing to remove.
  if (!drawing) return undefined
  const place = document.body.appendChild(document.createElement('div'))
  place.style.cssText = 'position: fixed; left: -100000px; top: 0'
  // Keeps the temporary content out of focus and of the accessibility tree.
  place.inert = true
  const content = place.appendChild(document.createElement('div'))
  content.style.cssText = `width: ${size.width}px; height: ${size.height}px`
  const svg = content.appendChild(document.createElementNS(SVG, 'svg'))
  // The drawing's own units are fitted to the requested size, should the two differ.
  svg.setAttribute('viewBox', `0 0 ${drawing.width} ${drawing.height}`)
  svg.setAttribute('style', 'display: block; width: 100%; height: 100%')
  for (const { tag, attributes, text } of drawing.shapes) {
    // Elements made without the SVG namespace would not be drawn.
    const shape = svg.appendChild(document.createElementNS(SVG, tag))
    for (const [name, value] of Object.entries(attributes)) {
      // An undefined value would otherwise be written as the word "undefined".
      if (value !== undefined) shape.setAttribute(name, String(value))
    }
    if (text !== undefined) shape.textContent = text
  }
  try {
    const image = await contentPicture(content, await openFontFaces(fontKeys(content), 'docx'))
    const canvas = document.createElement('canvas')
    // Setting a canvas's size resets its context, so this comes before the scaling. A chart of 400
    // by 300 gets 1200 by 900 pixels.
    Object.assign(canvas, { width: Math.round(size.width * SCALE), height: Math.round(size.height * SCALE) })
    const context = canvas.getContext('2d')!
    context.scale(SCALE, SCALE)
    context.drawImage(image, 0, 0)
    return canvas.toDataURL('image/png')
  } finally {
    // An error in the steps above still rejects the promise, but leaves no element behind.
    place.remove()
  }
}
