import { type AiCommandInput, aiCommandSchema } from './command-schema'
import { aiPagedCommand, type AiCommandDescriptor } from './manifest'
import type { AiOutputResourceManager } from '../resources/resources'
import type { AiSchema } from './schema'

/** What a read command gets beside its own fields. */
export interface AiReadCall<Context = unknown> {
  readonly commandIndex: number
  /** What the family answers `context.get` with. */
  readonly context: Context
  readonly resources: AiOutputResourceManager
}

/** One row of a family's table: what callers are told of a command, and what it does. */
export interface AiCommand<Context = unknown> extends AiCommandDescriptor {
  /** Answers a read. Writes have none: those of one call go together into one transaction. */
  readonly run?: (command: AiCommandInput, call: AiReadCall<Context>) => unknown
  /** Why this session can't offer the command; nothing when it can. */
  readonly unavailable?: () => string | undefined
  /** Whether it leaves the document alone, so that it runs also where that can't be changed. */
  readonly sparesDocument?: () => boolean
}

type Fields = Readonly<Record<string, AiSchema>>

interface CommandRow<Context> extends Partial<
  Pick<AiCommand<Context>, 'group' | 'batchable' | 'resultSchema' | 'unavailable'>
> {
  readonly title: string
  readonly description: string
  readonly required?: Fields
  readonly optional?: Fields
}

/** A row for a command that only reads. */
export function aiReadCommand<Context = unknown>(
  type: string,
  row: CommandRow<Context> & { readonly run: NonNullable<AiCommand<Context>['run']> },
): AiCommand<Context> {
  return { ...commandOf(type, row), effect: 'read', requiresRevision: false, run: row.run }
}

/** A row for a command that changes the document. */
export function aiWriteCommand(type: string, row: CommandRow<unknown>): AiCommand {
  return { ...commandOf(type, row), effect: 'write', requiresRevision: true }
}

function commandOf<Context>(type: string, row: CommandRow<Context>) {
  const { title, description, group = 'read', batchable = true, resultSchema, unavailable } = row
  const schema = aiCommandSchema(type, row.required, row.optional)
  return {
    type,
    title,
    description,
    group,
    schema,
    batchable,
    ...(resultSchema !== undefined && { resultSchema }),
    ...(aiPagedCommand(schema) && { paged: true }),
    ...(unavailable && { unavailable }),
  }
}
