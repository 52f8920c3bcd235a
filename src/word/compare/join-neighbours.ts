import type { ContentControl, WordBlock, WordDocument, WordZone } from '@/word/model'

/**
 * Makes copied blocks part of the generated lists, controls and zones that they stand in the middle of: none of these may
 * have a hole.
 */
export class Neighbours {
  /** The copies that follow a block. */
  private readonly followers = new Map<string, readonly string[]>()

  /** Blocks that stand side by side, of which some are copies. */
  join(blocks: readonly WordBlock[], isCopy: (block: WordBlock) => boolean): readonly WordBlock[] {
    if (!blocks.some(isCopy)) return blocks
    let before: WordBlock | undefined
    return blocks.map((block, index) => {
      if (!isCopy(block)) return (before = block)
      const after = blocks.slice(index + 1).find((one) => !isCopy(one))
      if (!before || !after) return block
      this.followers.set(before.id, [...(this.followers.get(before.id) ?? []), block.id])
      const list = before.type === 'paragraph' ? before.generatedList : undefined
      const goesOn =
        list !== undefined &&
        (after.generatedListEnd === list.id || (after.type === 'paragraph' && after.generatedList?.id === list.id))
      return goesOn && block.type === 'paragraph' ? { ...block, generatedList: list } : block
    })
  }

  fill(document: WordDocument): WordDocument {
    if (this.followers.size === 0) return document
    const { contentControls, zones } = document
    return {
      ...document,
      contentControls: contentControls.map((control) => this.fillHolder(control)),
      ...(zones && { zones: zones.map((zone) => this.fillHolder(zone)) }),
    }
  }

  private fillHolder<Holder extends ContentControl | WordZone>(holder: Holder): Holder {
    const filled = (ids: readonly string[]) =>
      ids.flatMap((id, index) => [id, ...(index < ids.length - 1 ? (this.followers.get(id) ?? []) : [])])
    return {
      ...holder,
      ...(holder.blockIds && { blockIds: filled(holder.blockIds) }),
      ...('rootBlockIds' in holder && holder.rootBlockIds && { rootBlockIds: filled(holder.rootBlockIds) }),
    }
  }
}
