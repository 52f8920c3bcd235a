/*
 * Builds a presentation with many crowded slides by running editor actions on a freshly saved
 * deck, and gives its bytes. A first run creates all the slides, a second fills them, and the
 * kernel then saves the result.
 */
import type { EditorAction } from '@/presentation/model'
import { Deck } from './kernel.fixture'

/** A deck as people make them: a title, a list, a picture of shapes and a table on every slide. */
export function largeDeck(count = 300): Uint8Array<ArrayBuffer> {
  const deck = Deck.create().saved()
  const [, layout] = deck.model.layouts!
  // The ids are fixed beforehand, from "1000" for the first slide to "1299" with the default
  // count, because the second run has to name slides that the first creates.
  const slides = Array.from({ length: count }, (_, index) => String(1000 + index))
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
