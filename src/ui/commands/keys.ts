import type { Command, CommandTable } from './command'

const MODIFIERS = ['ctrl', 'alt', 'shift'] as const

/** Places of characters that Shift and Alt turn into others. */
const PLACES: Readonly<Record<string, string>> = {
  Backquote: '`',
  BracketLeft: '[',
  BracketRight: ']',
  Equal: '=',
  Minus: '-',
  Semicolon: ';',
}
const placeOf = (code: string) => /^(?:Key|Digit)(.)$/.exec(code)?.[1]?.toLowerCase() ?? PLACES[code]

/** Keys that people read by other names. */
const SIGNS: Readonly<Record<string, string>> = { ' ': 'space', ArrowLeft: '←', ArrowRight: '→' }

/** The names that a pressed key may have, the likeliest first. */
function namesOf({ key, code, shiftKey, altKey }: KeyboardEvent): readonly (string | undefined)[] {
  const character = SIGNS[key] ?? key.toLowerCase()
  if (/^[a-z]$/.test(character) && !altKey) return [character]
  if (shiftKey || altKey) return [placeOf(code), character]
  // Keyboards for other scripts have their letters, and French ones signs in the place of digits.
  return [character, PLACES[code] && /^[!-~]$/.test(character) ? undefined : placeOf(code)]
}

const named = (modifiers: readonly string[], name: string) =>
  [...MODIFIERS.filter((one) => modifiers.includes(one)), name].join('+')

function normalized(keys: string): string {
  const parts = keys.toLowerCase().split(/\+(?=.)/)
  return named(parts, parts.at(-1)!)
}

/** Finds the command of a pressed key. Whether the key is meant for it, in a text field say, is the editor's to know. */
export function commandKeys<Editor>(
  ...tables: readonly CommandTable<Editor>[]
): (event: KeyboardEvent) => Command<Editor> | undefined {
  const commands = new Map<string, Command<Editor>>()
  for (const command of tables.flatMap((table) => Object.values(table))) {
    for (const keys of command.keys ?? []) {
      const name = normalized(keys)
      const other = commands.get(name)
      if (other) throw new Error(`${keys} is the key of ${other.id} and of ${command.id}.`)
      commands.set(name, command)
    }
  }
  return (event) => {
    // It writes a character, and may come as Ctrl and Alt.
    if (event.getModifierState('AltGraph')) return undefined
    const modifiers = MODIFIERS.filter((one) => event[`${one}Key`] || (one === 'ctrl' && event.metaKey))
    for (const name of namesOf(event)) {
      const command = name === undefined ? undefined : commands.get(named(modifiers, name))
      if (command) return command
    }
    // Many keyboards write a sign such as "=" with Shift only.
    const isSign = event.shiftKey && /^[^\p{L}\p{N}\s]$/u.test(event.key)
    const others = modifiers.filter((one) => one !== 'shift')
    return isSign ? commands.get(named(others, event.key)) : undefined
  }
}
