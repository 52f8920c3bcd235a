/*
 * These tests hold the ways of offering a command (button, menu, searchable list) to the same
 * answers, then check which command a pressed key finds. The first test sends one refused and one
 * permitted command through all three ways, and both share the `run` spy, so its call count shows
 * whether anything slipped through. The key tests build one lookup from a list of key names and
 * feed it bare event objects instead of real key presses.
 */
import { effectScope, shallowRef } from 'vue'
import { expect, test, vi } from 'vitest'
import { commandTables } from './command'
import { commandKeys } from './keys'
import { useListedCommands } from './listing'
import { commandsFor, runMenuItem } from './menu'

/**
 * The added "!" shows that a text went through translation: a bare "common.next" in a result would
 * fail.
 */
const i18n = shallowRef({ t: (key: string) => `${key}!` }) as never
const chosen = shallowRef(1)
const run = vi.fn()
/**
 * With `chosen` at 1 the second condition refuses and so does the third; the expected
 * "common.more!" shows that the first refusal is the one told.
 */
const table = commandTables()({
  'arrange.group': {
    text: 'common.next',
    keys: ['Ctrl+G'],
    can: [() => true, () => chosen.value > 1 || 'common.more', () => 'common.new'],
    run,
  },
  'arrange.turn': { text: 'common.open', isOn: () => true, isUnlisted: true, run },
})

test('what can’t run is grey with its reason wherever it is offered, and doesn’t run', async () => {
  const { button, menu } = commandsFor({ i18n }, table)
  const face = { label: 'common.next!', disabled: true }
  expect(button('arrange.group')).toMatchObject({ ...face, title: 'common.next! – common.more!' })
  // The section with only `false` vanishes, so "arrange.turn" opens the menu without a line above
  // it. `undefined` is dropped as well, which makes "arrange.group" the first of its section, with
  // a separator.
  const items = menu([[false], ['arrange.turn'], [undefined, 'arrange.group']])
  expect(items).toMatchObject([
    { id: 'arrange.turn', checked: true, disabled: false },
    { ...face, reason: 'common.more!', separatorBefore: true },
  ])
  // `toMatchObject` overlooks additional properties, so the missing separator needs a check of its
  // own.
  expect(items[0]).not.toHaveProperty('separatorBefore')

  const document = { props: {}, i18n, format: 'vsdx' }
  const listed = effectScope().run(() => useListedCommands(document, { i18n }, table))!.value
  // Without a context the registry would hand back the bare descriptor, with no `disabled` in it.
  expect(listed.list({ context: { format: 'vsdx', documentId: '' } })).toEqual([
    {
      id: 'vsdx.arrange.group',
      label: 'common.next!',
      category: 'Arrange',
      format: 'vsdx',
      shortcut: 'Ctrl+G',
      disabled: true,
      disabledReason: 'common.more!',
    },
  ])
  button('arrange.group').onActivate()
  runMenuItem(items[1]!)
  // Calling the item's own `run` goes past the `disabled` check in `runMenuItem`, so the refusal
  // has to come from `runCommand`. The same holds for the registry call below, which gets no
  // context and therefore doesn't check availability.
  items[1]!.run?.()
  await listed.run('vsdx.arrange.group')
  expect(run).not.toHaveBeenCalled()
  runMenuItem(items[0]!)
  expect(run).toHaveBeenCalledOnce()
})

const keys = [
  'Ctrl+G',
  'Ctrl+Shift+G',
  'Ctrl+Shift+1',
  'Ctrl++',
  'Ctrl+Shift+=',
  'Ctrl+Shift+]',
  'Ctrl+Alt+L',
  'Alt+F5',
  'Alt+=',
  'Ctrl+1',
  'Ctrl+;',
  'Alt+Shift+→',
]
/**
 * Each key gets a command of its own, so the first key of the command found tells which entry
 * matched.
 */
const byKey = commandKeys(
  commandTables()(
    Object.fromEntries(keys.map((one) => [`edit.${one}`, { text: 'common.open', keys: [one], run }] as const)),
  ),
)
// "&" at Digit1 finds Ctrl+1 by its place, while "g" at KeyI stays Ctrl+G because a Latin letter
// counts before its place. "=" at Digit0 with Alt and Shift first fails as Alt+Shift+0 and
// Alt+Shift+=, then matches Alt+= once Shift is left out.
test.each([
  ['Ctrl+G', 'g', 'KeyG', 'ctrl'],
  ['Ctrl+G', 'g', 'KeyG', 'meta'],
  ['Ctrl+Shift+G', 'G', 'KeyG', 'ctrl shift'],
  ['Ctrl+G', 'п', 'KeyG', 'ctrl'],
  ['Ctrl+G', 'g', 'KeyI', 'ctrl'],
  [undefined, 'i', 'KeyG', 'ctrl'],
  [undefined, 'g', 'KeyG', ''],
  ['Ctrl+Shift+1', '!', 'Digit1', 'ctrl shift'],
  ['Ctrl+1', '&', 'Digit1', 'ctrl'],
  ['Ctrl+1', '1', 'Numpad1', 'ctrl'],
  ['Ctrl++', '+', 'NumpadAdd', 'ctrl'],
  ['Ctrl+Shift+=', '+', 'Equal', 'ctrl shift'],
  ['Ctrl+Shift+]', '}', 'BracketRight', 'ctrl shift'],
  ['Ctrl+Alt+L', '¬', 'KeyL', 'ctrl alt'],
  [undefined, 'l', 'KeyL', 'ctrl alt graph'],
  ['Alt+F5', 'F5', 'F5', 'alt'],
  ['Alt+=', '=', 'Equal', 'alt'],
  ['Alt+=', '=', 'Digit0', 'alt shift'],
  [undefined, '+', 'Equal', 'alt shift'],
  ['Ctrl+;', 'ж', 'Semicolon', 'ctrl'],
  [undefined, 'm', 'Semicolon', 'ctrl'],
  ['Alt+Shift+→', 'ArrowRight', 'ArrowRight', 'alt shift'],
])('%s is pressed by %s at %s with %s', (id, key, code, held) => {
  const isHeld = (one: string) => held.split(' ').includes(one)
  const event = {
    key,
    code,
    ctrlKey: isHeld('ctrl'),
    metaKey: isHeld('meta'),
    shiftKey: isHeld('shift'),
    altKey: isHeld('alt'),
    // Answers alike for whatever modifier is asked; the lookup asks for AltGraph only.
    getModifierState: () => isHeld('graph'),
  }
  expect(byKey(event as never)?.keys?.[0]).toBe(id)
})

// The clash is reported while the lookup is built, before any key is pressed, and across tables
// too.
test('a key belongs to one command', () => {
  const row = { text: 'common.open', keys: ['Shift+Ctrl+A'], run } as const
  expect(() => commandKeys(commandTables()({ 'edit.a': row }), commandTables()({ 'edit.b': row }))).toThrow(
    'of edit.a and of edit.b',
  )
})
