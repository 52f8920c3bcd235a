/*
 * Runs `convert` against a real deck and a small imitation of the editor, once for each target,
 * and checks stacking, selection and undo.
 */
import { expect, test } from 'vitest'
import { computed } from 'vue'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import type { PresentationEditor } from './editor-context'
import { useSelectedSmartArt } from './selected-smart-art'

test.each(['shapes', 'text'] as const)(
  'a diagram’s %s lie where it lay, under what covered it, and are chosen',
  (kind) => {
    // The diagram is added first and the rectangle second, so 'steps' lies at the bottom and
    // 'cover' on top of it.
    const deck = Deck.create()
    const slideId = '257'
    deck.run(
      { type: 'addSmartArt', slideId, layout: 'process1', id: 'steps', width: 600, height: 300 },
      { type: 'addShape', slideId, shapeType: 'rect', x: 10, y: 10, id: 'cover' },
    )
    const namesNow = () => deck.model.slides[1]!.elements.map(({ id }) => id)
    let chosen: readonly string[] = []
    const editor = {
      deck: { document: computed(() => deck.model) },
      selection: {
        slide: computed(() => deck.model.slides[1]),
        elements: computed(() => deck.model.slides[1]!.elements.slice(0, 1)),
        // Only records the ids, which are compared with the slide afterwards.
        select: (ids: readonly string[]) => (chosen = ids),
      },
      run: (actions: Parameters<PresentationEditor['run']>[0]) => Boolean(deck.run(...actions)),
    }
    useSelectedSmartArt(editor as unknown as PresentationEditor).convert(kind)
    // Text becomes a single box, while shapes must be at least three.
    expect(chosen.length).toBeGreaterThan(kind === 'text' ? 0 : 2)
    expect(namesNow()).toEqual([...chosen, 'cover'])
    // One undo has to bring the diagram back, which holds only if `convert` does all its work in
    // one run.
    deck.undo()
    expect(namesNow()).toEqual(['steps', 'cover'])
  },
)
