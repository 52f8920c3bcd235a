/*
 * Mounts the whole editor in a browser page, types a title and compares the slide preview before,
 * during and after the drawing for the picture. The text has to be still in its text box when the
 * drawing starts, since that is the state under test.
 */
import { mount } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { Deck } from '../../../kernels/pptx/kernel.fixture'
import PptxEditor from '../PptxEditor.vue'

test('the picture shows the title that is still being typed, and not what empty placeholders ask for', async () => {
  await page.viewport(1280, 800)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '800px'
  const source = Deck.create().kernel.save()
  const editor = mount(PptxEditor, { attachTo: host, props: { source, fileName: 'harbour.pptx' } })
  onTestFinished(() => {
    editor.unmount()
    host.remove()
  })
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true), 60_000)
  const stage = page.getByRole('application', { name: 'Slide 1' })
  await expect.element(stage).toHaveFocus()
  await userEvent.keyboard('Harbour')
  await expect.element(stage.getByRole('textbox')).toHaveTextContent('Harbour')
  await editor.vm.exportSnapshot()

  // Looks anew at each call and takes the first match in the document, so a drawing placed before
  // the stage wins for as long as it exists.
  const pictured = () => host.querySelector<HTMLElement>('[data-preview="page"]')!
  const stands = pictured()
  const end = editor.vm.drawForPicture()
  // The exact match also rules out prompts of other placeholders.
  expect(pictured().innerText.trim()).toBe('Harbour')
  expect(pictured().querySelector('[data-prompt]')).toBeNull()
  end()
  // The very same node as before, so ending the drawing uncovers the stage's own page again.
  expect(pictured()).toBe(stands)
})
