import type { ArtifactCapabilities, OpenArtifact } from './session'
import type { ArtifactEngineContext } from './host-services'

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
