import { smartArtLayoutEntry } from '../catalog/layout-catalog'
import { type DiagramData, drawingmlDiagramSemanticTree } from '../model/outline'
import type { SmartArtItem } from './create'

/** The outline that a new diagram begins with: as many shapes as its layout shows best, all with the same text. */
export function newSmartArtItems(layout: string, text: string): SmartArtItem[] {
  const { shape, groups, children } = smartArtLayoutEntry(layout)?.sample ?? { shape: 'flat', groups: 3, children: 0 }
  return Array.from({ length: shape === 'hub' ? 1 : groups }, (_, group) => {
    const parentId = `item-${group}`
    const below = Array.from({ length: shape === 'flat' ? 0 : children }, (_unused, child) => ({
      id: `${parentId}-${child}`,
      text,
      parentId,
    }))
    return [{ id: parentId, text }, ...below]
  }).flat()
}

/** Whether a node says nothing of its own: it is empty, or has the text with which new diagrams begin. */
export const isUnwrittenNode = ({ text = '' }: { readonly text?: string }, newText: string): boolean =>
  ['', newText].includes(text.trim())

/** The next node behind the given one, else the first, that says nothing of its own. */
export function unwrittenNode(data: DiagramData, newText: string, behind?: string): string | undefined {
  const { nodes } = drawingmlDiagramSemanticTree(data)
  const next = nodes.findIndex(({ id }) => id === behind) + 1
  return [...nodes.slice(next), ...nodes.slice(0, next)].find((node) => isUnwrittenNode(node, newText))?.id
}
