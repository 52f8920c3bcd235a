import { expect, test } from 'vitest'
import { paragraphText } from '@/presentation/model'
import { Deck } from './kernel.fixture'
import { dice, randomAction } from './random-action.fixture'

const summary = (deck: Deck) =>
  deck.model.slides.map(({ elements, animations = [] }) => [
    elements.map((element) => [
      element.type,
      Math.round(element.x),
      Math.round(element.y),
      Math.round(element.width),
      element.type === 'text' && element.paragraphs.map(paragraphText),
      element.type === 'table' &&
        element.rows.map(({ cells }) => cells.map((cell) => [cell.merged, cell.text.map(paragraphText)])),
    ]),
    animations.map(({ effect }) => effect),
  ])

test.each([1, 2, 3, 4, 5, 6])('random edits are saved, and undone to the original (%i)', (seed) => {
  const deck = Deck.create().saved()
  const roll = dice(seed)
  const original = deck.model
  const bytes = deck.kernel.save()
  let steps = 0
  for (let step = 0; step < 40; step++) {
    const action = randomAction(deck.model, roll)
    try {
      deck.run(action)
      steps++
    } catch (error) {
      // Refusals leave the deck as it is: locked or merged things can't be changed in every way.
      expect(error).toMatchObject({ code: 'InvalidAction' })
    }
    if (step % 13 === 12) expect(summary(deck.saved())).toEqual(summary(deck))
  }
  for (; steps > 0; steps--) deck.undo()
  expect(deck.model).toEqual(original)
  expect(deck.kernel.save()).toEqual(bytes)
})
