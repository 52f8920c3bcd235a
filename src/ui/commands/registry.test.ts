/*
 * These tests cover the order of search results and the refusal of commands that aren't available.
 * Each builds a fresh registry through a helper, since recent runs are kept in the registry and
 * would change the order in the next test.
 */
import { expect, test, vi } from 'vitest'
import { type CommandAvailability, EditorCommandRegistry } from './registry'

const context = { format: 'docx', documentId: 'a' }

function registry() {
  const commands = new EditorCommandRegistry()
  const add = (
    id: string,
    label: string,
    more: { keywords?: string[]; availability?: () => CommandAvailability } = {},
  ) => {
    const { availability, ...facts } = more
    const run = vi.fn()
    // The format is the id's first part: "docx.file.save" gives "docx".
    const descriptor = { id, label, category: 'File', format: id.split('.')[0]!, ...facts }
    return { run, remove: commands.register({ descriptor, run, ...(availability && { availability }) }) }
  }
  return { commands, add }
}

test('the best match comes first, then what ran last', async () => {
  const { commands, add } = registry()
  add('docx.file.saveAs', 'Save as')
  add('docx.file.save', 'Save')
  add('docx.edit.undo', 'Undo', { keywords: ['save me'] })
  add('docx.insert.shape', 'Shapes and vectors')
  const found = (query: string) => commands.search(query).map(({ label }) => label)
  // The scores are 0 for "Save", 10 + 3 = 13 for "Save as", and 13 + 5 = 18 for the keyword "save
  // me". "Shapes and vectors" merely has the letters in order, with 9 skipped between them and 14
  // left over: 80 + 9 + 14 = 103.
  expect(found('save')).toEqual(['Save', 'Save as', 'Undo', 'Shapes and vectors'])
  expect(found('zzz')).toEqual([])
  expect(found('')).toEqual(['Save', 'Save as', 'Shapes and vectors', 'Undo'])
  // The run gives "Undo" recency 0 against 20 for the rest, which outweighs the alphabet when
  // scores are equal.
  await commands.run('docx.edit.undo', context)
  expect(found('')[0]).toBe('Undo')
  expect(commands.recent().map(({ id }) => id)).toEqual(['docx.edit.undo'])
})

test('a command that is not available says why and does not run', async () => {
  const { commands, add } = registry()
  const { run, remove } = add('xlsx.data.sort', 'Sort', { availability: () => 'The sheet is protected.' })
  expect(commands.list({ context })).toMatchObject([{ disabled: true, disabledReason: 'The sheet is protected.' }])
  await expect(commands.run('xlsx.data.sort', context)).rejects.toThrow('The sheet is protected.')
  expect(run).not.toHaveBeenCalled()
  expect(commands.recent()).toEqual([])
  // A refused run leaves the registration in place, so its id is still taken until `remove` is
  // called.
  expect(() => add('xlsx.data.sort', 'Again')).toThrow('already registered')
  remove()
  await expect(commands.run('xlsx.data.sort')).rejects.toThrow('Unknown editor command')
})
