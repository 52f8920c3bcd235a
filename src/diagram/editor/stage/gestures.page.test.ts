import { expect, onTestFinished, test } from 'vitest'
import { effectScope, ref, shallowRef } from 'vue'
import type { VsdxPage, VsdxShape } from '../../model'
import type { DrawingBinding } from '../drawing-binding'
import { useDrawingSelection } from '../drawing-selection'
import type { DiagramEditor } from '../editor-context'
import { useStageGestures } from './gestures'

const part = (number: number): VsdxShape => ({
  id: `shape-${number}`,
  sourceShapeId: number,
  kind: 'shape',
  shapeType: 'rect',
  fill: '#fff',
  groupId: 'class',
  x: 0,
  y: 100 * number,
  width: 200,
  height: 100,
  zIndex: number,
})

test('what was chosen by reading is taken apart by a second click only, not by the first one that works on it', () => {
  const page: VsdxPage = { id: 0, name: 'One', width: 800, height: 600, elements: [part(0), part(1)] }
  const isReadOnly = ref(true)
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  scope.run(() => {
    const selection = useDrawingSelection({ pages: shallowRef([page]) } as unknown as DrawingBinding, () => {})
    selection.openPage(0)
    const { press } = useStageGestures(
      {
        selection,
        page: selection.page,
        isReadOnly,
        layoutPreview: ref(),
        session: ref(),
        stage: {
          scroller: ref(document.body),
          zoom: ref(1),
          toPage: ({ clientX: x, clientY: y }: MouseEvent) => ({ x, y }),
        },
        tool: ref('pointer'),
      } as unknown as DiagramEditor,
      () => {},
    )
    document.body.addEventListener('pointerdown', press)
    onTestFinished(() => document.body.removeEventListener('pointerdown', press))
    const chosenByTap = () => {
      for (const type of ['pointerdown', 'pointerup']) {
        const place = { clientX: 100, clientY: 50, pointerId: 1, pointerType: 'touch', bubbles: true }
        document.body.dispatchEvent(new PointerEvent(type, place))
      }
      return selection.elementIds.value
    }
    selection.select(['shape-0'])
    isReadOnly.value = false
    expect(chosenByTap()).toEqual(['shape-0', 'shape-1'])
    expect(chosenByTap()).toEqual(['shape-0'])
  })
})
