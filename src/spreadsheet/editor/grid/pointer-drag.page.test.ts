import { mount } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import { sessionOf } from '../../session/session.fixture'
import XlsxEditor from '../XlsxEditor.vue'

test('a selection that is pulled to the edge of the screen goes on there while the pointer rests', async () => {
  const session = sessionOf({ B2: 1 })
  const wrapper = mount(XlsxEditor, { attachTo: document.body, props: { source: session } })
  onTestFinished(() => wrapper.unmount())
  const cell = await vi.waitFor(() => wrapper.get('[data-address="B2"]').element)
  const { left, top } = cell.getBoundingClientRect()
  const send = (type: string, clientX: number) =>
    cell.dispatchEvent(new PointerEvent(type, { clientX, clientY: top + 5, pointerType: 'mouse', bubbles: true }))
  const selected = () => session.getSnapshot().selection.range

  send('pointerdown', left + 5)
  send('pointermove', window.innerWidth - 1)
  const inView = selected()
  expect(inView).toMatch(/^B2:/)
  await vi.waitFor(() => expect(selected()).not.toBe(inView))
  send('pointermove', 0)
  await vi.waitFor(() => expect(selected()).toBe('A2:B2'))
  send('pointerup', 0)
})
