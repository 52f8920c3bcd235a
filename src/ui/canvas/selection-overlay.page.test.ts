/*
 * Mounts the selection overlay on a page scaled by a transform and measures its handles as they
 * appear on the screen.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import UiSelectionOverlay from './UiSelectionOverlay.vue'

test.each([0.25, 1, 4])('handles are as large and their lines as thin on a page scaled by %s', (zoom) => {
  const page = document.body.appendChild(document.createElement('div'))
  page.style.cssText = `--qrn-kit-ui-canvas-zoom: ${zoom}; width: 100px; transform: scale(${zoom})`
  const wrapper = mount(UiSelectionOverlay, { attachTo: page, props: { x: 0, y: 0, width: 80, height: 80 } })
  for (const { element } of wrapper.findAll<HTMLElement>('span')) {
    const { width } = element.getBoundingClientRect()
    expect(width).toBeCloseTo(9)
    // The computed border leaves out the transform. The shown width divided by offsetWidth is the
    // scale that turns it into screen pixels.
    expect((parseFloat(getComputedStyle(element).borderTopWidth) * width) / element.offsetWidth).toBeLessThan(2)
  }
  wrapper.unmount()
  page.remove()
})
