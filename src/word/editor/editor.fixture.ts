import { mount } from '@vue/test-utils'
import { expect, onTestFinished, vi } from 'vitest'
import { page } from 'vitest/browser'
import { openDocument } from '@/kernels/docx/document.fixture'
import DocxEditor from './DocxEditor.vue'
import type { DocxEditorProps } from './editor-props'

/** An editor with a document of these paragraphs, ready to be typed in, until the test is over. */
export async function openEditor(content: Parameters<typeof openDocument>[0], more: DocxEditorProps = {}) {
  await page.viewport(1900, 900)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '860px'
  const editor = mount(DocxEditor, { attachTo: host, props: { source: openDocument(content).save(), ...more } })
  onTestFinished(() => {
    editor.unmount()
    host.remove()
  })
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true))
  await document.fonts.ready
  return editor.vm
}
