import { documentUnits, stableStringify, type WordBlock, type WordDocument } from '@/word/model'

type Item = { readonly id?: string }

const isList = (value: unknown): value is readonly Item[] => Array.isArray(value)

function adopt(read: unknown, known: unknown): unknown {
  if (stableStringify(read) === stableStringify(known)) return known
  if (!isList(read) || !isList(known)) return read
  const byId = new Map(known.map((item) => [item.id, item]))
  return read.map((item) => {
    const namesake = item.id === undefined ? undefined : byId.get(item.id)
    return namesake && stableStringify(item) === stableStringify(namesake) ? namesake : item
  })
}

/**
 * A document that was read once more, with the records that the current one still has: what is the same object has not
 * changed, and is written as it was.
 */
export function withKnownRecords(
  read: WordDocument,
  current: WordDocument,
  isSameBlock: (block: WordBlock | undefined, before: WordBlock) => boolean,
): WordDocument {
  const units = Object.fromEntries(
    documentUnits.filter((key) => read[key] !== undefined).map((key) => [key, adopt(read[key], current[key])]),
  )
  const byId = new Map(current.blocks.map((block) => [block.id, block]))
  const blocks = read.blocks.map((block) => {
    const namesake = byId.get(block.id)
    return isSameBlock(namesake, block) ? namesake! : block
  })
  const isWhole = blocks.length === current.blocks.length && blocks.every((block, i) => block === current.blocks[i])
  return { ...read, ...units, blocks: isWhole ? current.blocks : blocks }
}
