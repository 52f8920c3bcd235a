/*
 * Inserts a drawing of two labelled rectangles into an empty document through the mounted editor's
 * API, exports it as HTML and checks the image that stands in the page.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { body, openDocument } from '@/kernels/docx/document.fixture'
import DocxEditor from '../DocxEditor.vue'

test('an exported web page shows a diagram of several shapes as a picture', async () => {
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '600px'
  const editor = mount(DocxEditor, { attachTo: host, props: { source: openDocument(body('')).save() } })
  // The API is used only once the editor says it is ready.
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true))
  const { api } = editor.vm
  const { blockId } = ((await api.executeCommands({ type: 'document.text.get' })) as any).values[0].blocks[0]
  const shape = (x: number, text: string) => ({
    kind: 'shape',
    shapeType: 'rect',
    x,
    y: 0,
    width: 60,
    height: 40,
    text,
  })
  const drawing = { widthPx: 200, heightPx: 40, altText: 'Two steps', elements: [shape(0, 'Ask'), shape(120, 'Act')] }
  await api.executeCommands({ type: 'drawing.insert', at: { blockId, offset: 0 }, drawing }, { baseRevision: 0 })
  const html = await (await editor.vm.exportFile('html')).text()
  const [picture] = new DOMParser().parseFromString(html, 'text/html').querySelectorAll('img')
  // The first 22 characters are exactly the PNG data prefix. The width is the drawing's own 200,
  // not the doubled pixel count of the PNG.
  expect([picture!.alt, picture!.width, picture!.src.slice(0, 22)]).toEqual([
    'Two steps',
    200,
    'data:image/png;base64,',
  ])
  editor.unmount()
  host.remove()
})
