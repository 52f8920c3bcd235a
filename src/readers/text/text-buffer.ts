import { Text } from '@codemirror/state'
import { throwIfEditorTaskAborted } from '@/core/artifacts'
import { FormatsKernelDocument, loadFormatsKernel } from '@/core/kernels'
import { changedStretch, type TextChange } from './changed-stretch'
import { isTextFormat } from './text-files'

/** The largest file, in bytes, that is opened for editing. */
export const DEFAULT_EDITING_BUDGET = 64 << 20

const prefixLength = 24_000
/** Written as a file before anybody notices. */
const pieceLength = 1 << 17

export type TextSource = string | Uint8Array | ArrayBuffer | Blob

export interface TextBufferOptions {
  readonly maxBytes?: number
  /** Found out from the file unless named. */
  readonly encoding?: string
  /** Takes the file for UTF-8 whatever it holds: bytes that don't belong there become U+FFFD. Never save it. */
  readonly isLenient?: boolean
  readonly signal?: AbortSignal
}

export interface TextBufferState {
  readonly revision: number
  readonly dirty: boolean
  readonly canUndo: boolean
  readonly canRedo: boolean
  /** Whatever came with the change that the text stands at. */
  readonly selection: unknown
  readonly patch?: TextChange
  readonly encoding: string
  readonly lineSeparator: string
}

/** What may travel with changes: `selection` comes back with undo, one `group` is undone together. */
export interface TextChangeFields {
  readonly selection?: unknown
  readonly group?: string
}

export interface TextExportOptions {
  readonly signal?: AbortSignal
}

export interface TextSaveOptions extends TextExportOptions {
  /** Takes the file. The text then counts as saved, unless the answer is false: nobody knows whether it arrived. */
  readonly deliver?: (file: Blob) => unknown
}

/** Opens a text of any encoding for editing. */
export async function createTextBuffer(
  source: TextSource,
  { maxBytes = DEFAULT_EDITING_BUDGET, encoding, isLenient, signal }: TextBufferOptions = {},
): Promise<TextBuffer> {
  throwIfEditorTaskAborted(signal)
  assertBudget(maxBytes)
  const size = typeof source === 'string' ? source.length : source instanceof Blob ? source.size : source.byteLength
  if (size > maxBytes) {
    throw new RangeError(`File exceeds the ${maxBytes}-byte editing budget; use paged browsing.`)
  }
  const [bytes] = await Promise.all([source instanceof Blob ? source.arrayBuffer() : source, loadFormatsKernel()])
  throwIfEditorTaskAborted(signal)
  return new TextBuffer(bytes, { maxBytes, encoding, isLenient })
}

function assertBudget(maxBytes: number): void {
  if (!Number.isSafeInteger(maxBytes) || maxBytes < 0) throw new RangeError('Invalid maxBytes.')
}

/**
 * A text file being edited. The formats kernel holds the text, its history and its encoding; the
 * buffer keeps the code editor's document in step with it.
 */
export class TextBuffer {
  private readonly kernel: FormatsKernelDocument
  private state: TextBufferState
  private document: Text | undefined
  private readonly listeners = new Set<() => void>()
  /** The last save that was asked for, while it runs. */
  private saving: Promise<unknown> | undefined
  private isClosed = false

  /** The kernel must be loaded: `createTextBuffer` sees to that. */
  constructor(
    source: TextSource,
    { maxBytes = DEFAULT_EDITING_BUDGET, encoding, isLenient = false }: TextBufferOptions = {},
  ) {
    assertBudget(maxBytes)
    if (source instanceof Blob) throw new TypeError('Use createTextBuffer() for blob sources.')
    const bytes = typeof source === 'string' ? new TextEncoder().encode(source) : new Uint8Array(source)
    if (bytes.length > maxBytes) throw new RangeError('Text exceeds the editing budget.')
    const decodedContent = typeof source === 'string' || isLenient
    this.kernel = new FormatsKernelDocument('text', encoding, { maxBytes, decodedContent })
    try {
      this.state = this.kernel.open(bytes)
    } catch (error) {
      this.kernel.close()
      throw error
    }
  }

  get encoding(): string {
    return this.state.encoding
  }

  get lineSeparator(): string {
    return this.state.lineSeparator
  }

  /** The text as the code editor's document. */
  getDocument(): Text {
    return (this.document ??= Text.of(this.getText().split(/\r\n?|\n/)))
  }

  getText(): string {
    return this.kernel.request<{ text: string }>({ op: 'text' }).text
  }

  /** The text as it is now, in pieces of whole lines. Changes made meanwhile don't come in. */
  getPieces(): Iterable<string> {
    return piecesOf(this.getDocument())
  }

  getPrefix(length = prefixLength): string {
    return this.kernel.request<{ text: string }>({ op: 'prefix', length }).text
  }

  getRevision(): number {
    return this.state.revision
  }

  isDirty(): boolean {
    return this.state.dirty
  }

  canUndo(): boolean {
    return this.state.canUndo
  }

  canRedo(): boolean {
    return this.state.canRedo
  }

  getSelection(): unknown {
    return this.state.selection
  }

  /** Called after every change and every acknowledged save. */
  subscribe(listener: () => void): () => void {
    this.listeners.add(listener)
    return () => this.listeners.delete(listener)
  }

  setText(text: string): void {
    this.update(this.kernel.request({ op: 'set', text }))
  }

  /** Sends only the stretch in which the new document differs. */
  setDocument(next: Text): void {
    const change = next === this.document ? undefined : changedStretch(this.getDocument(), next)
    if (change) this.applyChanges([change], next)
  }

  /** All ranges refer to the text before the changes. */
  applyChanges(changes: readonly TextChange[], next?: Text, fields: TextChangeFields = {}): void {
    this.update(this.kernel.request({ ...fields, op: 'changes', changes }), next)
  }

  /** Fails as `applyChanges` would, and changes nothing. */
  validateChanges(changes: readonly TextChange[]): void {
    this.kernel.request({ op: 'changes', changes, validateOnly: true })
  }

  /** The editor's own document for the present text. */
  adoptViewDocument(document: Text): void {
    this.document = document
  }

  undo(): TextChange | undefined {
    return this.update(this.kernel.request({ op: 'undo' })).patch
  }

  redo(): TextChange | undefined {
    return this.update(this.kernel.request({ op: 'redo' })).patch
  }

  /** Reads the file, as it was last saved, in another encoding. Fails where it doesn't fit. */
  readAs(encoding: string): void {
    this.update(this.kernel.request({ op: 'readAs', encoding }))
  }

  /** From the next save on, the file has another encoding. */
  storeAs(encoding: string): void {
    this.state = this.kernel.request({ op: 'storeAs', encoding })
    this.notify()
  }

  setReadonly(value: boolean): void {
    this.state = this.kernel.request({ op: 'readonly', value })
  }

  /** Fixes the present text until the token is released. */
  capture(): number {
    return this.kernel.request<{ token: number }>({ op: 'snapshot' }).token
  }

  /** The captured text in the file's own encoding and with its own line breaks. */
  async encode(token: number, signal?: AbortSignal): Promise<Blob> {
    const chunks: Uint8Array<ArrayBuffer>[] = []
    for (let from = 0; ;) {
      throwIfEditorTaskAborted(signal)
      const { done, next } = this.kernel.request<{ done: boolean; next: number }>({ op: 'encodeChunk', token, from })
      chunks.push(this.kernel.save())
      if (done) break
      from = next
      await new Promise((resolve) => setTimeout(resolve))
    }
    throwIfEditorTaskAborted(signal)
    return new Blob(chunks, { type: 'text/plain' })
  }

  async exportFile(format?: string, { signal }: TextExportOptions = {}): Promise<Blob> {
    if (!isTextFormat(format)) throw new Error('Text conversion is not supported.')
    const token = this.capture()
    try {
      return await this.encode(token, signal)
    } finally {
      this.release(token)
    }
  }

  /** Saves the text as it is now. Saves run one after the other, in the order asked for. */
  saveFile({ signal, deliver }: TextSaveOptions = {}): Promise<Blob> {
    try {
      throwIfEditorTaskAborted(signal)
    } catch (error) {
      return Promise.reject(error)
    }
    const token = this.capture()
    const save = async () => {
      try {
        const file = await this.encode(token, signal)
        const arrived = await deliver?.(file)
        throwIfEditorTaskAborted(signal)
        // The file is saved even if its editor has gone meanwhile.
        if (!this.isClosed && arrived !== false) {
          this.state = this.kernel.request({ op: 'acknowledge', token })
          this.notify()
        }
        return file
      } finally {
        this.release(token)
      }
    }
    const job = this.saving ? this.saving.then(save) : save()
    const settled = job.then(
      () => {},
      () => {},
    )
    this.saving = settled
    void settled.then(() => {
      if (this.saving === settled) this.saving = undefined
    })
    return job
  }

  close(): void {
    this.isClosed = true
    this.kernel.close()
    this.listeners.clear()
    this.document = undefined
  }

  private release(token: number): void {
    if (!this.isClosed) this.kernel.request({ op: 'release', token })
  }

  private update(state: TextBufferState, next?: Text): TextBufferState {
    const { revision } = this.state
    this.state = state
    if (state.revision === revision) return state
    if (next) this.document = next
    else if (state.patch) this.document = this.document && applyPatch(this.document, state.patch)
    else this.document = undefined
    this.notify()
    return state
  }

  private notify(): void {
    for (const listener of this.listeners) listener()
  }
}

function* piecesOf(document: Text): Generator<string> {
  for (let from = 0; from < document.length;) {
    const { to } = document.lineAt(Math.min(from + pieceLength, document.length))
    const end = Math.min(to + 1, document.length)
    yield document.sliceString(from, end)
    from = end
  }
}

function applyPatch(document: Text, { from, to, insert }: TextChange): Text {
  return document.replace(from, to, Text.of(insert.split('\n')))
}
