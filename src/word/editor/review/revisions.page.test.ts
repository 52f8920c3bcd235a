import { mount } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { openDocument } from '@/kernels/docx/document.fixture'
import DocxEditor from '../DocxEditor.vue'

const [del, ins] = ['del', 'ins'].map((kind) => (content: string) => `<w:${kind} w:author="Bob">${content}</w:${kind}>`)
const replaced = (old: string, now: string) =>
  `${del!(`<w:r><w:delText>${old}</w:delText></w:r>`)}${ins!(`<w:r><w:t>${now}</w:t></w:r>`)}`

async function openEditor(content: string) {
  await page.viewport(1200, 900)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '860px'
  const editor = mount(DocxEditor, { attachTo: host, props: { source: openDocument(content).save() } })
  onTestFinished(() => {
    editor.unmount()
    host.remove()
  })
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true))
  await page.getByRole('tab', { name: 'Review' }).click()
  return editor
}

test('the change at the caret or in the selection is decided, not one that ends beside it or holds its paragraph', async () => {
  const joined = `<w:pPr><w:rPr><w:del w:author="Bob"/></w:rPr></w:pPr>`
  const editor = await openEditor(
    `<w:p>${joined}${replaced('harbour', 'quayside')}</w:p><w:p>${replaced('ships', 'steamers')}</w:p>`,
  )
  const pending = () => editor.vm.getDocument().revisions.length
  const before = pending()

  const reject = page.getByRole('button', { name: 'Reject', exact: true })
  for (let step = 0; step < 3; step++) await page.getByRole('button', { name: 'Next change' }).click()
  await page.getByText('quayside').first().click()
  await reject.click()
  await expect.poll(() => pending()).toBe(before - 1)
  await expect.element(page.getByText('quayside')).not.toBeInTheDocument()

  await page.getByText('steamers').first().dblClick()
  await reject.click()
  await expect.poll(() => pending()).toBe(before - 2)
  await expect.element(page.getByText('steamers')).not.toBeInTheDocument()
})

test('changes are printed as they are shown', async () => {
  const editor = await openEditor(`<w:p>${replaced('harbour', 'quayside')}</w:p>`)
  const printed = vi.fn<(text: string | null | undefined) => void>()
  const print = vi.spyOn(window, 'print').mockImplementation(() => {
    printed(document.querySelector('.qrn-kit-docx-print-layer .qrn-kit-docx-word-paragraph')?.textContent)
  })
  onTestFinished(() => print.mockRestore())
  await editor.vm.print()
  await expect.poll(() => printed.mock.lastCall).toEqual(['harbourquayside'])
  await page.getByRole('button', { name: 'How changes are shown' }).click()
  await page.getByText('No markup').click()
  await editor.vm.print()
  await expect.poll(() => printed.mock.lastCall).toEqual(['quayside'])
})
