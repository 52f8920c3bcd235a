/*
 * Checks the kernel's history and saving under many kinds of edits. The first group applies random
 * actions, compares saved decks on the way and undoes everything; the second mixes edits by
 * different origins with undo and redo; the third follows one text through interleaved changes
 * step by step. The random groups run on fixed seeds, so a failing seed can be repeated exactly.
 */
import { expect, test } from 'vitest'
import { type EditorAction, paragraphText, type PptxChangeAnswer } from '@/presentation/model'
import { Deck } from './kernel.fixture'
import { dice, randomAction } from './random-action.fixture'

/**
 * Reduces a deck to what has to survive saving. Positions and widths are rounded, so fractions
 * lost in the file's units don't count as differences.
 */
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
      // Counts accepted actions only, since a refused one adds nothing to undo. An action that
      // took two history steps would make the final comparison fail.
      steps++
    } catch (error) {
      // Refusals leave the deck as it is: locked or merged things can't be changed in every way.
      expect(error).toMatchObject({ code: 'InvalidAction' })
    }
    // Runs after steps 12, 25 and 38, so a fault in saving shows up near the edit that caused it.
    if (step % 13 === 12) expect(summary(deck.saved())).toEqual(summary(deck))
  }
  for (; steps > 0; steps--) deck.undo()
  expect(deck.model).toEqual(original)
  expect(deck.kernel.save()).toEqual(bytes)
})

test.each([1, 2, 3, 4])(
  'undoing leads to the first deck and redoing to the last, whoever changed what (%i)',
  (seed) => {
    const deck = Deck.create().saved()
    const roll = dice(seed)
    const original = deck.model
    const history = () => deck.kernel.request<PptxChangeAnswer>({ op: 'state' }).state
    const go = (op: 'undo' | 'redo') => {
      // The state is asked for again before each move, because the number of steps isn't known
      // here: edits may have been joined.
      while (history()[op === 'undo' ? 'canUndo' : 'canRedo']) deck.kernel.request({ op })
      return deck.model
    }
    for (let step = 0; step < 60; step++) {
      const { model } = deck
      // Of the nine rolls, 0 means undo, 1 means redo and the others leave op undefined, which
      // means an edit.
      const op = ['undo', 'redo'][roll(9)]
      const texts = model.slides.flatMap((slide) =>
        slide.elements.flatMap(({ id, type }) => (type === 'text' ? { slideId: slide.id, elementId: id } : [])),
      )
      const typed = texts[roll(texts.length)]
      const action: EditorAction =
        typed && roll(3) > 0 ? { type: 'rewriteSlideText', ...typed, text: `Words ${step}` } : randomAction(model, roll)
      const facts = roll(2) ? { origin: 'ai', isBesideTyping: true } : { continuesStep: roll(2) === 0 }
      try {
        // Planning happens inside the try as well, so a refusal by the planner is accepted like
        // one by the kernel.
        deck.kernel.request(op ? { op } : { op: 'apply', transaction: deck.plan(action).transaction, options: facts })
      } catch (error) {
        expect(error).toMatchObject({ code: 'InvalidAction' })
      }
    }
    // The loop may stop with steps still undone, so everything is redone first to find the true
    // end of the history.
    const last = go('redo')
    expect(go('undo')).toEqual(original)
    expect(go('redo')).toEqual(last)
  },
)

test.each<readonly [string, EditorAction, readonly string[]]>([
  ['another text', { type: 'rewriteSlideText', slideId: '256', elementId: 'B', text: 'Fair' }, ['|Fair', '|']],
  ['the same text', { type: 'rewriteSlideText', slideId: '256', elementId: 'A', text: '3 Top' }, ['3 |', '|']],
  // That rests on what is being typed: the latest goes first.
  ['the same word', { type: 'rewriteSlideText', slideId: '256', elementId: 'A', text: 'Tip' }, ['Tip|', 'Top|', '|']],
])('a text goes back as a whole, before an application’s change of %s', (_, action, expected) => {
  const deck = Deck.create()
  const [a, b] = deck.model.slides[0]!.elements.filter(({ type }) => type === 'text')
  const texts = () =>
    deck.model.slides[0]!.elements.flatMap((one) =>
      one.type === 'text' ? one.paragraphs.map(paragraphText) : [],
    ).join('|')
  const apply = (elementAction: EditorAction, options: object) => {
    // The table of cases is written before the deck exists, so "A" and "B" stand for ids that are
    // filled in here. The quotes keep letters inside other words untouched.
    const named = JSON.parse(
      JSON.stringify(elementAction).replace('"A"', `"${a!.id}"`).replace('"B"', `"${b!.id}"`),
    ) as EditorAction
    deck.kernel.request({ op: 'apply', transaction: deck.plan(named).transaction, options })
  }
  const type = (text: string, continuesStep = false) =>
    apply({ type: 'rewriteSlideText', slideId: '256', elementId: 'A', text }, { continuesStep })
  type('Top')
  apply(action, { origin: 'ai', isBesideTyping: true })
  // Typing goes on from whatever the first text now says. In the case of the same text, "Top"
  // becomes "3 Top" and then "3 Top tips"; one undo takes out all that was typed and leaves "3 ".
  type(`${texts().split('|')[0]} tips`, true)
  const whole = texts()
  // Undoes once for each expected entry and reads the texts after it, so the order of the entries
  // matters.
  expect(expected.map(() => (deck.undo(), texts()))).toEqual(expected)
  for (const _step of expected) deck.kernel.request({ op: 'redo' })
  expect(texts()).toBe(whole)
})
