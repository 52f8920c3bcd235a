import type { WordBlock } from '@/word/model'

/** Blocks as a focused review shows them: those near the changes one by one, the others folded together. */
export interface FoldedGroup {
  readonly id: string
  readonly blocks: readonly WordBlock[]
  /** Theirs and those of all blocks in their tables. */
  readonly blockIds: readonly string[]
  /** Holds one of the blocks that the review is about. */
  readonly focused: boolean
  readonly collapsed: boolean
  readonly paragraphCount: number
}

interface Content {
  readonly ids: readonly string[]
  readonly paragraphCount: number
}

function contentOf(block: WordBlock): Content {
  const inner =
    block.type === 'table'
      ? block.rows.flatMap(({ cells }) => cells.flatMap(({ blocks }) => blocks.map(contentOf)))
      : []
  return {
    ids: [block.id, ...inner.flatMap(({ ids }) => ids)],
    paragraphCount: inner.reduce((sum, { paragraphCount }) => sum + paragraphCount, block.type === 'paragraph' ? 1 : 0),
  }
}

/** `context` says how many blocks before and after a focused one stay to be seen. */
export function foldBlocksForFocus(
  blocks: readonly WordBlock[],
  focusedIds: ReadonlySet<string>,
  context = 1,
): FoldedGroup[] {
  const reach = Number.isFinite(context) ? Math.max(0, Math.trunc(context)) : 1
  const contents = blocks.map(contentOf)
  const focused = contents.map(({ ids }) => ids.some((id) => focusedIds.has(id)))
  const groups: FoldedGroup[] = []
  for (const [index, block] of blocks.entries()) {
    const { ids, paragraphCount } = contents[index]!
    const isNear = focused.slice(Math.max(0, index - reach), index + reach + 1).includes(true)
    const last = groups.at(-1)
    if (!isNear && last?.collapsed) {
      groups[groups.length - 1] = {
        ...last,
        id: `fold:${last.blocks[0]!.id}:${block.id}`,
        blocks: [...last.blocks, block],
        blockIds: [...last.blockIds, ...ids],
        paragraphCount: last.paragraphCount + paragraphCount,
      }
    } else {
      const id = isNear ? block.id : `fold:${block.id}:${block.id}`
      groups.push({ id, blocks: [block], blockIds: ids, focused: focused[index]!, collapsed: !isNear, paragraphCount })
    }
  }
  return groups
}
