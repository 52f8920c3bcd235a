/*
 * Mounts the editor with tabs and menu entries supplied by a host, and uses them as a person
 * would. The first test follows a ribbon tab, an entry for selected text and a context menu whose
 * entries arrive late. The second keeps an entry's question box open while commands change the
 * text and the page is scrolled, then checks what the action receives. Both hang their teardown on
 * a shared list that is emptied after each test.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h } from 'vue'
import { body, openDocument } from '@/kernels/docx/document.fixture'
import DocxEditor from '../DocxEditor.vue'

const cleanups: (() => void)[] = []
// Runs in the order of pushing, so the editor is unmounted while its host element is still in the
// page.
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
      contextMenuItems: async ({ target }) => {
        // The half second keeps the entries outstanding while the keys below are pressed.
        await new Promise((resolve) => setTimeout(resolve, 500))
        return [{ id: 'look', label: `Look up ${target.type}`, action: look }]
      },
    },
    slots: { 'ribbon-tab': ({ tab }: { tab: { id: string } }) => h('em', `Own ${tab.id}`) },
  })
  cleanups.push(
    () => editor.unmount(),
    () => host.remove(),
  )
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true))
  await page.getByRole('tab', { name: 'Translate' }).click()
  // The slot is given the tab itself: the text is made from its id, "translate", not from its
  // label.
  await expect.element(page.getByText('Own translate')).toBeVisible()

  // The double click selects a word, which brings up the menu for selected text.
  await page.getByText('The harbour').first().dblClick()
  await page.getByRole('button', { name: 'Translate this' }).click()
  await vi.waitFor(() => expect(translate).toHaveBeenCalledOnce())
  expect(translate.mock.calls[0]![0]).toMatchObject({ target: { type: 'text' }, readonly: false })

  await page.getByText('The harbour').first().click({ button: 'right' })
  // Also before the menu is there, keys are meant for it.
  await userEvent.keyboard('{End}{Enter}')
  // End moves to the last entry, the host's own, and Enter runs it. Exactly one call shows that
  // the keys were kept until the late entry had arrived, and weren't used up before.
  await vi.waitFor(() => expect(look).toHaveBeenCalledOnce())
  await userEvent.keyboard('{Escape}')
})

test('the menu of what is selected outlasts what applications write, and a look at other pages, meanwhile', async () => {
  await page.viewport(1440, 900)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '860px'
  const ask = vi.fn()
  // With a composer the entry first asks for text, and its action runs when that is sent.
  const composer = { quote: 'The harbour', placeholder: 'Your question', cancelLabel: 'Leave', submitLabel: 'Send' }
  const editor = mount(DocxEditor, {
    attachTo: host,
    props: {
      source: openDocument(body('The harbour', 'The ships')).save(),
      selectionMenu: { text: [{ id: 'ask', label: 'Ask', composer, action: ask }] },
    },
  })
  cleanups.push(
    () => editor.unmount(),
    () => host.remove(),
  )
  await vi.waitFor(() => expect(editor.vm.ready()).toBe(true))
  const write = async (paragraph: number) => {
    // Read anew for each write, since the one before has raised the revision.
    const { document: text, revision } = editor.vm.getSnapshot()
    const at = { blockId: text.blocks[paragraph]!.id, offset: 0 }
    await editor.vm.api.executeCommands({ type: 'text.insert', at, text: 'So: ' } as never, { baseRevision: revision })
  }
  await page.getByText('The harbour').first().dblClick()
  // A change in the other paragraph mustn't close the menu or move the selection.
  await write(1)
  await page.getByRole('button', { name: 'Ask' }).click()
  await page.getByPlaceholder('Your question').fill('How deep')
  host.querySelector('.qrn-kit-docx-word-canvas')!.scrollTop = 900
  // A bottom edge above 0 would mean that the text is still partly on screen; the question box has
  // to survive its leaving.
  await expect
    .poll(() => host.querySelector('[data-word-inline-offset-start]')!.getBoundingClientRect().bottom)
    .toBeLessThan(0)
  // Typed without clicking into the box again, so it reaches the question if the box kept the
  // focus through the scrolling.
  await userEvent.keyboard('?')
  // This one lands in front of the selected word, so the selection has to move along with it.
  await write(0)
  await write(1)
  await expect.element(page.getByText('So: The harbour')).toBeVisible()
  await page.getByRole('button', { name: 'Send' }).click()
  await vi.waitFor(() => expect(ask).toHaveBeenCalledOnce())
  const [{ selection }, question] = ask.mock.calls[0]!
  // "harbour" spans 4 to 11 in "The harbour". The 4 characters of "So: " before it make that 8 to
  // 15, while the writes to the second paragraph don't count. The question holds both the filled
  // text and the later "?".
  expect([selection.anchor.offset, selection.focus.offset, question]).toEqual([8, 15, 'How deep?'])
})
