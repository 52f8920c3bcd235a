/*
 * Hides and shows an editor around the tray and checks that the pens' offset survives, although
 * the hidden editor has no size.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { h, nextTick, ref } from 'vue'
import NotesToolTray from './NotesToolTray.vue'

test('the pens lie where they lay after another document was in view', async () => {
  const offset = ref({ x: 30, y: -40 })
  const isShown = ref(true)
  const ink = { color: '#222b40', highlighterColor: '#facc15', highlighterWidth: 14, eraserWidth: 12 }
  const editor = mount(
    () =>
      h('div', { class: 'vorn-notes', style: `position: fixed; inset: 0; display: ${isShown.value ? '' : 'none'}` }, [
        h(NotesToolTray, {
          ...ink,
          pens: [],
          tool: 'lasso',
          penStyle: '',
          offset: offset.value,
          'onUpdate:offset': (place) => (offset.value = place),
        }),
      ]),
    { attachTo: document.body },
  )
  const resized = vi.fn<() => void>()
  new ResizeObserver(resized).observe(editor.element)
  // An observer reports once at the start, then for hiding and for showing, which makes 1, 2 and
  // 3. Waiting for each count keeps the comparison from running before the browser has told of the
  // resize.
  await vi.waitFor(() => expect(resized).toHaveBeenCalledTimes(1))
  // Read only now, so that a shift during the first layout doesn't count.
  const { x, y } = offset.value
  for (const shown of [false, true]) {
    isShown.value = shown
    await nextTick()
    await vi.waitFor(() => expect(resized).toHaveBeenCalledTimes(shown ? 3 : 2))
  }
  expect(offset.value).toEqual({ x, y })
  editor.unmount()
})
