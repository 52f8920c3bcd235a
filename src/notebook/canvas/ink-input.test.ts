/*
 * Drives `InkInput` with plain objects in place of pointer events and the view, then compares the
 * events it emits or the calls it makes on the view. `toPage` hands back what it gets and the zoom
 * is 1, so client pixels and page points are the same numbers here.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createNotebookPage, type StrokeElement } from '../model'
import type { NoteCanvasSettings } from './canvas-props'
import { InkInput } from './ink-input'
import type { NoteView } from './note-view'

// Also runs after a failed test, so that a fake clock can't leak into the next one.
afterEach(() => void vi.useRealTimers())

test('the eraser at a pen’s other end is as wide as the eraser, not as the pen’s ink', () => {
  // The pointer comes down at y 20, 10 points below this line: near enough for the 12 of
  // `eraserWidth`, too far for the 2 of `width`.
  const line = { id: 'a', kind: 'stroke', width: 2, points: [0, 100].map((x) => ({ x, y: 10, pressure: 0.5 })) }
  const page = createNotebookPage({ width: 600, height: 800 })
  const layers = [{ ...page.layers[0]!, elements: [line as unknown as StrokeElement] }]
  const settings = { page: { ...page, layers }, tool: 'pen', width: 2, eraserWidth: 12, zoom: 1, selected: [] }
  const view = { toPage: (point: object) => point, request() {}, restore() {} }
  const events: unknown[] = []
  const emit = (...event: unknown[]) => events.push(event)
  const input = new InkInput(settings as unknown as NoteCanvasSettings, view as unknown as NoteView, emit, () => null)
  const surface = { setPointerCapture() {}, hasPointerCapture: () => false }
  const at = { pointerId: 1, pointerType: 'pen', clientX: 50, clientY: 20, currentTarget: surface, target: surface }
  // Button 5 makes `down` take the eraser although the tool in the settings is still the pen,
  // which is why `eraserWidth` counts.
  input.down({ ...at, button: 5, buttons: 32 } as unknown as PointerEvent)
  input.up({ ...at, button: 5, buttons: 0 } as unknown as PointerEvent)
  expect(events).toContainEqual(['erase', ['a']])
})

test('a small loop that a busy machine hears of late and at once is ink, and a pen that rests is none', () => {
  vi.useFakeTimers()
  const page = createNotebookPage({ width: 600, height: 800 })
  const settings = { page, tool: 'pen', brushSettings: {}, width: 2, zoom: 1, selected: [], pencilMenuEnabled: true }
  const view = { toPage: (point: object) => point, request() {}, restore() {} }
  const surface = { setPointerCapture() {} }
  const at = (clientX: number, clientY: number) => ({
    pointerId: 1,
    pointerType: 'pen',
    pressure: 0.5,
    button: 0,
    buttons: 1,
    clientX,
    clientY,
    currentTarget: surface,
  })
  const written = (way: readonly (readonly [number, number])[]) => {
    const events: unknown[] = []
    const emit = (...event: unknown[]) => events.push(event[0])
    const input = new InkInput(settings as unknown as NoteCanvasSettings, view as unknown as NoteView, emit, () => null)
    input.down(at(50, 50) as unknown as PointerEvent)
    // Outlasts the hold time of 650 ms, so the press already counts as resting when the first move
    // comes in.
    vi.advanceTimersByTime(1000)
    // The loop ends 4 pixels from its start, within the 5 of a resting pointer. Its first sample
    // is about 10.8 away, so ink results only if the samples are looked at one by one.
    const getCoalescedEvents = () => way.map((place) => at(...place))
    input.move({ ...at(...way.at(-1)!), getCoalescedEvents } as unknown as PointerEvent)
    input.up(at(...way.at(-1)!) as unknown as PointerEvent)
    return events.includes('add')
  }
  expect([
    written([
      [54, 40],
      [57, 34],
      [52, 42],
      [50, 54],
    ]),
    written([
      [51, 50],
      [52, 51],
    ]),
  ]).toEqual([true, false])
})

test('a hand that slips a little as it lies down moves and zooms nothing, fingers take the page all their way', () => {
  const page = createNotebookPage({ width: 600, height: 800 })
  const settings = { page, tool: 'pen', zoom: 1, selected: [] }
  const surface = { setPointerCapture() {} }
  const touch = (pointerId: number, [clientX, clientY]: readonly [number, number]) =>
    ({ pointerId, pointerType: 'touch', button: 0, buttons: 1, clientX, clientY, currentTarget: surface }) as unknown
  // Takes one list of places per finger. All fingers go down at their first place, then move in
  // turn, step by step.
  const moved = (...fingers: readonly (readonly (readonly [number, number])[])[]) => {
    const calls: unknown[] = []
    const view = {
      isBoard: { value: true },
      toPage: (point: object) => point,
      hold() {},
      release() {},
      pan: ({ x, y }: { x: number; y: number }) => calls.push([x, y]),
      zoomAt: (zoom: number) => calls.push(zoom),
    }
    const input = new InkInput(
      settings as never,
      view as unknown as NoteView,
      () => {},
      () => null,
    )
    for (const [id, [start]] of fingers.entries()) input.down(touch(id, start!) as PointerEvent)
    for (const step of fingers[0]!.keys()) {
      // Step 0 is where the finger went down, so it makes no move.
      if (step) for (const [id, way] of fingers.entries()) input.move(touch(id, way[step]!) as PointerEvent)
    }
    return calls
  }
  // The palm ends about 9.2 pixels from its start, within the slip of 10. The finger's step to 70
  // passes that and pans the whole 20, and the next one pans 1. The pinch doubles the distance
  // from 100 to 200, so zoom 1 becomes 2.
  expect({
    palm: moved([
      [50, 50],
      [54, 53],
      [57, 56],
    ]),
    palmAndFinger: moved(
      [
        [50, 50],
        [53, 52],
      ],
      [
        [90, 130],
        [96, 135],
      ],
    ),
    finger: moved([
      [50, 50],
      [54, 50],
      [70, 50],
      [71, 50],
    ]),
    pinch: moved(
      [
        [0, 0],
        [0, 0],
      ],
      [
        [100, 0],
        [200, 0],
      ],
    ),
  }).toEqual({
    palm: [],
    palmAndFinger: [],
    finger: [
      [-20, 0],
      [-1, 0],
    ],
    pinch: [2],
  })
})
