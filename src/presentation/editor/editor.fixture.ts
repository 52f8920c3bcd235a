import { mount } from '@vue/test-utils'
import { expect, onTestFinished, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { Deck } from '@/kernels/pptx/kernel.fixture'
import PptxEditor from './PptxEditor.vue'

/** The first slide in an editor with this deck, ready to be worked on, until the test is over. */
export async function openDeck(deck: Deck) {
  await page.viewport(1280, 800)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '800px'
  const editor = mount(PptxEditor, { attachTo: host, props: { source: deck.kernel.save(), fileName: 'a.pptx' } })
  onTestFinished(() => {
    editor.unmount()
    host.remove()
  })
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true), 60_000)
  await document.fonts.ready
  const stage = page.getByRole('application', { name: 'Slide 1' })
  // What is still loading around the slide moves it, and presses would miss their place.
  let before = ''
  const rests = () => {
    const place = JSON.stringify(stage.element().getBoundingClientRect())
    const isSame = place === before
    before = place
    return isSame
  }
  await expect.poll(rests).toBe(true)
  return stage
}
