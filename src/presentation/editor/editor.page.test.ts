import { mount } from '@vue/test-utils'
import { afterEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { DocumentVersion, VersionAdapter } from '@/core/recovery'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import type { PptxElement } from '../model'
import PptxEditor from './PptxEditor.vue'

const cleanups: (() => void)[] = []
afterEach(() => cleanups.splice(0).forEach((clean) => clean()))

async function open(props = {}) {
  const deck = Deck.create()
  const [title] = deck.model.slides[0]!.elements
  deck.run({ type: 'rewriteSlideText', slideId: '256', elementId: title!.id, text: 'Harbour' })
  await page.viewport(1280, 800)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '800px'
  const wrapper = mount(PptxEditor, {
    attachTo: host,
    props: { source: deck.kernel.save(), fileName: 'harbour.pptx', ...props },
  })
  cleanups.push(
    () => wrapper.unmount(),
    () => host.remove(),
  )
  const text = page.getByRole('application').getByText('Harbour').last()
  await expect.element(text).toBeVisible()
  const first = (): PptxElement => wrapper.vm.getDocument()!.slides[0]!.elements[0]!
  const runs = () => {
    const element = first()
    return element.type === 'text' ? element.paragraphs[0]!.runs : []
  }
  return { wrapper, text, runs }
}
const button = (name: string) => page.getByRole('button', { name, exact: true })

test('an equation comes to the caret, and typing goes on behind it', async () => {
  const { text, runs } = await open()
  await text.click()
  await userEvent.keyboard('{End} ')
  await page.getByRole('tab', { name: 'Insert' }).click()
  await button('Equation').click()
  await page.getByRole('textbox', { name: 'Equation' }).fill('x^2')
  await button('Insert').click()
  await userEvent.keyboard(' is full')
  await expect
    .poll(() => runs().map(({ text: own, math }) => (math ? `[${own}]` : own)))
    .toEqual(['Harbour ', '[x2]', ' is full'])
})

test('a host that keeps versions gets them, and gives them back as unsaved changes', async () => {
  const kept: { version: DocumentVersion; blob: Blob }[] = []
  const versionAdapter: VersionAdapter = {
    list: async () => kept.map(({ version }) => version),
    load: async ({ versionId }) => kept.find(({ version }) => version.id === versionId)!.blob,
    async save({ documentId, format, blob, label }) {
      const version = { id: `v${kept.length}`, documentId, format, label, createdAt: new Date().toISOString() }
      kept.push({ version: version as DocumentVersion, blob })
      return version as DocumentVersion
    },
  }
  const { wrapper, text, runs } = await open({ versionAdapter })
  await page.getByRole('tab', { name: 'Review' }).click()
  await button('Version history').click()
  await page.getByRole('textbox', { name: 'Name of the new version' }).fill('Before')
  await button('Save version').click()
  await expect.poll(() => kept.map(({ version }) => version.label)).toEqual(['Before'])
  await text.click()
  await userEvent.keyboard('{End}s')
  await expect.poll(() => runs()[0]?.text).toBe('Harbours')
  await button('Restore').click()
  await expect.poll(() => runs()[0]?.text).toBe('Harbour')
  expect(wrapper.vm.isDirty()).toBe(true)
})
