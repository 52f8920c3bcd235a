/*
 * Applies operations to a deck without changing it: each step gives a new deck and the operation
 * that takes it back. Records are changed by patches in which `null` removes a field, and the
 * inverse is read from the record as it was before the patch. Whatever a step doesn't touch keeps
 * its identity, so callers can compare by reference. `applyOperations` feeds each deck into the
 * next step and gathers the inverses in the order in which they have to run.
 */
import { isEqual } from '@/schema'
import { KernelFailure } from '@/kernels/frame'
import type { PptxDocument, PptxElement, PptxOperation, PptxSlide } from '@/presentation/model'

type Fields = Readonly<Record<string, unknown>>

/** The record with the patch in it; `null` removes a field. The same record when nothing changes. */
export function patched<T extends object>(record: T, patch: Fields): T {
  // Stays undefined until a field really differs, so that a patch without effect returns the very
  // same object.
  let next: Record<string, unknown> | undefined
  for (const [field, value] of Object.entries(patch)) {
    const isRemoved = value === null || value === undefined
    const old = (record as Fields)[field]
    // Values are compared by identity: an equal but newly made array counts as a change. A field
    // that is present but undefined is still deleted.
    if (isRemoved ? !(field in record) : old === value) continue
    next ??= { ...(record as Fields) }
    if (isRemoved) delete next[field]
    else next[field] = value
  }
  return (next as T | undefined) ?? record
}

/** The patch that undoes another one on this record. */
export const inversePatch = (record: object, patch: Fields): Fields =>
  Object.fromEntries(Object.keys(patch).map((field) => [field, (record as Fields)[field] ?? null]))

/** The fields of a patch that say something new. */
export function newFields<Patch extends object>(record: object, patch: Patch): Patch | undefined {
  // A missing field and `null` count as the same, so removing what isn't there says nothing new.
  const fields = Object.entries(patch).filter(
    ([name, value]) => !isEqual((record as Fields)[name] ?? null, value ?? null),
  )
  return fields.length > 0 ? (Object.fromEntries(fields) as Patch) : undefined
}

/** What turns one record into the other, field by field; nothing when they are the same. */
export function patchBetween(before: object, after: object): Fields | undefined {
  const [old, next] = [before as Fields, after as Fields]
  const patch: Record<string, unknown> = {}
  // From `{ x: 1, y: 2 }` to `{ x: 1, z: 3 }` this loop finds `z: 3`, and the next one adds `y:
  // null` for the field that is gone.
  for (const field of Object.keys(next)) if (!isEqual(next[field], old[field])) patch[field] = next[field] ?? null
  for (const field of Object.keys(old)) {
    if (old[field] !== undefined && next[field] === undefined) patch[field] = null
  }
  return Object.keys(patch).length > 0 ? patch : undefined
}

const at = <T>(list: readonly T[], index: number, item: T): T[] => [...list.slice(0, index), item, ...list.slice(index)]

/**
 * No index means the end. With a length of 3, -1 becomes 0, 1.7 becomes 1 and 9 becomes 3.
 */
const clamped = (index: number | undefined, length: number) =>
  index === undefined ? length : Math.min(Math.max(0, Math.floor(index)), length)

export const noSlide = (slideId: string) =>
  new KernelFailure('NotFound', `There is no slide "${slideId}". Use the id of a slide of this presentation.`)
export const noElement = (slideId: string, elementId: string) =>
  new KernelFailure('NotFound', `The slide "${slideId}" has no element "${elementId}".`)

/**
 * The inverse fits the deck of the same step, not a later one.
 */
interface Step {
  readonly deck: PptxDocument
  readonly inverse: PptxOperation
}

function onSlide(deck: PptxDocument, slideId: string, change: (slide: PptxSlide) => PptxSlide): PptxDocument {
  const index = deck.slides.findIndex(({ id }) => id === slideId)
  if (index < 0) throw noSlide(slideId)
  const slide = deck.slides[index]!
  const next = change(slide)
  // A change that returns its slide untouched leaves the whole deck the same object.
  return next === slide ? deck : { ...deck, slides: deck.slides.with(index, next) }
}

function elementIndex(deck: PptxDocument, slideId: string, elementId: string) {
  const slide = deck.slides.find(({ id }) => id === slideId)
  if (!slide) throw noSlide(slideId)
  const index = slide.elements.findIndex(({ id }) => id === elementId)
  if (index < 0) throw noElement(slideId, elementId)
  return { slide, index, element: slide.elements[index]! }
}

/** The deck after one operation, and what takes it back. Everything that the operation leaves alone is shared. */
export function applyOperation(deck: PptxDocument, operation: PptxOperation): Step {
  switch (operation.type) {
    case 'insertSlide': {
      const { slide } = operation
      // Ids have to stay unique, as every lookup takes the first match and the inverse finds the
      // slide by its id alone.
      if (deck.slides.some(({ id }) => id === slide.id)) {
        throw new KernelFailure('InvalidAction', `There already is a slide "${slide.id}".`)
      }
      const index = clamped(operation.index, deck.slides.length)
      return {
        deck: { ...deck, slides: at(deck.slides, index, slide) },
        inverse: { type: 'removeSlide', slideId: slide.id },
      }
    }
    case 'removeSlide': {
      const { slideId } = operation
      const index = deck.slides.findIndex(({ id }) => id === slideId)
      if (index < 0) throw noSlide(slideId)
      // The inverse holds the whole slide and its old index, so it comes back complete and in the
      // same place.
      return {
        deck: { ...deck, slides: deck.slides.toSpliced(index, 1) },
        inverse: { type: 'insertSlide', slideId, slide: deck.slides[index]!, index },
      }
    }
    case 'moveSlide': {
      const { slideId } = operation
      const index = deck.slides.findIndex(({ id }) => id === slideId)
      if (index < 0) throw noSlide(slideId)
      // The index counts among the slides without the moved one. In A, B, C, moving A to 2 gives
      // B, C, A, and the inverse puts it back at 0.
      const others = deck.slides.toSpliced(index, 1)
      const next = clamped(operation.index, others.length)
      return {
        deck: next === index ? deck : { ...deck, slides: at(others, next, deck.slides[index]!) },
        inverse: { type: 'moveSlide', slideId, index },
      }
    }
    case 'updateSlide': {
      const { slideId, patch } = operation
      let inverse: Fields = {}
      const next = onSlide(deck, slideId, (slide) => {
        // Must be read from the slide before the patch. Fields that it lacks become `null`, so
        // that undoing removes them again.
        inverse = inversePatch(slide, patch)
        return patched(slide, patch)
      })
      return { deck: next, inverse: { type: 'updateSlide', slideId, patch: inverse } }
    }
    case 'addElement': {
      const { slideId, element } = operation
      const next = onSlide(deck, slideId, (slide) => {
        if (slide.elements.some(({ id }) => id === element.id)) {
          throw new KernelFailure('InvalidAction', `The slide "${slideId}" already has an element "${element.id}".`)
        }
        const index = clamped(operation.index, slide.elements.length)
        return { ...slide, elements: at(slide.elements, index, element) }
      })
      return { deck: next, inverse: { type: 'removeElement', slideId, elementId: element.id } }
    }
    case 'updateElement':
    case 'resizeElement': {
      const { slideId, elementId } = operation
      // A resize is a patch of the height alone, which is why both operations share
      // `updateElement` as their inverse.
      const patch: Fields = operation.type === 'resizeElement' ? { height: operation.height } : operation.patch
      const { index, element } = elementIndex(deck, slideId, elementId)
      const next: PptxElement = patched(element, patch)
      return {
        deck:
          next === element
            ? deck
            : onSlide(deck, slideId, (slide) => ({ ...slide, elements: slide.elements.with(index, next) })),
        inverse: { type: 'updateElement', slideId, elementId, patch: inversePatch(element, patch) },
      }
    }
    case 'removeElement': {
      const { slideId, elementId } = operation
      const { index, element } = elementIndex(deck, slideId, elementId)
      return {
        deck: onSlide(deck, slideId, (slide) => ({ ...slide, elements: slide.elements.toSpliced(index, 1) })),
        inverse: { type: 'addElement', slideId, element, index },
      }
    }
    case 'moveElement': {
      const { slideId, elementId } = operation
      const { slide, index, element } = elementIndex(deck, slideId, elementId)
      const others = slide.elements.toSpliced(index, 1)
      // As with slides, the index counts among the other elements; none given means the end of the
      // list.
      const next = clamped(operation.index, others.length)
      return {
        deck:
          next === index ? deck : onSlide(deck, slideId, (one) => ({ ...one, elements: at(others, next, element) })),
        inverse: { type: 'moveElement', slideId, elementId, index },
      }
    }
    case 'updatePresentation': {
      const { patch, collection, id } = operation
      // With a collection and an id the patch goes to that layout or master, otherwise to the
      // fields of the deck itself.
      if (collection && id !== undefined) {
        const parts: readonly object[] = deck[collection] ?? []
        const index = parts.findIndex((part) => (part as { id: string }).id === id)
        if (index < 0) throw new KernelFailure('NotFound', `There is no layout or master "${id}".`)
        const part = parts[index]!
        return {
          deck: { ...deck, [collection]: parts.with(index, patched(part, patch)) },
          inverse: { type: 'updatePresentation', collection, id, patch: inversePatch(part, patch) },
        }
      }
      return {
        deck: patched(deck, patch),
        inverse: { type: 'updatePresentation', patch: inversePatch(deck, patch) },
      }
    }
    default:
      throw new KernelFailure(
        'InvalidRequest',
        `Unknown operation: ${(operation as { readonly type?: unknown }).type}.`,
      )
  }
}

/** All operations of a transaction. With `isLenient`, those whose target is gone are left out. */
export function applyOperations(
  deck: PptxDocument,
  operations: readonly PptxOperation[],
  isLenient = false,
): { readonly deck: PptxDocument; readonly inverse: readonly PptxOperation[] } {
  let next = deck
  const inverse: PptxOperation[] = []
  for (const operation of operations) {
    try {
      const step = applyOperation(next, operation)
      next = step.deck
      // Put in front, since the last step has to be undone first: after a slide is inserted and an
      // element added to it, the element goes before the slide.
      inverse.unshift(step.inverse)
    } catch (error) {
      // Lenient runs skip an operation on any `KernelFailure`, a duplicate id included; other
      // errors still end the run. A failed step has changed neither `next` nor `inverse`.
      if (!isLenient || !(error instanceof KernelFailure)) throw error
    }
  }
  return { deck: next, inverse }
}
