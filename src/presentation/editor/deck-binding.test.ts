/*
 * Opens a real presentation in a deck binding and lets `beforeChange` write text that is still
 * waiting, as an editor does with unfinished typing, to see how that late writing counts in the
 * history.
 */
import { expect, onTestFinished, test } from 'vitest'
import { effectScope } from 'vue'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { paragraphText } from '../model'
import { useDeckBinding } from './deck-binding'
import { useDeckTexts } from './text/typed-texts'

const nothing = () => undefined

test('one undo takes back a word whose end is written only then', async () => {
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  let waiting = ''
  const deck = scope.run(() =>
    useDeckBinding({
      isReadOnly: () => false,
      fileName: () => 'a.pptx',
      kernelModuleUrl: nothing,
      collaborationState: nothing,
      actorId: nothing,
      describeFailure: String,
      // Wrapped in a function because `write` needs `texts`, which is made from this very deck
      // further down.
      beforeChange: () => write(),
      onLoaded: nothing,
      onChange: nothing,
      onError: nothing,
      onProgress: nothing,
    }),
  )!
  const texts = scope.run(() => useDeckTexts(deck))!
  await deck.open(new Blob([Deck.create().kernel.save().slice()]))
  const title = () => deck.document.value!.slides[0]!.elements[0]!
  function write(text = waiting) {
    // Emptied before writing: should the writing itself lead back to `beforeChange`, nothing is
    // left to write twice.
    waiting = ''
    if (text) texts.write({ slideId: deck.document.value!.slides[0]!.id, elementId: title().id }, text)
  }
  const shown = () => {
    const element = title()
    return element.type === 'text' && element.paragraphs.map(paragraphText).join('\n')
  }
  const before = shown()
  write('P')
  waiting = 'Patience'
  // Undo first has `Patience` written over `P`; both must then go in one step.
  deck.undo()
  expect(shown()).toBe(before)
})
