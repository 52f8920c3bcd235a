import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import LongWorkOverlay from './LongWorkOverlay.vue'

test.each([
  ['the find box keeps', '<div role="search"><button>All</button></div>', 'All'],
  ['the sheet leaves it', '<button>A1</button>', 'Stop'],
])('long work and the keyboard: %s', (_, before, expected) => {
  const host = document.body.appendChild(document.createElement('div'))
  host.innerHTML = before
  host.querySelector('button')!.focus()
  const work = { progress: 0.5, stop: () => {} }
  const overlay = mount(LongWorkOverlay, { attachTo: document.body, props: { work } })
  expect(document.activeElement?.textContent).toContain(expected)
  overlay.unmount()
  host.remove()
})
