import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { body, openDocument } from '@/kernels/docx/document.fixture'
import { paragraphsOf, paragraphText } from '../../model'
import DocxEditor from '../DocxEditor.vue'

const cleanups: (() => void)[] = []
afterEach(() => cleanups.splice(0).forEach((clean) => clean()))

test('people write only where a zone lets them', async () => {
  await page.viewport(1440, 900)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '860px'
  const editor = mount(DocxEditor, {
    attachTo: host,
    props: { source: openDocument(body('The harbour', 'The ships', 'The quay')).save() },
  })
  cleanups.push(
    () => editor.unmount(),
    () => host.remove(),
  )
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true))
  const paragraphs = () => paragraphsOf(editor.vm.getDocument())
  const ships = paragraphs()[1]!.id
  const zones = { items: [{ id: 'ships', access: 'edit' as const, blockIds: [ships] }] }
  await editor.setProps({ zones })
  await vi.waitFor(() => expect(host.querySelectorAll('[data-kind="zone-edit"]')).toHaveLength(1))
  expect(host.querySelectorAll('[data-kind="zone-readonly"]')).toHaveLength(2)

  await page.getByText('The ships').first().click()
  await userEvent.keyboard('{End} sail')
  await page.getByText('The harbour').first().click()
  await userEvent.keyboard('{End} town')
  await vi.waitFor(() => expect(paragraphs().map(paragraphText)).toEqual(['The harbour', 'The ships sail', 'The quay']))

  await editor.setProps({ zones: { ...zones, enabled: false } })
  await page.getByText('The harbour').first().click()
  await userEvent.keyboard('{End} town')
  await vi.waitFor(() => expect(paragraphText(paragraphs()[0]!)).toBe('The harbour town'))
  expect(host.querySelector('[data-zone-layer]')).toBeNull()
})
