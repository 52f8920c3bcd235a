import { expect, it } from 'vitest'
import { shallowRef } from 'vue'
import type { OpenNotebook } from './use-notebook'
import { useNotesView } from './use-notes-view'

it('fingers draw until a pen does, unless somebody decides', () => {
  const page = { value: undefined } as OpenNotebook['page']
  const parts = { stage: shallowRef(null), canvas: shallowRef(null), isReadonly: () => false, isCompact: () => false }
  const { options, notePen } = useNotesView({ page } as OpenNotebook, parts)
  expect(options.value.fingerDraw).toBe(true)
  notePen()
  expect(options.value.fingerDraw).toBe(false)
  options.value.fingerDraw = true
  notePen()
  expect(options.value.fingerDraw).toBe(true)
})
