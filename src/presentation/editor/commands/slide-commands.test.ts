/*
 * Checks where selected slides land, in the deck and in its sections, when they are moved or
 * stepped. Real commands and a real selection work on a fixture deck through a small binding.
 */
import { expect, test } from 'vitest'
import { ref, shallowRef } from 'vue'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import type { EditorAction } from '../../model'
import type { DeckBinding } from '../deck-binding'
import { useDeckSelection } from '../deck-selection'
import { type SlideCommands, useSlideCommands } from './slide-commands'

// Letters are slides in deck order and the bar parts the two sections, which start as a|bcd.
// Moving cd to place 1 beside a leaves a and b, puts them between these and into the first
// section: acd|b.
test.each([
  ['before the first of their section', 'd', (one: SlideCommands) => one.moveTo(1, 'b'), 'a|dbc'],
  ['before the first of another section', 'a', (one: SlideCommands) => one.moveTo(0, 'b'), '|abcd'],
  ['behind the last of another section', 'cd', (one: SlideCommands) => one.moveTo(1, 'a'), 'acd|b'],
  ['behind the last of another section, where they are', 'b', (one: SlideCommands) => one.moveTo(1, 'a'), 'ab|cd'],
  ['up in their section', 'c', (one: SlideCommands) => one.step(-1), 'a|cbd'],
  ['down in their section', 'b', (one: SlideCommands) => one.step(1), 'a|cbd'],
  ['down into the next section', 'a', (one: SlideCommands) => one.step(1), '|bacd'],
])('slides that go %s stand in the section of what they were put beside', (_, moving, move, expected) => {
  const deck = Deck.create()
  deck.run({ type: 'createSlide' }, { type: 'createSlide' })
  const ids = deck.model.slides.map(({ id }) => id)
  const idOf = (letter: string) => ids['abcd'.indexOf(letter)]!
  deck.run(
    { type: 'createSection', name: 'Spring', slideIds: [ids[0]!] },
    { type: 'createSection', name: 'Autumn', slideIds: ids.slice(1) },
  )
  const document = shallowRef(deck.model)
  const run = (actions: readonly EditorAction[]) => {
    deck.run(...actions)
    // The commands read the document from this ref, so it has to follow each run.
    document.value = deck.model
  }
  // This run returns nothing, which is enough for moves but would stop commands that go on only
  // after success.
  const binding = { document, isEditable: ref(true), run } as unknown as DeckBinding
  const selection = useDeckSelection(binding, () => {})
  selection.selectSlides([...moving].map(idOf))
  const commands = useSlideCommands(binding, selection)
  move({ ...commands, moveTo: (index, beside) => commands.moveTo(index, idOf(beside)) })
  const letters = (slideIds: readonly string[]) => slideIds.map((id) => 'abcd'[ids.indexOf(id)]).join('')
  const { sections = [], slides } = document.value
  expect(sections.map(({ slideIds }) => letters(slideIds)).join('|')).toBe(expected)
  // The order of the deck has to agree with that of the sections.
  expect(letters(slides.map(({ id }) => id))).toBe(expected.replace('|', ''))
})
