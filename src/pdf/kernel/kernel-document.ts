/*
 * Wraps one kernel instance that holds one PDF, and keeps its page count and epoch in step with
 * it. Requests that change the bytes go through replace(), which takes over the new state and ends
 * the render bindings made for the old one. A binding lets its owner draw pages of a single epoch;
 * the owner is given the handles to release before it hears that the binding is over. After
 * dispose() further requests throw.
 */
import { pdfDataUrl } from 'virtual:pdf-data'
import { throwIfEditorTaskAborted, withEditorTaskAbort } from '@/core/artifacts'
import { type KernelModule, loadKernel, OfficeKernelError, OfficeKernelInstance } from '@/core/kernels'
import { decodeBase64, encodeBase64 } from '@/ooxml'
import type { PdfEditingSnapshot, PdfEdits, PdfRedactionCandidate } from '../editing/records'

/**
 * The answer to opening and to requests that change the bytes. The released handles are grouped by
 * the binding they belonged to.
 */
interface SourceReply {
  readonly id: string
  readonly pageCount: number
  readonly epoch: string
  readonly released: readonly { readonly binding: string; readonly handles: readonly string[] }[]
}

/** Whoever has pages drawn in the background. */
export interface RenderBindingOwner {
  /** Gives up pictures that nobody can ask for any more. */
  release(handles: readonly string[]): void
  /** The binding is over: it was closed, or the document has other pages now. */
  replaced(info: { readonly epoch: string; readonly closed: boolean }): void
}

interface RenderBinding {
  readonly id: string
  readonly epoch: string
  readonly owner: RenderBindingOwner
  /**
   * Once false it stays so; the owner has to bind again to go on drawing.
   */
  active: boolean
}

export interface RenderTicket {
  readonly jobId: string
  readonly page: number
  readonly binding: string
  readonly epoch: string
  readonly dpi?: number
  readonly maxPixels?: number
}

export interface RenderOutcome {
  readonly ok?: { readonly resource?: { readonly handle?: string } }
  readonly error?: string
}

export interface PdfCommand {
  readonly type: string
  readonly [field: string]: unknown
}

export interface PdfKernelOptions {
  readonly signal?: AbortSignal
  readonly sessionId?: string
  readonly password?: string
}

/** What a host says of the kernel. It holds for the whole page, since every document has the same one. */
export const hostPdfKernel: { module?: KernelModule | undefined; moduleUrl?: string | undefined } = {}

/** The module that edits PDFs; compiled once for the page. */
export async function loadPdfKernel(): Promise<KernelModule> {
  const { module, moduleUrl } = hostPdfKernel
  // A ready module from the host wins over an address.
  return module ?? loadKernel('pdf-kernel', moduleUrl === undefined ? {} : { moduleUrl })
}

const retired = () => Object.assign(new Error('The render driver binding is retired.'), { code: 'InvalidState' })

/** A refusal with the place in the request that it's about. */
function asPdfError(error: unknown): unknown {
  // Other errors, such as the one for a closed document, pass unchanged. The kernel's error is
  // kept as the cause, where redact() looks for its code and details.
  if (!(error instanceof OfficeKernelError)) return error
  const { path, commandIndex } = (error.details ?? {}) as { path?: string; commandIndex?: number }
  return Object.assign(new Error(error.message, { cause: error }), {
    code: error.code,
    ...(path !== undefined && { path }),
    ...(commandIndex !== undefined && { commandIndex }),
  })
}

/** One PDF in the kernel that edits it. Whoever opens it disposes it. */
export class PdfKernelDocument {
  id = ''
  pageCount = 0
  /** Another text for each state of the file. */
  epoch = ''
  private readonly bindings = new Map<string, RenderBinding>()
  /**
   * Gone after dispose(), which live() turns into an error for later calls.
   */
  private kernel: OfficeKernelInstance | undefined

  private constructor(kernel: OfficeKernelInstance) {
    this.kernel = kernel
  }

  static async open(
    module: KernelModule,
    bytes: Uint8Array,
    { signal, sessionId, password }: PdfKernelOptions = {},
  ): Promise<PdfKernelDocument> {
    throwIfEditorTaskAborted(signal)
    const creating = OfficeKernelInstance.create(module)
    // An abort ends the waiting, not the creation. An instance that still arrives is closed here,
    // and the empty handler keeps a creation that failed from becoming an unhandled rejection.
    const kernel = await withEditorTaskAbort(creating, signal).catch((error: unknown) => {
      creating.then(
        (late) => late.close(),
        () => {},
      )
      throw error
    })
    try {
      throwIfEditorTaskAborted(signal)
      // Has to come before the bytes are opened, so that the kernel knows the password when it
      // reads them.
      if (sessionId !== undefined || password !== undefined) kernel.request({ op: 'configure', sessionId, password })
      const document = new PdfKernelDocument(kernel)
      const reply = kernel.open<SourceReply>(bytes)
      // Bindings are judged by the epoch and ended with the released lists, so a kernel that
      // answers without them is refused before any state is taken over.
      if (typeof reply.epoch !== 'string' || !Array.isArray(reply.released)) {
        throw Object.assign(new Error('PDF kernel does not support the current job/source protocol.'), {
          code: 'NotSupported',
        })
      }
      document.take(reply)
      return document
    } catch (error) {
      // Nobody else holds the instance yet, so a failure up to here must close it.
      kernel.close()
      throw error
    }
  }

  configure(sessionId: string): void {
    this.request('configure', { sessionId })
  }

  execute(commands: readonly PdfCommand[]): unknown {
    return this.request('execute', { commands })
  }

  images(command: PdfCommand) {
    const { value, assets } = this.request<{
      value: { values: readonly Record<string, unknown>[] } & Record<string, unknown>
      assets: readonly ({ readonly base64: string } & Record<string, unknown>)[]
    }>('images', { commands: [command] })
    // Swaps the base64 text for its bytes and keeps the other facts of the picture.
    return { value, assets: assets.map(({ base64, ...facts }) => ({ ...facts, bytes: decodeBase64(base64) })) }
  }

  renderJob(command: PdfCommand): unknown {
    return this.request('renderJob', { commands: [command] })
  }

  editingSnapshot(): PdfEditingSnapshot {
    return this.request('editingSnapshot')
  }

  /** The text that an edit will draw: fonts are wanted for it. */
  editPlan(edits: PdfEdits): { readonly formText: string | null; readonly freeText: string | null } {
    return this.request('editPlan', { edits })
  }

  edit(
    edits: PdfEdits,
    fonts: {
      readonly form?: readonly Uint8Array[]
      readonly annotation?: readonly Uint8Array[]
      /** Texts whose letters the usual font has keep that font. */
      readonly onlyWhereNeeded?: boolean
      /** PNG pictures of the emoji in the texts. */
      readonly emoji?: Readonly<Record<string, Uint8Array>>
    } = {},
  ): void {
    // Lists that weren't given are left out of the request, while emoji is sent even if empty.
    const { form, annotation, onlyWhereNeeded, emoji = {} } = fonts
    this.replace('edit', {
      edits,
      fonts: {
        ...(form && { form: form.map(encodeBase64) }),
        ...(annotation && { annotation: annotation.map(encodeBase64) }),
        ...(onlyWhereNeeded && { onlyWhereNeeded }),
        emoji: Object.fromEntries(Object.entries(emoji).map(([sign, picture]) => [sign, encodeBase64(picture)])),
      },
    })
  }

  /** What was changed since the file had that many bytes becomes one revision, without what was taken back meanwhile. */
  joinRevisions(start: number): void {
    this.replace('joinRevisions', { start })
  }

  /**
   * Goes through replace(), so this document itself changes: its page count and epoch are new and
   * its render bindings end. Whoever still needs the state before must hold it elsewhere.
   */
  extractPages(pages: readonly number[]): readonly number[] {
    return this.replace<{ pages: readonly number[] }>('extractPages', { pages }).pages
  }

  /** Fetches what the kernel needs to place the letters of old Chinese, Japanese and Korean files. */
  async redact(redactions: readonly PdfRedactionCandidate[]): Promise<void> {
    // Tries the whole redaction again after each character map that the kernel turned out to lack.
    // A name is fetched once; if the kernel asks for it again, its error is thrown, so the loop
    // can't run forever.
    for (const known = new Set<string>(); ;) {
      try {
        this.replace('redact', { redactions })
        return
      } catch (error) {
        const { cause } = error as Error
        const missing = cause instanceof OfficeKernelError && cause.code === 'CharacterMapMissing'
        const name = missing ? String((cause.details as { name?: string }).name) : ''
        if (!name || known.has(name)) throw error
        known.add(name)
        const response = await fetch(`${pdfDataUrl}cmaps/${name}.bcmap`)
        // When the map can't be had, the caller gets the kernel's refusal instead of a download
        // error.
        if (!response.ok) throw error
        const data = encodeBase64(new Uint8Array(await response.arrayBuffer()))
        this.request('characterMap', { name, data })
      }
    }
  }

  save(): Uint8Array<ArrayBuffer> {
    return this.live().save()
  }

  bindRenderJobDriver(owner: RenderBindingOwner) {
    const { binding: id, epoch } = this.driver<{ binding: string; epoch: string }>('bind')
    const binding: RenderBinding = { id, epoch, owner, active: true }
    this.bindings.set(id, binding)
    // A binding of an earlier epoch must not reach the kernel: next() then answers null, and
    // complete() just gives up the picture.
    const isCurrent = () => binding.active && !!this.kernel && epoch === this.epoch
    const ask = <Answer>(action: string, request: object = {}) =>
      this.driver<Answer>(action, { binding: id, epoch, ...request })
    // The binding is marked as over before anything is called, so the owner can't use it from
    // within a callback. The nested finally blocks release the handles even if the kernel refuses,
    // and tell the owner even if the release throws. A second call doesn't report the end again.
    const close = (extra: readonly string[] = []) => {
      const wasActive = binding.active
      const wasCurrent = isCurrent()
      binding.active = false
      this.bindings.delete(id)
      let released: readonly string[] = []
      try {
        if (wasCurrent) ({ released } = ask<{ released: readonly string[] }>('close'))
      } finally {
        try {
          // A handle may be in both lists; the set keeps it from being released twice.
          owner.release([...new Set([...released, ...extra])])
        } finally {
          if (wasActive) owner.replaced({ epoch: this.epoch, closed: true })
        }
      }
    }
    return {
      execute(command: PdfCommand): unknown {
        if (!binding.active) throw retired()
        const { value, released } = ask<{ value: unknown; released: readonly string[] }>('execute', {
          commands: [command],
        })
        owner.release(released)
        return value
      },
      next: (jobId: string) => (isCurrent() ? ask<{ ticket: RenderTicket | null }>('next', { jobId }).ticket : null),
      complete: (ticket: RenderTicket, outcome: RenderOutcome) => {
        // The picture exists already. If the binding is over, the kernel won't hear of it, so the
        // owner has to give it up here.
        const own = outcome.ok?.resource?.handle ? [outcome.ok.resource.handle] : []
        if (!isCurrent()) return owner.release(own)
        let released: readonly string[]
        try {
          // Thrown inside the try, so a ticket of another binding also closes this one and
          // releases the picture.
          if (ticket.binding !== id || ticket.epoch !== epoch) throw retired()
          ;({ released } = this.driver<{ released: readonly string[] }>('complete', { ticket, outcome }))
        } catch (error) {
          close(own)
          throw error
        }
        owner.release(released)
      },
      close,
    }
  }

  /**
   * Closes the bindings in the kernel, then tells their owners, then closes the kernel itself. A
   * refusal doesn't stop the other bindings from being closed; the first one is thrown after the
   * owners were told. A second call finds nothing left to do.
   */
  dispose(): void {
    const bindings = [...this.bindings.values()]
    this.bindings.clear()
    const handles = new Map<string, readonly string[]>()
    let failure: { readonly error: unknown } | undefined
    try {
      for (const binding of bindings) {
        binding.active = false
        try {
          const { id, epoch } = binding
          handles.set(id, this.driver<{ released: readonly string[] }>('close', { binding: id, epoch }).released)
        } catch (error) {
          failure ??= { error }
        }
      }
      this.notify(bindings, handles, true)
      if (failure) throw failure.error
    } finally {
      this.kernel?.close()
      this.kernel = undefined
    }
  }

  private live(): OfficeKernelInstance {
    if (!this.kernel) throw new Error('The PDF kernel document is closed')
    return this.kernel
  }

  private request<Answer>(op: string, request: object = {}): Answer {
    try {
      return this.live().request<Answer>({ op, ...request })
    } catch (error) {
      throw asPdfError(error)
    }
  }

  private driver<Answer>(action: string, request: object = {}): Answer {
    return this.request('renderJobDriver', { action, ...request })
  }

  /** For requests after which the document has other bytes. */
  private replace<Answer>(op: string, request: object): Answer {
    const reply = this.request<SourceReply & Answer>(op, { ...request, now: Date.now() })
    // Reached only if the request succeeded; a refused one leaves the epoch and the bindings as
    // they were. Taken over before notify(), which reports the new epoch.
    this.take(reply)
    const bindings = [...this.bindings.values()]
    this.bindings.clear()
    // All are ended before the first owner is told. The map was emptied before that too, so an
    // owner can bind anew from its callback without losing the new binding.
    for (const binding of bindings) binding.active = false
    this.notify(bindings, new Map(reply.released.map(({ binding, handles }) => [binding, handles])), false)
    return reply
  }

  private take({ id, pageCount, epoch }: SourceReply): void {
    this.id = id
    this.pageCount = pageCount
    this.epoch = epoch
  }

  private notify(
    bindings: readonly RenderBinding[],
    handles: ReadonlyMap<string, readonly string[]>,
    closed: boolean,
  ): void {
    for (const { id, owner } of bindings) {
      owner.release(handles.get(id) ?? [])
      owner.replaced({ epoch: this.epoch, closed })
    }
  }
}
