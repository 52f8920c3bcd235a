/*
 * Mounts the whole editor on a notebook archive built in memory and presses real keys in a
 * browser, so that shortcuts, focus and layout are checked together. Each test waits for `loaded`
 * before its first key, polls for what follows, since the editor answers later, and unmounts at
 * the end.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { createNotebook, type NotebookPage, notebookTexts, writeNotebookArchive } from '../model'
import VornhallNotesEditor from './VornhallNotesEditor.vue'

test('keys work in a notebook as soon as it is open, and take away the tape that has handles', async () => {
  const notebook = createNotebook('Walks')
  const tape = { x: 200, y: 200, width: 90, height: 24, angle: 0 }
  // Both tapes lie in the same place and differ in their ids alone, so the id that is left tells
  // which one went.
  const pages: NotebookPage[] = [{ ...notebook.pages[0]!, tapes: ['a', 'b'].map((id) => ({ ...tape, id })) }]
  const source = new Blob([writeNotebookArchive(notebookTexts({ ...notebook, pages }))])
  const editor = mount(VornhallNotesEditor, {
    props: { source, fileName: 'Walks.vornpad', locale: 'en' },
    attrs: { style: 'position: fixed; inset: 0' },
    attachTo: document.body,
  })
  await expect.poll(() => editor.emitted('loaded')).toBeTruthy()
  // Nothing has been clicked yet: the key must arrive without focus having been put into the
  // editor.
  await userEvent.keyboard('l')
  const lasso = editor.get('[data-tool="lasso"]')
  await expect.poll(() => lasso.attributes('aria-pressed')).toBe('true')
  await editor.get('button[aria-label="Tape"]').trigger('click')
  await userEvent.keyboard('{Delete}')
  const exposed = editor.vm as unknown as { getNotebook: () => typeof notebook }
  await expect.poll(() => exposed.getNotebook().pages[0]!.tapes?.map(({ id }) => id)).toEqual(['a'])
  editor.unmount()
})

test.each([
  ['sheet', false],
  ['board', true],
])(
  'the pens don’t lie on a text that is typed on a %s once a keyboard takes half of the screen',
  async (_, isBoard) => {
    const source = new Blob([writeNotebookArchive(notebookTexts(createNotebook('Walks', isBoard)))])
    const editor = mount(VornhallNotesEditor, {
      props: { source, fileName: 'Walks.vornpad', locale: 'en' },
      attrs: { style: 'position: fixed; inset: 0 0 auto; height: 640px' },
      attachTo: document.body,
    })
    await expect.poll(() => editor.emitted('loaded')).toBeTruthy()
    await userEvent.keyboard('t')
    const page = editor.get<HTMLElement>('.vorn-notes__ink-canvas')
    await userEvent.click(page.element, { position: { x: page.element.clientWidth / 2, y: 280 } })
    await expect.poll(() => document.activeElement?.tagName).toBe('TEXTAREA')
    // The field already has focus when the editor shrinks from 640 to 400 pixels, as it does when
    // a keyboard slides in under a text begun at 280.
    editor.element.style.height = '400px'
    await userEvent.keyboard('Over the hill{Enter}and back')
    // A function, so that each poll measures the field anew; the tray's top is measured once,
    // after the shrinking.
    const bottom = () => document.activeElement!.getBoundingClientRect().bottom
    await expect.poll(bottom).toBeLessThan(editor.get('.vorn-notes__tool-tray').element.getBoundingClientRect().top)
    editor.unmount()
  },
)
