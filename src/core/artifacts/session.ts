/** What every open document offers, whatever its format: state, changes, export, saving, and commands for AI. */

export type ArtifactCapability =
  | 'edit'
  | 'undo-redo'
  | 'search'
  | 'comments'
  | 'clipboard'
  | 'version-history'
  | 'ai-read'
  | 'ai-write'
  | 'pdf-export'

export type ArtifactCapabilities = Readonly<Partial<Record<ArtifactCapability, boolean>>>

/** A number for editors that count their changes, a text for those that name them. */
export type ArtifactRevision = number | string

export interface ArtifactState {
  readonly revision: ArtifactRevision
  readonly dirty: boolean
  readonly readonly: boolean
}

/** Who acts on a document. Only the host says so, never the request. */
export interface ExecutionIdentity {
  readonly actorId: string
  readonly kind?: string
  readonly provenance?: Readonly<Record<string, string>>
}

/** One AI command: its type and the fields that the type's schema names. */
export interface ArtifactCommand {
  readonly type: string
  readonly [field: string]: unknown
}

export interface ExecuteRequest {
  readonly commands: readonly ArtifactCommand[]
  /** The revision that a write was planned against. */
  readonly baseRevision?: ArtifactRevision
  /** Shown to the user in lists of activity. */
  readonly summary?: string
  readonly diagnostics?: unknown
  readonly aliasScope?: unknown
  readonly operationId?: string
  readonly signal?: AbortSignal
}

export interface ExecuteOptions {
  readonly executionIdentity?: ExecutionIdentity
}

export interface ExecuteResult {
  /** The editor's own answer, untouched. */
  readonly result: unknown
  /** The revision after the call. */
  readonly revision: ArtifactRevision
  readonly wrote: boolean
  readonly noop: boolean
  /** What became of records of the host that the document speaks of, where a session without a screen reports it. */
  readonly resourceEffects?: unknown
}

export interface ArtifactExportOptions {
  /** A format id; the session's own format when absent. */
  readonly format?: string
  readonly signal?: AbortSignal
  /** Told how far a file is that is made page by page. */
  readonly onPage?: (done: number, all: number) => void
  /** Word documents as PDF: fail unless the original fonts can be embedded. */
  readonly requireOriginalFonts?: boolean
  readonly onPdfWarning?: (message: string) => void
}

export interface ArtifactSaveOptions extends ArtifactExportOptions {
  /** Takes the file. False: it may not have been kept, so that the document stays unsaved. */
  readonly deliver?: (blob: Blob) => unknown
}

/** An open document. Optional members exist only where the format and its editor support them. */
export interface ArtifactSession {
  readonly format: string
  readonly capabilities: ArtifactCapabilities
  /** True when the editor can write under an identity that the host sets. */
  readonly supportsExecutionIdentity?: boolean
  getState(): ArtifactState
  /** Calls the listener after each change; returns the function that ends this. */
  subscribe?(listener: (state: ArtifactState) => void): () => void
  export(options?: ArtifactExportOptions): Promise<Blob>
  save?(options?: ArtifactSaveOptions): Promise<Blob>
  execute?(request: ExecuteRequest, options?: ExecuteOptions): Promise<ExecuteResult>
  getCommandManifest?(): unknown
  undo?(): unknown
  redo?(): unknown
  prepareClone?(argument?: unknown): Promise<unknown>
  /** Starts a new file in the same editor. */
  newArtifact?(): unknown
}

/** The session of a mounted editor component. */
export interface EditorAdapter extends ArtifactSession {
  /** The component's own exposed interface. */
  readonly exposed: object
  readonly role: 'editor' | 'viewer'
  /** Resolves when the editor has its document. */
  ready(signal?: AbortSignal): Promise<void>
  subscribe(listener: (state: ArtifactState) => void): () => void
}

/** A session that the artifact engine tracks under an id of its own. */
export interface OpenArtifact extends ArtifactSession {
  readonly artifactId: string
  close(): void | Promise<void>
}
