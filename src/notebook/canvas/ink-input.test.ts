import { expect, test } from 'vitest'
import { createNotebookPage, type StrokeElement } from '../model'
import type { NoteCanvasSettings } from './canvas-props'
import { InkInput } from './ink-input'
import type { NoteView } from './note-view'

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
