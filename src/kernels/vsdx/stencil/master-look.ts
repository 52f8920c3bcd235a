import type { VsdxShape } from '@/diagram/model'
import type { DrawingFile } from '../read/drawing'
import { readMasterElement } from './master-element'

/** What a shape takes over from the drawing's own master: outline, members and connection points in the master's size. */
export function masterLookOf(drawing: DrawingFile, id: number): Partial<VsdxShape> | undefined {
  const master = drawing.masters.get(id)
  const element = master && readMasterElement(drawing, master)
  if (element?.kind !== 'shape') return undefined
  const { width, height, geometry, children, connectionPoints } = element
  return { width, height, geometry, children, connectionPoints }
}
