/*
 * Checks that an export keeps the notebook and its undo states from the moment of the call, while
 * later commits and a close go on around it.
 */
import { expect, test } from 'vitest'
import { createNotebook, createNotebookPage, readNotebookArchive } from '../model'
import { NotesKernelSession } from './kernel-session'

test('a file holds the notebook as it was when it was asked for, also when that changes or closes meanwhile', async () => {
  const pages = Array.from({ length: 30 }, () => createNotebookPage())
  const session = await NotesKernelSession.create({ ...createNotebook('Walks'), pages })
  const states = [session.document]
  // exportNotebook takes the document and the kernel's history texts before its first await, so
  // the commit below can't reach this file.
  const files = [session.exportNotebook()]
  session.commitPage(pages[3]!.id, (page) => void (page.color = '#ffffff'))
  states.push(session.document)
  await files[0]
  files.push(session.exportNotebook())
  session.commit((document) => ({ ...document, title: 'Later', pages: document.pages.slice(1) }))
  session.close()
  for (const [index, file] of files.entries()) {
    const { document, history } = readNotebookArchive(new Uint8Array(await (await file).arrayBuffer()))
    expect(document).toEqual(states[index])
    // The first file has no past; the second has one undo state, states[0].
    expect(history?.past ?? []).toEqual(states.slice(0, index))
  }
})
