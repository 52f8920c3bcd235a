import type { VsdxElement } from '@/diagram/model'
import type { DrawingFile, MasterEntry } from '../read/drawing'
import { pageContext, scaleOf } from '../read/page'
import { readElement } from '../read/shape'

/** A master's shape as it would stand at the corner of a page that has the master's scale. */
export function readMasterElement(drawing: DrawingFile, master: MasterEntry): VsdxElement | undefined {
  const shape = master.shapes[0]
  if (!shape) return undefined
  const context = pageContext(drawing, master.sheet, [], shape.context)
  const [width, height] = [shape.number('Width') ?? 0, shape.number('Height') ?? 0]
  const locX = shape.numberAt('', '', 'LocPinX') ?? width / 2
  const locY = shape.numberAt('', '', 'LocPinY') ?? height / 2
  const [pinX, pinY] = [shape.number('PinX') ?? 0, shape.number('PinY') ?? 0]
  // Its upper left corner becomes the point (0, 0).
  const scale = 96 * scaleOf(master.sheet)
  const frame = { x: (locX - pinX) * scale, y: (height - locY + pinY) * scale, scaleX: scale, scaleY: -scale }
  return readElement(shape, frame, 0, context)
}
