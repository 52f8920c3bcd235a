/*
 * Sends real pointer events to the stage gestures and looks at what ends up selected or which
 * actions are run. Each test builds a small page with stageOf, which begins in reading mode;
 * setting isReadOnly to false afterwards is what lets the gestures change something. Taps and
 * drags go to the body, where press listens, and the actions are gathered in a list instead of
 * being carried out.
 */
import { expect, onTestFinished, test } from 'vitest'
import { effectScope, ref, shallowRef } from 'vue'
import type { VsdxAction, VsdxElement, VsdxPage, VsdxShape } from '../../model'
import { toggleFormatPainter } from '../commands/formats'
import type { DrawingBinding } from '../drawing-binding'
import { useDrawingSelection } from '../drawing-selection'
import type { DiagramEditor } from '../editor-context'
import { useStageGestures } from './gestures'

const part = (number: number, changes: Partial<VsdxShape> = {}): VsdxShape => ({
  id: `shape-${number}`,
  sourceShapeId: number,
  kind: 'shape',
  shapeType: 'rect',
  fill: '#fff',
  x: 0,
  y: 100 * number,
  width: 200,
  height: 100,
  zIndex: number,
  ...changes,
})

/** A page that is tapped in its top left shape, whose middle is at 100, 50. */
function stageOf(elements: readonly VsdxElement[]) {
  const page: VsdxPage = { id: 0, name: 'One', width: 800, height: 600, elements }
  const isReadOnly = ref(true)
  const ran: VsdxAction[] = []
  // The selection and the gestures set up reactive effects, which have to end with the test.
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  return scope.run(() => {
    const selection = useDrawingSelection({ pages: shallowRef([page]) } as unknown as DrawingBinding, () => {})
    selection.openPage(0)
    // This editor has no view. Taps and the bending of lines don't ask for one, but a drag that
    // snaps or commits would fail here.
    const editor = {
      selection,
      page: selection.page,
      isReadOnly,
      layoutPreview: ref(),
      session: ref(),
      stage: {
        scroller: ref(document.body),
        zoom: ref(1),
        // Places in the window are places on the page, so the numbers in the events can be
        // compared with those of the shapes.
        toPage: ({ clientX: x, clientY: y }: MouseEvent) => ({ x, y }),
      },
      tool: ref('pointer'),
      run: (actions: readonly VsdxAction[]) => ran.push(...actions),
    } as unknown as DiagramEditor
    const { press } = useStageGestures(editor, () => {})
    document.body.addEventListener('pointerdown', press)
    onTestFinished(() => document.body.removeEventListener('pointerdown', press))
    // The target matters because press looks for handles from there upwards; the events bubble on
    // to the body.
    const chosenByTap = (target: Element = document.body) => {
      for (const type of ['pointerdown', 'pointerup']) {
        const place = { clientX: 100, clientY: 50, pointerId: 1, pointerType: 'touch', bubbles: true }
        target.dispatchEvent(new PointerEvent(type, place))
      }
      return selection.elementIds.value
    }
    return { editor, selection, isReadOnly, ran, chosenByTap }
  })!
}

test('what was chosen by reading is taken apart by a second click only, not by the first one that works on it', () => {
  const { selection, isReadOnly, chosenByTap } = stageOf([0, 1].map((number) => part(number, { groupId: 'class' })))
  selection.select(['shape-0'])
  // With this the gestures remember the ids chosen by reading. The first tap finds them unchanged,
  // leaves them and forgets the memory, so the second one takes a member out of the group.
  isReadOnly.value = false
  expect(chosenByTap()).toEqual(['shape-0', 'shape-1'])
  expect(chosenByTap()).toEqual(['shape-0'])
})

test('a frame takes over the format that is painted on its empty middle', () => {
  const { editor, selection, isReadOnly, ran, chosenByTap } = stageOf([part(0, { fill: 'none' }), part(1)])
  isReadOnly.value = false
  selection.select(['shape-1'])
  toggleFormatPainter(editor)
  // Without a format to paint, this tap on an unfilled middle would go to the selection frame
  // instead.
  chosenByTap()
  expect(ran).toMatchObject([{ elementId: 'shape-0', changes: { fill: '#fff' } }])
})

test('a line between two shapes is bent by the first drag already', () => {
  const path = 'M 0 0 H 100 V 100 H 200'
  const ends = { fromShapeId: 1, toShapeId: 2, x: 0, y: 0, width: 200, height: 100 }
  const line = { id: 'line', sourceShapeId: 3, zIndex: 3, kind: 'connector', connectorType: 'elbow', path, ...ends }
  const shapes = [part(1, { x: -200 }), part(2, { x: 200, y: 50 })]
  const { isReadOnly, ran } = stageOf([...shapes, line as VsdxElement])
  isReadOnly.value = false
  for (const [type, clientX] of [
    ['pointerdown', 100],
    ['pointermove', 140],
    ['pointerup', 140],
  ] as const) {
    document.body.dispatchEvent(new PointerEvent(type, { clientX, clientY: 50, pointerId: 1, bubbles: true }))
  }
  // The press at 100, 50 meets the upright piece from 100, 0 to 100, 100. Moved by 40, both its
  // corners come to x 140 and keep their y.
  const routePoints = [0, 100].map((y) => ({ x: 140, y }))
  expect(ran).toMatchObject([{ elementId: 'line', changes: { routePoints } }])
})

test('a tap on a line’s end that covers a small shape chooses that shape', () => {
  const ends = { fromShapeId: 0, x: 100, y: 60, width: 0, height: 200, path: 'M 100 60 V 260' }
  const line = { id: 'line', sourceShapeId: 3, zIndex: 3, kind: 'connector', connectorType: 'elbow', ...ends }
  const { selection, isReadOnly, chosenByTap } = stageOf([part(0, { height: 60 }), line as VsdxElement])
  isReadOnly.value = false
  selection.select(['line'])
  const handle = document.createElement('span')
  handle.dataset.editorConnectorHandle = 'start'
  document.body.append(handle)
  onTestFinished(() => handle.remove())
  // The line begins 10 below the tap, further away than the reach of 4 with which a tap on an end
  // looks for shapes.
  expect(chosenByTap(handle)).toEqual(['shape-0'])
})
