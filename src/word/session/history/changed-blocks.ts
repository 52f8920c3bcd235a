import { shortestEditScript } from '@/text/differences'
import { stableStringify, type WordDocument } from '@/word/model'

/** Labels of list items follow from the items before them. */
export const contentOf = (part: object): string =>
  stableStringify(part, (_, key, value) => (key === 'numbering' ? undefined : value))

/** Blocks of the body that a change made, removed, moved or gave other content. */
export function changedBlocks(before: WordDocument, after: WordDocument): readonly string[] {
  const old = new Map(before.blocks.map((block) => [block.id, block]))
  const moved = movedBlocks(before, after)
  const changed: string[] = []
  for (const block of after.blocks) {
    const known = old.get(block.id)
    old.delete(block.id)
    const isSame = known === block || (known && contentOf(known) === contentOf(block))
    if (!isSame || moved.has(block.id)) changed.push(block.id)
  }
  return [...changed, ...old.keys()]
}

/** As few blocks as explain why those of both documents stand in another order. */
function movedBlocks(before: WordDocument, after: WordDocument): ReadonlySet<string> {
  const places = new Map(before.blocks.map(({ id }, index) => [id, index]))
  const common = after.blocks.flatMap(({ id }) => (places.has(id) ? id : []))
  const isInOrder = common.every((id, index) => index === 0 || places.get(common[index - 1]!)! < places.get(id)!)
  if (isInOrder) return new Set()
  const original = common.toSorted((one, other) => places.get(one)! - places.get(other)!)
  const steps = shortestEditScript(original, common)
  return new Set(steps.flatMap(({ kind, text }) => (kind === 'insert' ? text : [])))
}
