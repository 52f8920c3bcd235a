/*
 * Drives a mounted `UiDrawingCanvas` in a real page with synthetic pointer, key, clipboard and
 * input events, then checks what it emits and where its nodes lie. `draw` puts the canvas into the
 * shared `view`, which is unmounted after each test; `drag` and `press` act on it, and `sent` and
 * `last` read the emitted arguments. The tests never write emitted changes back into the props, so
 * each gesture starts again from the elements and the selection first given.
 */
import { mount } from '@vue/test-utils'
import type { VueWrapper } from '@vue/test-utils'
import { nextTick } from 'vue'
import { afterEach, expect, test } from 'vitest'
import type { DrawingElement } from '@/graphics/shapes'
import type { DrawingCanvasProps } from './canvas-events'
import UiDrawingCanvas from './UiDrawingCanvas.vue'

let view: VueWrapper
afterEach(() => view.unmount())

const box = (id: string, x: number, y: number, fields: Partial<DrawingElement> = {}): DrawingElement => ({
  id,
  kind: 'shape',
  shapeType: 'rect',
  text: id,
  x,
  y,
  width: 100,
  height: 50,
  ...fields,
})

/** A canvas at the corner of the page, so that its units are those of the pointer. */
function draw(elements: readonly DrawingElement[], props: Partial<DrawingCanvasProps> = {}) {
  // Snapping is off unless `props` turn it on, so a drag by 10 changes a position by exactly 10.
  view = mount(UiDrawingCanvas, {
    attachTo: document.body,
    attrs: { style: 'position: fixed; top: 0; left: 0' },
    props: { elements, width: 600, height: 400, snapEnabled: false, ...props },
  })
  // An event that was never sent gives an empty list, so counts can be compared without a check;
  // each entry holds the arguments of one event.
  const sent = (name: string) => view.emitted(name) ?? []
  return { node: view.element as HTMLElement, sent, last: (name: string) => sent(name).at(-1) }
}

type Keys = Partial<Pick<PointerEventInit, 'shiftKey' | 'altKey' | 'ctrlKey' | 'pointerType'>>
function pointer(type: string, target: EventTarget, x: number, y: number, keys: Keys = {}) {
  const init = {
    bubbles: true,
    cancelable: true,
    button: 0,
    pointerId: 1,
    pointerType: 'mouse',
    clientX: x,
    clientY: y,
  }
  target.dispatchEvent(new PointerEvent(type, { ...init, ...keys }))
}
/** Presses what lies at the first place and lets it go at the last. */
function drag(places: readonly (readonly [x: number, y: number])[], keys: Keys = {}, selector?: string) {
  // Without a selector the press goes to whatever the page shows at the first place, so stacking
  // counts. With one it goes to that node, even when something covers it or the place lies beside
  // it.
  const [start, ...way] = places
  const target = selector ? view.find(selector).element : document.elementFromPoint(...start!)!
  pointer('pointerdown', target, ...start!, keys)
  // A single place makes a click: no move is sent, and the release comes where the press was.
  for (const place of way) pointer('pointermove', window, ...place, keys)
  pointer('pointerup', window, ...places.at(-1)!, keys)
}
/**
 * Answers whether the key was taken, told by its prevented default. The last part is passed on as
 * written, so `Ctrl+X` sends a capital letter without Shift.
 */
function press(target: Element, keys: string) {
  const parts = keys.split('+')
  const event = new KeyboardEvent('keydown', {
    key: parts.at(-1)!,
    ctrlKey: parts.includes('Ctrl'),
    shiftKey: parts.includes('Shift'),
    altKey: parts.includes('Alt'),
    bubbles: true,
    cancelable: true,
  })
  target.dispatchEvent(event)
  return event.defaultPrevented
}
const shapeNode = (id: string) => view.find(`[data-ui-drawing-element-id="${id}"]`).element as HTMLElement

test('a press selects, and a drag moves the selection with the connectors on it', () => {
  const connector = { ...box('c', 0, 0), kind: 'connector', fromElementId: 'a', toElementId: 'b', text: '' } as const
  const { sent, last } = draw([box('a', 10, 10), box('b', 300, 10), connector], { selectedElementIds: ['a'] })
  // Shape `a` is selected already, so a plain press on it says nothing; otherwise a press could
  // break up a selection that is about to be dragged.
  drag([[50, 30]])
  expect(sent('select')).toEqual([])
  drag([[50, 30]], { shiftKey: true })
  drag([[350, 30]])
  expect(sent('select')).toEqual([
    ['a', true],
    ['b', false],
  ])
  // Presses without movement change no element.
  expect(sent('updateElement')).toEqual([])

  const target = document.elementFromPoint(50, 30)!
  pointer('pointerdown', target, 50, 30)
  pointer('pointermove', window, 50, 130)
  // The node follows while the pointer is still down, from 10 to 110, although the element in the
  // props keeps its old place.
  expect(shapeNode('a').getBoundingClientRect().y).toBe(110)
  // Only the shape is reported as moved. The connector glued to it is no changed record of its
  // own.
  expect(last('movePreview')).toEqual([[expect.objectContaining({ id: 'a', x: 10, y: 110 })]])
  pointer('pointerup', window, 50, 130)
  expect(last('updateElement')).toEqual([expect.objectContaining({ id: 'a', x: 10, y: 110 })])
  // An undefined preview tells the host that the move is over.
  expect(last('movePreview')).toEqual([undefined])
  expect(shapeNode('a').style.translate).toBe('')
})

test('a line lies over the shapes below it and under those above it', () => {
  const filled = { fill: '#ffffff', height: 100 }
  const line = { id: 'line', kind: 'connector', x: 20, y: 50, width: 260, height: 0, zIndex: 2 } as DrawingElement
  draw([box('frame', 10, 10, { ...filled, zIndex: 1 }), line, box('person', 200, 10, { ...filled, zIndex: 3 })])
  // The topmost node may be a part inside an element, so the id is looked for on the way up.
  const idAt = (x: number) =>
    document
      .elementFromPoint(x, 50)!
      .closest('[data-ui-drawing-element-id]')!
      .getAttribute('data-ui-drawing-element-id')
  // All three places lie on the line. At 60 it covers the frame, at 150 it lies alone, and at 250
  // the shape with the higher `zIndex` covers it.
  expect([idAt(60), idAt(150), idAt(250)]).toEqual(['line', 'line', 'person'])
})

test('an empty frame leaves a press to the words below it', () => {
  const frame = { text: '', fill: 'none', width: 300, height: 200 }
  const { last } = draw([box('words', 20, 20), box('frame', 0, 0, frame)])
  // This place lies within both boxes, and the frame comes later in the list; its lack of text and
  // fill lets the press through.
  drag([[50, 40]])
  expect(last('select')).toEqual(['words', false])
  // Only the frame is here, so it is selected after all.
  drag([[200, 150]])
  expect(last('select')).toEqual(['frame', false])
})

test('a group moves as one, what is locked stays, and a cancelled drag leaves nothing', () => {
  const elements = [
    box('a', 10, 10, { groupId: 'g' }),
    box('b', 200, 10, { groupId: 'g' }),
    box('c', 10, 200, { locked: true }),
  ]
  const { sent, last } = draw(elements)
  // Only `a` is pressed, yet `b` goes along by the same 10, and both arrive in one event.
  drag([
    [50, 30],
    [60, 30],
  ])
  expect((last('updateElements') as [DrawingElement[]])[0].map(({ id, x }) => [id, x])).toEqual([
    ['a', 20],
    ['b', 210],
  ])
  drag([
    [50, 220],
    [90, 220],
  ])
  pointer('pointerdown', shapeNode('a'), 50, 30)
  pointer('pointermove', window, 90, 30)
  pointer('pointercancel', shapeNode('a'), 90, 30)
  // The one `updateElements` is still that of the first drag; neither the locked shape nor the
  // cancelled drag added another.
  expect([sent('updateElement').length, sent('updateElements').length]).toEqual([0, 1])
  expect(shapeNode('a').getBoundingClientRect().x).toBe(10)
})

// The shape is 100 by 50 at (100, 100). With Shift, 100 to the left doubles the width, so the
// height doubles too and the top rises from 100 to 50. The left edge, pulled 200 over a width of
// 100, stops where 1 is left instead of turning the box over.
test.each<[string, string, readonly [number, number], Keys, Partial<DrawingElement>]>([
  ['the corner', '[data-editor-resize-handle="se"]', [30, 40], {}, { x: 100, y: 100, width: 130, height: 90 }],
  [
    'the corner with Shift',
    '[data-editor-resize-handle="nw"]',
    [-100, 0],
    { shiftKey: true },
    { x: 0, y: 50, width: 200 },
  ],
  ['the left edge too far', '[data-editor-resize-handle="w"]', [200, 0], {}, { width: 1 }],
])('resizes by %s', (_, handle, [dx, dy], keys, expected) => {
  const { last } = draw([box('a', 100, 100)], { selectedElementIds: ['a'] })
  // The press needn't lie on the handle, which is named by its selector; only the way from the
  // first place to the last counts.
  drag(
    [
      [100, 100],
      [100 + dx, 100 + dy],
    ],
    keys,
    handle,
  )
  expect(last('updateElement')![0]).toMatchObject(expected)
})

test('a turned shape is resized along its own sides', () => {
  const { last } = draw([box('a', 100, 100, { rotation: 90 })], { selectedElementIds: ['a'] })
  // Turned by 90° about its middle at (150, 125), the shape has its right side at the bottom of
  // the page, at y = 175. Going 20 down therefore adds 20 to the width and nothing to the height.
  drag(
    [
      [150, 175],
      [150, 195],
    ],
    {},
    '[data-editor-resize-handle="e"]',
  )
  const { x, y, width, height } = last('updateElement')![0] as DrawingElement
  // Its upper end on the page stays at 75.
  expect([x + width / 2, y + height / 2 - width / 2, width, height]).toEqual([150, 75, 120, 50])
})

// Turns go in steps of 15°: 52 / 15 is about 3.47 and rounds to 3 steps, 53 / 15 is about 3.53 and
// rounds to 4.
test.each([
  [52, 45],
  [53, 60],
])('with Shift a turn of %i° becomes %i°', (turn, expected) => {
  const { last } = draw([box('a', 100, 100)], { selectedElementIds: ['a'] })
  // A place on a circle of 100 around the middle of the shape; -90° is straight above it, where
  // the turn begins.
  const at = (degrees: number) => {
    const angle = (degrees * Math.PI) / 180
    return [150 + 100 * Math.cos(angle), 125 + 100 * Math.sin(angle)] as const
  }
  drag([at(-90), at(turn - 90)], { shiftKey: true }, '[data-editor-rotate-handle]')
  expect((last('updateElement')![0] as DrawingElement).rotation).toBeCloseTo(expected)
})

test('the corner radius is changed by pointer and keys', () => {
  const { last } = draw([box('a', 100, 100, { shapeType: 'roundRect', cornerRadius: 5 })], {
    selectedElementIds: ['a'],
  })
  drag(
    [
      [105, 100],
      [115, 100],
    ],
    {},
    '[data-editor-adjustment-handle]',
  )
  expect(last('updateElement')![0]).toMatchObject({ cornerRadius: 15 })
  press(view.find('[data-editor-adjustment-handle]').element, 'Shift+ArrowRight')
  press(view.find('[data-editor-adjustment-handle]').element, 'Shift+ArrowRight')
  // The second press gives 15 as well, not 25, because the radius in the props is still 5.
  expect(last('updateElement')![0]).toMatchObject({ cornerRadius: 15 })
})

test('a drawn connector holds on where it begins and ends', () => {
  const { sent, last } = draw([box('a', 10, 10), box('b', 300, 200)], { tool: 'connector' })
  // The press is about 2.8 from the middle of the right side of `a`, (110, 35), and the release
  // about 3.6 from the middle of the left side of `b`, (300, 225). Both ends jump there, which
  // gives 190 by 190 and the sites 1 and 3.
  drag([
    [108, 37],
    [200, 100],
    [302, 222],
  ])
  expect(last('createConnector')).toEqual([
    {
      x: 110,
      y: 35,
      width: 190,
      height: 190,
      fromElementId: 'a',
      fromConnectionSite: 1,
      toElementId: 'b',
      toConnectionSite: 3,
    },
  ])
  // A way of 3 is under the least length of 4, so no connector is made, but the preview must still
  // be ended.
  drag([
    [380, 130],
    [383, 130],
  ])
  expect(sent('createConnector')).toHaveLength(1)
  expect(last('renderPreview')).toEqual([undefined])
  // While a tool is in hand, Escape puts it away and leaves the selection alone.
  press(view.element, 'Escape')
  expect([sent('toolCancel').length, sent('selectionChange').length]).toEqual([1, 0])
})

test('a click on a connection point selects its shape, and a drag begins a connector there', async () => {
  const { sent, last } = draw([box('a', 10, 10), box('b', 300, 200)], { showConnectionPoints: true })
  // The connection points appear only on a shape under the pointer, so it is hovered first and a
  // tick is allowed for rendering.
  pointer('pointerover', shapeNode('a'), 60, 30)
  await nextTick()
  const point = '[data-ui-drawing-connection-handle]'
  // (60, 10) is the middle of the top side of `a`, so a release there leaves a line without
  // length, which counts as a click.
  drag([[60, 10]], {}, point)
  expect([last('select'), sent('createConnector').length]).toEqual([['a', false], 0])
  drag(
    [
      [60, 10],
      [200, 100],
    ],
    {},
    point,
  )
  expect([sent('select').length, sent('createConnector').length]).toEqual([1, 1])
})

test('the end of a connector lets go of one shape and takes the outline of another', async () => {
  const connector = {
    ...box('c', 0, 0, { text: '' }),
    kind: 'connector',
    fromElementId: 'a',
    toElementId: 'b',
  } as const
  const oval = box('o', 300, 200, { shapeType: 'ellipse', height: 100 })
  const { last } = draw([box('a', 10, 10), box('b', 300, 10), oval, connector], { selectedElementIds: ['c'] })
  drag(
    [
      [300, 35],
      [316, 214],
    ],
    {},
    '[data-editor-connector-handle="end"]',
  )
  const moved = last('updateElement')![0] as DrawingElement
  expect(moved).toMatchObject({ fromElementId: 'a', toElementId: 'o' })
  // The release at (316, 214) is more than 14 from each side's middle, so the end takes the
  // nearest place on the oval. It is kept in fractions of the 100 by 100 box, near (316 - 300) /
  // 100 and (214 - 200) / 100.
  expect(moved.toConnectionPosition!.x).toBeCloseTo(0.16, 1)
  expect(moved.toConnectionPosition!.y).toBeCloseTo(0.14, 1)
})

// Width and height are judged apart. A press has neither and gets 220 by 56; the flat drag keeps
// its width of 100, while its height of 2 is replaced by 56 and its top stays at the press.
test.each([
  ['a press', [[50, 60]], { x: 50, y: 60, width: 220, height: 56 }],
  [
    'a flat drag',
    [
      [150, 60],
      [50, 58],
    ],
    { x: 50, y: 60, width: 100, height: 56 },
  ],
] as const)('the text box tool after %s', (_, places, expected) => {
  const { last } = draw([], { tool: 'text' })
  drag(places)
  expect(last('createTextBlock')).toEqual([expected])
})

test('a rectangle selects what it touches', () => {
  const { last, sent } = draw([box('a', 10, 10), box('b', 200, 10), box('c', 10, 200)], { selectedElementIds: ['c'] })
  // Too short for a rectangle, this is a click on empty ground, which clears the selection.
  drag([
    [150, 100],
    [152, 101],
  ])
  expect(last('selectionChange')).toEqual([[]])
  drag([
    [150, 100],
    [110, 60],
  ])
  // The rectangle ends exactly on the corner of `a` at (110, 60), and touching is enough.
  expect(last('selectionChange')).toEqual([['a']])
  drag(
    [
      [150, 100],
      [250, 40],
    ],
    { shiftKey: true },
  )
  // With Shift the hits join the selection in the props, which is still `c`, not the `a` of the
  // drag before.
  expect(last('selectionChange')).toEqual([['c', 'b']])
  expect(sent('updateElement')).toEqual([])
})

test('everything works by keys', () => {
  const elements = [box('a', 10, 10), box('b', 200, 10, { hidden: true })]
  const { node, last, sent } = draw(elements, { selectedElementIds: ['a'] })
  press(shapeNode('a'), ' ')
  expect(last('select')).toEqual(['a', false])
  press(shapeNode('a'), 'Shift+ArrowUp')
  expect(last('updateElement')![0]).toMatchObject({ x: 10, y: 0 })
  // With the focus on the canvas itself the selection is moved. Here y is 10 again, as the step
  // before was never written back.
  press(node, 'ArrowRight')
  expect(last('updateElement')![0]).toMatchObject({ x: 11, y: 10 })
  // `Ctrl+X` shows that capitals work too, and `Ctrl+a` leaves out `b` because it is hidden.
  for (const [keys, event, value] of [
    ['Ctrl+c', 'copyElements', [elements[0]]],
    ['Ctrl+X', 'cutElements', [elements[0]]],
    ['Ctrl+d', 'duplicateElements', [elements[0]]],
    ['Ctrl+a', 'selectionChange', ['a']],
    ['Escape', 'selectionChange', []],
    ['Delete', 'deleteElements', ['a']],
  ] as const) {
    expect(press(node, keys)).toBe(true)
    expect(last(event)).toEqual([value])
  }
  // On a focused shape a single deletion has its own event, whereas the canvas above sent a list
  // even for one id.
  press(shapeNode('a'), 'Backspace')
  expect(sent('deleteElement')).toEqual([['a']])
  // Tab is left to the page, so the focus can move on.
  expect(press(node, 'Tab')).toBe(false)
})

test('what can only be read is selected and copied, not changed', () => {
  const { node, sent } = draw([box('a', 10, 10)], { readonly: true, selectedElementIds: ['a'] })
  // The key is taken although nothing is cut, which keeps the browser from acting on it.
  expect(press(node, 'Ctrl+x')).toBe(true)
  press(node, 'Delete')
  press(node, 'Ctrl+c')
  press(shapeNode('a'), 'Enter')
  drag([
    [50, 30],
    [90, 30],
  ])
  // `emitted` also records native events of the root, such as `keydown`. Their names have no
  // capital inside and drop out here, and so does `select`.
  expect(Object.keys(view.emitted()).filter((name) => /^[a-z]+[A-Z]/.test(name))).toEqual(['copyElements'])
  expect(sent('copyElements')).toHaveLength(1)
})

/**
 * Null while no editor is open, which the phone test relies on; a text slot has another mark than
 * the editor of a whole shape.
 */
const editor = () =>
  (view.element as Element).querySelector<HTMLElement>('[data-ui-drawing-text-editor], [data-ui-drawing-text-slot]')!
/**
 * Setting `textContent` fires no event, so the `input` event that typing would cause is sent by
 * hand.
 */
function type(text: string) {
  editor().textContent = text
  editor().dispatchEvent(new InputEvent('input', { bubbles: true }))
}

test('typing on a shape, with steps of its own to undo', async () => {
  const { last, sent } = draw([box('a', 10, 10)])
  press(shapeNode('a'), 'Enter')
  await nextTick()
  await nextTick()
  // Once open, the editor has the focus and all its text selected, so typing would replace it.
  expect([document.activeElement, getSelection()!.toString()]).toEqual([editor(), 'a'])
  for (const text of ['ab', 'abc', 'abcd']) type(text)
  expect(press(editor(), 'Ctrl+Alt+z')).toBe(false)
  // Each input is a step: two undos lead from `abcd` to `ab`, one redo leads to `abc`, and that is
  // what leaving the editor sends.
  press(editor(), 'Ctrl+z')
  press(editor(), 'Ctrl+z')
  expect(editor().textContent).toBe('ab')
  press(editor(), 'Ctrl+Shift+z')
  expect(editor().textContent).toBe('abc')
  editor().blur()
  expect(last('updateElement')![0]).toMatchObject({ id: 'a', text: 'abc' })

  view.find('[data-ui-drawing-element-id="a"]').element.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }))
  await nextTick()
  type('lost')
  // Escape throws the typed text away: the count of updates stays at 1, and the focus returns to
  // the canvas.
  press(editor(), 'Escape')
  await nextTick()
  expect([sent('updateElement').length, document.activeElement]).toEqual([1, view.element])
})

test('formatted text keeps its formats where nothing was typed', async () => {
  const textRuns = [{ text: 'bold', format: { bold: true } }, { text: ' plain' }]
  const { last } = draw([box('a', 10, 10, { text: undefined, textRuns })])
  press(shapeNode('a'), 'Enter')
  await nextTick()
  expect(editor().textContent).toBe('bold plain')
  type('bold simple')
  editor().blur()
  // Only the second word was replaced, so the bold run stays whole and the new word takes the
  // place of the unformatted one.
  expect(last('updateElement')![0]).toMatchObject({
    text: 'bold simple',
    textRuns: [{ text: 'bold', format: { bold: true } }, { text: ' simple' }],
  })
})

test('a tap on a selected shape of a phone opens its text, a drag moves it', async () => {
  const { last } = draw([box('a', 10, 10)], { interactionMode: 'mobile', selectedElementIds: ['a'] })
  const touch = { pointerType: 'touch' }
  drag(
    [
      [50, 30],
      [70, 30],
    ],
    touch,
  )
  expect(last('updateElement')![0]).toMatchObject({ x: 30 })
  expect(editor()).toBeNull()
  // With a finger a drag begins at 8 pixels: the 20 before moved the shape, these 5 still count as
  // a tap.
  drag(
    [
      [50, 30],
      [55, 30],
    ],
    touch,
  )
  await nextTick()
  expect(editor()).not.toBeNull()
})

test('the texts inside a shape are typed one after another', async () => {
  const slots = ['one', 'two'].map((id, index) => ({ id, x: 0, y: index * 50, width: 100, height: 50, text: id }))
  const geometry = { width: 100, height: 100, paths: [{ d: 'M 0 0 H 100 V 100 H 0 Z' }], textSlots: slots }
  const { last } = draw([box('a', 10, 10, { geometry, text: undefined })], { selectedElementIds: ['a'] })
  const region = () => view.find('[data-ui-drawing-text-slot-region="a:one"]').element
  pointer('pointerdown', region(), 30, 20)
  pointer('pointerup', window, 30, 20)
  // Synthetic pointer events bring no click of their own, so it is sent separately.
  region().dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }))
  await nextTick()
  expect(editor().dataset.uiDrawingTextSlot).toBe('a:one')
  type('first')
  // Tab writes the first slot and goes on to the second; after the last slot it is left to the
  // page.
  expect(press(editor(), 'Tab')).toBe(true)
  await nextTick()
  const written = (last('updateElement')![0] as DrawingElement).geometry!.textSlots!
  expect(written.map(({ text }) => text)).toEqual(['first', 'two'])
  expect(editor().dataset.uiDrawingTextSlot).toBe('a:two')
  expect(press(editor(), 'Tab')).toBe(false)
})

test('takes a paste that it can use, and leaves others to the page', () => {
  const { node, sent } = draw([])
  const paste = (type?: string) => {
    const clipboardData = new DataTransfer()
    if (type) clipboardData.setData(type, 'x')
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    node.dispatchEvent(event)
    return event.defaultPrevented
  }
  // An empty clipboard and `text/uri-list` are left alone, while any type under `application/` is
  // taken.
  expect([paste(), paste('text/uri-list'), paste('text/plain'), paste('application/x-own')]).toEqual([
    false,
    false,
    true,
    true,
  ])
  expect(sent('pasteRequest')).toHaveLength(2)
})

test('all shapes that shrink their texts do so by the same share', async () => {
  const fit = { textFit: 'shrink', textFormat: { fontSizePt: 20 } } as const
  draw([box('a', 10, 10, { ...fit, text: 'several words that need room' }), box('b', 200, 10, { ...fit, text: 'b' })])
  const sizes = () => view.findAll('.qrn-kit-ui-drawing-canvas__plain-text').map((text) => text.attributes('style'))
  // Fitting takes time, so this is asked repeatedly. While the styles differ the value is false
  // and the check fails; once they agree it is the common size, which must fall from 20 to under
  // 16 even for the single letter.
  await expect
    .poll(() => sizes()[0] === sizes()[1] && parseFloat(/font-size: (.*)pt/.exec(sizes()[0]!)![1]!))
    .toBeLessThan(16)
})

test('a still picture can not be touched', () => {
  const { node } = draw([box('a', 10, 10)], { preview: true })
  expect([node.getAttribute('role'), node.tabIndex, shapeNode('a').tabIndex]).toEqual(['img', -1, -1])
  // Presses go through the picture to what lies beneath it.
  expect(getComputedStyle(node).pointerEvents).toBe('none')
})
