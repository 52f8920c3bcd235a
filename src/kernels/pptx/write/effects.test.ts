/*
 * Checks that effects chosen by commands survive saving, and that a preset number outside the
 * known ones is refused. The tests start from a new deck to which one rectangle is added, change
 * its animations by commands, and compare the records with those of the saved deck.
 */
import { expect, test } from 'vitest'
import { ANIMATION_EFFECTS, ANIMATION_PRESETS, animationPresetOf } from '@/presentation/model'
import { Deck } from '../kernel.fixture'

const slideId = '256'

/**
 * The new shape is taken as the last element of the slide, so it doesn't matter what a new deck
 * already holds.
 */
function withShape() {
  const deck = Deck.create()
  deck.run({ type: 'addShape', slideId, shapeType: 'rect' })
  return { deck, elementIds: [deck.model.slides[0]!.elements.at(-1)!.id] }
}

const animationIn = (deck: Deck) => deck.model.slides[0]!.animations![0]!

test.each(ANIMATION_PRESETS)('"%s" is still that after saving', (preset) => {
  const { deck, elementIds } = withShape()
  deck.run({ type: 'addElementAnimation', slideId, elementIds, preset })
  const made = animationIn(deck)
  const saved = animationIn(deck.saved())
  expect(saved).toMatchObject({ effect: made.effect, durationMs: made.durationMs, presetId: made.presetId })
  // The preset is worked out again from the saved record, so whatever tells presets apart must
  // have survived, not just the three fields above.
  expect(animationPresetOf(saved)).toBe(preset)
})

test('all that can be chosen keep their directions in the file', () => {
  const { deck, elementIds } = withShape()
  deck.run({ type: 'addElementAnimation', slideId, elementIds, preset: 'fade' })
  const { id: animationId } = animationIn(deck)
  // One animation is patched again and again, so each round also tests the change from the effect
  // before it.
  for (const { group, ids, ...row } of Object.values(ANIMATION_EFFECTS)) {
    if (!('playedBy' in row)) continue
    const presetClass = group === 'emphasis' ? 'emph' : 'exit'
    // Object keys are strings, so the directions are turned back into numbers. A row without
    // directions is tried once, with null.
    const subtypes = 'directions' in row ? Object.keys(row.directions).map(Number) : [null]
    for (const presetSubtype of subtypes) {
      const patch = { presetClass, presetId: ids[0], presetSubtype }
      deck.run({ type: 'updateSlideAnimation', slideId, animationId, patch })
      const { effect } = animationIn(deck)
      const saved = animationIn(deck.saved())
      expect(saved.effect).toBe(effect)
      const filter = saved.children?.find(({ name }) => name === 'animEffect')?.attributes?.filter
      if (filter !== undefined) expect(filter.split('(')[1]).toBe(effect!.split('(')[1])
    }
  }
})

test('an entrance becomes an exit, and others turn, grow and hurry as they are told', () => {
  const { deck, elementIds } = withShape()
  const presets = ['appear', 'spin', 'pulse'] as const
  for (const preset of presets) deck.run({ type: 'addElementAnimation', slideId, elementIds, preset })
  const opened = deck.saved()
  // The patches are matched to the presets by index and serve as the expected result, too. They
  // are applied after a first save, so they change records that were read from a file.
  const patches = [{ presetClass: 'exit' }, { rotationBy: 90, speed: 2 }, { scaleX: 2, scaleY: 2 }] as const
  const { animations } = opened.model.slides[0]!
  for (const [index, patch] of patches.entries()) {
    opened.run({ type: 'updateSlideAnimation', slideId, animationId: animations![index]!.id, patch })
  }
  expect(opened.saved().model.slides[0]!.animations).toMatchObject(patches)
})

test('an effect that nobody knows is refused', () => {
  const { deck, elementIds } = withShape()
  deck.run({ type: 'addElementAnimation', slideId, elementIds, preset: 'fade' })
  const change = { type: 'updateSlideAnimation', slideId, animationId: animationIn(deck).id } as const
  expect(() => deck.run({ ...change, patch: { presetId: 99 } })).toThrow(
    /presetId 99\. Allowed: 1 \(appear\), 10 \(fade\)/,
  )
})
