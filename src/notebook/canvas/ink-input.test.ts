import { afterEach, expect, test, vi } from 'vitest'
import { createNotebookPage, type StrokeElement } from '../model'
import type { NoteCanvasSettings } from './canvas-props'
import { InkInput } from './ink-input'
import type { NoteView } from './note-view'

afterEach(() => void vi.useRealTimers())

test('the eraser at a pen’s other end is as wide as the eraser, not as the pen’s ink', () => {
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
    vi.advanceTimersByTime(1000)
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
