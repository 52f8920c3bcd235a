import { type TextChange, wordChangesBetween } from '@/text/differences'
import { stableModelJson, type WordBlock, type WordDocument } from '@/word/model'
import { contentOf } from './changed-blocks'
import { joinedPieces, type NewId, type Piece, pieceKeys, piecesOf } from './text-of-both'

/*
 * A step that joined, parted, removed or brought back paragraphs, or whose paragraphs others have joined, parted or removed
 * since, can't be compared by paragraphs: their texts are taken as one, in which the end of a paragraph is a letter, too.
 */

/** The end of a paragraph with all that is said of it, or another block as a whole. */
interface BlockEnd {
  readonly end: WordBlock
}

type Sign = Piece | BlockEnd

const isEnd = (sign: Sign): sign is BlockEnd => 'end' in sign

const signsOf = (blocks: readonly WordBlock[]): readonly Sign[] =>
  blocks.flatMap((block): readonly Sign[] =>
    block.type === 'paragraph' ? [...piecesOf(block.children), { end: { ...block, children: [] } }] : [{ end: block }],
  )

/** Signs that no text has. */
const [FIRST_SIGN, LAST_SIGN] = [0xe000, 0xf8ff]

/** How many blocks at the beginning or end of these documents are the same in all of them. */
function sameBlocks(documents: readonly (readonly WordBlock[])[], most: number, isAtEnd: boolean): number {
  const at = (blocks: readonly WordBlock[], index: number) => blocks.at(isAtEnd ? -1 - index : index)!
  const [first, ...others] = documents as [readonly WordBlock[], ...(readonly WordBlock[])[]]
  let count = 0
  const isSame = (blocks: readonly WordBlock[]) => {
    const [one, other] = [at(first, count), at(blocks, count)]
    return one === other || (one.id === other.id && contentOf(one) === contentOf(other))
  }
  while (count < most && others.every(isSame)) count++
  return count
}

/** Where the letters of a text stand after changes, as far as they are still there. */
function placesAfter(length: number, changes: readonly TextChange[]): readonly (number | undefined)[] {
  const places: (number | undefined)[] = Array.from({ length }, (_, index) => index)
  for (const { start, end, text } of changes.toReversed()) {
    places.fill(undefined, start, end)
    for (let index = end; index < length; index++) {
      if (places[index] !== undefined) places[index]! += text.length - (end - start)
    }
  }
  return places
}

/**
 * The blocks of `current` with what a step did that led from `opposite` to `target`. Nothing when others have replaced
 * what the step had put in another's place, or have left nothing of all that it changed.
 */
export function textAfterStep(
  target: Pick<WordDocument, 'blocks'>,
  opposite: Pick<WordDocument, 'blocks'>,
  current: Pick<WordDocument, 'blocks'>,
  newId: NewId,
): readonly WordBlock[] | undefined {
  const documents = [target.blocks, opposite.blocks, current.blocks]
  const least = Math.min(...documents.map(({ length }) => length))
  // With the paragraph before them: the first of them may have been joined to it.
  const head = Math.max(0, sameBlocks(documents, least, false) - 1)
  const tail = sameBlocks(documents, least - head, true)
  const [to, from, now] = documents.map((blocks) => signsOf(blocks.slice(head, blocks.length - tail))) as [
    readonly Sign[],
    readonly Sign[],
    readonly Sign[],
  ]
  const lookOf = pieceKeys()
  const keyOf = (sign: Sign) => {
    if (!isEnd(sign)) return sign.letter ?? lookOf(sign)
    return sign.end.type === 'paragraph' ? '\n' : `\n${sign.end.id}`
  }
  const contentsOf = (sign: Sign) => (isEnd(sign) ? stableModelJson({ ...sign.end, id: '' }) : lookOf(sign))
  const isNamesake = (one: Sign, other: Sign) => isEnd(one) && isEnd(other) && one.end.id === other.end.id
  const codes = new Map<string, string>()
  const [next, old, present] = [to, from, now].map((signs) =>
    signs
      .map((sign) => {
        const key = keyOf(sign)
        const code = codes.get(key) ?? String.fromCharCode(FIRST_SIGN + codes.size)
        codes.set(key, code)
        return code
      })
      .join(''),
  ) as [string, string, string]
  if (codes.size > LAST_SIGN - FIRST_SIGN) return undefined
  const gaps = new Set([...codes].flatMap(([key, code]) => (/^\s/.test(key) ? [code] : [])))
  const changesTo = (text: string) => wordChangesBetween(old, text, (code) => gaps.has(code))

  const theirs = changesTo(present)
  const places = placesAfter(old.length, theirs)

  const removed = new Set<number>()
  /** Ends of paragraphs that go with their words. */
  const closing = new Set<number>()
  /** What the step brings, by the place before which it comes. */
  const brought = new Map<number, readonly Sign[]>()
  const looks = new Map<number, Sign>()
  let [since, shift] = [0, 0]
  const compareUntil = (end: number) => {
    for (; since < end; since++) {
      const at = places[since]
      const [then, before] = [to[since + shift]!, from[since]!]
      if (at === undefined) continue
      if (contentsOf(then) === contentsOf(before)) {
        // Paragraphs keep the names that others have given them.
        if (isNamesake(now[at]!, before) && !isNamesake(then, before)) looks.set(at, then)
        continue
      }
      if (contentsOf(now[at]!) !== contentsOf(before)) return false
      looks.set(at, then)
    }
    return true
  }
  for (const { start, end, text } of changesTo(next)) {
    if (!compareUntil(start)) return undefined
    const left = places.slice(start, end).filter((at) => at !== undefined)
    const isReplaced = theirs.some((one) => one.text && one.end > one.start && one.start < end && start < one.end)
    if (isReplaced || (text && left.length < end - start)) return undefined
    for (const at of left) {
      removed.add(at)
      if (end - start > 1 && isEnd(now[at]!)) closing.add(at)
    }
    if (text) {
      const before = places.slice(0, start).findLast((at) => at !== undefined)
      const at = before === undefined ? 0 : before + 1
      brought.set(at, [...(brought.get(at) ?? []), ...to.slice(start + shift, start + shift + text.length)])
    }
    shift += text.length - (end - start)
    since = end
  }
  if (!compareUntil(old.length) || removed.size + brought.size + looks.size === 0) return undefined

  const known = new Set(places)
  const signs: Sign[] = []
  let isOfOthers = false
  for (let at = 0; at <= now.length; at++) {
    const put = brought.get(at) ?? []
    signs.push(...put)
    if (put.length > 0) isOfOthers = false
    if (at === now.length) break
    const sign = looks.get(at) ?? now[at]!
    // What others have written in a paragraph that goes stays one.
    const isKept = !removed.has(at) || (closing.has(at) && isOfOthers)
    if (!isKept) continue
    isOfOthers = !isEnd(sign) && !known.has(at) && (isOfOthers || signs.length === 0 || isEnd(signs.at(-1)!))
    signs.push(sign)
  }
  const middle = blocksOf(signs, to, newId)
  return middle && [...current.blocks.slice(0, head), ...middle, ...current.blocks.slice(current.blocks.length - tail)]
}

/** Letters whose paragraph others have joined to the one before stand in that. Nothing where there is none. */
function blocksOf(signs: readonly Sign[], to: readonly Sign[], newId: NewId): readonly WordBlock[] | undefined {
  const used = new Set<string>()
  const namesOf = (list: readonly Sign[]) => list.flatMap((sign) => (isEnd(sign) ? sign.end.id : []))
  const taken = new Set(namesOf(signs))
  const free = namesOf(to).filter((id) => !taken.has(id))
  const last = signs.findLastIndex(isEnd)
  if (last < 0) return signs.length > 0 ? undefined : []
  const blocks: WordBlock[] = []
  let line: Piece[] = []
  for (const sign of [...signs.toSpliced(last, 1), signs[last]!]) {
    if (!isEnd(sign)) {
      line.push(sign)
      continue
    }
    const { end } = sign
    if (end.type !== 'paragraph' && line.length > 0) return undefined
    const id = used.has(end.id) ? (free.shift() ?? newId(end.id)) : end.id
    used.add(id)
    blocks.push(end.type === 'paragraph' ? { ...end, id, children: joinedPieces(line, newId, used) } : { ...end, id })
    line = []
  }
  return blocks
}
