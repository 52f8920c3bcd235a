/*
 * Passes versions of an open document between the editor, which exports and opens snapshots, and a
 * host's adapter, which keeps them. The adapter's answers are checked at run time, since its types
 * are only a promise. Work run through `reported` has its failures turned into one error class
 * with a code, told to `onError` and then thrown to the caller. Restoring and comparing fetch
 * their blob by `load` first and hand it to the artifact afterwards. The controller caches
 * nothing, so each call asks the adapter anew.
 */
import type { PersistenceArtifact } from './recovery-controller'
import { errorFacts, isAbort } from './recovery-error'

export interface DocumentVersion {
  readonly id: string
  readonly documentId: string
  readonly format: string
  readonly createdAt: string
  readonly label?: string
  readonly author?: { readonly name?: string }
  /** Bytes. */
  readonly size?: number
}

/** Where a host keeps the versions of its documents. */
export interface VersionAdapter {
  list(request: { documentId: string; format: string; signal?: AbortSignal }): Promise<readonly DocumentVersion[]>
  load(request: { documentId: string; versionId: string; signal?: AbortSignal }): Promise<Blob>
  save(request: {
    documentId: string
    format: string
    blob: Blob
    baseVersionId?: string
    etag?: string
    label?: string
    signal?: AbortSignal
  }): Promise<DocumentVersion>
}

export type VersionHistoryErrorCode =
  | 'aborted'
  | 'conflict'
  | 'not-found'
  | 'permission-denied'
  | 'offline'
  | 'unknown'
  | 'invalid-response'

export class VersionHistoryError extends Error {
  /**
   * Typed as a plain string: with the literal type inferred here, the subclass could not put its
   * own name in its place.
   */
  override readonly name: string = 'VersionHistoryError'

  constructor(
    readonly code: VersionHistoryErrorCode,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

/** Somebody else has saved a newer version. */
export class VersionConflictError extends VersionHistoryError {
  override readonly name = 'VersionConflictError'

  constructor(
    readonly details: Readonly<Record<string, unknown>>,
    options?: ErrorOptions,
  ) {
    super('conflict', 'A newer remote version is available.', options)
  }
}

/**
 * Read from the top, and the first row that shares a sign with the error wins. An error with
 * status 403 and the name `TypeError` is thus `permission-denied`, not `offline`. `TypeError`
 * stands for being offline because `fetch` rejects with it when the network fails.
 */
const FAILURES: readonly [code: VersionHistoryErrorCode, message: string, signs: readonly unknown[]][] = [
  ['not-found', 'The requested version was not found.', [404, 'NOT_FOUND']],
  ['permission-denied', 'You do not have permission to access this version.', [401, 403, 'PERMISSION_DENIED']],
  [
    'offline',
    'Version history is unavailable while offline.',
    ['NetworkError', 'TypeError', 'OFFLINE', 'NETWORK_ERROR'],
  ],
]
const CONFLICTS: readonly unknown[] = [409, 412, 'VERSION_CONFLICT', 'PRECONDITION_FAILED']

function normalizeVersionError(cause: unknown): VersionHistoryError {
  // Errors made by `invalid` inside `reported` come through here too; without this line they would
  // be wrapped and lose their code to `unknown`.
  if (cause instanceof VersionHistoryError) return cause
  const options = { cause }
  if (isAbort(cause)) return new VersionHistoryError('aborted', 'Version operation was cancelled.', options)
  const { status, name, code } = errorFacts(cause)
  const facts = [status, code, name]
  // Conflicts are looked for before the other failures and get a class of their own, so that
  // callers can read `details`. Status 412 alone is enough, whatever the code and name are.
  if (facts.some((fact) => CONFLICTS.includes(fact))) {
    const { details } = cause as { readonly details?: unknown }
    // Details that are missing or not an object become an empty record, so readers of the error
    // need no null check.
    const known = typeof details === 'object' && details !== null ? (details as Record<string, unknown>) : {}
    return new VersionConflictError(known, options)
  }
  const failure = FAILURES.find(([, , signs]) => facts.some((fact) => signs.includes(fact)))
  const [kind, message] = failure ?? (['unknown', 'Version history operation failed.'] as const)
  return new VersionHistoryError(kind, message, options)
}

const invalid = (message: string): VersionHistoryError => new VersionHistoryError('invalid-response', message)

export interface VersionHistoryOptions {
  readonly artifact: PersistenceArtifact
  readonly adapter: VersionAdapter
  readonly onError?: (error: VersionHistoryError) => void
}

export interface SaveVersionOptions {
  readonly baseVersionId?: string
  readonly etag?: string
  readonly label?: string
  readonly signal?: AbortSignal
}

/** The versions of the open document that its host keeps. */
export class VersionHistoryController {
  constructor(private readonly options: VersionHistoryOptions) {}

  /** The newest first. */
  list(signal?: AbortSignal): Promise<readonly DocumentVersion[]> {
    const { adapter, artifact } = this.options
    const { documentId, format } = artifact
    return this.reported(async () => {
      const versions: unknown = await adapter.list({ documentId, format, ...(signal && { signal }) })
      if (!Array.isArray(versions)) throw invalid('The version adapter returned an invalid version list.')
      const timeOf = ({ createdAt }: DocumentVersion) => Date.parse(createdAt)
      // `toSorted` gives a new array, so the order of the adapter's own list stays as it was.
      return (versions as readonly DocumentVersion[]).toSorted((a, b) => timeOf(b) - timeOf(a))
    })
  }

  load(versionId: string, signal?: AbortSignal): Promise<Blob> {
    const { adapter, artifact } = this.options
    return this.reported(async () => {
      const request = { documentId: artifact.documentId, versionId, ...(signal && { signal }) }
      const blob: unknown = await adapter.load(request)
      if (!(blob instanceof Blob)) throw invalid('The version adapter returned an invalid snapshot.')
      return blob
    })
  }

  /**
   * The signal is taken out of the other facts because it serves twice: for the export of the
   * snapshot and for the adapter's request.
   */
  save({ signal, ...facts }: SaveVersionOptions = {}): Promise<DocumentVersion> {
    const { adapter, artifact } = this.options
    return this.reported(async () => {
      const { documentId, format } = artifact
      const withSignal = signal ? { signal } : {}
      const blob = await artifact.exportSnapshot(withSignal)
      // Options given as undefined are left out altogether, so an adapter that tests for a key
      // such as `etag` doesn't find an empty one.
      const given = Object.fromEntries(Object.entries(facts).filter(([, value]) => value !== undefined))
      const saved = await adapter.save({ documentId, format, blob, ...given, ...withSignal })
      // The answer must name the same document and format as the request; an id alone isn't
      // enough. The null check has to come before the fields are read.
      const isSound =
        typeof saved === 'object' &&
        saved !== null &&
        typeof saved.id === 'string' &&
        saved.documentId === documentId &&
        saved.format === format
      if (!isSound) throw invalid('The version adapter returned invalid save metadata.')
      return saved
    })
  }

  /** The editor shows the version as unsaved changes. */
  async restore(versionId: string, signal?: AbortSignal): Promise<void> {
    const blob = await this.load(versionId, signal)
    // `load` has already reported its own failures, so only the opening is wrapped here. With both
    // in one `reported`, a failed load would reach `onError` twice.
    await this.reported(() => this.options.artifact.openSnapshot(blob, { ...(signal && { signal }) }))
  }

  async compare(versionId: string, signal?: AbortSignal): Promise<unknown> {
    const { artifact } = this.options
    // Asked before loading, so that no snapshot is fetched for an editor that can't compare. This
    // refusal is thrown outside `reported`, so `onError` doesn't hear of it.
    if (!artifact.compareSnapshot) throw invalid('This editor does not support semantic version comparison.')
    const blob = await this.load(versionId, signal)
    return this.reported(() => artifact.compareSnapshot!(blob, { ...(signal && { signal }) }))
  }

  private async reported<T>(work: () => Promise<T>): Promise<T> {
    try {
      // The `await` is needed: a bare `return work()` would let a rejected promise pass by the
      // `catch`.
      return await work()
    } catch (cause) {
      const error = normalizeVersionError(cause)
      this.options.onError?.(error)
      throw error
    }
  }
}
