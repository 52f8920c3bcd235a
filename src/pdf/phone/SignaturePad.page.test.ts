/*
 * Checks that touches of a resting hand leave no ink while a pen signs, by sending made-up pointer
 * events to the canvas and measuring the finished picture.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { nextTick } from 'vue'
import SignaturePad from './SignaturePad.vue'

test('who signs with a pen may rest the hand on the pad before and while writing', async () => {
  const pad = mount(SignaturePad, { attachTo: document.body })
  const canvas = pad.get('canvas').element
  // Made-up events belong to no active pointer, for which the browser's own method would throw.
  canvas.setPointerCapture = () => {}
  const { left, top, width, height } = canvas.getBoundingClientRect()
  const point = (type: string, pointerType: 'pen' | 'touch', x: number, y: number) => {
    const place = { clientX: left + x * width, clientY: top + y * height }
    const pointerId = pointerType === 'pen' ? 1 : 2
    canvas.dispatchEvent(new PointerEvent(type, { bubbles: true, cancelable: true, pointerId, pointerType, ...place }))
  }
  point('pointerdown', 'touch', 0.9, 0.9)
  for (const x of [0.1, 0.4]) {
    point('pointerdown', 'pen', x, 0.2)
    point('pointerup', 'pen', x, 0.2)
    point('pointerup', 'touch', 0.9, 0.9)
    point('pointerdown', 'touch', 0.8, 0.8)
  }
  await nextTick()
  await pad.findAll('button').at(-1)!.trigger('click')
  // A touch drawn at 0.8 or 0.9 would stretch the picture far beyond the pen's dots at 0.1 and
  // 0.4.
  const picture = await createImageBitmap((await (pad.emitted('done')![0] as [Promise<Blob>])[0])!)
  // Two dots 6 pixels wide, three tenths of the pad's 960 pixels apart.
  expect(picture.width).toBeCloseTo(288 + 6, -1)
  pad.unmount()
})
