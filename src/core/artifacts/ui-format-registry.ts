import type { AgentContext, EditorBindingContext, FormatContribution, SurfaceStatus } from './contributions'
import { ArtifactEngine } from './engine'
import { normalizeExtension, normalizeId } from './file-match'
import { ArtifactHarness } from './harness'
import { ArtifactOperationError } from './operations'
import type { EditorAdapter, OpenArtifact } from './session'
import { editorTaskAbortError, withEditorTaskAbort } from './task-scope'

const readyTimeout = 30_000

/**
 * The formats that the workspace offers, and the mounted editor of each open document. Its engine and harness serve
 * these documents to converters and to AI applications.
 */
export class UiArtifactFormatRegistry {
  readonly engine = new ArtifactEngine()
  readonly harness = new ArtifactHarness(this.engine)
  private readonly contributions = new Map<string, FormatContribution>()
  private readonly surfaces = new Map<string, EditorAdapter>()
  /** Aborted when the editor goes away. */
  private readonly mounted = new Map<string, AbortController>()
  private readonly statuses = new Map<string, SurfaceStatus>()
  private readonly epochs = new Map<string, number>()

  constructor(contributions: Iterable<FormatContribution> = []) {
    for (const contribution of contributions) this.register(contribution)
  }

  /** Takes a format with its plugin and converters, or nothing of it. Answers the function that takes it back. */
  register(contribution: FormatContribution): () => void {
    const id = normalizeId(contribution.plugin.manifest.id)
    if (!id) throw new Error('UI artifact format id must not be empty.')
    if (this.contributions.has(id)) throw new Error(`UI artifact format ${id} is already registered.`)
    const { formats, conversions } = this.engine
    const undo: (() => void)[] = []
    const undoAll = () => {
      for (const step of undo) step()
    }
    try {
      undo.push(formats.register(contribution.plugin))
      for (const converter of contribution.converters ?? []) undo.push(conversions.register(converter))
    } catch (error) {
      undoAll()
      throw error
    }
    const stored: FormatContribution = {
      plugin: formats.get(id)!,
      ...(contribution.converters && { converters: contribution.converters }),
      createBinding: (context) => contribution.createBinding(context),
      adaptExposed: (exposed, context) => contribution.adaptExposed(exposed, context),
      ...(contribution.prepareModelValue && {
        prepareModelValue: (source) => contribution.prepareModelValue!(source),
      }),
      ...(contribution.canEdit && { canEdit: (source) => contribution.canEdit!(source) }),
    }
    this.contributions.set(id, stored)
    return () => {
      if (this.contributions.get(id) !== stored) return
      this.contributions.delete(id)
      undoAll()
    }
  }

  /** By format id, else by extension, with or without its dot. */
  get(formatOrExtension: string): FormatContribution | undefined {
    const key = normalizeId(formatOrExtension)
    const extension = normalizeExtension(key)
    return (
      this.contributions.get(key) ?? this.list().find(({ plugin }) => plugin.manifest.extensions.includes(extension))
    )
  }

  require(formatOrExtension: string): FormatContribution {
    const contribution = this.get(formatOrExtension)
    if (!contribution) throw new Error(`UI artifact format ${formatOrExtension} is not registered.`)
    return contribution
  }

  list(): FormatContribution[] {
    return [...this.contributions.values()]
  }

  async prepareModelValue(format: string, source: Blob | undefined): Promise<unknown> {
    return this.require(format).prepareModelValue?.(source)
  }

  /**
   * Makes a mounted editor the session of its document, in place of an earlier one. Nothing when its exposed interface
   * can't be used. `ready` tells when the editor has its document.
   */
  mount(format: string, context: EditorBindingContext, exposed: unknown): EditorAdapter | undefined {
    const { artifactId } = context
    this.statuses.set(artifactId, 'mounting')
    const adapter = this.require(format).adaptExposed(exposed, context)
    this.engine.detach(artifactId)
    if (!adapter) {
      this.surfaces.delete(artifactId)
      this.statuses.set(artifactId, 'error')
      return undefined
    }
    this.epochs.set(artifactId, this.getSurfaceEpoch(artifactId) + 1)
    this.endWaiting(artifactId)
    const mounted = new AbortController()
    this.mounted.set(artifactId, mounted)
    const { ready } = adapter
    // A closed editor never becomes ready: whoever waits for it would hold it for ever.
    adapter.ready = (signal) => ready(signal ? AbortSignal.any([signal, mounted.signal]) : mounted.signal)
    this.surfaces.set(artifactId, adapter)
    this.statuses.set(artifactId, 'loading')
    this.engine.attach(sessionOf(artifactId, adapter))
    this.ready(artifactId).catch(() => {}) // The status records a failure.
    return adapter
  }

  private endWaiting(artifactId: string): void {
    this.mounted.get(artifactId)?.abort()
    this.mounted.delete(artifactId)
  }

  unmount(artifactId: string): void {
    this.endWaiting(artifactId)
    this.engine.detach(artifactId)
    this.surfaces.delete(artifactId)
    this.statuses.set(artifactId, 'closed')
  }

  getSurfaceStatus(artifactId: string): SurfaceStatus {
    return this.statuses.get(artifactId) ?? 'closed'
  }

  /** How often a document has been mounted; it goes on counting after the document was closed. */
  getSurfaceEpoch(artifactId: string): number {
    return this.epochs.get(artifactId) ?? 0
  }

  advanceSurfaceEpoch(artifactId: string): number {
    this.requireSurface(artifactId)
    const epoch = this.getSurfaceEpoch(artifactId) + 1
    this.epochs.set(artifactId, epoch)
    return epoch
  }

  getAgentContext(artifactId: string): AgentContext {
    const description = this.harness.getArtifact(artifactId)
    const status = this.getSurfaceStatus(artifactId)
    const manifest = status === 'ready' ? manifestOf(this.surfaces.get(artifactId)) : undefined
    const sessionEpoch = this.getSurfaceEpoch(artifactId)
    return { ...description, status, sessionEpoch, ...(manifest !== undefined && { manifest }) }
  }

  /** Waits until the editor has its document, at most 30 seconds. */
  async ready(artifactId: string, signal?: AbortSignal): Promise<AgentContext> {
    const surface = this.requireSurface(artifactId)
    const waiting = new AbortController()
    const abort = () => waiting.abort(editorTaskAbortError(signal!))
    if (signal?.aborted) abort()
    else signal?.addEventListener('abort', abort, { once: true })
    const timer = setTimeout(() => waiting.abort(rendererTimeout()), readyTimeout)
    const settle = (status: SurfaceStatus) => {
      // A newer mount has a status of its own.
      if (this.surfaces.get(artifactId) === surface) this.statuses.set(artifactId, status)
    }
    try {
      waiting.signal.throwIfAborted()
      await withEditorTaskAbort(surface.ready(waiting.signal), waiting.signal)
      settle('ready')
    } catch (error) {
      settle('error')
      throw error
    } finally {
      clearTimeout(timer)
      signal?.removeEventListener('abort', abort)
    }
    return this.getAgentContext(artifactId)
  }

  private requireSurface(artifactId: string): EditorAdapter {
    const surface = this.surfaces.get(artifactId)
    if (!surface) throw new Error(`Artifact ${artifactId} is not mounted.`)
    return surface
  }
}

/** An editor may show its document before its commands are prepared. */
function manifestOf(surface: EditorAdapter | undefined): unknown {
  try {
    return surface?.getCommandManifest?.()
  } catch (error) {
    if (error instanceof ArtifactOperationError && error.code === 'ArtifactNotReady') return undefined
    throw error
  }
}

function rendererTimeout(): Error {
  const error = new Error('Document renderer did not become ready within 30 seconds.')
  return Object.assign(error, { code: 'RendererTimeout' })
}

/** The editor as the engine tracks it. Closing the tab is the workspace's business, so `close` does nothing. */
function sessionOf(artifactId: string, adapter: EditorAdapter): OpenArtifact {
  const { getCommandManifest, execute, undo, redo, prepareClone } = adapter
  return {
    artifactId,
    format: adapter.format,
    capabilities: adapter.capabilities,
    supportsExecutionIdentity: adapter.supportsExecutionIdentity === true,
    getState: () => adapter.getState(),
    subscribe: (listener) => adapter.subscribe(listener),
    export: (options) => adapter.export(options),
    ...(getCommandManifest && { getCommandManifest: () => adapter.getCommandManifest!() }),
    ...(execute && {
      execute: (request, options) => (options ? adapter.execute!(request, options) : adapter.execute!(request)),
    }),
    ...(undo && { undo: () => adapter.undo!() }),
    ...(redo && { redo: () => adapter.redo!() }),
    ...(prepareClone && { prepareClone: (argument) => adapter.prepareClone!(argument) }),
    close: () => {},
  }
}
