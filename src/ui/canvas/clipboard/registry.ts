import { mergeClipboardContent, normalizeMimeTypes } from './clipboard-content'
import type { ClipboardContent, ClipboardReadResult } from './clipboard-content'
import { readDataTransfer } from './event-data'
import { readSystemClipboard } from './system-clipboard'

/** What an adapter learns of the editor that copies or pastes. */
export interface ClipboardContext {
  /** The editor's format, such as "vsdx". */
  readonly editorKind: string
  readonly operation: 'copy' | 'cut' | 'paste'
  readonly selection?: unknown
  /** Given at least for a paste. */
  readonly editor?: unknown
  /** What is copied, or the document. */
  readonly data?: unknown
}

/** Adds formats of a host's own to what an editor copies, and may take over a paste that holds them. */
export interface ClipboardAdapter {
  readonly id: string
  /** Custom formats that it writes and reads; at least one. */
  readonly mimeTypes: readonly string[]
  /** The highest is asked first and wins; 0 unless given. Among equals the first registered does. */
  readonly priority?: number
  copy?(context: ClipboardContext): Partial<ClipboardContent> | null | undefined | void
  /** True when it has pasted, and nobody else shall. */
  paste?(content: ClipboardReadResult, context: ClipboardContext): Promise<boolean>
}

/** The adapters of one editor. */
export class ClipboardAdapterRegistry {
  private readonly registered = new Map<string, ClipboardAdapter>()

  /** Returns what takes the adapter out again. */
  register(adapter: ClipboardAdapter): () => void {
    const id = adapter.id.trim()
    if (!id) throw new Error('Clipboard adapter id is required')
    if (this.registered.has(id)) throw new Error(`Clipboard adapter '${id}' is already registered`)
    const mimeTypes = normalizeMimeTypes(adapter.mimeTypes)
    if (!mimeTypes.length) throw new Error(`Clipboard adapter '${id}' must declare a MIME type`)
    const { priority } = adapter
    const stored: ClipboardAdapter = {
      id,
      mimeTypes,
      priority,
      copy: adapter.copy?.bind(adapter),
      paste: adapter.paste?.bind(adapter),
    }
    this.registered.set(id, stored)
    return () => {
      if (this.registered.get(id) === stored) this.registered.delete(id)
    }
  }

  /** First the one that is asked first. */
  adapters(): readonly ClipboardAdapter[] {
    return [...this.registered.values()].toSorted((a, b) => (b.priority ?? 0) - (a.priority ?? 0))
  }

  mimeTypes(): readonly string[] {
    return normalizeMimeTypes(this.adapters().flatMap((adapter) => adapter.mimeTypes))
  }

  /** The editor's own content with what the adapters add. */
  copy(context: ClipboardContext, base: ClipboardContent): ClipboardContent {
    const additions = this.adapters()
      .toReversed()
      .flatMap((adapter) => adapter.copy?.(context) ?? [])
    return mergeClipboardContent(base, additions)
  }

  canPaste(content: ClipboardReadResult): boolean {
    return this.takersOf(content).length > 0
  }

  /** False: the editor pastes in its own way. */
  async paste(content: ClipboardReadResult, context: ClipboardContext): Promise<boolean> {
    for (const adapter of this.takersOf(content)) {
      if (await adapter.paste!(content, context)) return true
    }
    return false
  }

  readSystem(extraTypes: readonly string[] = []): Promise<ClipboardReadResult> {
    return readSystemClipboard([...this.mimeTypes(), ...extraTypes])
  }

  readDataTransfer(data: DataTransfer | null | undefined, extraTypes: readonly string[] = []): ClipboardReadResult {
    return readDataTransfer(data, [...this.mimeTypes(), ...extraTypes])
  }

  private takersOf({ custom }: ClipboardReadResult) {
    return this.adapters().filter(({ paste, mimeTypes }) => paste && mimeTypes.some((type) => custom[type]))
  }
}

/** Throws on the first adapter that is refused. */
export function createClipboardRegistry(adapters: readonly ClipboardAdapter[] = []): ClipboardAdapterRegistry {
  const registry = new ClipboardAdapterRegistry()
  for (const adapter of adapters) registry.register(adapter)
  return registry
}
