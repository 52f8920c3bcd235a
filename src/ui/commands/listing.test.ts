/*
 * These tests check where an editor's commands are registered and who can find them there. Each
 * one calls the composable inside an effect scope, which stands in for a component's set-up and,
 * when stopped, takes the commands out again. The `run` spies tell which document a command
 * reached.
 */
import { effectScope, shallowReactive, shallowRef } from 'vue'
import { expect, test, vi } from 'vitest'
import { commandTables } from './command'
import { useKeyList, useListedCommands } from './listing'
import { EditorCommandRegistry } from './registry'

const i18n = shallowRef({ t: (key: string) => key }) as never

test('editors share the list of their host, but no command reaches the document of another one', async () => {
  const commandRegistry = new EditorCommandRegistry()
  const open = (format: string) => {
    const undo = vi.fn<() => void>()
    const table = commandTables()({ 'edit.undo': { text: 'common.retry', run: undo } })
    const scope = effectScope()
    const props = shallowReactive({ commandRegistry })
    const commands = scope.run(() => useListedCommands({ props, i18n, format }, { i18n }, table))!
    return { undo, commands, close: () => scope.stop() }
  }
  // The order matters: the first "docx" takes the host's registry, the second finds
  // "docx.edit.undo" taken there and keeps to its own. "xlsx" has other ids and joins the host's.
  const [first, second, sheet] = [open('docx'), open('docx'), open('xlsx')]
  expect(commandRegistry.list().map(({ id }) => id)).toEqual(['docx.edit.undo', 'xlsx.edit.undo'])
  expect(sheet.commands.value).toBe(commandRegistry)
  await second.commands.value.run('docx.edit.undo')
  expect([first.undo, second.undo].map(({ mock }) => mock.calls.length)).toEqual([0, 1])
  // Closing the second document removes commands from its own registry only, so the host's id
  // still leads to the first.
  second.close()
  await commandRegistry.run('docx.edit.undo')
  expect(first.undo).toHaveBeenCalledOnce()
})

test('commands that nobody has in a list are found by their names, but not by hosts', async () => {
  const run = vi.fn<() => void>()
  const table = commandTables()({
    'edit.undo': { text: 'common.retry', run },
    'insert.note': { text: 'common.open', isUnlisted: true, run },
    'insert.pasted': { text: () => 'text of the moment', isUnlisted: true, run },
  })
  // Starts empty; `useListedCommands` puts the getter in, so it can be called only after that.
  const unlisted = shallowRef<() => EditorCommandRegistry>()
  const document = { props: {}, i18n, format: 'docx', unlisted }
  const listed = effectScope().run(() => useListedCommands(document, { i18n }, table))!.value
  const more = unlisted.value!()
  // The unlisted commands come in only as the fourth argument. "open" stands at position 7 of
  // "common.open" with 7 more characters than typed, which scores 40 + 7 + 7 = 54.
  const idsOf = (query: string) => listed.search(query, 50, {}, [more]).map(({ id }) => id)
  expect([listed.list().length, listed.search('open').length]).toEqual([1, 0])
  // "insert.pasted" computes its text and has no `fullText`, so it isn't registered even among the
  // unlisted.
  expect([idsOf('open'), idsOf('text of')]).toEqual([['docx.insert.note'], []])
  await more.run('docx.insert.note')
  expect(run).toHaveBeenCalledOnce()
})

test('people can read all keys, whether or not their commands are listed', () => {
  const run = vi.fn<() => void>()
  const table = commandTables()({
    'edit.undo': { text: 'common.retry', keys: ['Ctrl+Z'], run },
    'format.bold': { text: 'common.open', keys: ['Ctrl+B', 'Ctrl+Shift+B'], isUnlisted: true, run },
    'edit.all': { text: 'common.more', fullText: 'common.new', keys: ['Ctrl+A'], run },
    'edit.none': { text: 'common.next', run },
  })
  const keys = effectScope().run(() => useKeyList({ i18n }, table))!.value
  // Groups stand in the order in which their first key turns up, so "edit.all" joins "Edit"
  // although "format.bold" comes between. Its `fullText` wins over its text, and "edit.none" is
  // left out for want of keys.
  expect(keys.map(({ title, keys: rows }) => [title, ...rows.map((row) => [row.text, ...row.keys])])).toEqual([
    ['Edit', ['common.retry', 'Ctrl+Z'], ['common.new', 'Ctrl+A']],
    ['Format', ['common.open', 'Ctrl+B', 'Ctrl+Shift+B']],
  ])
})
