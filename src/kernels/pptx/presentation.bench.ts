import type { EditorAction } from '@/presentation/model'
import type { Benchmarks } from '../../../tools/bench/benchmark'
import { Deck } from './kernel.fixture'
import { openPresentation } from './open-package'

const COUNT = 300

/** A deck as people make them: a title, a list, a picture of shapes and a table on every slide. */
function largeDeck(): Uint8Array<ArrayBuffer> {
  const deck = Deck.create().saved()
  const [, layout] = deck.model.layouts!
  const slides = Array.from({ length: COUNT }, (_, index) => String(1000 + index))
  deck.run(...slides.map((id): EditorAction => ({ type: 'createSlide', id, layoutId: layout!.id })))
  const text = 'What we have learned from the pilot, and what follows from it for the next steps of the programme'
  deck.run(
    ...slides.flatMap((slideId, index): EditorAction[] => [
      { type: 'fillPlaceholder', slideId, phType: 'title', text: `Chapter ${index}` },
      { type: 'fillPlaceholder', slideId, idx: 1, text: Array<string>(6).fill(text).join('\n') },
      ...Array.from({ length: 10 }, (__, at): EditorAction => ({
        type: 'addShape',
        slideId,
        shapeType: 'roundRect',
        text: `Step ${at}`,
        x: at * 90,
        y: 420,
        width: 80,
        height: 40,
      })),
      { type: 'addTable', slideId, values: Array.from({ length: 5 }, () => ['One', 'Two', 'Three', 'Four']) },
    ]),
  )
  return deck.kernel.save() as Uint8Array<ArrayBuffer>
}

function typing(): () => void {
  const deck = Deck.open(largeDeck())
  const slide = deck.model.slides[COUNT / 2]!
  const { id: elementId } = slide.elements.find(({ type }) => type === 'text')!
  return () => {
    deck.run({ type: 'insertText', slideId: slide.id, elementId, paragraphIndex: 0, offset: 3, text: 'a' })
  }
}

export const benchmarks: Benchmarks = {
  'open 300 slides': () => {
    const bytes = largeDeck()
    let count = 0
    // Asked for something else each time, or the last reading would be used again.
    return () => openPresentation(bytes, undefined, { anchorAttributes: [String(++count)] })
  },
  'type a letter into 300 slides': typing,
  'save 300 slides after a letter': () => {
    const deck = Deck.open(largeDeck())
    const { id: slideId, elements } = deck.model.slides[COUNT / 2]!
    const elementId = elements.find(({ type }) => type === 'text')!.id
    return () => {
      deck.run({ type: 'insertText', slideId, elementId, paragraphIndex: 0, offset: 3, text: 'a' })
      deck.kernel.save()
    }
  },
}
