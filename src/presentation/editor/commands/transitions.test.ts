/*
 * Checks that changing transitions on several slides at once lets each slide go on from its own
 * settings. A fixture deck gets one slide with an effect, length and sound, and one with just a
 * length of 10 ms. Each case then runs one change on both slides and compares the transitions left
 * in the model.
 */
import { expect, test } from 'vitest'
import { ref } from 'vue'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import type { EditorAction } from '../../model'
import type { PresentationEditor } from '../editor-context'
import { changeTransition, chooseTransition } from './transitions'

const SOUND = { soundTarget: 'data:audio/wav;base64,UklGRg==', soundName: 'Chime' }

// In the last case the first slide keeps its 2000 ms, but loses the direction that belonged to
// push. The second had no effect, so its 10 ms give way to 700.
test.each([
  [
    'going on by itself leaves each its effect',
    (editor: PresentationEditor) => changeTransition(editor, { advanceAfterMs: 5000 }),
    [
      { type: 'push', direction: 'u', durationMs: 2000, advanceAfterMs: 5000, soundName: 'Chime' },
      { durationMs: 10, advanceAfterMs: 5000 },
    ],
  ],
  [
    'another length is for those with an effect',
    (editor: PresentationEditor) => changeTransition(editor, { durationMs: 900 }),
    [{ type: 'push', direction: 'u', durationMs: 900, soundName: 'Chime' }, { durationMs: 10 }],
  ],
  [
    'another effect keeps timing and sound, and is long enough to be seen',
    (editor: PresentationEditor) => chooseTransition(editor, 'fade'),
    [
      { type: 'fade', durationMs: 2000, soundName: 'Chime' },
      { type: 'fade', durationMs: 700 },
    ],
  ],
] as const)('several slides: %s', (_, change, expected) => {
  const deck = Deck.create()
  const slideIds = deck.model.slides.map(({ id }) => id)
  deck.run(
    {
      type: 'updateSlideTransition',
      slideId: slideIds[0]!,
      transition: { type: 'push', direction: 'u', durationMs: 2000, ...SOUND },
    },
    // As other programs write slides that come at once.
    { type: 'updateSlideTransition', slideId: slideIds[1]!, transition: { durationMs: 10 } },
  )
  change({
    deck: { document: ref(deck.model) },
    selection: { slideIds: ref(slideIds) },
    run: (actions: readonly EditorAction[]) => deck.run(...actions),
  } as unknown as PresentationEditor)
  // The sound's target and the effect's attributes are left out of the comparison, so the sound is
  // checked by its name.
  expect(
    deck.model.slides.map(
      ({ transition: { effectAttributes: _attributes, soundTarget: _sound, ...said } = {} }) => said,
    ),
  ).toEqual(expected)
})
