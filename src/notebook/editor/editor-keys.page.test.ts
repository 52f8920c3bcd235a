import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { createNotebook, type NotebookPage, notebookTexts, writeNotebookArchive } from '../model'
import VornhallNotesEditor from './VornhallNotesEditor.vue'

test('keys work in a notebook as soon as it is open, and take away the tape that has handles', async () => {
  const notebook = createNotebook('Walks')
  const tape = { x: 200, y: 200, width: 90, height: 24, angle: 0 }
  const pages: NotebookPage[] = [{ ...notebook.pages[0]!, tapes: ['a', 'b'].map((id) => ({ ...tape, id })) }]
  const source = new Blob([writeNotebookArchive(notebookTexts({ ...notebook, pages }))])
  const editor = mount(VornhallNotesEditor, {
    props: { source, fileName: 'Walks.vornpad', locale: 'en' },
    attrs: { style: 'position: fixed; inset: 0' },
    attachTo: document.body,
  })
  await expect.poll(() => editor.emitted('loaded')).toBeTruthy()
  await userEvent.keyboard('l')
  const lasso = editor.get('[data-tool="lasso"]')
  await expect.poll(() => lasso.attributes('aria-pressed')).toBe('true')
  await editor.get('button[aria-label="Tape"]').trigger('click')
  await userEvent.keyboard('{Delete}')
  const exposed = editor.vm as unknown as { getNotebook: () => typeof notebook }
  await expect.poll(() => exposed.getNotebook().pages[0]!.tapes?.map(({ id }) => id)).toEqual(['a'])
  editor.unmount()
})
