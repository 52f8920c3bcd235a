/*
 * Measures opening, editing and saving a generated presentation of 300 slides. Two entries open
 * the deck beforehand and return only the work to repeat, so parsing isn't counted in each
 * repetition.
 */
import type { Benchmarks } from '../../../tools/bench/benchmark'
import { Deck } from './kernel.fixture'
import { largeDeck } from './large-deck.fixture'
import { openPresentation } from './open-package'

/**
 * Must be even: COUNT / 2 serves as an index, and 300 gives slide 150 while an odd count would
 * give a fraction and no slide.
 */
const COUNT = 300

function typing(): () => void {
  const deck = Deck.open(largeDeck(COUNT))
  const slide = deck.model.slides[COUNT / 2]!
  const { id: elementId } = slide.elements.find(({ type }) => type === 'text')!
  return () => {
    deck.run({ type: 'insertText', slideId: slide.id, elementId, paragraphIndex: 0, offset: 3, text: 'a' })
  }
}

export const benchmarks: Benchmarks = {
  'open 300 slides': () => {
    const bytes = largeDeck(COUNT)
    let count = 0
    // Asked for something else each time, or the last reading would be used again.
    return () => openPresentation(bytes, undefined, { anchorAttributes: [String(++count)] })
  },
  'type a letter into 300 slides': typing,
  'save 300 slides after a letter': () => {
    const deck = Deck.open(largeDeck(COUNT))
    const { id: slideId, elements } = deck.model.slides[COUNT / 2]!
    const elementId = elements.find(({ type }) => type === 'text')!.id
    return () => {
      // Part of the repeated work, so that each save follows a fresh change.
      deck.run({ type: 'insertText', slideId, elementId, paragraphIndex: 0, offset: 3, text: 'a' })
      deck.kernel.save()
    }
  },
}
