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

test('the small pages show what is typed into the form, where it stands', async () => {
  await page.viewport(1200, 800)
  const file = await PDFDocument.create()
  const sheet = file.addPage([600, 800])
  file.getForm().createTextField('name').addToPage(sheet, { x: 100, y: 600, width: 300, height: 100 })
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '800px'
  const viewer = mount(PdfViewer, { attachTo: host, props: { source: await file.save(), editable: true } })
  const field = '.qrn-kit-pdf-viewer__page-frame input'
  await vi.waitFor(() => expect(viewer.find(field).exists()).toBe(true), 60_000)
  expect(viewer.find('.vornix-page-rail input').exists()).toBe(false)

  await viewer.get(field).setValue('Ada')
  const shown = viewer.get<HTMLInputElement>('.vornix-page-rail input').element
  expect(shown.value).toBe('Ada')
  const small = viewer.get('.vornix-page-rail__preview').element.getBoundingClientRect()
  const { left, top, width } = shown.getBoundingClientRect()
  expect([left - small.left, top - small.top, width].map(Math.round)).toEqual([20, 20, 60])
  viewer.unmount()
  host.remove()
})
