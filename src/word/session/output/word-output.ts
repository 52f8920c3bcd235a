import { keepingSlice, yieldToPage } from '@/core/artifacts'
import { officePackageBytesMimeType } from '@/ooxml'
import { throwIfAborted } from '@/word/model'
import { isDirty, markSaved, markSavedAt, placeNow, type SavedPlace } from '../history/session-log'
import type { SaveReceipt } from '../kernel/compact-session'
import type { ProcessingOptions } from '../kernel/processing-progress'
import { withShownPictures } from '../media/picture-preview'
import type { SavedCommentIdentity, WordEditorEventType } from '../model'
import { type EditingState, requireKernel } from '../state'

export const DOCX_MIME_TYPE = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'

export type WordExportFormat = 'docx' | 'html' | 'text'

/** Closes a package under the host's rules before it leaves. */
export interface PackageSecurity {
  seal(file: {
    readonly format: 'docx'
    readonly documentId?: string
    readonly fileName?: string
    readonly blob: Blob
    readonly signal?: AbortSignal
  }): Promise<{ readonly blob: Blob; readonly status?: unknown }>
}

export interface OutputOptions extends ProcessingOptions {
  readonly onProgress?: (progress: { readonly percent: number }) => void
}

export interface SaveOptions extends OutputOptions {
  /** The person knows that comments or tracked changes will be missing, for which the file would else be refused. */
  readonly mayLoseReview?: boolean
  /** Refuses an unsound package by throwing. It sees the package before the host seals it. */
  readonly check?: (file: Blob) => Promise<void>
  /** Takes the file away. The document counts as saved only when this succeeds. */
  readonly deliver?: (file: Blob, commentIdentities: readonly SavedCommentIdentity[]) => unknown
}

export interface OutputPorts {
  readonly packageSecurity?: PackageSecurity
  readonly documentId?: string
  /** Fetches the bytes of pictures that lack them. Nothing when all are there. */
  provideMedia(signal: AbortSignal | undefined): Promise<void> | undefined
  fileName(): string
  emit(type: WordEditorEventType): void
}

const TEXT_TYPES = { html: 'text/html;charset=utf-8', text: 'text/plain;charset=utf-8' } as const

const packageOf = ({ bytes }: SaveReceipt): Blob =>
  new Blob([bytes], { type: officePackageBytesMimeType(bytes, DOCX_MIME_TYPE) })

/** Turns the document into files. */
export class WordOutput {
  /** Saves deliver their files in the order in which they were asked for. */
  private queue: Promise<unknown> = Promise.resolve()
  /** What the host reported when it last closed a package. */
  securityStatus: unknown

  constructor(
    private readonly state: EditingState,
    private readonly ports: OutputPorts,
  ) {}

  /** The file holds the document as it stands now. It counts as saved unless somebody goes on editing meanwhile. */
  async save(options: SaveOptions = {}): Promise<Blob> {
    const operation = 'DOCX saving'
    const preparation = this.prepare(options, operation)
    if (preparation) await preparation
    const { document, kernel } = this.state
    const place = placeNow(this.state)
    const writing = this.write('save', options, !options.mayLoseReview)
    const previous = this.queue
    const saved = (async () => {
      const receipt = await writing
      await previous
      const { signal, check, deliver, onProgress } = options
      throwIfAborted(signal, operation)
      const plain = packageOf(receipt)
      await check?.(plain)
      const file = await this.seal(plain, signal)
      onProgress?.({ percent: 100 })
      throwIfAborted(signal, operation)
      await deliver?.(file, receipt.commentIdentities)
      throwIfAborted(signal, operation)
      if (this.state.document === document) this.recordSave(receipt)
      else if (this.state.kernel === kernel) this.recordEarlierSave(place)
      return file
    })()
    this.queue = saved.catch(() => undefined)
    return saved
  }

  private recordSave({ commentIdentities }: SaveReceipt): void {
    const { state } = this
    if (state.isDisposed) return
    state.kernel?.session.request<'setSavedCommentIdentities'>({
      op: 'setSavedCommentIdentities',
      identities: commentIdentities,
    })
    state.savedComments = new Map(commentIdentities.map((identity) => [identity.commentId, identity]))
    markSaved(state)
    this.ports.emit('saved')
  }

  /** What was taken back while the file was written is in it: without that, the document is an unsaved one again. */
  private recordEarlierSave(place: SavedPlace): void {
    const { state } = this
    if (state.isDisposed) return
    const wasDirty = isDirty(state)
    markSavedAt(state, place)
    if (!wasDirty && isDirty(state)) this.ports.emit('history')
  }

  /** The document as a DOCX file. It stays as unsaved as it is. A file that isn't for others is written in any case. */
  async preview(options: OutputOptions = {}, isForOthers = false): Promise<Blob> {
    const operation = 'DOCX export'
    const preparation = this.prepare(options, operation)
    if (preparation) await preparation
    const file = await this.seal(packageOf(await this.write('export', options, isForOthers)), options.signal)
    throwIfAborted(options.signal, operation)
    options.onProgress?.({ percent: 100 })
    return file
  }

  async export(format: WordExportFormat, options: OutputOptions = {}): Promise<Blob> {
    if (format === 'docx') return this.preview(options, true)
    const operation = 'Document export'
    throwIfAborted(options.signal, operation)
    await this.ports.provideMedia(options.signal)
    throwIfAborted(options.signal, operation)
    const { session } = requireKernel(this.state, 'exporting DOCX')
    const { bytes } = session.request<'export'>({ op: 'export', format })
    const text = new Blob([Uint8Array.from(bytes)], { type: TEXT_TYPES[format] })
    const file = format === 'html' ? await withShownPictures(text) : text
    throwIfAborted(options.signal, operation)
    options.onProgress?.({ percent: 100 })
    return file
  }

  /**
   * Gets pictures, and compresses a long document without stopping the page. Nothing to wait for means that the document
   * is written as it stands at the call.
   */
  private prepare({ signal }: OutputOptions, operation: string): Promise<void> | undefined {
    throwIfAborted(signal, operation)
    const media = this.ports.provideMedia(signal)
    if (!media && this.prepareKernel()) return undefined
    return (async () => {
      await media
      throwIfAborted(signal, operation)
      while (!this.prepareKernel()) {
        await yieldToPage()
        throwIfAborted(signal, operation)
      }
    })()
  }

  private prepareKernel(): boolean {
    return requireKernel(this.state, 'saving DOCX').prepareSave(keepingSlice())
  }

  private write(operation: 'save' | 'export', options: OutputOptions, isForOthers = true): Promise<SaveReceipt> {
    const { session } = requireKernel(this.state, 'saving DOCX')
    return session.withProcessing(operation, options, () => session.saveInSteps(isForOthers, options.signal))
  }

  private async seal(blob: Blob, signal: AbortSignal | undefined): Promise<Blob> {
    const { packageSecurity, documentId } = this.ports
    if (!packageSecurity) return blob
    const sealed = await packageSecurity.seal({
      format: 'docx',
      ...(documentId !== undefined && { documentId }),
      fileName: this.ports.fileName(),
      blob,
      ...(signal && { signal }),
    })
    this.securityStatus = structuredClone(sealed.status)
    return sealed.blob
  }
}
