/*
 * Works out which properties a command sets, as ids of the form `type:path`.
 * `resolveWriteCapabilities` takes the paths that `commandFacts` lists for the type and keeps
 * those that `setsPath` finds set in the command, with plain paths left to `holds`. An unknown
 * type or an empty result throws, so a returned intent has at least one id.
 */
import { WordEditorError } from '../error'
import type { DocxCommand } from './command'
import { commandFacts, isDocxCommandType } from './schema'

/** A command with the exact list of capabilities that it sets. */
export interface SemanticWriteIntent<Command extends DocxCommand = DocxCommand> {
  readonly capabilityIds: readonly string[]
  readonly command: Command
}

const invalid = (message: string) => new WordEditorError('InvalidArgument', message)

export function resolveWriteCapabilities<Command extends DocxCommand>(command: Command): SemanticWriteIntent<Command> {
  const type: unknown = command.type
  if (!isDocxCommandType(type)) throw invalid(`Unknown DOCX command type: ${String(type)}.`)
  const capabilityIds = commandFacts[type].writes
    .filter((path) => setsPath(command, path))
    .map((path) => `${type}:${path}`)
  if (capabilityIds.length === 0) {
    throw invalid(
      `DOCX migration command ${type} did not resolve to an atomic capability: it sets no property to change.`,
    )
  }
  return { capabilityIds, command }
}

const OPERATIONS = 'operations.'

function setsPath(command: DocxCommand, path: string): boolean {
  if (path === '$operation') return true
  const fields: Readonly<Record<string, unknown>> = command as object as Record<string, unknown>
  if (path === 'position' && fields.nativePosition === true) return true
  if (path.startsWith(OPERATIONS)) {
    // The kind may hold a dot itself: `operations.matrix.insertRow` gives `matrix.insertRow`,
    // which splitting at dots would break.
    const kind = path.slice(OPERATIONS.length)
    return command.type === 'math.edit' && command.operations.some((operation) => operation.type === kind)
  }
  return holds(fields, path.replaceAll('[]', '').split('.'))
}

/** Whether a value stands at the end of a path; a list counts when one of its items has it. */
function holds(value: unknown, path: readonly string[]): boolean {
  // Undefined counts as not set, while null, an empty string or an empty list at the end of the
  // path counts as set.
  if (value === undefined) return false
  const [name, ...rest] = path
  if (name === undefined) return true
  // The list uses up no name, which is why `setsPath` can drop `[]`.
  if (Array.isArray(value)) return value.some((item) => holds(item, path))
  if (typeof value !== 'object' || value === null || !Object.hasOwn(value, name)) return false
  return holds((value as Readonly<Record<string, unknown>>)[name], rest)
}
