import type { SmartArtOperation } from '@/graphics/smartart'
import type { DocxCommand } from '@/word/model'

/** A change of a diagram as a command of the document. Nothing for those that documents don't know. */
export function smartArtCommand(drawingId: string, operation: SmartArtOperation): DocxCommand | undefined {
  switch (operation.type) {
    case 'layout.direction':
    case 'node.hierarchyLayout':
      return undefined
    case 'appearance.patch':
      return { type: 'drawing.smartArt.format', drawingId, appearance: operation.appearance }
    case 'format.reset':
      return { type: 'drawing.smartArt.format', drawingId, reset: true }
    default:
      return { ...operation, type: `drawing.smartArt.${operation.type}`, drawingId } as DocxCommand
  }
}
