import { mount } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { openDocument } from '@/kernels/docx/document.fixture'
import DocxEditor from '../DocxEditor.vue'

test('the change at the caret or in the selection is decided, not one that ends beside it or holds its paragraph', async () => {
  await page.viewport(1200, 900)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '860px'
  const [del, ins] = ['del', 'ins'].map(
    (kind) => (content: string) => `<w:${kind} w:author="Bob">${content}</w:${kind}>`,
  )
  const joined = `<w:pPr><w:rPr><w:del w:author="Bob"/></w:rPr></w:pPr>`
  const replaced = (old: string, now: string) =>
    `${del!(`<w:r><w:delText>${old}</w:delText></w:r>`)}${ins!(`<w:r><w:t>${now}</w:t></w:r>`)}`
  const source = openDocument(
    `<w:p>${joined}${replaced('harbour', 'quayside')}</w:p><w:p>${replaced('ships', 'steamers')}</w:p>`,
  ).save()
  const editor = mount(DocxEditor, { attachTo: host, props: { source } })
  onTestFinished(() => {
    editor.unmount()
    host.remove()
  })
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true))
  const pending = () => editor.vm.getDocument().revisions.map(({ type }) => type)
  const before = pending()

  await page.getByRole('tab', { name: 'Review' }).click()
  const reject = page.getByRole('button', { name: 'Reject', exact: true })
  for (let step = 0; step < 3; step++) await page.getByRole('button', { name: 'Next change' }).click()
  await page.getByText('quayside').first().click()
  await reject.click()
  await expect.poll(() => pending().length).toBe(before.length - 1)
  await expect.element(page.getByText('quayside')).not.toBeInTheDocument()

  await page.getByText('steamers').first().dblClick()
  await reject.click()
  await expect.poll(() => pending().length).toBe(before.length - 2)
  await expect.element(page.getByText('steamers')).not.toBeInTheDocument()
})
