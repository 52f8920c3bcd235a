import { KernelFailure } from '@/kernels/frame'
import {
  isInheritedProjection,
  type PptxDocument,
  type PptxElement,
  type PptxLockName,
  type PptxOperation,
  type PptxSlide,
} from '@/presentation/model'
import { applyOperation, newFields, noElement, noSlide, patchBetween } from './operations'
import type { TonesOf } from './words-ground'
import { inTimelineOrder, withMovedParagraphs } from './timeline'

export interface ActionFacts {
  readonly actorId?: string
  /** Milliseconds; planning reads no clock. */
  readonly timestamp?: number
  /** What the application has measured for this action. */
  readonly measurement?: unknown
}

const trailingNumber = (id: string): number => {
  const digits = /(\d+)$/.exec(id)?.[1]
  const number = digits === undefined ? 0 : Number(digits)
  // Shape numbers end at 2³¹ − 1, and ours for doubled shapes stand above a thousand million.
  return number < 1_000_000_000 ? number : 0
}

/** The highest shape number on a slide, groups included. */
export function highestShapeNumber(slide: PptxSlide): number {
  let highest = 1
  for (const element of slide.elements) {
    if (isInheritedProjection(element)) continue
    highest = Math.max(highest, trailingNumber(element.id), Number(element.sourceElementId ?? 0) || 0)
    const group = element.tags?.editorGroupId
    if (group !== undefined) highest = Math.max(highest, trailingNumber(group))
    for (const id of element.groupPath ?? []) highest = Math.max(highest, Number(id) || 0)
  }
  return highest
}

/** A deck while one action is planned: each change is noted as an operation and seen by the next. */
export class DeckEdit {
  readonly operations: PptxOperation[] = []

  constructor(
    public deck: PptxDocument,
    readonly facts: ActionFacts = {},
    /** The text of a part of the opened package. */
    readonly loadPart?: (path: string) => string | undefined,
    readonly tonesOf?: TonesOf,
  ) {}

  run(operation: PptxOperation): void {
    const { deck } = applyOperation(this.deck, operation)
    if (deck === this.deck) return
    this.deck = deck
    this.operations.push(operation)
  }

  slide(slideId: string): PptxSlide {
    const slide = this.deck.slides.find(({ id }) => id === slideId)
    if (!slide) throw noSlide(slideId)
    if (slide.loadError) {
      throw new KernelFailure('InvalidAction', `The slide "${slideId}" is read-only because it is damaged.`)
    }
    return slide
  }

  element(slideId: string, elementId: string): PptxElement {
    const element = this.slide(slideId).elements.find(({ id }) => id === elementId)
    if (!element) throw noElement(slideId, elementId)
    if (isInheritedProjection(element)) {
      throw new KernelFailure(
        'InvalidAction',
        `The element "${elementId}" is read-only on the slide because it belongs to the layout.`,
      )
    }
    return element
  }

  elements(slideId: string, elementIds: readonly string[]): PptxElement[] {
    return [...new Set(elementIds)].map((id) => this.element(slideId, id))
  }

  /** Notes what differs. */
  updateElement(slideId: string, element: PptxElement, next: PptxElement): void {
    const patch = patchBetween(element, next)
    if (!patch) return
    this.run({ type: 'updateElement', slideId, elementId: element.id, patch })
    if (element.type !== 'text' || next.type !== 'text' || element.paragraphs.length === next.paragraphs.length) return
    const { animations } = this.slide(slideId)
    if (!animations?.some(({ targetParagraphs }) => targetParagraphs)) return
    const moved = withMovedParagraphs(animations, element.id, element.paragraphs, next.paragraphs)
    this.updateSlide(slideId, { animations: moved.length > 0 ? inTimelineOrder(moved) : null })
  }

  updateElements(slideId: string, elementIds: readonly string[], change: (element: PptxElement) => PptxElement): void {
    for (const element of this.elements(slideId, elementIds)) this.updateElement(slideId, element, change(element))
  }

  updateSlide(slideId: string, patch: { readonly [Field in keyof PptxSlide]?: PptxSlide[Field] | null }): void {
    const changed = newFields(this.slide(slideId), patch)
    if (changed) this.run({ type: 'updateSlide', slideId, patch: changed })
  }

  updateDeck(patch: { readonly [Field in keyof PptxDocument]?: PptxDocument[Field] | null }): void {
    const changed = newFields(this.deck, patch)
    if (changed) this.run({ type: 'updatePresentation', patch: changed })
  }

  /** The id for a new element: the given one as it is, else the next number of the slide. */
  newElementId(slideId: string, given?: string): string {
    return given ?? `${slideId}.${highestShapeNumber(this.slide(slideId)) + 1}`
  }

  newSlideId(given?: string): string {
    if (given !== undefined) return given
    const numbers = this.deck.slides.map(({ id }) => (/^\d+$/.test(id) ? Number(id) : 0))
    return String(Math.max(255, ...numbers) + 1)
  }

  /** Refuses the action when a lock forbids it. */
  checkLocks(elements: readonly PptxElement[], ...locks: readonly PptxLockName[]): void {
    const locked = elements.filter((element) => locks.some((lock) => element.locks?.[lock]))
    if (locked.length === 0) return
    const names = locked.map(({ name, id }) => `"${name ?? id}"`).join(', ')
    throw new KernelFailure('InvalidAction', `${names} can't be changed this way because of a lock. Remove it first.`)
  }
}

/** Hands out the ids that an action brought, in the order in which things are made. */
export class GivenIds {
  private next = 0

  constructor(private readonly ids: readonly string[] = []) {}

  take(): string | undefined {
    return this.ids[this.next++]
  }
}

/** The number that a new shape's name ends with. */
export const shapeNumberOf = (id: string): number => Number(/(\d+)$/.exec(id)?.[1] ?? 0)
