import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { TestService } from '../../../core/collaboration/service.fixture'
import { paragraphText } from '../../model'
import PptxEditor from '../PptxEditor.vue'

const cleanups: (() => void)[] = []
afterEach(() => cleanups.splice(0).forEach((clean) => clean()))

test('two people write in one presentation, and see each other', { timeout: 120_000 }, async () => {
  await page.viewport(1280, 1000)
  const deck = Deck.create()
  const [title] = deck.model.slides[0]!.elements
  deck.run({ type: 'rewriteSlideText', slideId: '256', elementId: title!.id, text: 'Harbour' })
  const source = deck.kernel.save()
  const service = new TestService({ format: 'pptx' })
  const join = async (name: string) => {
    const host = document.body.appendChild(document.createElement('div'))
    host.style.height = '500px'
    const editor = mount(PptxEditor, {
      attachTo: host,
      props: {
        source: source.slice(),
        fileName: 'harbour.pptx',
        onCollaborationSelectionChange: (selection) => service.present(name, { selection }),
      },
    })
    cleanups.push(
      () => editor.unmount(),
      () => host.remove(),
    )
    await vi.waitFor(() => expect(editor.vm.ready()).toBe(true), 60_000)
    await editor.vm.joinCollaboration(service.join(name, { baseRevision: 0 }))
    const texts = () =>
      editor.vm
        .getDocument()!
        .slides[0]!.elements.flatMap((one) => (one.type === 'text' ? one.paragraphs.map(paragraphText) : []))
    return { editor, host, texts, stage: page.elementLocator(host).getByRole('application') }
  }
  const ann = await join('Ann')
  const bob = await join('Bob')

  await ann.stage.getByText('Harbour').click()
  await userEvent.keyboard('{End}s')
  await expect.poll(() => ann.texts()).toContain('Harbours')
  await expect.poll(() => bob.texts()).toContain('Harbours')
  await expect.poll(() => bob.host.querySelector('.qrn-kit-pptx-presence__label')?.textContent).toBe('Ann')
  expect(bob.host.querySelector('.qrn-kit-pptx-presence-rail__marker')?.textContent?.trim()).toBe('A')

  // Ann is at work there, and Bob is told so.
  await bob.stage.getByText('Harbours').click()
  await userEvent.keyboard('{End}!')
  await expect.element(page.getByText('Ann is working on this part.')).toBeVisible()
  expect(ann.texts()).toContain('Harbours')
  await expect.poll(() => bob.texts()).toContain('Harbours')

  // What the service has stored isn't unsaved any more.
  const unsaved = () => [ann, bob].map(({ editor }) => editor.vm.isDirty())
  expect(unsaved()).toEqual([true, true])
  service.store()
  await expect.poll(unsaved).toEqual([false, false])
})
