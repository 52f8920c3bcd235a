import { chooseForFile, matchesFile, normalizeFileKinds, normalizeId } from './file-match'
import type { ArtifactEngineContext } from './host-services'
import type { ArtifactCapabilities, OpenArtifact } from './session'

/** What a format is called and how its files are recognised. */
export interface ArtifactFormatManifest {
  /** Such as "docx"; compared trimmed and in lower case. */
  readonly id: string
  /** A readable name, such as "Visio drawing". */
  readonly label: string
  /** Without the dot. */
  readonly extensions: readonly string[]
  readonly mimeTypes: readonly string[]
  readonly capabilities: ArtifactCapabilities
}

export interface ArtifactOpenRequest {
  readonly source?: Blob | Uint8Array | ArrayBuffer | string
  readonly fileName?: string
  readonly mimeType?: string
  readonly artifactId?: string
  /** Further options belong to the plugin. */
  readonly [option: string]: unknown
}

export interface ArtifactCreateRequest {
  readonly format: string
  readonly artifactId?: string
  readonly [option: string]: unknown
}

/** Opens documents of one format without a page. */
export interface ArtifactPlugin {
  readonly manifest: ArtifactFormatManifest
  open(request: ArtifactOpenRequest, context: ArtifactEngineContext): Promise<OpenArtifact>
  create?(request: ArtifactCreateRequest, context: ArtifactEngineContext): Promise<OpenArtifact>
  /** Decides where extension and MIME type leave several formats, or none. */
  canOpen?(request: ArtifactOpenRequest): boolean | Promise<boolean>
}

export type ArtifactFormatErrorCode = 'duplicate-format' | 'ambiguous-format' | 'format-not-found'

export class ArtifactFormatError extends Error {
  override readonly name = 'ArtifactFormatError'

  constructor(
    readonly code: ArtifactFormatErrorCode,
    message: string,
  ) {
    super(message)
  }
}

/** The formats that can be opened, in the order in which they were registered. */
export class ArtifactFormatRegistry {
  private readonly plugins = new Map<string, ArtifactPlugin>()

  constructor(plugins: Iterable<ArtifactPlugin> = []) {
    for (const plugin of plugins) this.register(plugin)
  }

  /** Answers the function that takes the format back. */
  register(plugin: ArtifactPlugin): () => void {
    const stored: ArtifactPlugin = {
      manifest: normalizeManifest(plugin.manifest),
      open: (request, context) => plugin.open(request, context),
      ...(plugin.create && { create: (request, context) => plugin.create!(request, context) }),
      ...(plugin.canOpen && { canOpen: (request) => plugin.canOpen!(request) }),
    }
    const { id, extensions } = stored.manifest
    if (this.plugins.has(id)) {
      throw new ArtifactFormatError('duplicate-format', `Artifact format ${id} is already registered.`)
    }
    for (const other of this.plugins.values()) {
      if (other.manifest.extensions.some((extension) => extensions.includes(extension))) {
        throw new ArtifactFormatError(
          'duplicate-format',
          `Artifact formats ${other.manifest.id} and ${id} claim the same extension.`,
        )
      }
    }
    this.plugins.set(id, stored)
    return () => {
      if (this.plugins.get(id) === stored) this.plugins.delete(id)
    }
  }

  /** The plugin as stored: with its manifest in normal form. */
  get(id: string): ArtifactPlugin | undefined {
    return this.plugins.get(normalizeId(id))
  }

  list(): ArtifactPlugin[] {
    return [...this.plugins.values()]
  }

  async resolve(request: ArtifactOpenRequest): Promise<ArtifactPlugin> {
    const { chosen, rivals } = await chooseForFile(
      this.list(),
      (plugin) => matchesFile(plugin.manifest, request),
      (plugin) => plugin.canOpen?.(request),
    )
    if (chosen) return chosen
    if (rivals.length) {
      const ids = rivals.map((plugin) => plugin.manifest.id).join(', ')
      throw new ArtifactFormatError('ambiguous-format', `Artifact format is ambiguous between: ${ids}.`)
    }
    throw new ArtifactFormatError(
      'format-not-found',
      `No registered artifact format can open ${request.fileName || 'this input'}.`,
    )
  }

  async open(request: ArtifactOpenRequest, context: ArtifactEngineContext): Promise<OpenArtifact> {
    const plugin = await this.resolve(request)
    return plugin.open(request, context)
  }
}

function normalizeManifest(manifest: ArtifactFormatManifest): ArtifactFormatManifest {
  const id = normalizeId(manifest.id)
  if (!id) throw new TypeError('An artifact format needs an id.')
  return Object.freeze({ ...manifest, id, ...normalizeFileKinds(manifest) })
}
