import { type InlineNode, mapInlineNodes, type ObjectPlacement, walkInlineNodes } from '@/word/model'
import type { BlockStore } from './block-store'
import type { BodyDifference } from './difference'

/** Where other programs begin to count. */
const LOWEST = 251_658_240
/** Room for what they put between. */
const STEP = 1024

type PlacedNode = InlineNode & ObjectPlacement

const isPlaced = (node: InlineNode): node is PlacedNode =>
  (node.type === 'inlinePicture' || node.type === 'inlineDrawing' || node.type === 'inlineShape') &&
  (node.wrap ?? 'inline') !== 'inline'

/**
 * Objects that have just left the line, or were lifted, lie above all others from now on, wherever they stand in the text.
 * Tells whether there were any.
 */
export function stackNewObjects(store: BlockStore, { blocks: changed, before }: BodyDifference): boolean {
  const added = new Set<InlineNode>()
  walkInlineNodes(changed, (node) => {
    if (isPlaced(node) && node.__docxStackHeight === undefined) added.add(node)
  })
  if (added.size > 0) walkInlineNodes(before, (node) => void added.delete(node))
  if (added.size === 0) return false
  const { blocks } = store
  let highest = LOWEST
  walkInlineNodes(blocks, (node) => {
    if (isPlaced(node)) highest = Math.max(highest, node.__docxStackHeight ?? 0)
  })
  const stacked = mapInlineNodes(blocks, (node) =>
    added.has(node) ? ({ ...node, __docxStackHeight: (highest += STEP) } as InlineNode) : node,
  )
  store.replaceAll(stacked)
  return true
}
