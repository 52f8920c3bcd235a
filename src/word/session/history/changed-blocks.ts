import { stableStringify, type WordDocument } from '@/word/model'

/** Labels of list items follow from the items before them. */
export const contentOf = (part: object): string =>
  stableStringify(part, (_, key, value) => (key === 'numbering' ? undefined : value))

/** Blocks of the body that a change made, removed or gave other content. */
export function changedBlocks(before: WordDocument, after: WordDocument): readonly string[] {
  const old = new Map(before.blocks.map((block) => [block.id, block]))
  const changed: string[] = []
  for (const block of after.blocks) {
    const known = old.get(block.id)
    old.delete(block.id)
    if (known !== block && (!known || contentOf(known) !== contentOf(block))) changed.push(block.id)
  }
  return [...changed, ...old.keys()]
}
