/*
 * Sends keyboard and mouse events through `createEditorKeys`, and calls two commands directly, to
 * check what reaches the drawing. The first test runs a real kernel session, since it is about
 * page growth and undo. The others use partial editors and ports, cast to the full types, so a key
 * that begins to read something else from them can fail here.
 */
import { expect, test, vi } from 'vitest'
import { computed, ref, shallowRef } from 'vue'
import { OfficeKernelInstance } from '@/core/kernels'
import { createKernel } from '@/kernels/vsdx'
import type { VsdxAction, VsdxShape } from '../model'
import { type TransactionOptions, VsdxKernelEditorSession } from '../session'
import { rotateSelection } from './commands/arrange'
import { duplicateSelection } from './commands/duplicate'
import { typedMember } from './commands/letters'
import type { DiagramEditor } from './editor-context'
import { createEditorKeys, type EditorKeyPorts } from './editor-keys'

const openKernel = () => OfficeKernelInstance.from(createKernel)
/**
 * Made once for the file; each case opens its own copy by `slice`.
 */
const blank = Uint8Array.from(openKernel().request<{ bytes: number[] }>({ op: 'createBlank' }).bytes)
/**
 * The shape ends at 545 + 50 = 595, just above the lower edge of a page 600 high, and begins 4
 * from the left, so a step of 10 passes either edge.
 */
const box = { x: 4, y: 545, width: 100, height: 50, zIndex: 0 }
const shape: VsdxShape = { ...box, id: 'shape-1', sourceShapeId: 1, kind: 'shape', shapeType: 'rect' }

/**
 * Shift makes the step 10 instead of 1. The body counts as the stage, and `once` keeps the
 * listener from hearing the keys of later tests.
 */
const press = (key: string) => (editor: DiagramEditor) => {
  const { down } = createEditorKeys({ editor } as EditorKeyPorts)
  document.body.addEventListener('keydown', down, { once: true })
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key, shiftKey: true }))
}

// Expected are x, y, page width and page height. Down: 555 + 50 = 605 passes 600, and the page
// grows by 96. Left: 4 - 10 = -6, and growth on that side shifts the shape by 96, to 90. Right
// passes nothing. Turned, the shape is 100 high around its middle at 570 and reaches 620. For the
// copy, x and y are those of the original, which stays.
test.each([
  ['an arrow moves down', press('ArrowDown'), [4, 555, 800, 696]],
  ['an arrow moves to the left', press('ArrowLeft'), [90, 545, 896, 600]],
  ['an arrow moves to the right', press('ArrowRight'), [14, 545, 800, 600]],
  ['a command turns', (editor: DiagramEditor) => rotateSelection(editor, 90), [4, 545, 800, 696]],
  ['a command copies', duplicateSelection, [4, 545, 800, 696]],
])('a page grows for a shape that %s past its edge, and both are undone at once', (_, place, expected) => {
  const { session } = VsdxKernelEditorSession.open(openKernel(), blank.slice(), [
    { id: 0, name: 'One', width: 800, height: 600, elements: [shape] },
  ])
  const pages = shallowRef(session.peekPages())
  session.subscribe((snapshot) => (pages.value = snapshot.pages))
  // The options are passed on because `continuesStep` can join the page's growth to the same step,
  // on which the single undo below relies.
  const run = (actions: readonly VsdxAction[], options?: Pick<TransactionOptions, 'continuesStep'>) =>
    session.transact(actions, { ...options, source: 'user' })
  const page = computed(() => pages.value[0]!)
  const editor = {
    page,
    run,
    drawing: { run },
    selection: { elements: computed(() => page.value.elements), elementIds: ref([shape.id]), select: () => {} },
    nextIdentity: () => ({ id: 'copy', sourceShapeId: -1 }),
    isReadOnly: ref(false),
    view: { autoSizePage: ref(true) },
    stage: { scroller: ref(), zoom: ref(1) },
  } as unknown as DiagramEditor
  place(editor)
  const { width, height, elements } = page.value
  expect([elements[0]!.x, elements[0]!.y, width, height]).toEqual(expected)
  session.undo()
  expect(page.value).toMatchObject({ width: 800, height: 600, elements: [{ x: 4, y: 545 }] })
  session.dispose()
})

test('Ctrl+F amid a comment searches the drawing, but not behind a dialog', () => {
  const find = vi.fn()
  const editor = { find, session: ref({}) } as unknown as DiagramEditor
  const { down } = createEditorKeys({ editor, finishTyping: () => {} } as EditorKeyPorts)
  const aside = document.body.appendChild(document.createElement('div'))
  const field = aside.appendChild(document.createElement('textarea'))
  aside.addEventListener('keydown', down)
  // The check at the start of the second round shows that the key did nothing in the dialog.
  for (const role of ['dialog', 'complementary']) {
    expect(find).not.toHaveBeenCalled()
    aside.role = role
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'f', ctrlKey: true, bubbles: true }))
  }
  expect(find).toHaveBeenCalledOnce()
  aside.remove()
})

test('letters that were typed into a member of a group just before it becomes bold stay', () => {
  const member: VsdxShape = { ...shape, id: 'shape-2', text: 'Upload' }
  const groupOf = (text: string): VsdxShape => ({ ...shape, children: [{ ...member, text }] })
  const elements = shallowRef([groupOf('Upload')])
  const run = vi.fn()
  const editor = {
    page: computed(() => ({ id: 0, name: 'One', width: 800, height: 600, elements: elements.value })),
    run,
    drawing: { run },
    session: shallowRef({}),
    selection: { elements, elementIds: ref([shape.id]) },
    isReadOnly: ref(false),
    layoutPreview: shallowRef(),
  } as unknown as DiagramEditor
  typedMember(editor).value = { elementId: shape.id, memberId: member.id }
  // `down` calls this before it runs the command. Were it later, the command would build the
  // children from the old text, and the new letters would be lost.
  const finishTyping = () => void (elements.value = [groupOf('Upload always')])
  const { down } = createEditorKeys({ editor, finishTyping } as EditorKeyPorts)
  document.body.addEventListener('keydown', down, { once: true })
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'b', code: 'KeyB', ctrlKey: true }))
  expect(run.mock.lastCall![0][0].changes.children).toMatchObject([
    { text: 'Upload always', textFormat: { bold: true } },
  ])
})

// A click made by the keyboard has `detail` 0, one by mouse 1 or more. After Enter only letters go
// to the drawing, while space and arrows stay with the button; after a mouse click the arrows go
// there, too.
test.each([
  ['Enter', 0, { W: true, ' ': false, ArrowDown: false }],
  ['a click', 1, { W: true, ArrowDown: true }],
])('after a shape was inserted by %s, its button hands these keys to the drawing', (_, detail, keys) => {
  const editor = {
    page: shallowRef({ id: 0, name: 'One', width: 800, height: 600, elements: [shape] }),
    run: vi.fn(),
    drawing: { run: vi.fn() },
    selection: { elements: ref([shape]), elementIds: ref([shape.id]) },
    isReadOnly: ref(false),
    view: { autoSizePage: ref(false) },
    stage: { scroller: ref(), zoom: ref(1) },
  } as unknown as DiagramEditor
  const { click, down } = createEditorKeys({
    editor,
    takeFocus: () => false,
    type: () => true,
  } as unknown as EditorKeyPorts)
  const button = document.body.appendChild(document.createElement('button'))
  button.addEventListener('click', click)
  button.addEventListener('keydown', down)
  button.dispatchEvent(new MouseEvent('click', { detail }))
  // `dispatchEvent` gives false once a handler has called `preventDefault`, which works only on a
  // cancelable event.
  const isTaken = (key: string) => !button.dispatchEvent(new KeyboardEvent('keydown', { key, cancelable: true }))
  expect(Object.fromEntries(Object.keys(keys).map((key) => [key, isTaken(key)]))).toEqual(keys)
  button.remove()
})

// The background isn't among the shown pages, so its index is -1, and `at(Math.min(0, -1))` picks
// the last of pages 0 and 1.
test('from a background, whose tab comes last, Ctrl+PageUp leads to the last page', () => {
  const pages = [0, 1, 2].map((id) => ({ id, isBackground: id === 2 }))
  const openPage = vi.fn()
  const editor = { pages: ref(pages), page: ref(pages[2]), openPage } as unknown as DiagramEditor
  const { down } = createEditorKeys({ editor } as EditorKeyPorts)
  document.body.addEventListener('keydown', down, { once: true })
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'PageUp', ctrlKey: true }))
  expect(openPage).toHaveBeenCalledWith(1)
})
