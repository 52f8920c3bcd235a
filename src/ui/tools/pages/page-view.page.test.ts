/*
 * Mounts small views around usePageView in a real browser and checks zoom, active page and scroll
 * offset after turning, resizing, stepping and touching. The results depend on layout, so each
 * view is attached to the body and unmounted at the end. What a call sets at once is checked
 * directly or after a tick; what follows from scroll events or the ResizeObserver is waited for.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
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
  // Across, 800 units exceed the 700 pixels, so the page is fitted to (700 - 40) / 800, about
  // 0.83. Upright, 600 fit at the remembered zoom of 1, which comes back.
  expect(await turn(across)).toBeLessThan(0.9)
  expect(await turn(upright)).toBe(1)
  shown.unmount()
})

test('a page that a turned tablet would cut off gets smaller until it is turned back', async () => {
  const sizes = shallowRef([{ width: 800, height: 1000 }])
  let view!: ReturnType<typeof usePageView>
  const Pages = defineComponent(() => {
    view = usePageView(useTemplateRef<HTMLElement>('viewport'), sizes)
    return () => h('div', { ref: 'viewport', style: 'width: 100vw; height: 500px; overflow: auto' }, 'Pages')
  })
  // Set before mounting, as the view notes its width and orientation once the viewport element
  // appears and compares later sizes with them.
  await page.viewport(1000, 700)
  const shown = mount(Pages, { attachTo: document.body })
  await page.viewport(700, 1000)
  await expect.poll(() => view.zoom.value).toBeLessThan(0.9)
  await page.viewport(1000, 700)
  await expect.poll(() => view.zoom.value).toBe(1)
  shown.unmount()
})

test('who scrolls on right after they were led to a page is on the one that they see', async () => {
  const sizes = shallowRef(Array.from({ length: 5 }, () => ({ width: 300, height: 400 })))
  let view!: ReturnType<typeof usePageView>
  const Pages = defineComponent(() => {
    view = usePageView(useTemplateRef<HTMLElement>('viewport'), sizes)
    const page = (_: object, index: number) => h('div', { 'data-page-number': index + 1, style: 'height: 400px' })
    // goToPage scrolls by offsetTop, which counts from the viewport only if that is positioned.
    const style = 'position: relative; width: 400px; height: 500px; overflow: auto'
    return () => h('div', { ref: 'viewport', style, onScroll: view.scrolled }, sizes.value.map(page))
  })
  const shown = mount(Pages, { attachTo: document.body })
  const scrolled = () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
  view.goToPage(4)
  // The first look after goToPage records where the jump ended, at 1188. Without this wait it
  // would record 0 instead and keep page 4.
  await scrolled()
  expect(view.activePage.value).toBe(4)
  // This is more than half the view's 500 pixels away, so the chosen page is dropped before its
  // 700 milliseconds end. Page 1 then shows 400 pixels, page 2 only 100.
  shown.element.scrollTop = 0
  await vi.waitFor(() => expect(view.activePage.value).toBe(1))
  shown.unmount()
})

test('pages that were seen whole stay so beside something that takes their room, and get it back', async () => {
  const sizes = shallowRef([{ width: 600, height: 800 }])
  let view!: ReturnType<typeof usePageView>
  let reserved = 0
  const Pages = defineComponent(() => {
    view = usePageView(useTemplateRef<HTMLElement>('viewport'), sizes, { reserved: () => reserved })
    return () => h('div', { ref: 'viewport', style: 'width: 700px; height: 500px; overflow: auto' }, 'Pages')
  })
  const shown = mount(Pages, { attachTo: document.body })
  const zoomWith = async (room: number) => {
    reserved = room
    if (room) view.makeRoom()
    else view.takeRoom()
    await nextTick()
    return view.zoom.value
  }
  // (700 - 300 - 40) / 600 is 0.6.
  expect(await zoomWith(300)).toBe(0.6)
  expect(await zoomWith(0)).toBe(1)
  // Whoever looks closer than that has chosen so.
  await view.setZoom(2)
  // At 200 % the page is 1200 pixels wide and already cut off by the view, so makeRoom leaves it
  // alone.
  expect(await zoomWith(300)).toBe(2)
  // The view may get narrower before the other goes.
  view.fit('width')
  shown.element.style.width = '500px'
  // With 300 pixels still reserved, (500 - 300 - 40) / 600 rounds to 0.27. Once they are free,
  // takeRoom fits the width anew: 460 / 600 gives 0.77, not the earlier 0.6.
  await vi.waitFor(() => expect(view.zoom.value).toBeLessThan(0.4))
  expect(await zoomWith(0)).toBe(0.77)
  shown.unmount()
})

test('a fitted page stays in the middle of a view that gets narrower, also where others are wider', async () => {
  const sizes = shallowRef([
    { width: 600, height: 800 },
    { width: 1200, height: 800 },
  ])
  let view!: ReturnType<typeof usePageView>
  const Pages = defineComponent(() => {
    view = usePageView(useTemplateRef<HTMLElement>('viewport'), sizes)
    const page = ({ width, height }: { width: number; height: number }, index: number) => {
      const size = `width: ${width * view.zoom.value}px; height: ${height * view.zoom.value}px`
      return h('div', { 'data-page-number': index + 1, style: `margin: auto; ${size}` })
    }
    const style = 'position: relative; width: 800px; height: 500px; overflow: auto'
    // The column is as wide as the wider page, 720 pixels at a zoom of 0.6, so the first page gets
    // to the middle of the view only by scrolling sideways.
    return () => h('div', { ref: 'viewport', style }, h('div', { style: 'width: max-content' }, sizes.value.map(page)))
  })
  const shown = mount(Pages, { attachTo: document.body })
  view.fit('width')
  await nextTick()
  shown.element.style.width = '400px'
  const { left } = shown.element.getBoundingClientRect()
  const middle = () => {
    const box = shown.element.querySelector('[data-page-number]')!.getBoundingClientRect()
    return Math.abs(box.left + box.width / 2 - left - shown.element.clientWidth / 2)
  }
  await expect.poll(() => view.zoom.value).toBeLessThan(0.7)
  await expect.poll(middle).toBeLessThan(2)
  shown.unmount()
})

test('steps lead from row to row where pages stand beside each other', async () => {
  const sizes = shallowRef(Array.from({ length: 5 }, () => ({ width: 200, height: 300 })))
  let view!: ReturnType<typeof usePageView>
  const Pages = defineComponent(() => {
    view = usePageView(useTemplateRef<HTMLElement>('viewport'), sizes)
    const page = (_: object, index: number) =>
      h('div', { 'data-page-number': index + 1, style: 'width: 200px; height: 300px' })
    const style = 'position: relative; display: flex; flex-wrap: wrap; width: 420px; height: 320px; overflow: auto'
    return () => h('div', { ref: 'viewport', style }, sizes.value.map(page))
  })
  const shown = mount(Pages, { attachTo: document.body })
  const led = ([1, 1, 1, -1, -1, -1] as const).map((by) => {
    view.step(by)
    return view.activePage.value
  })
  // Two pages fit in 420 pixels, so rows start at 1, 3 and 5. Back from 5, the step reaches 4 and
  // goes on to 3, the first of its row. At both ends goToPage clamps the number.
  expect(led).toEqual([3, 5, 5, 3, 1, 1])
  shown.unmount()
})

test('two fingers scroll where a tool has all touches, and leave the zoom alone', () => {
  const sizes = shallowRef([{ width: 300, height: 2000 }])
  let view!: ReturnType<typeof usePageView>
  const Pages = defineComponent(() => {
    view = usePageView(useTemplateRef<HTMLElement>('viewport'), sizes)
    const { down: onPointerdown, move: onPointermove, up: onPointerup } = view.touch
    // Without touch-action none, the two fingers would only zoom and not scroll.
    const tool = h('div', { class: 'tool', style: 'height: 2000px; touch-action: none' })
    const style = 'width: 400px; height: 500px; overflow: auto'
    return () => h('div', { ref: 'viewport', style, onPointerdown, onPointermove, onPointerup }, [tool])
  })
  const shown = mount(Pages, { attachTo: document.body })
  const touch = (type: string, pointerId: number, clientY: number) => {
    const facts = { pointerId, pointerType: 'touch', clientX: 100 * pointerId, clientY, bubbles: true }
    shown.find('.tool').element.dispatchEvent(new PointerEvent(type, facts))
  }
  for (const finger of [1, 2]) touch('pointerdown', finger, 400)
  // The first finger's move scrolls by 50, half its way, and widens the distance from 100 to about
  // 141. The second scrolls the other 50 and restores the distance; as the zoom is reckoned from
  // the start of the pinch, it ends at 1.
  for (const finger of [1, 2]) touch('pointermove', finger, 300)
  for (const finger of [1, 2]) touch('pointerup', finger, 300)
  expect([shown.element.scrollTop, view.zoom.value]).toEqual([100, 1])
  shown.unmount()
})
