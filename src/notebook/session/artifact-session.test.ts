/*
 * Checks that a host works on copies of the notebook, that an update without a difference leaves
 * the revision alone, and that a closed session refuses to be read.
 */
import { expect, test } from 'vitest'
import type { NotebookDocument } from '../model'
import { NOTES_ARTIFACT_PLUGIN, type NotesArtifactSession } from './artifact-session'

test('hosts change a copy of the notebook, and only updates count', async () => {
  const session = (await NOTES_ARTIFACT_PLUGIN.create!(
    { format: 'notes', fileName: 'Plans.vornpad' },
    {},
  )) as NotesArtifactSession
  // This title lands on the copy only.
  const { title } = Object.assign(session.getNotebook(), { title: 'Elsewhere' })
  expect([title, session.getNotebook().title]).toEqual(['Elsewhere', 'Plans'])
  expect(session.update((notebook) => void Object.assign(notebook, { title: 'Walks' }))).toBe(true)
  // The title is the same already, so nothing counts as changed.
  expect(session.update((notebook): NotebookDocument => ({ ...notebook, title: 'Walks' }))).toBe(false)
  expect([session.getNotebook().title, session.getState()]).toMatchObject(['Walks', { revision: 1, dirty: true }])
  await session.close()
  expect(() => session.getNotebook()).toThrow('The notebook session is closed.')
})
