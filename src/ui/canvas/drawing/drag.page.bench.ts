/*
 * Times one pointer step of a large drag. The outer function mounts the canvas and presses on a
 * selected shape; the function it returns moves the pointer once per call within that same
 * unreleased drag and then asks for the layout.
 */
import { mount } from '@vue/test-utils'
import type { DrawingElement } from '@/graphics/shapes'
import type { Benchmarks } from '../../../../tools/bench/benchmark'
import UiDrawingCanvas from './UiDrawingCanvas.vue'

const columns = 80
const width = 100 * columns
const place = (index: number) => ({ x: (index % columns) * 100 + 10, y: Math.floor(index / columns) * 60 + 10 })

/** 4,000 shapes in rows, and 1,000 connectors between neighbours. */
function manyElements(): DrawingElement[] {
  const shapes = Array.from({ length: 4000 }, (_, index): DrawingElement => ({
    id: `s${index}`,
    kind: 'shape',
    shapeType: index % 3 ? 'roundRect' : 'diamond',
    text: `Step ${index}`,
    ...place(index),
    width: 70,
    height: 36,
  }))
  const connectors = Array.from({ length: 1000 }, (_, index): DrawingElement => ({
    id: `c${index}`,
    kind: 'connector',
    connectorType: 'elbow',
    endArrow: 'triangle',
    x: 0,
    y: 0,
    width: 0,
    height: 0,
    fromElementId: `s${index * 4}`,
    toElementId: `s${index * 4 + 1}`,
  }))
  return [...shapes, ...connectors]
}

export const benchmarks: Benchmarks = {
  'drag 500 of 5,000 drawing elements by a step, with layout': () => {
    const elements = manyElements()
    // The first 60 and every ninth after them come to 609, cut to 500: 498 shapes and the
    // connectors `c5` and `c14`.
    const selectedElementIds = elements
      .filter((_, index) => index % 9 === 0 || index < 60)
      .map(({ id }) => id)
      .slice(0, 500)
    const view = mount(UiDrawingCanvas, {
      attachTo: document.body,
      props: { elements, selectedElementIds, width, height: 3100, showConnectionPoints: true },
    })
    const pressed = view.find('[data-ui-drawing-element-id="s0"]').element
    const event = (type: string, clientX: number, clientY: number) =>
      new PointerEvent(type, { bubbles: true, cancelable: true, button: 0, pointerId: 1, clientX, clientY })
    pressed.dispatchEvent(event('pointerdown', 30, 30))
    let step = 0
    return async () => {
      // The two remainders keep the pointer within 200 by 90 pixels, while successive calls still
      // differ in place.
      step++
      window.dispatchEvent(event('pointermove', 30 + (step % 200), 30 + (step % 90)))
      await Promise.resolve()
      // Reading the box forces the pending layout, so its cost is counted.
      return view.element.getBoundingClientRect().width
    }
  },
}
