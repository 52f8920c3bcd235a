import type { Component } from 'vue'
import type { AiContentTransferStore, AiResourceOptions } from '@/core/ai'
import type { RecoveryControllerOptions } from '@/core/recovery'
import type { FontResolver } from '@/text/fonts'
import type { ArtifactConverter } from './converter-registry'
import type { ArtifactPlugin } from './format-registry'
import type { ArtifactCapabilities, ArtifactState, EditorAdapter } from './session'

/** What the workspace lends to an editor. Each entry may be absent. */
export interface EditorServices {
  /** Takes new source content from the editor. */
  readonly updateSource?: (source: Blob | undefined) => void
  readonly updateModelValue?: (value: unknown) => void
  /** A new document has got its name with the first file that was put into it. */
  readonly updateFileName?: (fileName: string) => void
  readonly reportError?: (error: unknown) => void
  /** The user began a new file inside the editor: the tab no longer stands for the file it was opened from. */
  readonly resetFileIdentity?: () => void
  /** The current user, shown as present and written as author. */
  readonly actor?: unknown
  /** The editor of another format, for files inside of the document. */
  readonly loadEditor?: (format: string) => Promise<FormatContribution | undefined>
  readonly aiResourceOptions?: AiResourceOptions
  readonly aiContentTransfer?: AiContentTransferStore
  /** Where editors keep unsaved work; the browser's own store without it. */
  readonly recoveryStore?: RecoveryControllerOptions['store']
  /** The host of a presentation's audience windows. */
  readonly presentationHost?: unknown
  readonly [service: string]: unknown
}

/** An open document as its editor is bound to it. */
export interface EditorBindingContext {
  /** Unique in the workspace. */
  readonly artifactId: string
  readonly fileName: string
  /** The opened file; nothing for a new document. */
  readonly source?: Blob
  /** The source was made here and is in no file yet: it counts as unsaved work. */
  readonly isUnsaved?: boolean
  /** What `prepareModelValue` made of the source, or what the editor last handed back. */
  readonly modelValue?: unknown
  readonly role: 'editor' | 'viewer'
  readonly readonly: boolean
  readonly headerMode: 'compact' | 'full'
  readonly ribbonMode: 'mobile' | 'desktop'
  /** The host's font resolver, passed through to the editor. */
  readonly fontResolver?: FontResolver
  readonly services: EditorServices
}

export interface EditorBinding {
  readonly component: Component
  readonly props: Readonly<Record<string, unknown>>
}

/** One format as its module offers it to the workspace. */
export interface FormatContribution {
  readonly plugin: ArtifactPlugin
  readonly converters?: readonly ArtifactConverter[]
  /** Chooses the component that shows a document, and its properties. */
  createBinding(context: EditorBindingContext): EditorBinding
  /** Makes a session of the mounted component's exposed interface; nothing when that can't be used. */
  adaptExposed(exposed: unknown, context: EditorBindingContext): EditorAdapter | undefined
  /** Turns an opened file into the value first bound to the editor. */
  prepareModelValue?(source: Blob | undefined): unknown
  /** False for a file that this format can only show. */
  canEdit?(source: Blob | undefined): boolean
}

export type SurfaceStatus = 'mounting' | 'loading' | 'ready' | 'error' | 'closed'

/** What a connected AI application learns about an open document. */
export interface AgentContext {
  readonly artifactId: string
  readonly format: string
  readonly capabilities: ArtifactCapabilities
  readonly state: ArtifactState
  readonly status: SurfaceStatus
  /** Rises with every mount, so that requests made for an earlier one can be told apart. */
  readonly sessionEpoch: number
  /** The commands on offer, once the editor is ready. */
  readonly manifest?: unknown
}
