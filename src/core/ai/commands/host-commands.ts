import type { AiCommandDescriptor } from './manifest'
import type { AiResourceContent } from '../resources/resources'
import type { AiSchemaRecord } from './schema'

export interface AiHostCommandServices {
  /** A copy of a temporary resource that an earlier command of the session produced. */
  readResource(handle: string): AiResourceContent
}

/** A read command that the host adds to an editor's family. */
export interface AiHostCommand<Context = unknown> {
  readonly descriptor: AiCommandDescriptor
  execute(command: { readonly type: string }, context: Context, services: AiHostCommandServices): unknown
}

export type AiHostCommandRegistry<Context = unknown> = ReadonlyMap<string, AiHostCommand<Context>>

/** Checks the host's commands while the AI service is built, so that the host learns of a mistake at once. */
export function registerAiHostCommands<Context>(
  commands: readonly AiHostCommand<Context>[] | undefined,
  reservedTypes: Iterable<string>,
  groups: ReadonlySet<string>,
): AiHostCommandRegistry<Context> {
  const reserved = new Set(reservedTypes)
  const registry = new Map<string, AiHostCommand<Context>>()
  for (const command of commands ?? []) {
    const descriptor = command?.descriptor as AiCommandDescriptor | undefined
    const type: unknown = descriptor?.type
    if (!descriptor || typeof type !== 'string' || !type) {
      throw new Error('Host command type must be a non-empty string.')
    }
    if (reserved.has(type) || registry.has(type)) throw new Error(`Host command type is already registered: ${type}`)
    if (!groups.has(descriptor.group)) throw new Error(`Unknown Host command group: ${descriptor.group}`)
    if (!isReadDescriptor(descriptor) || typeof command.execute !== 'function') {
      throw new Error(`Invalid Host command descriptor: ${type}`)
    }
    registry.set(type, command)
  }
  return registry
}

function isReadDescriptor(descriptor: AiCommandDescriptor): boolean {
  const { type, effect, requiresRevision, batchable } = descriptor
  const schema = descriptor.schema as AiSchemaRecord | undefined
  const constant = schema?.properties?.type as AiSchemaRecord | undefined
  return (
    effect === 'read' &&
    requiresRevision === false &&
    typeof batchable === 'boolean' &&
    schema?.type === 'object' &&
    constant?.const === type &&
    Array.isArray(schema.required) &&
    schema.required.includes('type')
  )
}
