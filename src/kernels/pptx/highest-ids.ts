/*
 * Finds the highest numbers taken by slides, shapes and comments, so that new ones can go on from
 * there.
 */
import type { PptxDocument } from '@/presentation/model'
import { highestShapeNumber } from './edit/deck-edit'

export interface HighestIds {
  readonly slideId: number
  readonly shapeId: number
  readonly commentId: number
}

/**
 * Missing text, or text with anything but digits, counts as 0.
 */
const number = (text: string | undefined) => (text !== undefined && /^\d+$/.test(text) ? Number(text) : 0)

/** The highest number in use for slides, shapes and comments, in any of the decks. */
export function highestIds(...decks: readonly PptxDocument[]): HighestIds {
  const slides = decks.flatMap((deck) => deck.slides)
  const comments = slides.flatMap((slide) => slide.comments ?? [])
  // The floors hold for empty decks too: 255, because slide ids begin at 256. A comment counts by
  // its index or the digits after the last colon of its id, whichever is higher.
  return {
    slideId: Math.max(255, ...slides.map(({ id, sourceId }) => Math.max(number(id), number(sourceId)))),
    shapeId: Math.max(1, ...slides.map(highestShapeNumber)),
    commentId: Math.max(0, ...comments.map(({ id, index = 0 }) => Math.max(index, number(/:(\d+)$/.exec(id)?.[1])))),
  }
}
