import type { AiCommandInput } from '../commands/command-schema'
import type { AiPersistHook } from '../saving'

/** What is known of a temporary resource besides its bytes. */
export interface AiResourceMetadata {
  readonly mimeType: string
  /** Without the dot. */
  readonly extension: string
  readonly bytes: number
  /** 64 lower-case hexadecimal digits. */
  readonly sha256: string
  /** Pixels, for pictures. */
  readonly width?: number
  readonly height?: number
}

/** How an AI caller is told of a temporary resource. */
export type AiResourceDescriptor = AiResourceMetadata &
  (
    | { readonly kind: 'handle'; readonly handle: string; readonly temporary: true; readonly expiresAt: string }
    | { readonly kind: 'hostPath'; readonly path: string; readonly temporary: true; readonly expiresAt: string }
    | { readonly kind: 'clipboard'; readonly clipboardType: string; readonly written: true }
  )

export type AiPersistedResourceMetadata = AiResourceMetadata & { readonly expiresAt: string }

/**
 * Storage that the host lends to temporary resources. Every hook is optional, and every blob and metadata record it
 * receives is a copy.
 */
export interface AiResourceHost {
  persist?(handle: string, blob: Blob, metadata: AiPersistedResourceMetadata): Promise<unknown>
  restore?(
    handle: string,
  ): Promise<{ readonly record: AiPersistedResourceMetadata; readonly blob: Blob } | null | undefined>
  releasePersisted?(handle: string): unknown
  /** Writes a temporary file and answers where. */
  materialize?(
    blob: Blob,
    metadata: AiResourceMetadata,
    context: unknown,
  ): Promise<{ readonly path: string; readonly expiresAt?: string }>
  releaseMaterialized?(path: string): unknown
  copyToClipboard?(blob: Blob, metadata: AiResourceMetadata, context: unknown): Promise<unknown>
}

/** The workspace's settings for AI answers and temporary resources, passed to every editor. */
export interface AiResourceOptions {
  readonly resourceHost?: AiResourceHost
  readonly resourceTtlMs?: number
  readonly maxResources?: number
  readonly maxResourceBytes?: number
  /** The largest answer a caller accepts inline, in bytes; at least 2048. */
  readonly maxResponseBytes?: number
  /** Stores a document for `document.save`. */
  readonly persist?: AiPersistHook
  /** Asked for each change before any is made. */
  readonly permission?: (command: AiCommandInput, context: unknown) => boolean | Promise<boolean>
  readonly [option: string]: unknown
}
