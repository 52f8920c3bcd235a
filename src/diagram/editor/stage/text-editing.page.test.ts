/*
 * Runs text editing in a browser page, in two ways. The first tests build whole typists with
 * `join`: a kernel session, a coauthoring client on a test service and the real `useTextEditing`,
 * with a bare div as the field. Letters go into that div, flushing carries them into the session,
 * and its snapshots come back as `pages`. The later tests mount the real `TextField` and hand it a
 * small fake of the editing state, so that they can watch its size, its text and its calls
 * directly.
 */
import { expect, test, vi } from 'vitest'
import { computed, createApp, effectScope, h, nextTick, ref, shallowRef } from 'vue'
import { OfficeKernelInstance } from '@/core/kernels'
import { createKernel } from '@/kernels/vsdx'
import { typedText } from '@/ui/base'
import { TestService } from '../../../core/collaboration/service.fixture'
import { standStill, turns, type Typist, typeInAllOrders } from '../../../ui/document/typing-orders.fixture'
import { DrawingCoauthoringSession } from '../../collaboration'
import type { VsdxAction, VsdxShape } from '../../model'
import { VsdxKernelEditorSession } from '../../session'
import type { DrawingBinding } from '../drawing-binding'
import type { DiagramEditor } from '../editor-context'
import { textAt, useDrawingTexts } from '../typed-texts'
import { selectRange } from './field-range'
import { type TextEditing, useTextEditing } from './text-editing'
import TextField from './TextField.vue'

const { cleanups, cleanUp } = standStill()

const kernel = OfficeKernelInstance.from(createKernel)
const blank = Uint8Array.from(kernel.request<{ bytes: number[] }>({ op: 'createBlank' }).bytes)
const box = { x: 0, y: 0, width: 100, height: 50, zIndex: 0, text: 'Harbour' } as const
const shape: VsdxShape = { ...box, id: 'shape-1', sourceShapeId: 1, kind: 'shape', shapeType: 'rect' }

/** Somebody who types into the shape, or into a member of it. */
function join(
  service: TestService,
  name: string,
  isAtStart: boolean,
  { drawn = shape, memberId }: { readonly drawn?: VsdxShape; readonly memberId?: string } = {},
): Typist & { openAgain(): void; shown(): VsdxShape } {
  // Everybody gets a kernel and a copy of the blank bytes of their own and begins with the same
  // page, so two typists can learn of each other's letters only through the service.
  const { session } = VsdxKernelEditorSession.open(OfficeKernelInstance.from(createKernel), blank.slice(), [
    { id: 0, name: 'One', width: 1000, height: 800, elements: [drawn] },
  ])
  const pages = shallowRef(session.peekPages())
  const stopListening = session.subscribe((snapshot) => (pages.value = snapshot.pages))
  const drawing = {
    pages,
    run(actions: readonly VsdxAction[]) {
      editing.flush()
      try {
        return session.transact(actions, { source: 'user' })
      } catch {
        return undefined
      }
    },
  } as unknown as DrawingBinding
  // `client` and `texts` need each other, so each reaches the other through a function.
  // `onRollback` must not be called before `texts` is set below, as a `const` can't be read until
  // then.
  const client = new DrawingCoauthoringSession(session, service.join(name, { baseRevision: 0 }), {
    onRollback: (id) => texts.takeBack(id),
  })
  const scope = effectScope()
  const texts = scope.run(() => useDrawingTexts(drawing, () => client))!
  // The cast hides from the type checker whatever is absent here, so anything more that
  // `useTextEditing` comes to read has to be added by hand.
  const editor = {
    page: computed(() => pages.value[0]),
    drawing: { revision: ref(0), run: drawing.run },
    selection: { select() {}, elementIds: ref(['shape-1']) },
    presence: { texts },
    view: { autoSizePage: ref(false) },
    isReadOnly: ref(false),
    run: drawing.run,
  } as unknown as DiagramEditor
  const editing = scope.run(() => useTextEditing(editor, () => {}))!
  cleanups.push(() => {
    editing.field.value?.remove()
    stopListening()
    void client.leave()
    scope.stop()
  })

  const shown = () => pages.value[0]!.elements[0] as VsdxShape
  const text = () => textAt(shown())
  const open = () => {
    editing.begin('shape-1', { memberId })
    const node = document.body.appendChild(document.createElement('div'))
    node.textContent = text()
    editing.field.value = node
  }
  const close = () => {
    const { value: node } = editing.field
    editing.end()
    node?.remove()
  }
  return {
    name,
    text,
    isBusy: () => texts.isWaiting.value || client.pending > 0,
    toggle: () => (editing.place.value ? close() : open()),
    draw: () => editing.flush(),
    shown,
    openAgain: () => void editing.begin('shape-1'),
    // Changes only the node and fires no input event, so the drawing hears of the letter no sooner
    // than `draw` or `toggle` is called.
    type(letter) {
      if (!editing.place.value) open()
      const { value: node } = editing.field
      node!.textContent = isAtStart ? letter + node!.textContent : node!.textContent + letter
    },
  }
}

test('no letter is lost, in whatever order two people type into one shape, and answers and refusals come', () =>
  typeInAllOrders({ format: 'vsdx', count: 300, begin: 'Harbour', join, cleanUp }))

test('letters stay that are typed after a further double click beside the open text', async () => {
  const typist = join(new TestService({ format: 'vsdx' }), 'Ada', false)
  typist.type('1')
  typist.openAgain()
  await turns()
  typist.type('2')
  typist.toggle!()
  await turns()
  expect(typist.text()).toBe('Harbour12')
})

// In the first case the lower box is 100 high and the upper one begins at 40, which leaves a strip
// of 40 pixels for the name. In the second both have the same place and size, so the group takes
// the name. Expected are the group's text, then the lower box's text and alignment.
test.for([
  ['at its top, where there is room', { height: 100 }, { x: 20, y: 40, width: 60 }, ['', 'Hull', 'top']],
  ['in front of both as the group’s, where there is none', {}, {}, ['Hull', '', undefined]],
] as const)('a name typed onto a box that another one covers stands %s', async ([, below, above, expected]) => {
  const member = { ...shape, text: '', fill: '#ffffff' }
  const children = [
    { ...member, ...below, id: 'shape-2', sourceShapeId: 2 },
    { ...member, ...above, id: 'shape-3', sourceShapeId: 3 },
  ]
  const drawn = { ...shape, text: '', fill: 'none', stroke: 'none', children }
  const typist = join(new TestService({ format: 'vsdx' }), 'Ada', false, { drawn, memberId: 'shape-2' })
  typist.type('Hull')
  typist.toggle!()
  await turns()
  const [{ text = '', verticalAlignment }] = typist.shown().children as [VsdxShape]
  expect([typist.text(), text, verticalAlignment]).toEqual(expected)
})

// Harbours still fits into one line of the 100 pixels, so the box may not grow beyond 18, though
// that is a little low. Harbour and docks and piers needs a second line.
test.for([
  ['as high as it was for another word, though it was a little too low before', ['s'], false],
  ['higher for another line', [' and', ' docks', ' and', ' piers'], true],
] as const)('a box of text is %s', async ([, words, isHigher]) => {
  const drawn = { ...shape, height: 18, fill: 'transparent', stroke: 'transparent' } as const
  const typist = join(new TestService({ format: 'vsdx' }), 'Ada', false, { drawn })
  for (const word of words) typist.type(word)
  typist.toggle!()
  await turns()
  expect(typist.shown().height > drawn.height).toBe(isHigher)
})

test('a box that grows with its text does so as soon as a letter would begin a new line', async () => {
  const element = ref<VsdxShape>({ ...shape, text: '' })
  // Each flush widens the box by 60 pixels, more than a letter needs, so a second line would mean
  // that the flush came too late.
  const flush = () => (element.value = { ...element.value, width: element.value.width + 60 })
  const place = shallowRef({ pageId: 0, elementId: 'shape-1' })
  const field = shallowRef<HTMLElement>()
  const editing = { place, field, around: ref([1, 0, 0, 1, 0, 0]), flush, rest() {} } as unknown as TextEditing
  const app = createApp(() => h(TextField, { editing, element: element.value }))
  app.mount(document.body.appendChild(document.createElement('div')))
  cleanups.push(() => app.unmount())
  field.value!.focus()
  document.execCommand('insertText', false, 'Core')
  // Core fits into one line, so this is the height of a single line. The tick after each further
  // letter lets Vue render the new width before the height is measured again.
  const line = field.value!.offsetHeight
  for (const letter of ' router on the second floor') {
    document.execCommand('insertText', false, letter)
    await nextTick()
    expect(field.value!.offsetHeight).toBe(line)
  }
})

test.each<[string, VsdxShape['textRuns']]>([
  ['plain', undefined],
  ['bold', [{ text: 'Call ' }, { text: 'now', format: { bold: true } }]],
])('what follows Enter behind a %s last word begins the next line', async (_, textRuns) => {
  const element = ref<VsdxShape>({ ...shape, text: 'Call now', textRuns })
  const field = shallowRef<HTMLElement>()
  const flush = () => {
    const text = typedText(field.value!)
    // What follows the first five letters belongs to the bold run, so a break typed at the end
    // makes that run `now\n`.
    const runs = textRuns && [textRuns[0]!, { ...textRuns[1]!, text: text.slice('Call '.length) }]
    element.value = { ...element.value, text, textRuns: runs }
  }
  const editing = { place: ref(), field, around: ref([1, 0, 0, 1, 0, 0]), flush, rest() {} } as unknown as TextEditing
  const app = createApp(() => h(TextField, { editing, element: element.value }))
  app.mount(document.body.appendChild(document.createElement('div')))
  cleanups.push(() => app.unmount())
  field.value!.focus()
  // Eight is the end of Call now. The tick after the break lets the field be rendered from the new
  // text, and the caret must still be behind the break when more is typed.
  selectRange(field.value!, { from: 8, to: 8 })
  document.execCommand('insertLineBreak')
  await nextTick()
  document.execCommand('insertText', false, 'or mail')
  expect(typedText(field.value!)).toBe('Call now\nor mail')
})

test('only a pause between two keys or a paste begins another step to undo, however late a busy page hears of them', async () => {
  const field = shallowRef<HTMLElement>()
  const [flush, rest] = [vi.fn(), vi.fn()]
  const editing = { place: ref(), field, around: ref([1, 0, 0, 1, 0, 0]), flush, rest } as unknown as TextEditing
  const app = createApp(() => h(TextField, { editing, element: shape }))
  app.mount(document.body.appendChild(document.createElement('div')))
  cleanups.push(() => app.unmount())
  // Five seconds back on the clock that event time stamps use, so the keys are long past when they
  // are handled. The later ones are really sent at once, so a pause between them shows only in
  // their stamps.
  const start = performance.now() - 5000
  const press = (after: number, inputType = 'insertText') => {
    const key = new KeyboardEvent('keydown', { key: 'a' })
    Object.defineProperty(key, 'timeStamp', { value: start + after })
    for (const event of [key, new InputEvent('beforeinput', { inputType }), new InputEvent('input')])
      field.value!.dispatchEvent(event)
  }
  press(100)
  await vi.waitFor(() => expect(flush).toHaveBeenCalled())
  press(300)
  expect(rest).not.toHaveBeenCalled()
  press(1300)
  expect(rest).toHaveBeenCalledTimes(1)
  press(1400, 'insertFromPaste')
  press(1500)
  press(1600)
  // The paste and the two letters behind it add two calls, not three: 1600 comes only 100
  // milliseconds after 1500 and goes on with the same step.
  expect(rest).toHaveBeenCalledTimes(3)
})

test('the open words of a group leave the room beside them to those of its members', () => {
  const member: VsdxShape = { ...shape, id: 'member', width: 40 }
  const element: VsdxShape = { ...shape, width: 400, children: [member] }
  const field = shallowRef<HTMLElement>()
  const editing = { place: ref(), field, around: ref([1, 0, 0, 1, 0, 0]), flush() {} } as unknown as TextEditing
  const app = createApp(() => h(TextField, { editing, element }))
  app.mount(document.body.appendChild(document.createElement('div')))
  cleanups.push(() => app.unmount())
  const { left, right } = field.value!.getBoundingClientRect()
  // The group is 400 wide and its member covers only the first 40, so a field narrower than 100
  // can't be spanning the group.
  expect(right - left).toBeLessThan(100)
})

test('a finger that is led to the open text from the place of another one leaves it', () => {
  const slot = (id: string, y: number) => ({ id, x: 0, y, width: 100, height: 25, text: id })
  const geometry = { width: 100, height: 50, paths: [], textSlots: [slot('name', 0), slot('role', 25)] }
  const field = shallowRef<HTMLElement>()
  const [end, pressed] = [vi.fn(), vi.fn()]
  const place = ref({ pageId: 0, elementId: 'shape-1', slotId: 'name' })
  const editing = { place, field, around: ref([1, 0, 0, 1, 0, 0]), flush() {}, end } as unknown as TextEditing
  const app = createApp(() => h(TextField, { editing, element: { ...shape, geometry } }))
  const stage = document.body.appendChild(document.createElement('div'))
  stage.addEventListener('pointerdown', pressed)
  app.mount(stage)
  cleanups.push(() => app.unmount())
  const { left, top } = field.value!.parentElement!.getBoundingClientRect()
  // Both taps are sent to the field itself, as when a browser leads a touch to an editable nearby,
  // so only their position tells them apart. 12 lies in the open slot, name, and the press stops
  // at the field. 40 lies in role, so editing ends and the press goes on to the stage.
  const tap = (y: number) =>
    field.value!.dispatchEvent(
      new PointerEvent('pointerdown', { clientX: left + 50, clientY: top + y, pointerType: 'touch', bubbles: true }),
    )
  tap(12)
  expect(end).not.toHaveBeenCalled()
  expect(pressed).not.toHaveBeenCalled()
  tap(40)
  expect(end).toHaveBeenCalled()
  expect(pressed).toHaveBeenCalled()
})
