import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import PptxEditor from '../PptxEditor.vue'

test('a long text that is typed in a shape of a diagram stays in sight, in smaller letters', async () => {
  const deck = Deck.create()
  const box = { x: 40, y: 40, width: 500, height: 200 }
  deck.run({
    type: 'addSmartArt',
    slideId: '256',
    layout: 'process1',
    items: [{ text: 'Ask' }, { text: 'Do' }],
    ...box,
  })
  await page.viewport(1280, 800)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '800px'
  const wrapper = mount(PptxEditor, { attachTo: host, props: { source: deck.kernel.save(), fileName: 'a.pptx' } })
  try {
    await vi.waitFor(() => expect(wrapper.vm.ready()).toBe(true), 60_000)
    const stage = page.getByRole('application', { name: 'Slide 1' })
    await stage.getByText('Ask').dblClick()
    const field = () => stage.element().parentElement!.querySelector<HTMLTextAreaElement>('.qrn-kit-pptx-node-typing')!
    await expect.poll(field).toBeTruthy()
    const size = () => parseFloat(getComputedStyle(field()).fontSize)
    const before = size()
    await userEvent.keyboard('Collect the requirements of all the people')
    expect(size()).toBeLessThan(before)
    expect(field().scrollHeight).toBeLessThanOrEqual(field().clientHeight + 1)
    await userEvent.keyboard('{Control>}a{/Control}Do')
    expect(size()).toBe(before)
  } finally {
    wrapper.unmount()
    host.remove()
  }
}, 90_000)
