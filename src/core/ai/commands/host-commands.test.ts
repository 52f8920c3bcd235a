/*
 * Checks which host commands the registry takes, in what order it keeps them and with what message
 * it refuses the rest. The helper builds a sound command, and the descriptor cases spoil one field
 * of it through the second argument.
 */
import { expect, it } from 'vitest'
import { aiReadCommand } from './command'
import { registerAiHostCommands, type AiHostCommand } from './host-commands'

const command = (type: string, more = {}): AiHostCommand => {
  // A host command keeps its function in execute, beside the descriptor, so run is split off.
  // Spreading more last lets a case replace a sound field.
  const { run: _, ...descriptor } = aiReadCommand(type, { title: type, description: type, run: () => 1 })
  return { descriptor: { ...descriptor, ...more }, execute: () => 1 }
}

it('registers sound commands in their order', () => {
  expect(registerAiHostCommands(undefined, [], new Set()).size).toBe(0)
  const registry = registerAiHostCommands([command('b'), command('a')], ['c'], new Set(['read']))
  expect([...registry.keys()]).toEqual(['b', 'a'])
})

// The borrowed schema fails because its constant is 'b' while the type is 'a'. The last schema has
// the right constant but no required list.
it.each([
  [[command('')], 'Host command type must be a non-empty string.'],
  [[command('document.save')], 'Host command type is already registered: document.save'],
  [[command('a'), command('a')], 'Host command type is already registered: a'],
  [[command('a', { group: 'x' })], 'Unknown Host command group: x'],
  [[command('a', { effect: 'write' })], 'Invalid Host command descriptor: a'],
  [[command('a', { requiresRevision: true })], 'Invalid Host command descriptor: a'],
  [[command('a', { schema: command('b').descriptor.schema })], 'Invalid Host command descriptor: a'],
  [
    [command('a', { schema: { type: 'object', properties: { type: { const: 'a' } } } })],
    'Invalid Host command descriptor: a',
  ],
])('refuses %#', (commands, message) => {
  expect(() => registerAiHostCommands(commands, ['document.save'], new Set(['read']))).toThrow(message)
})
