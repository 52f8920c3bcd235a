/*
 * Mounts the whole editor in a browser with a text beside its translation, ties one block of each
 * in a unit, then clicks the text and checks the emitted events and the highlights on both sides.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { body, openDocument } from '@/kernels/docx/document.fixture'
import { paragraphsOf } from '../../model'
import DocxEditor from '../DocxEditor.vue'

const cleanups: (() => void)[] = []
// Emptying the list while reading it keeps a cleanup from running again after a later test.
afterEach(() => cleanups.splice(0).forEach((clean) => clean()))

test('a translation stands beside its text, and blocks find their other side', async () => {
  await page.viewport(1440, 900)
  const host = document.body.appendChild(document.createElement('div'))
  host.style.height = '860px'
  const editor = mount(DocxEditor, {
    attachTo: host,
    props: {
      source: openDocument(body('Der Hafen', 'Die Schiffe')).save(),
      comparisonSource: openDocument(body('The harbour', 'The ships')).save(),
      comparisonDocumentName: 'harbour.docx',
      comparisonMode: 'translation',
    },
  })
  cleanups.push(
    () => editor.unmount(),
    () => host.remove(),
  )
  const original = page.getByRole('region', { name: 'harbour.docx' })
  await expect.element(original.getByText('The ships').first()).toBeVisible()
  const idOf = (text: string) =>
    page.getByText(text).first().element().closest('[data-word-block-id]')!.getAttribute('data-word-block-id')!
  // The block ids are read from the opened documents, so the unit can be built only after the
  // other side is visible.
  const target = paragraphsOf(editor.vm.getDocument())[1]!.id
  const unit = { id: 'ships', sourceBlockIds: [idOf('The ships')], targetBlockIds: [target] }
  await editor.setProps({ translationUnits: [unit] })

  await original.getByText('The ships').first().click()
  // A click first moves the pointer onto the block, so the hover event comes before the click.
  expect(editor.emitted('translationUnitFocus')).toEqual([[{ unit, source: 'hover' }], [{ unit, source: 'click' }]])
  // CSS highlights add no elements to the page, so the marked text is read from the ranges in the
  // registry.
  const marked = () =>
    [...(CSS.highlights.get('qrn-kit-ui-mark-current') ?? [])].map((range) => (range as Range).toString())
  await vi.waitFor(() => expect(marked().sort()).toEqual(['Die Schiffe', 'The ships']))
})
