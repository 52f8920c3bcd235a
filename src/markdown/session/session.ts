/*
 * Keeps an editor's view of one Markdown document in step with the kernel that holds it. Calls
 * that change the text go to the kernel as requests; afterwards the session fetches a new snapshot
 * and selection, and only then tells its subscribers. The kernel starts in the background, so
 * until it is there the session answers from what the constructor was given, and edits are
 * refused. The form of the file, its encoding and mark, is kept here beside the text, as it is
 * needed again for saving.
 */
import { throwIfEditorTaskAborted, withEditorTaskAbort } from '@/core/artifacts'
import { OfficeKernelError, type OfficeKernelInstance, type OfficeKernelRequest } from '@/core/kernels'
import { typedAt } from '@/core/host'
import {
  clampSelection,
  lineBreakOf,
  MarkdownEditorError,
  noSelection,
  normalizeMarkdownAction,
  type ApplyAnswer,
  type ApplyOptions,
  type ChangeOrigin,
  type MarkdownAction,
  type MarkdownChange,
  type MarkdownManifest,
  type MarkdownManifestRequest,
  type MarkdownReadCommand,
  type MarkdownSelection,
  type MarkdownSnapshot,
} from '../model'
import { openMarkdownKernel, type MarkdownKernelOptions } from './open-kernel'
import { plainFile, readMarkdownSource, writeMarkdownFile, type FileForm, type MarkdownSource } from './source'

export interface MarkdownSessionOptions extends MarkdownKernelOptions {
  /**
   * Made up from the time and a counter when left out.
   */
  readonly documentId?: string
  readonly content?: string
  /** How the file was written that `content` comes from. */
  readonly file?: FileForm
  /** How many steps can be undone: 100. */
  readonly historyLimit?: number
  /**
   * 100 when left out; fractions are cut off, and less than one counts as one.
   */
  readonly maxActionsPerTransaction?: number
  readonly readonly?: boolean
}

/** What subscribers hear after every change. */
export interface MarkdownChangeRecord {
  readonly document: MarkdownSnapshot
  readonly selection: MarkdownSelection
  /** Empty for a load, an undo or a redo. */
  readonly changes: readonly MarkdownChange[]
  /**
   * Dry runs are never told to subscribers.
   */
  readonly dryRun: false
  readonly origin: ChangeOrigin | 'open' | 'undo' | 'redo'
}

/**
 * The part of the kernel's answer to AI commands that is read here.
 */
interface ExecuteAnswer {
  readonly wrote: boolean
  readonly result: { readonly values: readonly { readonly changes?: readonly MarkdownChange[] }[] }
}

/** One Markdown document for one editor. Its text and history live in the Markdown kernel, which answers at once. */
export class MarkdownEditorSession {
  readonly documentId: string
  readonly historyLimit: number
  readonly maxActionsPerTransaction: number
  private readonly listeners = new Set<(record: MarkdownChangeRecord) => void>()
  private readonly starting: Promise<void>
  private readonly: boolean
  /**
   * Nothing while it loads, after a failed start and after `dispose`.
   */
  private kernel: OfficeKernelInstance | undefined
  /**
   * The last snapshot. It is replaced as a whole, never altered.
   */
  private document: MarkdownSnapshot
  private selection = noSelection
  private file: FileForm
  /**
   * Counts the loads, so that one that took long can tell that a later one has begun.
   */
  private openGeneration = 0
  /**
   * Needed besides the missing kernel, which looks the same while the session is still starting.
   */
  private isDisposed = false

  constructor(options: MarkdownSessionOptions = {}) {
    const { documentId = newDocumentId(), content = '', readonly = false } = options
    this.documentId = documentId
    this.readonly = readonly
    this.file = options.file ?? plainFile
    this.historyLimit = atLeastOne(options.historyLimit)
    this.maxActionsPerTransaction = atLeastOne(options.maxActionsPerTransaction)
    // Stands in until the first snapshot comes from the kernel, so that the text can be read at
    // once.
    this.document = {
      content,
      revision: 0,
      documentId,
      length: content.length,
      lineBreak: lineBreakOf(content),
    }
    // Comes last, since `start` reads the fields above before it first waits.
    this.starting = this.start(options, content)
    this.starting.catch(() => {}) // Whoever awaits `ready` hears of it.
  }

  /** Settles when the kernel has started. */
  ready(): Promise<void> {
    return this.starting
  }

  /** Loads a new text. Of several loads at once the latest wins. */
  async open(
    source: MarkdownSource,
    { signal, onDamage }: { readonly signal?: AbortSignal; readonly onDamage?: () => void } = {},
  ): Promise<MarkdownSnapshot> {
    // Checked before counting, so that a call that was aborted from the outset doesn't outdate a
    // load under way.
    throwIfEditorTaskAborted(signal)
    const generation = ++this.openGeneration
    const { text, ...file } = await withEditorTaskAbort(readMarkdownSource(source, onDamage), signal)
    // The text may be read sooner than the kernel is there.
    await withEditorTaskAbort(this.starting, signal)
    throwIfEditorTaskAborted(signal)
    // An outdated load doesn't fail; it answers the document as it stands now. With two loads at
    // once, the first holds 1 while the count is at 2.
    if (generation !== this.openGeneration) return this.getDocument()
    this.request({ op: 'editorOpen', content: text })
    // Only after the kernel took the text: a load that fails leaves the old text with its old
    // form.
    this.file = file
    this.synchronize()
    this.tell([], 'open')
    return this.getDocument()
  }

  /** Carries out one action or several as one step, or none of them. */
  apply(input: MarkdownAction | readonly MarkdownAction[], options: ApplyOptions = {}): ApplyAnswer {
    const { dryRun, expectedRevision, origin = 'api', selection = this.selection } = options
    // The state before the edit: the revision shows afterwards whether anything changed, and the
    // length bounds the selection.
    const { revision, length } = this.document
    if (this.readonly && !dryRun) {
      throw new MarkdownEditorError('ReadOnly', 'This Markdown editor session is read-only.')
    }
    if (expectedRevision !== undefined && expectedRevision !== null && expectedRevision !== revision) {
      throw new MarkdownEditorError('RevisionConflict', 'Markdown document revision does not match.', {
        expectedRevision,
        actualRevision: revision,
      })
    }
    const actions: readonly MarkdownAction[] = Array.isArray(input) ? input : [input as MarkdownAction]
    if (actions.length === 0 || actions.length > this.maxActionsPerTransaction) {
      throw new MarkdownEditorError(
        'LimitExceeded',
        `Markdown transactions require 1–${this.maxActionsPerTransaction} actions.`,
      )
    }
    // Each action is checked while the request is put together, so a bad one throws before the
    // kernel hears of any. The caller's options may replace the time, but the clamped selection
    // comes last and stays.
    const answer = this.request<ApplyAnswer>({
      op: 'apply',
      actions: actions.map((action, index) => normalizeMarkdownAction(action, `actions[${index}]`)),
      options: { time: typedAt(), ...options, selection: clampSelection(selection, length) },
      maxActions: this.maxActionsPerTransaction,
      historyLimit: this.historyLimit,
    })
    // The kernel's text is still the old one, so there is nothing to fetch or tell.
    if (dryRun) return answer
    this.synchronize()
    // Inserting an empty text, for one, succeeds without a new revision.
    if (answer.document.revision !== revision) this.tell(answer.changes, origin)
    return answer
  }

  /** What an edit would do, also in a read-only document. */
  preview(input: MarkdownAction | readonly MarkdownAction[], options: ApplyOptions = {}): ApplyAnswer {
    // `dryRun` stands last, so the options can't switch it off.
    return this.apply(input, { ...options, dryRun: true })
  }

  undo(): MarkdownSnapshot {
    return this.step('undo')
  }

  redo(): MarkdownSnapshot {
    return this.step('redo')
  }

  canUndo(): boolean {
    return this.status().canUndo
  }

  canRedo(): boolean {
    return this.status().canRedo
  }

  getDocument(): MarkdownSnapshot {
    return this.document
  }

  /**
   * Answers a copy, so a caller can't move the session's own selection.
   */
  getSelection(): MarkdownSelection {
    return { ...this.selection }
  }

  /** Answers the selection as it was taken: inside the text. */
  setSelection(selection: Partial<MarkdownSelection>): MarkdownSelection {
    this.selection = clampSelection(selection, this.document.length)
    // While the kernel is loading, the field alone keeps it, and `start` hands it over.
    this.kernel?.request({ op: 'selection', selection: this.selection })
    return this.getSelection()
  }

  isReadonly(): boolean {
    return this.readonly
  }

  /** Switches between reading and writing; the text and its history stay. */
  setReadonly(readonly: boolean): void {
    this.readonly = readonly
    this.kernel?.request({ op: 'readonly', value: readonly })
  }

  subscribe(listener: (record: MarkdownChangeRecord) => void): () => void {
    this.listeners.add(listener)
    return () => this.listeners.delete(listener)
  }

  /** The document as a file, in the encoding in which it was opened. */
  exportBytes(): Uint8Array {
    // For plain UTF-8 the kernel's own bytes will do, but it has to be running. Other forms are
    // encoded here from the last snapshot.
    if (this.file.encoding === 'utf-8' && !this.file.hasByteOrderMark) {
      return this.guard((kernel) => kernel.save())
    }
    const { bytes, form } = writeMarkdownFile(this.document.content, this.file)
    // The form changes when the old encoding lacks a character. Keeping the new one means that
    // later exports stay UTF-8 with a mark, even once that character is gone.
    this.file = form
    return bytes
  }

  /** Runs AI commands in the kernel; nothing while it starts. */
  executeKernel(commands: readonly unknown[], baseRevision?: unknown): unknown {
    // Unlike `apply`, which throws `NotReady` here.
    if (!this.kernel) return undefined
    const { wrote, result } = this.request<ExecuteAnswer>({ op: 'execute', commands, baseRevision })
    // Fetched even when nothing was written; only the news to subscribers depends on `wrote`.
    this.synchronize()
    if (wrote) this.tell(result.values[0]?.changes ?? [], 'ai')
    return result
  }

  kernelRead(command: MarkdownReadCommand): unknown {
    return this.kernel && this.request({ op: 'read', command })
  }

  kernelManifest(request: MarkdownManifestRequest = {}): MarkdownManifest | undefined {
    return this.kernel && this.request<MarkdownManifest>({ op: 'manifest', request })
  }

  dispose(): void {
    this.isDisposed = true
    // If the kernel is still loading there is none to close yet; `start` closes it on arrival.
    this.kernel?.close()
    this.kernel = undefined
    this.listeners.clear()
  }

  private async start(options: MarkdownSessionOptions, content: string): Promise<void> {
    // Remembers what the kernel is told now, to compare with what was set in the meantime.
    const configuration = { documentId: this.documentId, readonly: this.readonly }
    const kernel = await openMarkdownKernel(options, new TextEncoder().encode(content), configuration)
    if (this.isDisposed) {
      kernel.close()
      return
    }
    const { start, end, direction } = this.selection
    // A selection taken during loading reached no kernel. One that is still the empty default
    // needs no request.
    if (start || end || direction !== 'none') kernel.request({ op: 'selection', selection: this.selection })
    if (this.readonly !== configuration.readonly) kernel.request({ op: 'readonly', value: this.readonly })
    // Set last, and without a wait since the check for disposal, so no other call meets a kernel
    // that lacks these settings.
    this.kernel = kernel
  }

  private status() {
    const none = { canUndo: false, canRedo: false }
    return this.kernel ? this.request<typeof none>({ op: 'status' }) : none
  }

  private step(op: 'undo' | 'redo'): MarkdownSnapshot {
    // False when there was no step to take; then nobody is told.
    const wasTaken = this.request<boolean>({ op })
    this.synchronize()
    if (wasTaken) this.tell([], op)
    return this.getDocument()
  }

  private request<Answer>(request: OfficeKernelRequest): Answer {
    return this.guard((kernel) => kernel.request<Answer>(request))
  }

  /**
   * Every request passes through here, so callers meet one kind of error for what the kernel
   * refuses, with its code and details kept. Other errors go on unchanged.
   */
  private guard<T>(work: (kernel: OfficeKernelInstance) => T): T {
    if (!this.kernel) {
      throw new MarkdownEditorError('NotReady', 'The Markdown kernel is still loading; await ready() before editing.')
    }
    try {
      return work(this.kernel)
    } catch (error) {
      if (!(error instanceof OfficeKernelError)) throw error
      throw new MarkdownEditorError(error.code, error.message, error.details, { cause: error })
    }
  }

  /**
   * Must run before `tell`, which hands out the fields that are set here.
   */
  private synchronize(): void {
    if (!this.kernel) return
    this.document = this.request<MarkdownSnapshot>({ op: 'snapshot' })
    this.selection = this.request<{ readonly selection: MarkdownSelection }>({ op: 'state' }).selection
  }

  private tell(changes: readonly MarkdownChange[], origin: MarkdownChangeRecord['origin']): void {
    const record = { document: this.document, selection: this.getSelection(), changes, dryRun: false, origin } as const
    for (const listener of this.listeners) listener(record)
  }
}

function atLeastOne(limit = 100): number {
  // 2.7 gives 2; 0, -3 and NaN give 1.
  return Math.max(1, Math.trunc(limit) || 1)
}

let lastDocument = 0

function newDocumentId(): string {
  // The counter tells apart two documents made in the same millisecond.
  return `markdown-${Date.now().toString(36)}-${(++lastDocument).toString(36)}`
}
