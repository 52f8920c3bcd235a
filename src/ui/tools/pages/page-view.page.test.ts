import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { defineComponent, h, nextTick, shallowRef, useTemplateRef } from 'vue'
import { usePageView } from './page-view'

test('a page that had to get smaller when it was turned has its old size again once it is turned back', async () => {
  const [upright, across] = [
    { width: 600, height: 800 },
    { width: 800, height: 600 },
  ]
  const sizes = shallowRef([upright])
  let view!: ReturnType<typeof usePageView>
  const Pages = defineComponent(() => {
    view = usePageView(useTemplateRef<HTMLElement>('viewport'), sizes)
    return () => h('div', { ref: 'viewport', style: 'width: 700px; height: 500px; overflow: auto' }, 'Pages')
  })
  const shown = mount(Pages, { attachTo: document.body })
  async function turn(size: typeof upright) {
    sizes.value = [size]
    await nextTick()
    view.fitTurned()
    await nextTick()
    return view.zoom.value
  }
  expect(await turn(across)).toBeLessThan(0.9)
  expect(await turn(upright)).toBe(1)
  shown.unmount()
})
