/*
 * Checks when the notes view lets fingers draw and when it fits its zoom, with plain objects
 * standing in for the stage and the canvas. The first test leaves its mark on state that views
 * share, so its steps build on each other. The other two change the size or the page under one
 * view and then ask it to fit again.
 */
import { expect, it, vi } from 'vitest'
import { shallowRef } from 'vue'
import { createNotebook } from '../model'
import type { OpenNotebook } from './use-notebook'
import { type NoteCanvas, useNotesView } from './use-notes-view'

it('fingers draw until a pen comes, in whichever notebook, unless somebody decides', () => {
  const page = { value: undefined } as OpenNotebook['page']
  const parts = { stage: shallowRef(null), canvas: shallowRef(null), isReadonly: () => false, isCompact: () => false }
  const open = () => useNotesView({ page } as OpenNotebook, parts)
  const { options, notePen } = open()
  expect(options.value.fingerDraw).toBe(true)
  notePen()
  expect(options.value.fingerDraw).toBe(false)
  // A second view starts with what the first one learned, as both refer to the same ref.
  expect(open().options.value.fingerDraw).toBe(false)
  options.value.fingerDraw = true
  notePen()
  expect(options.value.fingerDraw).toBe(true)
})

it('a board that opens behind another document is fitted once it shows', () => {
  const board = {
    ...createNotebook('Notes', true).pages[0]!,
    background: { kind: 'image', x: 0, y: 0, width: 400, height: 300 },
  }
  const size = { clientWidth: 0, clientHeight: 0 }
  const focusView = vi.fn()
  // Runs the frame's callback at once, so the deferred fit is done before the next line.
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => draw())
  const view = useNotesView({ page: shallowRef(board) } as unknown as OpenNotebook, {
    stage: shallowRef(size as HTMLElement),
    canvas: shallowRef({ focusView } as unknown as NoteCanvas),
    isReadonly: () => false,
    isCompact: () => false,
  })
  view.fitNotebookZoom()
  expect(focusView).not.toHaveBeenCalled()
  Object.assign(size, { clientWidth: 900, clientHeight: 700 })
  view.fitAgain()
  // The first call has cleared the unseen mark, so this one must not move the view again.
  view.fitAgain()
  expect(focusView).toHaveBeenCalledOnce()
  vi.unstubAllGlobals()
})

it('sheets are fitted as the last one was, also after a board', () => {
  vi.stubGlobal('innerWidth', 1100)
  const [sheet, board] = [false, true].map((infinite) => createNotebook('Notes', infinite).pages[0]!)
  const page = shallowRef(sheet)
  const { zoom, showPage, fitNotebookZoom } = useNotesView({ page } as unknown as OpenNotebook, {
    stage: shallowRef({ clientWidth: 900, clientHeight: 700 } as HTMLElement),
    canvas: shallowRef({ toTop: () => {} } as NoteCanvas),
    isReadonly: () => false,
    isCompact: () => false,
  })
  showPage()
  fitNotebookZoom(false, true)
  const { value: fitting } = zoom
  // The empty board sets the zoom to 1. As the fitted width gives more than 1, getting that value
  // back shows that the sheet was fitted anew by the remembered choice.
  for (const next of [board, sheet]) {
    page.value = next
    showPage()
  }
  expect([fitting > 1, zoom.value]).toEqual([true, fitting])
  vi.unstubAllGlobals()
})
