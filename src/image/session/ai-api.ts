/*
 * Runs AI commands on an open picture through an image kernel: the editor's own, or else a private
 * one opened from the source bytes. The private one is only a workshop: each batch first loads the
 * editor's state into it, and a batch that wrote hands the new state back, so that state and
 * history stay with the editor. Results are delivered within a byte budget, and errors are
 * projected within the same one.
 */
import {
  aiResponseByteLength,
  assertAiDeliveryBudget,
  createAiErrorClass,
  deliverAiResponse,
  markUnchanged,
  projectAiError,
  type AiJsonStore,
} from '@/core/ai'
import { OfficeKernelError, type OfficeKernelInstance } from '@/core/kernels'
import {
  imageManifest,
  type ImageEditState,
  type ImageManifest,
  type ImageManifestRequest,
  type ImageSize,
} from '../model'
import { openImageKernel, type ImageKernelOptions } from './open-kernel'

export const ImageAiError = createAiErrorClass('ImageAiError')

/** What an editor knows of its picture at the time of a call. */
export interface ImageEditorSnapshot {
  /**
   * Has to change with each write: after a failure it is compared with its earlier value to tell
   * whether the picture is still the same.
   */
  readonly revision: number
  readonly readonly: boolean
  readonly documentName: string
  readonly mimeType: string
  readonly sourceSize: ImageSize
  readonly outputSize: ImageSize
  readonly state: ImageEditState
  readonly history: { readonly canUndo: boolean; readonly canRedo: boolean }
  readonly vectorMode: boolean
  /** Texts of a vector picture that can be edited in place. */
  readonly textRunCount: number
}

/**
 * With a kernel here, writes are reported by kernelChanged and applyState isn't used; without one
 * it is the other way round.
 */
export interface ImageEditorPorts {
  /** The editor's own kernel, which then holds state and history. */
  readonly kernel?: OfficeKernelInstance
  /**
   * Asked anew at several points of a single call, so it must give present values and not a kept
   * copy.
   */
  getSnapshot(): ImageEditorSnapshot
  /** Takes what a batch made of the state, as one step of the editor's history. */
  applyState(state: ImageEditState): void
  fitView(): void
  /** The editor's own kernel has been written to. */
  kernelChanged?(): void
}

export interface ImageAiOptions extends ImageKernelOptions {
  /** The picture's bytes, for editors without a kernel of their own. */
  readonly source?: Uint8Array
  /** Largest answer in bytes; 32768. */
  readonly maxResponseBytes?: number
  readonly responseDelivery?: AiJsonStore
}

export interface ImageAiApi {
  /**
   * Settles once the private kernel is open and rejects if opening fails; without one to open it
   * resolves at once.
   */
  ready(): Promise<void>
  /**
   * Closes the private kernel only; the editor's own stays open.
   */
  dispose(): void
  getManifest(): ImageManifest
  executeCommands(commands: unknown, options?: { readonly baseRevision?: unknown }): Promise<unknown>
}

interface ImageBatchResult {
  readonly revision: number
  readonly wrote: boolean
  readonly noop: boolean
  /**
   * One for each command, in the same order; run pairs them by index.
   */
  readonly values: readonly unknown[]
  readonly createdIds: readonly string[]
  readonly affectedIds: readonly string[]
  readonly deletedIds: readonly string[]
  readonly effects: readonly unknown[]
}

const defaultResponseBytes = 32_768
/**
 * Limit for each list of ids in a summary, as measured by aiResponseByteLength.
 */
const longestInlineIds = 256

/** The AI commands of an open picture. */
export function createImageAiApi(ports: ImageEditorPorts, options: ImageAiOptions = {}): ImageAiApi {
  const { source, maxResponseBytes: maxBytes = defaultResponseBytes, responseDelivery: delivery } = options
  let own: OfficeKernelInstance | undefined
  let isDisposed = false
  // Opening starts right away, on a copy, so later changes to the caller's bytes don't reach the
  // kernel. A source is ignored if the editor has a kernel.
  const opening = !ports.kernel && source ? openOwnKernel(source.slice()) : undefined
  // Whoever waits for it hears of the failure.
  opening?.catch(() => {})

  async function openOwnKernel(bytes: Uint8Array): Promise<void> {
    const { documentName, readonly } = ports.getSnapshot()
    const kernel = await openImageKernel(options, bytes, { name: documentName, readonly })
    // The API may be disposed of while the kernel is still opening; kept then, it would never be
    // closed.
    if (isDisposed) kernel.close()
    else own = kernel
  }

  function run(commands: unknown, baseRevision: unknown): ImageBatchResult {
    // A single command counts as a batch of one.
    const list = (Array.isArray(commands) ? commands : [commands]) as readonly { readonly type?: unknown }[]
    const execute = (kernel: OfficeKernelInstance) =>
      kernel.request<{ result: ImageBatchResult }>({ op: 'execute', commands: list, baseRevision }).result
    if (ports.kernel) {
      const result = execute(ports.kernel)
      if (result.wrote) ports.kernelChanged?.()
      if (list.length === 1 && list[0]!.type === 'view.fit') ports.fitView()
      return result
    }
    if (!own) {
      throw new ImageAiError(
        'NotSupported',
        'Image commands need a kernel: pass the image source when creating the API.',
      )
    }
    const before = ports.getSnapshot()
    const { state, revision, readonly } = before
    // The user may have edited since the last batch, so state, revision and write protection are
    // loaded each time. With the revision set, a baseRevision refers to the editor's count.
    own.request({ op: 'restoreSession', state, revision, readonly })
    const result = execute(own)
    // Batches that only read leave the editor and its history untouched.
    if (result.wrote) ports.applyState(own.request<{ state: ImageEditState }>({ op: 'state' }).state)
    return { ...result, values: result.values.map((value, index) => ownFacts(list[index]!.type, value, before)) }
  }

  /** The editor's history, and the picture that it shows now, aren't the private kernel's. */
  function ownFacts(type: unknown, value: unknown, snapshot: ImageEditorSnapshot): unknown {
    const { history, revision, textRunCount, mimeType, vectorMode, sourceSize, outputSize } = snapshot
    const picture = { vectorMode, sourceSize, outputSize, textRunCount }
    switch (type) {
      case 'view.fit':
        ports.fitView()
        return value
      case 'history.get':
        return { revision, ...history }
      case 'context.get':
        // The editor's facts come after the kernel's value and so replace entries of the same
        // name.
        return { ...(value as object), mimeType, history, ...picture }
      case 'image.get':
        return { ...(value as object), ...picture }
      default:
        return value
    }
  }

  return {
    ready: async () => opening,
    dispose() {
      isDisposed = true
      own?.close()
      own = undefined
    },
    getManifest() {
      const { readonly } = ports.getSnapshot()
      // Write protection may have changed since the kernel was opened.
      own?.request({ op: 'readonly', value: readonly })
      const kernel = ports.kernel ?? own
      // Asked twice: first without types to learn the commands, then with all their names. Until a
      // kernel is there, imageManifest answers from the editor's readonly flag.
      const ask = (request: ImageManifestRequest) =>
        kernel ? kernel.request<ImageManifest>({ op: 'manifest', request }) : imageManifest(readonly, request)
      // Nobody can ask for schemas later, and there are few commands.
      return ask({ types: ask({}).commands.flatMap(({ type }) => type ?? []) })
    },
    async executeCommands(commands, { baseRevision } = {}) {
      // Checked before anything runs, and outside the try, so its error isn't projected with the
      // very budget that it rejects.
      assertAiDeliveryBudget(maxBytes)
      const { revision } = ports.getSnapshot()
      try {
        // If the private kernel failed to open, each call fails here with that error.
        await opening
        const result = run(commands, baseRevision)
        return await deliverAiResponse(result, {
          maxBytes,
          committed: result.wrote,
          summary: summaryOf(result),
          ...(delivery && { store: (blob) => delivery.store(blob), readHint: delivery.readHint }),
        })
      } catch (error) {
        const failure = familyError(error)
        // An equal revision means that nothing was written. An error after a write, such as one
        // during delivery, doesn't get this mark.
        if (ports.getSnapshot().revision === revision) markUnchanged(failure)
        throw await projectAiError(failure, { maxBytes, delivery })
      }
    },
  }
}

function familyError(error: unknown): unknown {
  // Only kernel errors change their class; code, message and details carry over, and the original
  // stays as the cause.
  if (!(error instanceof OfficeKernelError)) return error
  const { code, message, details } = error
  return new ImageAiError(code, message, { ...(details && { details }), cause: error })
}

function summaryOf(result: ImageBatchResult) {
  const { revision, wrote, noop, createdIds, affectedIds, deletedIds, effects } = result
  // A list that is too long is left out whole, not cut short. If forty ids exceed the limit,
  // affectedCount still says 40 beside an empty affectedIds.
  const short = (ids: readonly string[]) => (aiResponseByteLength(ids) <= longestInlineIds ? ids : [])
  return {
    success: true,
    revision,
    wrote,
    noop,
    values: [],
    effects: [],
    affectedCount: affectedIds.length,
    createdCount: createdIds.length,
    deletedCount: deletedIds.length,
    effectsCount: effects.length,
    affectedIds: short(affectedIds),
    createdIds: short(createdIds),
    deletedIds: short(deletedIds),
  }
}
