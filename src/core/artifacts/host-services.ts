/*
 * Declares, as types alone, the ports through which a host takes files to save, keeps checkpoints
 * and manages versions. A checkpoint carries the artifact id and format by which the recovery
 * store is later asked to return or delete it. The services object gathers these ports, and the
 * engine context passes it on.
 */
import type { AiContentTransferStore, AiResourceOptions } from '@/core/ai'
import type { ArtifactRevision, ArtifactSession } from './session'

/** Where saved files go. */
export interface ArtifactIoPort {
  save(request: {
    readonly session: ArtifactSession
    readonly blob: Blob
    readonly format: string
    readonly signal?: AbortSignal
  }): Promise<unknown>
}

export interface ArtifactCheckpoint {
  readonly artifactId: string
  readonly format: string
  readonly revision: ArtifactRevision
  /** ISO 8601. */
  readonly createdAt: string
  readonly blob: Blob
}

export interface ArtifactRecoveryStore {
  put(checkpoint: ArtifactCheckpoint): Promise<unknown>
  /**
   * Both null and undefined are allowed answers, so a caller has to handle either before it reads
   * the checkpoint.
   */
  get(artifactId: string, format: string): Promise<ArtifactCheckpoint | null | undefined>
  delete(artifactId: string, format: string): Promise<unknown>
}

export interface ArtifactVersionAdapter {
  list(request: {
    readonly artifactId: string
    readonly format: string
    readonly signal?: AbortSignal
  }): Promise<unknown>
  load(request: {
    readonly artifactId: string
    readonly versionId: string
    readonly signal?: AbortSignal
  }): Promise<unknown>
  save(request: {
    readonly artifactId: string
    readonly format: string
    readonly blob: Blob
    readonly baseVersionId?: string
    readonly etag?: string
    readonly label?: string
    readonly signal?: AbortSignal
  }): Promise<unknown>
}

/** What the host lends to the engine, the plugins and the converters; each port is optional. */
export interface ArtifactServices {
  readonly io?: ArtifactIoPort
  readonly recovery?: ArtifactRecoveryStore
  readonly versions?: ArtifactVersionAdapter
  readonly aiResourceOptions?: AiResourceOptions
  readonly aiContentTransfer?: AiContentTransferStore
  /**
   * Lets a host add services under other names. Their type is unknown, so a reader has to narrow
   * the value before using it.
   */
  readonly [service: string]: unknown
}

export interface ArtifactEngineContext {
  readonly services?: ArtifactServices
}
