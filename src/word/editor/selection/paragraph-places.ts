/*
 * Finds the two blocks around which a new paragraph falls outside a generated list or block
 * control. A list takes precedence; without either, the block itself serves both sides.
 */
import { collectGeneratedLists, locateBlock, type WordDocument } from '@/word/model'

export interface ParagraphPlaces {
  readonly before: string
  readonly after: string
}

/** The blocks before and behind which a new paragraph has a place of its own: outside of the list or control around. */
export function paragraphPlacesAround(document: WordDocument, blockId: string): ParagraphPlaces {
  const list = collectGeneratedLists(document).find(({ blockIds }) => blockIds.includes(blockId))
  if (list) {
    // Title and end block are optional, so the outer edges are whatever remains.
    const blockIds = [list.titleBlockId, ...list.blockIds, list.endBlockId].filter((id) => id !== undefined)
    return { before: blockIds[0]!, after: blockIds.at(-1)! }
  }
  const around = locateBlock(document.blocks, blockId)?.blocks ?? []
  const isBeside = (id: string | undefined) => around.some((block) => block.id === id)
  let places: ParagraphPlaces = { before: blockId, after: blockId }
  let widest = 1
  for (const { inlineNodeId, rootBlockIds, blockIds = [] } of document.contentControls) {
    const held = rootBlockIds?.length ? rootBlockIds : blockIds
    // The control with the most blocks wins. One that holds a single block would change nothing.
    if (inlineNodeId !== undefined || !held.includes(blockId) || held.length <= widest) continue
    // Both edges must be siblings of the block.
    if (!isBeside(held[0]) || !isBeside(held.at(-1))) continue
    widest = held.length
    places = { before: held[0]!, after: held.at(-1)! }
  }
  return places
}
