/*
 * Mounts the whole editor in a browser page and checks which panels show as selected tabs when
 * properties change, and whether the page keeps within a narrow viewport. Each test sets the
 * viewport and the height of its host first, then waits for ready() before it looks at anything.
 */
import { mount } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { body, openDocument } from '@/kernels/docx/document.fixture'
import DocxEditor from '../DocxEditor.vue'

test('a host opens and closes panels by its properties, from the beginning and later', async () => {
  await page.viewport(1440, 900)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '860px'
  const source = openDocument(body('The harbour')).save()
  const editor = mount(DocxEditor, { attachTo: host, props: { source, contentControlsOpen: true } })
  try {
    await vi.waitFor(() => expect(editor.vm.ready()).toBe(true))
    const panel = (name: string) => page.getByRole('tab', { name, selected: true })
    await expect.element(panel('Content controls')).toBeVisible()
    // One panel closes and another opens in the same update, so neither change may swallow the
    // other.
    await editor.setProps({ contentControlsOpen: false, leftPanelOpen: true })
    await expect.element(panel('Outline')).toBeVisible()
    await expect.element(panel('Content controls')).not.toBeInTheDocument()
    // contentControlsOpen is still false from the step before; opening the right side alone has to
    // bring its panel back.
    await editor.setProps({ rightPanelOpen: true, leftPanelOpen: false })
    await expect.element(panel('Content controls')).toBeVisible()
    await expect.element(panel('Outline')).not.toBeInTheDocument()

    // The document as it was opened stands beside it, and the panels come back afterwards.
    await editor.vm.openSideBySide()
    await expect.element(panel('Differences')).toBeVisible()
    editor.vm.closeSideBySide()
    await expect.element(panel('Content controls')).toBeVisible()
  } finally {
    // Runs after a failed expectation too, so no mounted editor is left for the next test.
    editor.unmount()
    host.remove()
  }
})

test('on a tablet held upright, the page stays in view beside a panel', async () => {
  await page.viewport(820, 1180)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '1100px'
  const editor = mount(DocxEditor, { attachTo: host, props: { source: openDocument(body('The harbour')).save() } })
  onTestFinished(() => {
    editor.unmount()
    host.remove()
  })
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true))
  // Measures the right edge of the first page anew at each poll, as the layout may still be
  // settling.
  const end = () => host.querySelector('[data-page-index]')!.getBoundingClientRect().right
  await expect.poll(end).toBeLessThan(820)
  await editor.setProps({ leftPanelOpen: true })
  await expect.element(page.getByRole('tab', { name: 'Outline', selected: true })).toBeVisible()
  // 820 is the width of the viewport: the page has to fit with the panel open just as it did
  // without.
  await expect.poll(end).toBeLessThan(820)
})
