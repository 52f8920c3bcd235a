/*
 * Renders blocks in a Vue app of their own outside the window, cuts out the box round the wanted
 * objects and returns it as a PNG with its size in pixels. The order matters: fonts and pictures
 * are awaited after mounting, and only then is the box measured and the content painted on a
 * canvas. The app and its host element are removed whether this succeeds or throws.
 */
import { createApp, defineComponent, h, nextTick } from 'vue'
import { contentPicture } from '@/graphics/pictures/view'
import { fontKeys, openFontFaces } from '@/text/fonts/view'
import type { WordBlock, WordDocument } from '@/word/model'
import {
  createWordRendering,
  documentProperties,
  provideWordRendering,
  wordAttributes,
  WordBlocks,
  type WordRendering,
} from '../../render'

export interface FigurePictureOptions extends Partial<WordRendering> {
  /** The blocks in which the objects stand. */
  readonly blocks: readonly WordBlock[]
  readonly objectIds: readonly string[]
  /** Of the column, in pixels. */
  readonly widthPx: number
  readonly scale: number
}

const MOST_PIXELS = 16_000_000
const LONGEST_WAIT = 3000

/** Drawings and pictures of a document as one PNG, drawn as its pages show them but apart from them. */
export async function figurePicture(
  source: WordDocument,
  { blocks, objectIds, widthPx, scale, ...options }: FigurePictureOptions,
): Promise<{ readonly blob: Blob; readonly width: number; readonly height: number }> {
  const rendering = createWordRendering(source, { ...options, readonly: true, exporting: true })
  const place = document.body.appendChild(document.createElement('div'))
  // Moved far to the left and not hidden with display: none, which would leave no boxes to
  // measure.
  place.style.cssText = 'position: fixed; left: -100000px; top: 0; background: white'
  place.inert = true
  const app = createApp(
    defineComponent(() => {
      provideWordRendering(rendering)
      const style = { ...documentProperties(source), width: `${widthPx}px`, position: 'relative' as const }
      return () => h('div', { style }, h(WordBlocks, { blocks, widthPx }))
    }),
  )
  app.config.idPrefix = 'figure'
  app.mount(place)
  try {
    await nextTick()
    await Promise.all([document.fonts.ready, picturesReady(place)])
    const content = place.firstElementChild as HTMLElement
    const clip = boundsOf(content, objectIds)
    // At least one pixel each way, since an empty canvas yields no blob. A clip of 200 by 40 at
    // scale 2 becomes 400 by 80.
    const width = Math.max(1, Math.round(clip.width * scale))
    const height = Math.max(1, Math.round(clip.height * scale))
    // Checked before the canvas is made; 4000 by 4000 still passes.
    if (width * height > MOST_PIXELS) throw new Error('The figure exceeds the 16,000,000 pixel limit.')
    const faces = await openFontFaces(fontKeys(content), 'docx')
    const image = await contentPicture(content, faces)
    const canvas = document.createElement('canvas')
    Object.assign(canvas, { width, height })
    const context = canvas.getContext('2d')
    if (!context) throw new Error('Canvas is unavailable.')
    context.fillStyle = 'white'
    context.fillRect(0, 0, width, height)
    // Uses the rounded size, so the clip fills the canvas to its edge: a width of 100.3 at scale 2
    // gives 201 pixels and a factor of about 2.004.
    context.scale(width / clip.width, height / clip.height)
    // The negative offset brings the clip's corner to the canvas origin; what lies outside the
    // clip is cut off.
    context.drawImage(image, -clip.x, -clip.y)
    const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'))
    if (!blob) throw new Error('The figure could not be written as PNG.')
    return { blob, width, height }
  } finally {
    app.unmount()
    place.remove()
  }
}

/** Settles when all pictures are drawn, or after a while: some may be missing in the document itself. */
async function picturesReady(root: HTMLElement): Promise<void> {
  const until = performance.now() + LONGEST_WAIT
  // An image without a src also reports itself complete, so the src is tested too.
  const isDone = () =>
    Array.from(root.querySelectorAll('img')).every((image) => image.complete && image.getAttribute('src')) &&
    !root.querySelector('[aria-busy="true"]')
  while (!isDone() && performance.now() < until) await new Promise((resolve) => setTimeout(resolve, 50))
}

/** The box round the objects, within the content. */
function boundsOf(content: HTMLElement, objectIds: readonly string[]): DOMRect {
  const origin = content.getBoundingClientRect()
  const boxes = objectIds.flatMap((id) =>
    Array.from(content.querySelectorAll(`[${wordAttributes.nodeId}="${CSS.escape(id)}"]`), (node) =>
      node.getBoundingClientRect(),
    ),
  )
  // When none of the objects is drawn, the whole content is taken.
  if (boxes.length === 0) return new DOMRect(0, 0, origin.width, Math.max(1, origin.height))
  const left = Math.min(...boxes.map((box) => box.left))
  const top = Math.min(...boxes.map((box) => box.top))
  const right = Math.max(...boxes.map((box) => box.right))
  const bottom = Math.max(...boxes.map((box) => box.bottom))
  // Measured from the content's corner, where the painted image begins: content at -100000 and a
  // box at -99970 give x = 30.
  return new DOMRect(left - origin.left, top - origin.top, right - left, bottom - top)
}
