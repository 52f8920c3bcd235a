/*
 * Draws a copied drawing off screen and returns it as a PNG data address. Shapes, diagrams and
 * charts are merged into one list of elements, moved to start at the margin and rendered by a Vue
 * app mounted just for this. The rendered content becomes an image that is painted on a white
 * canvas, and the app is taken down whether or not that succeeds.
 */
import { createApp, h, nextTick } from 'vue'
import type { OfficeDrawingPayload } from '@/graphics/payloads'
import { contentPicture } from '@/graphics/pictures/view'
import {
  canvasGeometryOf,
  type DrawingElement,
  presetOutline,
  presetShapePath,
  selectionBounds,
  translateElements,
} from '@/graphics/shapes'
import { fontKeys, openFontFaces } from '@/text/fonts/view'
import UiDrawingCanvas from '../drawing/UiDrawingCanvas.vue'
import { withSeenPictures } from './vector-pictures'

export interface DrawnPicture {
  /** An address that holds the PNG file. */
  readonly src: string
  /** As it is shown, in CSS pixels. */
  readonly width: number
  readonly height: number
}

/** For lines along the edge and their arrowheads. */
const MARGIN = 6
/** Sharp on paper. */
const DENSITY = 2
const LONGEST_SIDE = 8192

const RECTANGLE = presetShapePath('rect')

/** With an outline of its own where canvases don't know the shape by its name. */
function withOutline(element: DrawingElement): DrawingElement {
  const { kind, shapeType = 'rect', width, height, geometry } = element
  if (kind !== 'shape' || geometry || shapeType === 'rect' || presetShapePath(shapeType) !== RECTANGLE) return element
  const outline = presetOutline(shapeType, width, height)
  return outline ? { ...element, geometry: canvasGeometryOf(outline) } : element
}

/**
 * Results keep the order of the charts, though they are drawn at the same time. A chart whose
 * picture is undefined is left out and the others stay.
 */
async function chartImages({ charts = [] }: OfficeDrawingPayload): Promise<DrawingElement[]> {
  if (charts.length === 0) return []
  const { chartPicture } = await import('@/graphics/charts/view')
  const images = charts.map(async (chart): Promise<DrawingElement[]> => {
    const { id, x, y, width, height } = chart
    const src = await chartPicture(chart.markup, chart)
    return src === undefined ? [] : [{ id, kind: 'image', x, y, width, height, src }]
  })
  return (await Promise.all(images)).flat()
}

/** What a copied drawing looks like; nothing when it can't be drawn. */
export async function drawingPicture(copied: OfficeDrawingPayload): Promise<DrawnPicture | undefined> {
  const drawing = await withSeenPictures(copied, ['elements', 'diagrams'])
  const diagrams = (drawing.diagrams ?? []).flatMap(({ x, y, shapes = [] }) => translateElements(shapes, x, y))
  const elements = [...drawing.elements, ...diagrams, ...(await chartImages(drawing))]
  const bounds = selectionBounds(elements)
  if (!bounds) return undefined
  // Bounds of 160 by 40 become 172 by 52, with 6 on each side. Rounding up keeps a fraction of a
  // pixel at the far edge from being cut.
  const [width, height] = [bounds.width, bounds.height].map((side) => Math.ceil(side + 2 * MARGIN)) as [number, number]
  // Only what is in the document gets a layout, so it stands far outside the view, and inert keeps
  // the focus out of it.
  const place = document.body.appendChild(document.createElement('div'))
  place.style.cssText = 'position: fixed; left: -100000px; top: 0; background: white'
  place.inert = true
  // The top left corner of the bounds lands at (6, 6). The order of the list becomes the stacking
  // order, with charts last.
  const moved = translateElements(elements, MARGIN - bounds.x, MARGIN - bounds.y).map((one, zIndex) => ({
    ...withOutline(one),
    zIndex,
  }))
  const app = createApp(() => h(UiDrawingCanvas, { preview: true, elements: moved, width, height }))
  app.config.idPrefix = 'copied'
  app.mount(place)
  try {
    // What is rendered here may first ask for fonts, so the wait for them comes after the tick.
    await nextTick()
    await document.fonts.ready
    const content = place.firstElementChild as HTMLElement
    const image = await contentPicture(content, await openFontFaces(fontKeys(content), 'docx'))
    // A width of 172 keeps the density of 2 and gives 344 pixels; one of 5000 gets 8192 / 5000,
    // about 1.64, so neither side passes the limit.
    const density = Math.min(DENSITY, LONGEST_SIDE / width, LONGEST_SIDE / height)
    const canvas = document.createElement('canvas')
    Object.assign(canvas, { width: Math.round(width * density), height: Math.round(height * density) })
    const context = canvas.getContext('2d')!
    context.fillStyle = 'white'
    context.fillRect(0, 0, canvas.width, canvas.height)
    context.scale(density, density)
    context.drawImage(image, 0, 0)
    return { src: canvas.toDataURL('image/png'), width, height }
  } catch {
    return undefined // Its words still say what it is about.
  } finally {
    app.unmount()
    place.remove()
  }
}
