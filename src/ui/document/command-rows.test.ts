/*
 * Checks how several editors share one registry that their host provides. Each has an effect scope
 * and an undo of its own, so the mocks tell whose document a command reached.
 */
import { effectScope, shallowReactive, shallowRef } from 'vue'
import { expect, test, vi } from 'vitest'
import { EditorCommandRegistry } from '@/ui/tools'
import { type CommandRow, useCommandRows } from './command-rows'

test('editors share the list of their host, but no command reaches the document of another one', async () => {
  const commandRegistry = new EditorCommandRegistry()
  const i18n = shallowRef({ t: (key: string) => key })
  const open = (format: string) => {
    const undo = vi.fn<() => void>()
    const rows: CommandRow[] = [['edit.undo', 'undo', undo, () => true]]
    const scope = effectScope()
    const props = shallowReactive({ commandRegistry })
    const commands = scope.run(() => useCommandRows({ props, i18n, format } as never, rows, 'commands'))!
    return { undo, commands, close: () => scope.stop() }
  }
  const [first, second, sheet] = [open('docx'), open('docx'), open('xlsx')]
  // Three editors give two ids, as both docx editors would list the same one.
  expect(commandRegistry.list().map(({ id }) => id)).toEqual(['docx.edit.undo', 'xlsx.edit.undo'])
  expect(sheet.commands.value).toBe(commandRegistry)
  // The second editor runs its own undo, although the host's registry holds the first one's under
  // that id.
  await second.commands.value.run('docx.edit.undo')
  expect([first.undo, second.undo].map(({ mock }) => mock.calls.length)).toEqual([0, 1])
  second.close()
  // Closing the second editor must not take away the first one's command.
  await commandRegistry.run('docx.edit.undo')
  expect(first.undo).toHaveBeenCalledOnce()
})
