import { type CommandTargetDomain, commandRows, type DocxCommandType } from './command'
import { expandFamilies } from './row'

/** What a command takes and what it can write. */
export interface CommandFacts {
  readonly type: DocxCommandType
  readonly payloadKeys: readonly string[]
  /** The properties that the type can change, as paths into the command. */
  readonly writes: readonly string[]
  readonly scope: 'document' | 'session'
}

const types = Object.keys(commandRows) as readonly DocxCommandType[]
/** One value for each type of command. */
export const tableOf = <Value>(valueOf: (type: DocxCommandType) => Value): Readonly<Record<DocxCommandType, Value>> =>
  Object.freeze(Object.fromEntries(types.map((type) => [type, valueOf(type)])) as Record<DocxCommandType, Value>)

export const commandFacts = tableOf((type): CommandFacts => {
  const { fields, writes, scope = 'document' } = commandRows[type]
  return Object.freeze({
    type,
    payloadKeys: expandFamilies(fields),
    writes: expandFamilies(writes),
    scope,
  })
})

export const commandTargetDomains = tableOf((type): CommandTargetDomain => commandRows[type].aims)

export const WORD_EDITOR_PUBLIC_COMMAND_TYPES: readonly DocxCommandType[] = types

/** What the editor's own interface sends. */
export const WORD_EDITOR_CURRENT_UI_COMMAND_TYPES: readonly DocxCommandType[] = types.filter(
  (type) => commandRows[type].shown !== false,
)

export function isDocxCommandType(type: unknown): type is DocxCommandType {
  return typeof type === 'string' && Object.hasOwn(commandFacts, type)
}
