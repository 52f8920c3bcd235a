import { mapParagraphs, type NumberingDefinition, paragraphsOf, stableStringify, type WordDocument } from '@/word/model'

/*
 * Lists that several people begin at the same time have the same number at first, and all but one get another. The steps
 * that were made before still call them by the old one.
 */

type Names = ReadonlyMap<string, NumberingDefinition>

const listsOf = ({ numberingDefinitions }: WordDocument): Names =>
  new Map(numberingDefinitions.map((list) => [list.id, list]))

const lookOf = (list: NumberingDefinition | undefined) => stableStringify({ ...list, id: '', abstractId: '' })

/** What lists of a document are called elsewhere, as far as all of their paragraphs there say the same. */
function newNames(document: WordDocument, current: WordDocument): Names {
  const [old, now] = [listsOf(document), listsOf(current)]
  const places = new Map(paragraphsOf(current).map(({ id, listId }) => [id, listId]))
  const names = new Map<string, string | undefined>()
  for (const { id, listId } of paragraphsOf(document)) {
    const present = places.get(id)
    if (listId === undefined || present === undefined) continue
    names.set(listId, !names.has(listId) || names.get(listId) === present ? present : undefined)
  }
  return new Map(
    [...names].flatMap(([id, name]) => {
      const list = name !== undefined && name !== id && now.get(name)
      return list && lookOf(old.get(id)) === lookOf(list) ? [[id, list]] : []
    }),
  )
}

/** For lists that a step brings back while others have taken their numbers. */
function freeNames(target: WordDocument, opposite: WordDocument, current: WordDocument): Names {
  const [old, now] = [listsOf(opposite), listsOf(current)]
  const lists = [...target.numberingDefinitions, ...current.numberingDefinitions]
  const highest = (numbers: readonly (string | undefined)[]) => Math.max(...numbers.map((one) => Number(one) || 0))
  let id = highest(lists.map((list) => list.id))
  let abstractId = highest(lists.map((list) => list.abstractId))
  return new Map(
    target.numberingDefinitions
      .filter((list) => !old.has(list.id) && now.has(list.id))
      .map((list) => [list.id, { ...list, id: String(++id), abstractId: String(++abstractId) }]),
  )
}

function renamed(document: WordDocument, names: Names): WordDocument {
  return {
    ...document,
    blocks: mapParagraphs(document.blocks, (paragraph) => {
      const list = names.get(paragraph.listId ?? '')
      return list ? { ...paragraph, listId: list.id } : paragraph
    }),
    numberingDefinitions: document.numberingDefinitions.map((list) => names.get(list.id) ?? list),
  }
}

/** The states between which a step goes, with the names that their lists have now. */
export function withPresentLists(
  target: WordDocument,
  opposite: WordDocument,
  current: WordDocument,
): readonly [target: WordDocument, opposite: WordDocument] {
  if (opposite.numberingDefinitions === current.numberingDefinitions) return [target, opposite]
  const names = newNames(opposite, current)
  const added = freeNames(target, opposite, current)
  return [
    names.size + added.size > 0 ? renamed(target, new Map([...names, ...added])) : target,
    names.size > 0 ? renamed(opposite, names) : opposite,
  ]
}
