import { sharedAssets } from '@/core/collaboration'
import { drawingPixels } from '@/graphics/pictures/view'
import { encodeBase64 } from '@/ooxml'
import type { VsdxElement, VsdxPage } from '../model'

/** PNG pictures, as base64, of the SVG pictures that drawings hold: other programs show those instead. */
const previews = new Map<string, string>()
const SVG = /^data:image\/svg\+xml/i
const LONGEST_SIDE = 2048

function* svgPictures(elements: readonly VsdxElement[]): Generator<string, void> {
  for (const element of elements) {
    if (element.kind === 'image' && SVG.test(element.src)) yield element.src
    else if (element.kind === 'shape' && element.children) yield* svgPictures(element.children)
  }
}

/** Draws each SVG picture once. Without a canvas, and for pictures that can't be drawn, the SVG is saved alone. */
export async function preparePictures(pages: readonly VsdxPage[]): Promise<void> {
  if (typeof document === 'undefined' || typeof Image === 'undefined') return
  const missing = new Set(
    pages.flatMap(({ elements }) => [...svgPictures(elements)]).filter((src) => !previews.has(src)),
  )
  await Promise.all(
    Array.from(missing, async (src) => {
      const png = await drawPng(src).catch(() => undefined)
      if (png) previews.set(src, png)
    }),
  )
}

async function drawPng(src: string): Promise<string> {
  const png = await drawingPixels(sharedAssets.displaySrc(src), ({ width, height }) => {
    // Twice as fine as on the screen, so that it stays sharp on paper.
    const scale = Math.min(2, LONGEST_SIDE / Math.max(width, height, 1))
    return { width: (width || 300) * scale, height: (height || 150) * scale }
  })
  return encodeBase64(new Uint8Array(await png.arrayBuffer()))
}

/** The previews that these pages need, by the address of their picture. */
export function picturePreviews(pages: readonly VsdxPage[]): Record<string, string> | undefined {
  const found: Record<string, string> = {}
  for (const { elements } of pages) {
    for (const src of svgPictures(elements)) {
      const png = previews.get(src)
      if (png) found[src] = png
    }
  }
  return Object.keys(found).length ? found : undefined
}
