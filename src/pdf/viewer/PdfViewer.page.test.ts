import { PDFDocument } from '@cantoo/pdf-lib'
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import PdfViewer from './PdfViewer.vue'

test('on a phone, fields come into view with what stands before them', async () => {
  await page.viewport(390, 800)
  const file = await PDFDocument.create()
  const sheet = file.addPage([595, 842])
  for (const [index, name] of ['name', 'address'].entries()) {
    sheet.drawText(name, { x: 60, y: 705 - index * 40, size: 10 })
    file
      .getForm()
      .createTextField(name)
      .addToPage(sheet, { x: 190, y: 700 - index * 40, width: 330, height: 20 })
  }
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '800px'
  const props = { source: await file.save(), editable: true, ribbonMode: 'mobile' } as const
  const viewer = mount(PdfViewer, { attachTo: host, props })
  await vi.waitFor(() => expect(viewer.vm.ready()).toBe(true), 60_000)
  await vi.waitFor(() => expect(viewer.findAll('[data-pdf-form-control]')).toHaveLength(2), 60_000)

  await viewer.vm.fillForm()
  for (const name of ['name', 'address']) {
    const field = viewer.get(`[aria-label="${name}"]`).element
    expect(document.activeElement).toBe(field)
    await expect.poll(() => Math.abs(field.getBoundingClientRect().left - 195)).toBeLessThan(10)
    await userEvent.keyboard('Somebody with a name that is longer than half a line')
    await userEvent.keyboard('{Tab}')
  }
  viewer.unmount()
  host.remove()
})
