import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h } from 'vue'
import { body, openDocument } from '@/kernels/docx/document.fixture'
import DocxEditor from '../DocxEditor.vue'

const cleanups: (() => void)[] = []
afterEach(() => cleanups.splice(0).forEach((clean) => clean()))

test('a host adds tabs, and entries to the menus of what is selected', async () => {
  await page.viewport(1440, 900)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '860px'
  const [translate, look] = [vi.fn(), vi.fn()]
  const editor = mount(DocxEditor, {
    attachTo: host,
    props: {
      source: openDocument(body('The harbour', 'The ships')).save(),
      customRibbonTabs: [{ id: 'translate', label: 'Translate' }],
      selectionMenu: { text: [{ id: 'go', label: 'Translate this', action: translate }] },
      contextMenuItems: ({ target }) => [{ id: 'look', label: `Look up ${target.type}`, action: look }],
    },
    slots: { 'ribbon-tab': ({ tab }: { tab: { id: string } }) => h('em', `Own ${tab.id}`) },
  })
  cleanups.push(
    () => editor.unmount(),
    () => host.remove(),
  )
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true))
  await page.getByRole('tab', { name: 'Translate' }).click()
  await expect.element(page.getByText('Own translate')).toBeVisible()

  const own = page.getByRole('button', { name: 'Translate this' })
  // A press while the page still settles may select nothing.
  await vi.waitFor(
    async () => {
      await page.getByText('The harbour').first().dblClick()
      await expect.element(own, { timeout: 3000 }).toBeVisible()
    },
    { timeout: 30_000 },
  )
  await own.click()
  await vi.waitFor(() => expect(translate).toHaveBeenCalledOnce())
  expect(translate.mock.calls[0]![0]).toMatchObject({ target: { type: 'text' }, readonly: false })

  await page.getByText('The harbour').first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: /Look up/ }).click()
  await vi.waitFor(() => expect(look).toHaveBeenCalledOnce())
  await userEvent.keyboard('{Escape}')
})
