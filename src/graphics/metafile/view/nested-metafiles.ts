import type { EmbeddedMetafileCommand, NestedMetafileCommand } from '../command'
import type { MetafileDocument } from '../document'
import { parseMetafile } from '../format'
import { normalizeRect } from '../geometry'
import { exceedsBitmapLimits } from '../limits'
import { metafileOutputSize } from '../mapping'
import type { MetafileCanvasRenderer } from './renderer'
import { type MetafileSurface, surfaceContext2d } from './surface'

/** How many records may still be drawn: one number for a picture and all that are nested in it. */
export interface RecordBudget {
  left: number
}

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
    const document = command.resolvedDocument ?? parseMetafile(command.data, parent.options)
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

/** Into a parallelogram. */
export function drawNestedMetafile(renderer: MetafileCanvasRenderer, command: NestedMetafileCommand): void {
  const nested = renderNested(renderer, command, (document) => metafileOutputSize(document))
  if (!nested) return
  const { context } = renderer
  const { document, surface } = nested
  const { bounds } = document
  const scaleX = surface.width / Math.max(1, Math.abs(bounds.right - bounds.left))
  const scaleY = surface.height / Math.max(1, Math.abs(bounds.bottom - bounds.top))
  const source = normalizeRect(command.source)
  const width = Math.max(1, (source.right - source.left) * scaleX)
  const height = Math.max(1, (source.bottom - source.top) * scaleY)
  const [origin, across, down] = command.destination.map(renderer.map)
  context.save()
  context.transform(
    (across!.x - origin!.x) / width,
    (across!.y - origin!.y) / width,
    (down!.x - origin!.x) / height,
    (down!.y - origin!.y) / height,
    origin!.x,
    origin!.y,
  )
  const x = (source.left - bounds.left) * scaleX
  const y = (source.top - bounds.top) * scaleY
  context.drawImage(surface, x, y, width, height, 0, 0, width, height)
  context.restore()
}
