import { sharedAssets } from '@/core/collaboration'
import {
  type CarryOnOptions,
  KernelAssetUnavailableError,
  OfficeKernelError,
  type OfficeKernelInstance,
  type OfficeKernelRequest,
} from '@/core/kernels'
import { decodeBase64, encodeBase64 } from '@/ooxml'
import type { EditHook } from './edit-hook'

/**
 * An open document, and the only way to change it. The kernel holds the document; the session of its format keeps it as
 * plain records, brought up to date by what changed, and tells listeners what `Heard` says.
 */
export abstract class KernelSession<Heard extends readonly unknown[], Hook extends EditHook> {
  /** Damaged parts of the file, of which only what can be read is here. */
  mendedParts: readonly string[] = []
  private hook: Hook | undefined
  private readonly listeners = new Set<(...heard: Heard) => void>()
  /** What listeners haven't heard of yet, while it is held back. */
  private heldBack: Heard[] | undefined
  /** Pictures and other media that the document only names, with the functions that let go of their bytes. */
  private readonly assets = new Map<string, () => void>()
  private isClosed = false

  protected constructor(protected readonly kernel: OfficeKernelInstance) {}

  /** 0 after opening; it rises with every change, undoing included. */
  abstract getRevision(): number

  /** Names the content: after undoing all changes it is the same as before them. */
  abstract getStateId(): number

  /** Returns to a state that `checkpoint` has named. */
  abstract restoreCheckpoint(handle: number): void

  get isOpen(): boolean {
    return !this.isClosed
  }

  /** Answers the function that ends the subscription. */
  subscribe(listener: (...heard: Heard) => void): () => void {
    this.listeners.add(listener)
    return () => this.listeners.delete(listener)
  }

  protected notify(...heard: Heard): void {
    if (this.heldBack) this.heldBack.push(heard)
    else for (const listener of Array.from(this.listeners)) listener(...heard)
  }

  protected get isHoldingBack(): boolean {
    return this.heldBack !== undefined
  }

  /** Listeners hear of all changes that the function makes once, at its end. */
  batchChanges<Result>(change: () => Result): Result {
    if (this.heldBack) return change()
    this.heldBack = []
    try {
      return change()
    } finally {
      const last = this.heldBack.at(-1)
      this.heldBack = undefined
      if (last) this.notify(...this.afterBatch(last))
    }
  }

  /** What listeners hear of several changes at once; `last` is the last of them. */
  protected afterBatch(last: Heard): Heard {
    return last
  }

  /** What takes edits in place of the session, while several people work on the document. */
  get coauthoring(): Hook | undefined {
    return this.hook
  }

  /** Hands edits to co-authoring. Answers the function that ends this. */
  attachCollaboration(hook: Hook): () => void {
    if (this.hook) throw new Error('This document is already co-authoring')
    this.hook = hook
    return () => {
      if (this.hook === hook) this.hook = undefined
    }
  }

  /** Names the present state, to which the document can return. */
  checkpoint(): number {
    return this.request<{ handle: number }>({ op: 'checkpoint' }).handle
  }

  dropCheckpoint(handle: number): void {
    if (this.isOpen) this.request({ op: 'dropCheckpoint', handle })
  }

  /** Keeps the bytes of a medium that the document only names, as long as it is open. */
  holdAsset(assetId: string, mediaType: string, bytes: Uint8Array): void {
    if (!this.assets.has(assetId)) this.assets.set(assetId, sharedAssets.hold(assetId, mediaType, encodeBase64(bytes)))
  }

  /** What another open document holds counts too, and is held here from now on. */
  heldAsset(assetId: string): Uint8Array<ArrayBuffer> | undefined {
    const base64 = sharedAssets.held(assetId)
    if (base64 === undefined) return undefined
    if (!this.assets.has(assetId)) this.assets.set(assetId, sharedAssets.hold(assetId, '', base64))
    return decodeBase64(base64)
  }

  protected get heldAssetIds(): readonly string[] {
    return [...this.assets.keys()]
  }

  dispose(): void {
    if (this.isClosed) return
    this.hook?.dispose()
    this.isClosed = true
    this.closeKernel()
    this.listeners.clear()
    for (const release of this.assets.values()) release()
    this.assets.clear()
  }

  protected closeKernel(): void {
    this.kernel.close()
  }

  protected live(): OfficeKernelInstance {
    if (this.isClosed) throw new Error('The document is closed')
    return this.kernel
  }

  protected request<Answer>(request: OfficeKernelRequest): Answer {
    return readably(() => this.live().request<Answer>(request))
  }
}

/**
 * Begins a session, which owns the kernel from then on. A kernel that fails is closed; `failureOf` makes the error that
 * callers get.
 */
export function beginSession<Session>(
  kernel: OfficeKernelInstance,
  begin: () => Session,
  failureOf: (error: unknown) => unknown = readable,
): Session {
  try {
    return begin()
  } catch (error) {
    kernel.close()
    throw failureOf(error)
  }
}

/** The same with the kernel opening its document in parts, between which the page lives on. */
export async function beginSessionInSteps<Opened, Session>(
  kernel: OfficeKernelInstance,
  open: () => unknown,
  begin: (opened: Opened) => Session,
  options?: CarryOnOptions,
  failureOf: (error: unknown) => unknown = readable,
): Promise<Session> {
  try {
    return begin(await kernel.inSteps<Opened>(open, options))
  } catch (error) {
    kernel.close()
    throw failureOf(error)
  }
}

/** Does the work. Media whose bytes are missing are named by an error of their own. */
export function readably<Result>(work: () => Result): Result {
  try {
    return work()
  } catch (error) {
    throw readable(error)
  }
}

/** The same for work that takes its time. */
export async function readablyInSteps<Result>(work: () => Promise<Result>): Promise<Result> {
  try {
    return await work()
  } catch (error) {
    throw readable(error)
  }
}

function readable(error: unknown): unknown {
  if (!(error instanceof OfficeKernelError) || error.code !== 'KernelAssetUnavailable') return error
  return new KernelAssetUnavailableError(String(error.details?.assetId))
}
