import { mount } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { body, openDocument } from '@/kernels/docx/document.fixture'
import { type ParagraphBlock, type TextNode } from '@/word/model'
import DocxEditor from '../DocxEditor.vue'

test('the format painter takes away what the copied text lacks', async () => {
  await page.viewport(1440, 900)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '860px'
  const strong = '<w:p><w:r><w:rPr><w:b/><w:u w:val="single"/></w:rPr><w:t>Strong</w:t></w:r></w:p>'
  const editor = mount(DocxEditor, { attachTo: host, props: { source: openDocument(body('Plain', strong)).save() } })
  onTestFinished(() => {
    editor.unmount()
    host.remove()
  })
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true))
  const formatOf = (at: number) =>
    ((editor.vm.getDocument().blocks[at] as ParagraphBlock).children[0] as TextNode).format ?? {}
  expect(formatOf(1)).toMatchObject({ bold: true })
  await page.getByText('Plain').first().dblClick()
  await page.getByRole('button', { name: 'Format painter' }).click()
  await page.getByText('Strong').first().dblClick()
  await vi.waitFor(() => expect(formatOf(1).bold ?? false).toBe(false))
  expect(formatOf(1).underline ?? 'none').toBe('none')
})
