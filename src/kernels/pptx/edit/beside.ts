/*
 * Swaps the order of two steps, so that typing which came first can be taken back while a later
 * application step stays. When they touch different things the steps trade places as they are.
 * Otherwise the decks before and between them are rebuilt from the inverses, each record the
 * typing changed is merged three ways, and both steps are written anew from the differences.
 * Changes that can't be merged end in a `Collision`, which `exchanged` turns into nothing.
 */
import { isEqual } from '@/schema'
import { lettersBeside, type StyledLetter, styledLetterKeys } from '@/text/differences'
import type { PptxDocument, PptxOperation, PptxParagraph, PptxRun, PptxTransaction } from '@/presentation/model'
import { areApart } from './apart'
import { applyOperations, patchBetween } from './operations'
import { joinedRuns } from './text'

/*
 * An application may write in the very text that a person is typing in. Whoever takes the typing back first then keeps
 * what the application wrote.
 */

/** In the style of its run; a paragraph's end has that of the paragraph. */
type Letter = StyledLetter<PptxRun | PptxParagraph>

const lettersOf = (paragraphs: readonly PptxParagraph[]): readonly Letter[] =>
  paragraphs.flatMap((paragraph) => [
    ...paragraph.runs.flatMap((run) => {
      // The text is emptied so that letters of one run share a style that says nothing of their
      // words.
      const style = { ...run, text: '' }
      // A formula or field stays whole as one letter. Other text is split by code points, so a
      // surrogate pair isn't torn apart.
      return (run.math || run.fieldType ? [run.text] : [...run.text]).map((text) => ({ text, style }))
    }),
    { text: '', style: { ...paragraph, runs: [] } },
  ])

function paragraphsOf(letters: readonly Letter[], last: PptxParagraph | undefined): readonly PptxParagraph[] {
  const paragraphs: PptxParagraph[] = []
  let runs: PptxRun[][] = []
  for (const { text, style } of letters) {
    // Only a paragraph's style has `runs`, so this letter closes the paragraph gathered so far.
    if ('runs' in style) {
      paragraphs.push({ ...style, runs: joinedRuns(...runs) })
      runs = []
    } else runs.push([{ ...style, text }])
  }
  // Letters left after the last paragraph end still need a paragraph, which takes its properties
  // from `last`.
  return runs.length > 0 ? [...paragraphs, { ...last, runs: joinedRuns(...runs) }] : paragraphs
}

/** Two people have changed the same. */
class Collision extends Error {}

const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
const isText = (value: unknown): value is readonly PptxParagraph[] =>
  Array.isArray(value) && value.every((one: unknown) => isRecord(one) && 'runs' in one)
const isList = (value: unknown): value is readonly unknown[] => Array.isArray(value)

/** The value `now` with what leads from `from` to `to`, when both came from `from`. */
function valueBeside(from: unknown, to: unknown, now: unknown): unknown {
  if (from === to || isEqual(from, to)) return now
  // With only one side changed there is nothing to merge: from 10 to 12 with `now` still 10 gives
  // 12.
  if (from === now || isEqual(from, now)) return to
  if (isText(from) && isText(to) && isText(now)) {
    const letters = lettersBeside(lettersOf(from), lettersOf(to), lettersOf(now), styledLetterKeys())
    // Without a merge of the letters control falls through to the collision, not to the merge of
    // lists by index.
    if (letters) return paragraphsOf(letters, now.at(-1))
  } else if (isList(from) && isList(to) && isList(now) && from.length === to.length && from.length === now.length) {
    // Items are matched by place, which holds only while all three lists are equally long.
    return now.map((one, index) => valueBeside(from[index], to[index], one))
  } else if (isRecord(from) && isRecord(to) && isRecord(now)) {
    const names = new Set([from, to, now].flatMap((one) => Object.keys(one)))
    const fields = [...names].map((name) => [name, valueBeside(from[name], to[name], now[name])] as const)
    // A field that the merge leaves undefined is dropped, so a removal on one side takes effect.
    return Object.fromEntries(fields.filter(([, value]) => value !== undefined))
  }
  throw new Collision()
}

type Update = Extract<PptxOperation, { readonly type: 'updateElement' | 'resizeElement' | 'updateSlide' }>

const isUpdate = (operation: PptxOperation): operation is Update =>
  ['updateElement', 'resizeElement'].includes(operation.type) ||
  (operation.type === 'updateSlide' && !('elements' in operation.patch))

const keyOf = (update: Update) => ('elementId' in update ? `${update.slideId} ${update.elementId}` : update.slideId)

/** The element, or the slide without its elements. */
function recordOf(deck: PptxDocument, update: Update): object {
  // Both are there in all three decks: a later step that removes the slide or element fails the
  // second `areApart` test before this is called.
  const { elements, ...slide } = deck.slides.find(({ id }) => id === update.slideId)!
  return 'elementId' in update ? elements.find(({ id }) => id === update.elementId)! : slide
}

function updateTo(update: Update, from: object, to: object): readonly PptxOperation[] {
  const patch = patchBetween(from, to)
  if (!patch) return []
  const { slideId } = update
  return 'elementId' in update
    ? [{ type: 'updateElement', slideId, elementId: update.elementId, patch }]
    : [{ type: 'updateSlide', slideId, patch }]
}

interface Step {
  readonly transaction: PptxTransaction
  readonly inverse: PptxTransaction
}

/**
 * What a person typed and an application's later step, which led to `deck`, in the other order. Nothing when the later
 * one rests on the typing.
 */
export function exchanged<One extends Step>(
  typed: One,
  later: One,
  deck: PptxDocument,
): readonly [first: One, second: One] | undefined {
  if (areApart(typed.transaction, later.transaction)) return [later, typed]
  // Several operations on one record become a single entry. Only its ids matter, since patches are
  // computed from the decks.
  const own = new Map(typed.transaction.operations.filter(isUpdate).map((one) => [keyOf(one), one]))
  const others = later.transaction.operations.filter((one) => !isUpdate(one) || !own.has(keyOf(one)))
  if (!areApart(typed.transaction, { ...later.transaction, operations: others })) return undefined
  // Undoing starts from the newest state: first the later step, then the typing.
  const between = applyOperations(deck, later.inverse.operations).deck
  const start = applyOperations(between, typed.inverse.operations).deck
  const [first, second]: [PptxOperation[], PptxOperation[]] = [[...others], []]
  try {
    for (const update of own.values()) {
      const [old, from, now] = [start, between, deck].map((one) => recordOf(one, update)) as [object, object, object]
      // Merges the way back from the typing into the deck as it is now, which gives the record
      // with the later step alone.
      const next = valueBeside(from, old, now) as object
      first.push(...updateTo(update, old, next))
      second.push(...updateTo(update, next, now))
    }
  } catch (error) {
    if (error instanceof Collision) return undefined
    throw error
  }
  const remade = (step: One, before: PptxDocument, operations: readonly PptxOperation[]) => {
    const applied = applyOperations(before, operations)
    const { transaction, inverse } = step
    return {
      deck: applied.deck,
      step: {
        ...step,
        transaction: { ...transaction, operations },
        inverse: { ...inverse, operations: applied.inverse },
      },
    }
  }
  // The typing must be applied to the deck that the later step leaves, because its patches start
  // from there. Both inverses are made afresh in the same pass.
  const below = remade(later, start, first)
  return [below.step, remade(typed, below.deck, second).step]
}
