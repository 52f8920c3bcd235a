import type { WordBlock } from '@/word/model'
import type { ModelChange } from '@/word/session/model'
import { type BlockList, blocksOf, type Snapshot } from './block-list'

/** How two versions of a body differ. Records that are the same object are the same. */
export interface BodyDifference {
  /** Blocks of the later version that are new or have changed, in order. */
  readonly blocks: readonly WordBlock[]
  /** Their earlier versions, and the blocks that are gone. */
  readonly before: readonly WordBlock[]
  /** Whether blocks came, went or changed places. */
  readonly hasNewOrder: boolean
  /** All between the first and the last difference, before and after, with blocks that only changed places. */
  readonly span: readonly [before: readonly WordBlock[], after: readonly WordBlock[]]
}

const NOTHING: BodyDifference = { blocks: [], before: [], hasNewOrder: false, span: [[], []] }

export function compareBodies(a: BlockList, b: BlockList): BodyDifference {
  if (a === b) return NOTHING
  // Chunks that both share are passed over whole.
  const shorterList = Math.min(a.chunks.length, b.chunks.length)
  let head = 0
  while (head < shorterList && a.chunks[head] === b.chunks[head]) head++
  let tail = 0
  while (tail < shorterList - head && a.chunks.at(-1 - tail) === b.chunks.at(-1 - tail)) tail++
  const before = blocksOf(a.chunks.slice(head, a.chunks.length - tail))
  const after = blocksOf(b.chunks.slice(head, b.chunks.length - tail))
  let start = 0
  const shorter = Math.min(before.length, after.length)
  while (start < shorter && before[start] === after[start]) start++
  let endBefore = before.length
  let endAfter = after.length
  while (endBefore > start && endAfter > start && before[endBefore - 1] === after[endAfter - 1]) {
    endBefore--
    endAfter--
  }
  if (start === endBefore && start === endAfter) return NOTHING
  const old = before.slice(start, endBefore)
  const next = after.slice(start, endAfter)
  const hasNewOrder = old.length !== next.length || old.some((block, index) => block.id !== next[index]!.id)
  if (!hasNewOrder) {
    const changed = next.map((block, index) => block !== old[index])
    return {
      blocks: next.filter((_, index) => changed[index]),
      before: old.filter((_, index) => changed[index]),
      hasNewOrder,
      span: [old, next],
    }
  }
  const [known, kept] = [new Set(old), new Set(next)]
  return {
    blocks: next.filter((block) => !known.has(block)),
    before: old.filter((block) => !kept.has(block)),
    hasNewOrder,
    span: [old, next],
  }
}

/** What a caller who holds the earlier state needs to have the later one. */
export function modelChange(
  before: Snapshot,
  after: Snapshot,
  body = compareBodies(before.blocks, after.blocks),
): ModelChange {
  const [old, next] = [before.units, after.units]
  const metadata: Record<string, unknown> = {}
  let hasMetadata = false
  for (const key of Object.keys(next) as (keyof typeof next)[]) {
    if (old[key] === next[key]) continue
    metadata[key] = next[key]
    hasMetadata = true
  }
  // Members can be laid over others, but not taken away.
  if (Object.keys(old).some((key) => !(key in next))) return { model: after.document }
  return {
    ...(body.blocks.length > 0 && { blocks: body.blocks }),
    ...(body.hasNewOrder && { blockOrder: after.blocks.flat.map((block) => block.id) }),
    ...(hasMetadata && { metadata }),
  }
}
