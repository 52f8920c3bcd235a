import type { AiSchema, AiSchemaRecord } from './schema'

/** "host" commands ask the host to act, such as saving. */
export type AiCommandEffect = 'read' | 'write' | 'host'

export const AI_HOST_COMMAND_EFFECT = 'host'

/** One command of an editor's family, as AI callers see it. */
export interface AiCommandDescriptor {
  /** Dotted and in lower case, such as `document.save`. */
  readonly type: string
  readonly title: string
  readonly description: string
  readonly group: string
  readonly effect: AiCommandEffect
  /** An object schema whose `type` property is this command's type as a constant. */
  readonly schema: AiSchema
  readonly resultSchema?: AiSchema
  /** Whether the command may share a call with others. */
  readonly batchable: boolean
  /** Whether the call must carry `baseRevision`. */
  readonly requiresRevision: boolean
  /** Whether the command answers page by page. */
  readonly paged?: boolean
  /** What the caller needs first, and where it comes from. */
  readonly prerequisite?: string
  /** How many changes the command counts as. */
  readonly actionCost?: number | string
}

/** A descriptor as a manifest lists it: with its schema only when the caller asked for that command. */
export type AiManifestCommand = Omit<AiCommandDescriptor, 'schema' | 'resultSchema'> &
  Partial<Pick<AiCommandDescriptor, 'schema' | 'resultSchema'>> & {
    readonly signature?: string
    /** Names of fields, where a family gives them without being asked. */
    readonly required?: readonly string[]
    readonly optional?: readonly string[]
  }

/** What `manifest.get` answers. Families add fields of their own. */
export interface AiManifest {
  readonly version: number
  readonly name?: string
  readonly access: 'read' | 'readWrite'
  /** How a caller should read this kind of document. */
  readonly readingStrategy: string
  /** Changes whenever an available command or its schema changes. */
  readonly manifestHash: string
  readonly commands: readonly AiManifestCommand[]
  readonly limits?: unknown
  /** Requested types or groups that don't exist, with the groups that do. */
  readonly unknown?: unknown
  /** What this session can't do, and why. */
  readonly unavailable?: unknown
}

/**
 * The hash of a manifest: 32-bit FNV-1a over the UTF-16 units of the value's JSON text, and the text's length, both in
 * base 36. Families take it over every command that the session offers, schemas included, whatever a caller asked for.
 */
export function aiManifestDigest(value: unknown): string {
  const text = (JSON.stringify(value) as string | undefined) ?? ''
  let hash = 2_166_136_261
  for (let index = 0; index < text.length; index++) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 16_777_619)
  }
  return `m2-${(hash >>> 0).toString(36)}-${text.length.toString(36)}`
}

/** Whether a command answers page by page: its schema takes an offset or a cursor. */
export function aiPagedCommand(schema: unknown): boolean {
  const properties = (schema as AiSchemaRecord | undefined)?.properties
  return typeof properties === 'object' && properties !== null && ('from' in properties || 'cursor' in properties)
}
