import { expect, it } from 'vitest'
import { shallowRef } from 'vue'
import type { OpenNotebook } from './use-notebook'
import { useNotesView } from './use-notes-view'

it('fingers draw until a pen comes, in whichever notebook, unless somebody decides', () => {
  const page = { value: undefined } as OpenNotebook['page']
  const parts = { stage: shallowRef(null), canvas: shallowRef(null), isReadonly: () => false, isCompact: () => false }
  const open = () => useNotesView({ page } as OpenNotebook, parts)
  const { options, notePen } = open()
  expect(options.value.fingerDraw).toBe(true)
  notePen()
  expect(options.value.fingerDraw).toBe(false)
  expect(open().options.value.fingerDraw).toBe(false)
  options.value.fingerDraw = true
  notePen()
  expect(options.value.fingerDraw).toBe(true)
})
