/*
 * Clicks a button inside a div twice, the second time with `Date.now` an hour behind, and expects
 * both handlers to hear that click.
 */
import { expect, test, vi } from 'vitest'
import { createApp, h } from 'vue'
import { hearEventsAfterClockIsSetBack } from './clock-set-back'

test('all that listen hear an event after the clock was set back', () => {
  const heard: string[] = []
  hearEventsAfterClockIsSetBack()
  const inner = h('button', { onClick: () => heard.push('inner') })
  const app = createApp({ render: () => h('div', { onClick: () => heard.push('outer') }, inner) })
  const root = document.body.appendChild(document.createElement('div'))
  app.mount(root)
  root.querySelector('button')!.click()
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() - 3_600_000)
  root.querySelector('button')!.click()
  clock.mockRestore()
  app.unmount()
  // Had the second click reached only the button, the last two would be 'outer', 'inner'.
  expect(heard.slice(-2)).toEqual(['inner', 'outer'])
})
