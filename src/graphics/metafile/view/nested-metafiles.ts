import type { EmbeddedMetafileCommand, NestedMetafileCommand } from '../command'
import type { MetafileDocument } from '../document'
import { parseMetafile } from '../format'
import { normalizeRect, type Point, type Size } from '../geometry'
import { exceedsBitmapLimits } from '../limits'
import { metafileDeviceProjection, metafileOutputSize } from '../mapping'
import type { MetafileRenderOptions } from './render-options'
import type { MetafileCanvasRenderer } from './renderer'
import { type MetafileSurface, surfaceContext2d } from './surface'

/** How many records may still be drawn: one number for a picture and all that are nested in it. */
export interface RecordBudget {
  left: number
}

/** Inner pictures are often cut a little short; what there is of them is drawn all the same. */
export const parseNestedMetafile = (data: Uint8Array, options: MetafileRenderOptions): MetafileDocument =>
  parseMetafile(data, { ...options, errorMode: options.strict ? 'strict' : 'warn' })

/** Draws a picture that another one holds; a fault in it is one of that drawing alone. */
function renderNested(
  parent: MetafileCanvasRenderer,
  command: EmbeddedMetafileCommand | NestedMetafileCommand,
  sizeOf: (document: MetafileDocument) => { width: number; height: number },
): { document: MetafileDocument; surface: MetafileSurface } | undefined {
  if (parent.nestingDepth >= parent.limits.maxNesting) {
    return parent.refuse('Embedded metafile nesting limit exceeded')
  }
  try {
    const document = command.resolvedDocument ?? parseNestedMetafile(command.data, parent.options)
    const { width, height } = sizeOf(document)
    if (exceedsBitmapLimits(width, height, parent.limits)) {
      return parent.refuse('Nested metafile surface exceeds configured limits')
    }
    const surface = parent.createSurface(width, height)
    parent.playNested(document, surfaceContext2d(surface), width, height)
    return { document, surface }
  } catch (error) {
    // A used-up budget ends the whole picture: else each of many copies would be begun again.
    if (parent.options.strict || parent.budget.left < 0) throw error
    return undefined
  }
}

/** Over the whole picture. */
export function drawEmbeddedMetafile(renderer: MetafileCanvasRenderer, command: EmbeddedMetafileCommand): void {
  const { width, height, context } = renderer
  const nested = renderNested(renderer, command, () => ({ width, height }))
  if (nested) context.drawImage(nested.surface, 0, 0)
}

const distance = (from: Point, to: Point): number => Math.hypot(to.x - from.x, to.y - from.y)

/** Into a parallelogram. */
export function drawNestedMetafile(renderer: MetafileCanvasRenderer, command: NestedMetafileCommand): void {
  const { context, limits } = renderer
  const source = normalizeRect(command.source)
  const [origin, across, down] = command.destination.map(renderer.map) as [Point, Point, Point]
  /** The part of the inner picture that is shown, in pixels of its own. */
  const cutout = (document: MetafileDocument, size: Size) => {
    const { origin: start, scale } = metafileDeviceProjection(document, size)
    return {
      x: (source.left - start.x) * scale.width,
      y: (source.top - start.y) * scale.height,
      width: Math.max(1, (source.right - source.left) * scale.width),
      height: Math.max(1, (source.bottom - source.top) * scale.height),
    }
  }
  // Drawn as large as it is shown, its letters and lines stay sharp.
  const sizeOf = (document: MetafileDocument): Size => {
    const size = metafileOutputSize(document)
    const { width, height } = cutout(document, size)
    const scale = Math.min(8, Math.max(distance(origin, across) / width, distance(origin, down) / height))
    const larger = { width: Math.round(size.width * scale), height: Math.round(size.height * scale) }
    return scale > 1 && !exceedsBitmapLimits(larger.width, larger.height, limits) ? larger : size
  }
  const nested = renderNested(renderer, command, sizeOf)
  if (!nested) return
  const { x, y, width, height } = cutout(nested.document, nested.surface)
  context.save()
  context.transform(
    (across.x - origin.x) / width,
    (across.y - origin.y) / width,
    (down.x - origin.x) / height,
    (down.y - origin.y) / height,
    origin.x,
    origin.y,
  )
  context.drawImage(nested.surface, x, y, width, height, 0, 0, width, height)
  context.restore()
}
