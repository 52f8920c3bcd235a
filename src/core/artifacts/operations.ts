import { aiErrorPayload } from '@/core/ai'
import type { CommandEffect } from './command-effects'
import type { ArtifactRevision, ExecuteRequest, ExecuteResult, ExecutionIdentity } from './session'

/** A batch of AI commands for one document. Sending it again under the same `operationId` runs nothing twice. */
export type OperationRequest = ExecuteRequest

export type OperationStatus = 'queued' | 'running' | 'completed' | 'failed' | 'cancelled'

export interface OperationFailure {
  readonly code: string
  readonly message: string
  readonly details?: unknown
}

/** One operation as lists of activity show it: plain data, without the commands' contents and without secrets. */
export interface OperationRecord {
  readonly operationId: string
  readonly artifactId: string
  readonly status: OperationStatus
  readonly effect: Exclude<CommandEffect, 'unknown'>
  readonly summary?: string
  readonly commandCount: number
  /** One entry for each command, in order. */
  readonly commandTypes: readonly string[]
  /** ISO 8601, as is `completedAt`. */
  readonly startedAt: string
  readonly completedAt?: string
  readonly beforeRevision: ArtifactRevision
  readonly afterRevision?: ArtifactRevision
  readonly executionIdentity?: ExecutionIdentity
  readonly result?: ExecuteResult
  readonly error?: OperationFailure
}

/** A finished operation as it outlives a reload: the request itself is kept only as a digest. */
export interface SavedOperation {
  readonly record: OperationRecord
  readonly fingerprint: string
}

export const operationErrorCodes = [
  'FidelityViolation',
  'PathInUse',
  'ClonePreparationFailed',
  'ArtifactNotOpen',
  'ArtifactNotReady',
  'SessionEpochMismatch',
  'UnsupportedCapability',
  'RevisionRequired',
  'RevisionConflict',
  'MixedCommandEffects',
  'InvalidRequest',
  'OperationIdConflict',
  'OperationCancelled',
  'InvalidArgument',
  'LimitExceeded',
  'PermissionDenied',
  'ReadOnly',
  'NotSupported',
  'OperationFailed',
] as const

export type OperationErrorCode = (typeof operationErrorCodes)[number]

export class ArtifactOperationError extends Error {
  override readonly name = 'ArtifactOperationError'

  constructor(
    readonly code: OperationErrorCode,
    message: string,
    readonly details?: unknown,
  ) {
    super(message)
  }
}

/**
 * Any failure as an operation reports it, with diagnostics free of secrets. Its own code decides; only a failure
 * without one is judged by its words.
 */
export function toHarnessError(thrown: unknown): ArtifactOperationError {
  const { code: ownCode } = (typeof thrown === 'object' && thrown !== null ? thrown : {}) as { code?: unknown }
  const { message, details } = aiErrorPayload(thrown)
  if (typeof ownCode !== 'string') return new ArtifactOperationError(guessCode(thrown, message), message, details)
  if (isOperationErrorCode(ownCode)) {
    const saysAll =
      thrown instanceof ArtifactOperationError && thrown.details === undefined && !('commitState' in thrown)
    if (saysAll) return thrown
    return new ArtifactOperationError(ownCode, message, details)
  }
  // The family's own code stays readable beside the one that every caller knows.
  const code = ownCode === 'NotReady' ? 'ArtifactNotReady' : 'OperationFailed'
  return new ArtifactOperationError(code, message, { code: ownCode, ...details })
}

export function isOperationErrorCode(code: unknown): code is OperationErrorCode {
  return (operationErrorCodes as readonly unknown[]).includes(code)
}

function guessCode(thrown: unknown, message: string): OperationErrorCode {
  if (thrown instanceof Error && thrown.name === 'AbortError') return 'OperationCancelled'
  if (/revision|conflict|stale/i.test(message)) return 'RevisionConflict'
  if (/not ready|preparing|mount/i.test(message)) return 'ArtifactNotReady'
  return 'OperationFailed'
}
