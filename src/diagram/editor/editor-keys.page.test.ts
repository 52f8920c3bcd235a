import { expect, test } from 'vitest'
import { computed, ref, shallowRef } from 'vue'
import { OfficeKernelInstance } from '@/core/kernels'
import { createKernel } from '@/kernels/vsdx'
import type { VsdxAction, VsdxShape } from '../model'
import { type TransactionOptions, VsdxKernelEditorSession } from '../session'
import type { DiagramEditor } from './editor-context'
import { createEditorKeys, type EditorKeyPorts } from './editor-keys'

const openKernel = () => OfficeKernelInstance.from(createKernel)
const blank = Uint8Array.from(openKernel().request<{ bytes: number[] }>({ op: 'createBlank' }).bytes)
const box = { x: 4, y: 545, width: 100, height: 50, zIndex: 0 }
const shape: VsdxShape = { ...box, id: 'shape-1', sourceShapeId: 1, kind: 'shape', shapeType: 'rect' }

test.each([
  ['ArrowDown', [4, 555, 800, 696]],
  ['ArrowLeft', [90, 545, 896, 600]],
  ['ArrowRight', [14, 545, 800, 600]],
])('a page grows for a shape that %s moves past its edge, and both are undone at once', (key, expected) => {
  const { session } = VsdxKernelEditorSession.open(openKernel(), blank.slice(), [
    { id: 0, name: 'One', width: 800, height: 600, elements: [shape] },
  ])
  const pages = shallowRef(session.peekPages())
  session.subscribe((snapshot) => (pages.value = snapshot.pages))
  const run = (actions: readonly VsdxAction[], options?: Pick<TransactionOptions, 'continuesStep'>) =>
    session.transact(actions, { ...options, source: 'user' })
  const page = computed(() => pages.value[0]!)
  const editor = {
    page,
    run,
    drawing: { run },
    selection: { elements: computed(() => page.value.elements) },
    isReadOnly: ref(false),
    view: { autoSizePage: ref(true) },
    stage: { scroller: ref(), zoom: ref(1) },
  } as unknown as DiagramEditor
  const { down } = createEditorKeys({ editor } as EditorKeyPorts)
  document.body.addEventListener('keydown', down, { once: true })
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key, shiftKey: true }))
  const { width, height, elements } = page.value
  expect([elements[0]!.x, elements[0]!.y, width, height]).toEqual(expected)
  session.undo()
  expect(page.value).toMatchObject({ width: 800, height: 600, elements: [{ x: 4, y: 545 }] })
  session.dispose()
})
