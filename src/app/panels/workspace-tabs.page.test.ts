/*
 * Runs the tab strip in a real browser, since dragging, scrolling and measured positions are what
 * it checks. Each test attaches the strip to the page, acts on tabs found by their `data-tab-id`,
 * and unmounts it at the end even when an expectation fails, so that nothing stays behind for the
 * next test.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import WorkspaceTabs from './WorkspaceTabs.vue'

test('a tab is dragged to another place, and the next click on any tab counts', async () => {
  const items = [
    { id: 'home', label: 'Files', fixed: true },
    { id: 'one', label: 'One' },
    { id: 'two', label: 'Two' },
  ]
  const props = { items, activeId: 'one', unsavedLabel: 'Unsaved' }
  const wrapper = mount(WorkspaceTabs, { attachTo: document.body, props })
  const tab = (id: string) => wrapper.get(`[data-tab-id=${id}] [role=tab]`).element
  try {
    // Two pixels from the left edge is well left of the tab's centre, so the drop counts as
    // `before`.
    await userEvent.dragAndDrop(tab('two'), tab('one'), { targetPosition: { x: 2, y: 8 } })
    expect(wrapper.emitted('reorder')).toEqual([[{ draggedId: 'two', targetId: 'one', position: 'before' }]])
    // Dragging a tab must not choose it as well.
    expect(wrapper.emitted('select')).toBeUndefined()
    await userEvent.click(tab('home'))
    expect(wrapper.emitted('select')).toEqual([['home']])
  } finally {
    wrapper.unmount()
  }
})

// Sixty long names can't fit, so the strip has to scroll while the fixed tab stays at its left
// edge.
test('however many tabs there are, the way home stays in sight, beside the chosen one', async () => {
  const others = Array.from({ length: 60 }, (_, index) => ({ id: `t${index}`, label: `Photograph number ${index}` }))
  const items = [{ id: 'home', label: 'Files', fixed: true }, ...others]
  const wrapper = mount(WorkspaceTabs, { attachTo: document.body, props: { items, activeId: 't59', unsavedLabel: '' } })
  const place = (id: string) => wrapper.get(`[data-tab-id=${id}]`).element.getBoundingClientRect()
  try {
    const strip = wrapper.element.getBoundingClientRect()
    // The places are compared only after the strip has got its left scroll padding.
    await expect.poll(() => getComputedStyle(wrapper.element).scrollPaddingLeft).not.toBe('0px')
    // First, last and middle, so the strip has to move in both directions.
    for (const activeId of ['t0', 't59', 't20']) {
      await wrapper.setProps({ activeId })
      // One pixel of tolerance allows for fractional widths.
      await expect.poll(() => place(activeId).right <= strip.right + 1).toBe(true)
      expect(place('home').left).toBeCloseTo(strip.left, 0)
      expect(place(activeId).left).toBeGreaterThanOrEqual(place('home').right)
    }
    // This is the element around the strip, not the browser's window. Narrowing it must bring the
    // chosen tab `t20` back into sight without another choice.
    const window = wrapper.element.parentElement!
    window.style.width = '320px'
    await expect.poll(() => place('t20').right - wrapper.element.getBoundingClientRect().right).toBeLessThanOrEqual(1)
    window.style.width = ''
    // A mouse's wheel leads back to the first ones.
    wrapper.element.dispatchEvent(new WheelEvent('wheel', { deltaY: -10_000, bubbles: true }))
    await expect.poll(() => place('t0').left).toBeGreaterThanOrEqual(place('home').right - 1)
    // Their names differ at the end only.
    expect(wrapper.get('[data-tab-id=t19] bdi').element.getBoundingClientRect().right).toBeLessThan(place('t19').right)
  } finally {
    wrapper.unmount()
  }
})
