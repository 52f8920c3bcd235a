import type { AiSchema } from './schema'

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
}

/** A descriptor as a manifest lists it: with its schema only when the caller asked for that command. */
export type AiManifestCommand = Omit<AiCommandDescriptor, 'schema' | 'resultSchema'> &
  Partial<Pick<AiCommandDescriptor, 'schema' | 'resultSchema'>> & { readonly signature?: string }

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
