/*
 * Checks which format `useNotebookFiles` picks for a page with a partly erased line, when saving
 * and when Xournal is asked for by name.
 */
import { expect, test } from 'vitest'
import { shallowRef } from 'vue'
import { createNotebook, NOTEBOOK_MIME_TYPE, type StrokeElement } from '../model'
import { NotesKernelSession } from '../session'
import { useNotebookFiles } from './use-files'
import type { OpenNotebook } from './use-notebook'

test('notes from Xournal with a partly erased line are saved as a notebook, unless somebody asks for Xournal', async () => {
  const [page, ...others] = createNotebook('Beams').pages
  // The line runs from 10 to 90 and the erasure sits at 50, so a piece remains on either side.
  const line: StrokeElement = {
    id: 'line',
    kind: 'stroke',
    tool: 'pen',
    color: '#000000',
    width: 2,
    opacity: 1,
    pressure: false,
    points: [10, 90].map((x) => ({ x, y: 50, pressure: 1 })),
    erasures: [{ width: 8, points: [{ x: 50, y: 50 }] }],
  }
  const layers = page!.layers.map((layer) => ({ ...layer, elements: [line] }))
  const notebook = { ...createNotebook('Beams'), pages: [{ ...page!, layers }, ...others] }
  const session = await NotesKernelSession.create(notebook)
  const open = { session: shallowRef(session), page: shallowRef(notebook.pages[0]) } as unknown as OpenNotebook
  const files = useNotebookFiles(open, { fileName: () => 'Beams.xopp', keepText() {} })
  // The file's name ends in .xopp, and still the notebook's own type is expected.
  expect((await files.saveFile()).type).toBe(NOTEBOOK_MIME_TYPE)
  // Asked for outright, Xournal is refused with a code instead of silently getting another format.
  await expect(files.exportFile('xopp')).rejects.toMatchObject({ code: 'XournalErasing' })
  session.close()
})
