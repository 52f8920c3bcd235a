import { smartArtLayoutEntry } from '../catalog/layout-catalog'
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
