import type { GeneratedListMembership, WordBlock } from './records/block'
import type { WordDocument } from './records/document'
import { isEmptyInlines } from './text/text'

/** A table of contents or another list that a field generates, with the paragraphs that make it up. */
export interface GeneratedList extends GeneratedListMembership {
  readonly blockIds: readonly string[]
  /** The paragraph after it, where its field ends. */
  readonly endBlockId?: string
}

/** The generated lists at the body's top level. */
export function collectGeneratedLists(document: WordDocument): GeneratedList[] {
  const lists = new Map<string, GeneratedList & { blockIds: string[] }>()
  const ends = generatedListEnds(document)
  for (const block of document.blocks) {
    if (block.type !== 'paragraph' || !block.generatedList) continue
    const { id } = block.generatedList
    const known = lists.get(id)
    if (known) known.blockIds.push(block.id)
    else lists.set(id, { ...block.generatedList, blockIds: [block.id], endBlockId: ends.get(id) })
  }
  return [...lists.values()]
}

/** Each generated list's id to the paragraph that directly follows it and names it as ended. */
export function generatedListEnds(document: WordDocument): Map<string, string> {
  const ends = new Map<string, string>()
  collectEnds(document.blocks, ends)
  return ends
}

function collectEnds(blocks: readonly WordBlock[], ends: Map<string, string>): void {
  let before: WordBlock | undefined
  for (const block of blocks) {
    if (block.type === 'paragraph' && block.generatedListEnd !== undefined) {
      const list = before?.type === 'paragraph' ? before.generatedList?.id : undefined
      if (list === block.generatedListEnd) ends.set(list, block.id)
    }
    if (block.type === 'table') {
      for (const row of block.rows) for (const cell of row.cells) collectEnds(cell.blocks, ends)
    }
    const passes =
      block.type === 'sectionBreak' ||
      (block.type === 'paragraph' && block.sectionBreakCarrier && isEmptyInlines(block.children))
    if (!passes) before = block
  }
}
