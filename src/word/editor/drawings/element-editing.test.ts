/*
 * Runs the drawing editing composable against a fixed node and a mocked `run`, then checks the
 * commands handed over. Because the mock never changes the node, what is asserted is the batch
 * sent, not its result.
 */
import { expect, test, vi } from 'vitest'
import { computed } from 'vue'
import type { DrawingNode } from '@/word/model'
import { useDrawingElementEditing } from './element-editing'

test('a text box that has grown with its text is as high as it is seen before it is turned, which ends its growing', () => {
  const box = { id: 'box', kind: 'shape', shapeType: 'rect', x: 0, y: 0, width: 100, textFit: 'resize' } as const
  const nodeOf = (height: number) =>
    ({
      id: 'drawing',
      type: 'inlineDrawing',
      widthPx: 100,
      heightPx: height,
      elements: [{ ...box, height }],
    }) as DrawingNode
  const node = nodeOf(40)
  const run = vi.fn()
  const editing = useDrawingElementEditing({
    selectedDrawing: computed(() => node),
    pictureSource: () => undefined,
    // Stands for the measured view: stored height 40, seen height 90. The gap of 50 is what makes
    // the composable write sizes first.
    asShown: () => nodeOf(90),
    run,
  })
  editing.openDrawingElements(['box'])
  expect(editing.openElements.value).toMatchObject([{ height: 90 }])
  editing.rotateSelectedDrawingElements(30)
  const update = { type: 'drawing.element.update', drawingId: 'drawing', elementId: 'box' }
  // Order matters here: drawing size, then box height, then the rotation, all in one batch.
  expect(run.mock.lastCall).toEqual([
    [
      { type: 'drawing.format', drawingId: 'drawing', format: { widthPx: 100, heightPx: 90 } },
      { ...update, changes: { height: 90 } },
      { ...update, changes: { rotation: 30 } },
    ],
  ])
})

test('a new shape says what it is, without the group that its name begins with', () => {
  const node = { id: 'drawing', type: 'inlineDrawing', elements: [] } as DrawingNode
  const run = vi.fn()
  const selectedDrawing = computed(() => node)
  const editing = useDrawingElementEditing({
    selectedDrawing,
    pictureSource: () => undefined,
    // Returning the same object means nothing has grown, so no size commands come first and the
    // added element is the first command.
    asShown: (one) => one,
    run,
  })
  editing.openDrawingElements()
  editing.addDrawingShape('flowChartDecision', 'Flowchart: decision')
  expect(run.mock.lastCall?.[0][0]).toMatchObject({ element: { text: 'Decision' } })
})
