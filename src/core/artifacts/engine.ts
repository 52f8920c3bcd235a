/*
 * Keeps the open sessions in one map by artifact id and directs work between them, the format
 * plugins, the converters and the host's ports. Opening and creating both end in `attach`, which
 * keeps ids unique. Operations on a document first require its session, take a blob from it where
 * one is needed, and pass that to a port looked up at the moment of use. Sessions leave the map
 * before they are closed, so a failing close never leaves one listed.
 */
import { ConverterRegistry } from './converter-registry'
import { normalizeId } from './file-match'
import {
  ArtifactFormatError,
  ArtifactFormatRegistry,
  type ArtifactCreateRequest,
  type ArtifactOpenRequest,
  type ArtifactPlugin,
} from './format-registry'
import type { ArtifactCheckpoint, ArtifactEngineContext, ArtifactServices } from './host-services'
import type { OpenArtifact } from './session'

export interface ArtifactEngineOptions {
  /**
   * A ready registry is used as it is and stays shared with the caller; plugins given as a list go
   * into a new registry.
   */
  readonly formats?: ArtifactFormatRegistry | Iterable<ArtifactPlugin>
  readonly conversions?: ConverterRegistry
  /** Handed to every plugin, with what the host lends. */
  readonly context?: ArtifactEngineContext
}

export interface EngineExportOptions {
  readonly format?: string
  readonly signal?: AbortSignal
}

export interface SaveVersionOptions {
  readonly signal?: AbortSignal
  readonly baseVersionId?: string
  readonly etag?: string
  readonly label?: string
}

/** The open documents, by artifact id, with the formats and converters that serve them. */
export class ArtifactEngine {
  readonly formats: ArtifactFormatRegistry
  readonly conversions: ConverterRegistry
  readonly context: ArtifactEngineContext
  /**
   * Only `attach` adds entries; `detach` and `closeAll` remove them.
   */
  private readonly sessions = new Map<string, OpenArtifact>()

  constructor({ formats = [], conversions, context = {} }: ArtifactEngineOptions = {}) {
    this.formats = formats instanceof ArtifactFormatRegistry ? formats : new ArtifactFormatRegistry(formats)
    this.conversions = conversions ?? new ConverterRegistry()
    this.context = context
  }

  async open(request: ArtifactOpenRequest): Promise<OpenArtifact> {
    // Stops before any plugin is asked. Only null and undefined are refused here; other falsy
    // sources go on to the registry.
    if (request.source === undefined || request.source === null) {
      throw new TypeError('Opening an artifact requires a source.')
    }
    return this.trackOpened(await this.formats.open(request, this.context))
  }

  async create(request: ArtifactCreateRequest): Promise<OpenArtifact> {
    const plugin = this.formats.get(request.format)
    if (!plugin) {
      throw new ArtifactFormatError('format-not-found', `Artifact format ${request.format} is not registered.`)
    }
    // Carries the same code as an unregistered format; only the message tells the two apart.
    if (!plugin.create) {
      throw new ArtifactFormatError(
        'format-not-found',
        `Artifact format ${request.format} does not support creating artifacts.`,
      )
    }
    return this.trackOpened(await plugin.create(request, this.context))
  }

  /**
   * Refuses an id that is taken, even for the very same session object. It doesn't close the
   * refused session: that stays with the caller, as `trackOpened` relies on.
   */
  attach(session: OpenArtifact): OpenArtifact {
    if (this.sessions.has(session.artifactId)) {
      throw new Error(`Artifact session ${session.artifactId} is already open.`)
    }
    this.sessions.set(session.artifactId, session)
    return session
  }

  getSession(artifactId: string): OpenArtifact | undefined {
    return this.sessions.get(artifactId)
  }

  listSessions(): OpenArtifact[] {
    return [...this.sessions.values()]
  }

  /**
   * Throws where `getSession` answers undefined. Called first in the operations below, so an
   * unknown id fails before a port is touched.
   */
  requireSession(artifactId: string): OpenArtifact {
    const session = this.sessions.get(artifactId)
    if (!session) throw new Error(`Artifact session ${artifactId} is not open.`)
    return session
  }

  /**
   * The id is free again as soon as closing starts, and the session stays forgotten if its close
   * fails. An unknown id does nothing.
   */
  async close(artifactId: string): Promise<void> {
    await this.detach(artifactId)?.close()
  }

  /** Forgets a session without closing it. */
  detach(artifactId: string): OpenArtifact | undefined {
    const session = this.sessions.get(artifactId)
    this.sessions.delete(artifactId)
    return session
  }

  /** Waits for every session to close, then reports the first that failed. */
  async closeAll(): Promise<void> {
    // Copied before the map is cleared, which would otherwise leave nothing to close.
    const sessions = this.listSessions()
    this.sessions.clear()
    // The async callback turns a `close` that throws at once into a rejection, so the remaining
    // sessions are still closed.
    const outcomes = await Promise.allSettled(sessions.map(async (session) => session.close()))
    // The first in the order of attachment, not the first to fail in time.
    const failure = outcomes.find((outcome) => outcome.status === 'rejected')
    if (failure) throw failure.reason
  }

  /** The document as a file, converted where the asked format isn't its own. */
  async export(artifactId: string, options: EngineExportOptions = {}): Promise<Blob> {
    const session = this.requireSession(artifactId)
    const format = options.format && normalizeId(options.format)
    // For a `docx` session, ` DOCX ` and no format at all both end here, with the options passed
    // on unchanged.
    if (!format || format === normalizeId(session.format)) return session.export(options)
    // The converter gets the session itself, not an exported blob.
    return this.conversions.convert({ kind: 'session', session }, format, {
      ...(options.signal && { signal: options.signal }),
      ...(this.context.services && { services: this.context.services }),
    })
  }

  async save(artifactId: string, options: EngineExportOptions = {}): Promise<Blob> {
    const session = this.requireSession(artifactId)
    // Exported before the port is looked up, so without an I/O port the export still runs and the
    // save fails after it.
    const blob = await this.export(artifactId, options)
    // The port is told the normalized name, or the session's own format when none was asked.
    const format = (options.format && normalizeId(options.format)) || session.format
    await this.port('io', 'an artifact I/O port').save({
      session,
      blob,
      format,
      ...(options.signal && { signal: options.signal }),
    })
    return blob
  }

  async checkpoint(artifactId: string): Promise<void> {
    const session = this.requireSession(artifactId)
    // Looked up before the export, so a missing store fails without that work.
    const recovery = this.port('recovery', 'a recovery store')
    // Read before the export starts. An edit made during the export may reach the blob, but the
    // checkpoint keeps the revision it began from.
    const { revision } = session.getState()
    const createdAt = new Date().toISOString()
    await recovery.put({ artifactId, format: session.format, revision, createdAt, blob: await session.export() })
  }

  async getCheckpoint(artifactId: string): Promise<ArtifactCheckpoint | null | undefined> {
    const { format } = this.requireSession(artifactId)
    // Asked by id and format, the same pair that `checkpoint` puts in its record.
    return this.port('recovery', 'a recovery store').get(artifactId, format)
  }

  async discardCheckpoint(artifactId: string): Promise<void> {
    const { format } = this.requireSession(artifactId)
    await this.port('recovery', 'a recovery store').delete(artifactId, format)
  }

  async listVersions(artifactId: string, signal?: AbortSignal): Promise<unknown> {
    const { format } = this.requireSession(artifactId)
    return this.port('versions', 'a version adapter').list({ artifactId, format, ...(signal && { signal }) })
  }

  async loadVersion(artifactId: string, versionId: string, signal?: AbortSignal): Promise<unknown> {
    // Only checks that the document is open; the request names it by id alone, without its format.
    this.requireSession(artifactId)
    return this.port('versions', 'a version adapter').load({ artifactId, versionId, ...(signal && { signal }) })
  }

  async saveVersion(artifactId: string, options: SaveVersionOptions = {}): Promise<unknown> {
    const session = this.requireSession(artifactId)
    const versions = this.port('versions', 'a version adapter')
    const { signal, baseVersionId, etag, label } = options
    // Asks the session directly and without a format, so no converter takes part and the version
    // is recorded under the session's own format.
    const blob = await session.export(signal && { signal })
    return versions.save({
      artifactId,
      format: session.format,
      blob,
      ...(baseVersionId && { baseVersionId }),
      ...(etag && { etag }),
      ...(label && { label }),
      ...(signal && { signal }),
    })
  }

  /** A session that can't be tracked is closed again: nobody else would. */
  private async trackOpened(session: OpenArtifact): Promise<OpenArtifact> {
    try {
      return this.attach(session)
    } catch (error) {
      // A plugin may hand back the very session that is already tracked. Closing that one would
      // pull it from under its users, so only a different object with the same id is closed.
      if (this.getSession(session.artifactId) !== session) await session.close()
      throw error
    }
  }

  /**
   * The name selects the type of the port, so callers need no cast. The lookup happens at each
   * call, which lets an engine without services work until a port is really needed.
   */
  private port<Name extends 'io' | 'recovery' | 'versions'>(
    name: Name,
    description: string,
  ): NonNullable<ArtifactServices[Name]> {
    const port = this.context.services?.[name]
    if (!port) throw new Error(`The Host did not provide ${description}.`)
    return port
  }
}
