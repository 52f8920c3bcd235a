/*
 * Checks which elements `formatShapeTexts` writes to, by reading the commands that reach a mocked
 * `run`, first with the drawing closed and then with it open.
 */
import { expect, test, vi } from 'vitest'
import { computed, ref } from 'vue'
import { createBlankDocument, type DrawingNode, type WordDrawingElement } from '@/word/model'
import { useShapeLetters } from './shape-letters'

test('the letters of selected shapes get a look, in an open drawing only those of the chosen ones', () => {
  const shape = (id: string, text: string) =>
    ({ id, kind: 'shape', x: 0, y: 0, width: 90, height: 40, text }) as WordDrawingElement
  // The empty text of `c` keeps it out of both results, though its drawing is selected.
  const elements = [shape('a', 'Quay'), shape('b', 'Crane'), shape('c', '')]
  const node = { id: 'drawing', type: 'inlineDrawing', elements } as unknown as DrawingNode
  const open = ref<DrawingNode>()
  const run = vi.fn()
  const letters = useShapeLetters({
    document: () => createBlankDocument(''),
    selectedDrawings: computed(() => [node]),
    openDrawing: computed(() => open.value),
    selectedDrawingElements: computed(() => [elements[1]!]),
    run,
  })
  // Reduces the last batch of commands to pairs of element id and new text blocks.
  const formatted = () =>
    run.mock.lastCall![0].map(({ elementId, changes }: { elementId: string; changes: WordDrawingElement }) => [
      elementId,
      changes.textBlocks,
    ])
  const bold = (text: string) => [
    { children: [{ type: 'text', text, format: { bold: true } }], __paragraphMarkFormat: { bold: true } },
  ]
  letters.formatShapeTexts({ bold: true })
  expect(formatted()).toMatchObject([
    ['a', bold('Quay')],
    ['b', bold('Crane')],
  ])
  // With the drawing open, only `elements[1]` counts as selected, so `a` gets no command.
  open.value = node
  letters.formatShapeTexts({ bold: true })
  expect(formatted()).toMatchObject([['b', bold('Crane')]])
})
