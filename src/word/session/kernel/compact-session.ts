import { keepingSlice } from '@/core/artifacts'
import {
  carryOn,
  evaluatedKernel,
  evaluateKernelModule,
  type KernelModule,
  type KernelModuleFactory,
} from '@/core/kernels'
import { throwIfAborted, type WordDocument, WordEditorError } from '@/word/model'
import type {
  KernelOpenOptions,
  KernelRefusal,
  SavedCommentIdentity,
  WordKernelAnswer,
  WordKernelBinaryOperations,
  WordKernelOperation,
  WordKernelRequest,
} from '../model'
import type { WordMediaAsset } from '../media/media-asset'
import { type KernelProgress, type ProcessingOptions, throttleProgress } from './processing-progress'

type BytesCall = (offset: number, length: number) => number

/** What the Word kernel exports. A status of 0 is success; the output is then the answer, else the failure. */
interface WordKernelExports {
  readonly memory: { readonly buffer: ArrayBuffer }
  compact_abi_version(): number
  word_alloc(length: number): number
  word_dealloc(offset: number, length: number): void
  readonly compact_open: BytesCall
  /** Null for a request that nobody knows; its text is then the output. */
  compact_request_value(request: object): unknown
  readonly compact_binary: BytesCall
  readonly compact_register_media: BytesCall
  readonly compact_restore_live_base: BytesCall
  compact_save_with_receipt(): number
  compact_set_processing_progress(isOn: 0 | 1): void
  compact_memory_bytes(): number
  compact_output_value(): unknown
  compact_output_clear(): void
}

/** A written package, with the names that its comments have in it. */
export interface SaveReceipt {
  readonly bytes: Uint8Array<ArrayBuffer>
  readonly commentIdentities: readonly SavedCommentIdentity[]
}

function receiptOf(saved: Uint8Array<ArrayBuffer>): SaveReceipt {
  const { header, payload } = readEnvelope(saved)
  return { bytes: payload, commentIdentities: header as readonly SavedCommentIdentity[] }
}

const encoder = new TextEncoder()
const decoder = new TextDecoder('utf-8', { fatal: true })

interface Envelope {
  readonly header: unknown
  readonly payload: Uint8Array<ArrayBuffer>
}

function readEnvelope(bytes: Uint8Array<ArrayBuffer>): Envelope {
  const length = new DataView(bytes.buffer, bytes.byteOffset).getUint32(0, true)
  return { header: JSON.parse(decoder.decode(bytes.subarray(4, 4 + length))), payload: bytes.subarray(4 + length) }
}

function writeEnvelope(header: object, ...payload: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const json = encoder.encode(JSON.stringify(header))
  const bytes = new Uint8Array(payload.reduce((sum, one) => sum + one.length, 4 + json.length))
  new DataView(bytes.buffer).setUint32(0, json.length, true)
  bytes.set(json, 4)
  let offset = 4 + json.length
  for (const one of payload) {
    bytes.set(one, offset)
    offset += one.length
  }
  return bytes
}

/**
 * The one owner of a kernel instance. It lives in the thread that made it and answers at once; what it answers is shared
 * with the kernel and never changed.
 */
export class CompactWordSession {
  private exports: WordKernelExports | undefined
  private progress: ((progress: KernelProgress) => void) | undefined

  /** An instance straight from a kernel's `createKernel`. */
  constructor(createKernel: KernelModuleFactory) {
    const text = (offset: number, length: number) =>
      decoder.decode(new Uint8Array(this.live().memory.buffer, offset, length))
    const exports = createKernel({
      env: {
        rk5_now: () => performance.now(),
        compact_processing_progress: (...values: number[]) => {
          const [phase, phaseLength, completed, total, unit, unitLength] = values as [
            number,
            number,
            number,
            number,
            number,
            number,
          ]
          this.progress?.({
            phase: text(phase, phaseLength),
            completed,
            ...(total >= 0 && { total }),
            ...(unitLength > 0 && { unit: text(unit, unitLength) }),
          })
        },
      },
    }) as unknown as WordKernelExports
    const version = exports.compact_abi_version()
    if (version !== 1 && version !== 2) throw new Error('Unsupported compact Word ABI')
    this.exports = exports
  }

  static async create(module: KernelModule): Promise<CompactWordSession> {
    return new CompactWordSession(await evaluateKernelModule(module))
  }

  /** For a module that was compiled in this thread before. */
  static createSync(module: KernelModule): CompactWordSession {
    return new CompactWordSession(evaluatedKernel(module))
  }

  get isClosed(): boolean {
    return !this.exports
  }

  get memoryBytes(): number {
    return this.exports?.compact_memory_bytes() ?? 0
  }

  /** Refusals are thrown, but for those of transactions, which stand in the receipt. */
  request<Op extends WordKernelOperation>(request: WordKernelRequest<Op>): WordKernelAnswer<Op> {
    const answer = this.ask(request) as { readonly error?: KernelRefusal }
    if (answer.error) throw errorOf(answer.error)
    return answer as WordKernelAnswer<Op>
  }

  private ask(request: object): unknown {
    const answer = this.live().compact_request_value(request)
    if (answer === null) throw this.failure()
    return answer
  }

  open(bytes: Uint8Array, options: KernelOpenOptions = {}): void {
    this.request<'configure'>({ op: 'configure', options })
    this.call('compact_open', bytes)
  }

  /** As `open`, in parts between which the page lives on. Close the session when that fails. */
  async openInSteps(bytes: Uint8Array, options: KernelOpenOptions, signal?: AbortSignal): Promise<void> {
    this.request<'configure'>({ op: 'configure', options })
    await this.inSteps(() => this.call('compact_open', bytes), signal)
  }

  private inSteps<Answer>(call: () => unknown, signal: AbortSignal | undefined): Promise<Answer> {
    return carryOn<Answer>((request) => this.ask(request), call, signal && { signal })
  }

  /** The document as it stands, a held change included. Asking again gives the same record until it changes. */
  get document(): WordDocument {
    return this.request<'model'>({ op: 'model' })
  }

  registerMedia({ data, previewData, ...asset }: WordMediaAsset): void {
    const lengths = { dataLength: data.length, ...(previewData && { previewLength: previewData.length }) }
    this.call(
      'compact_register_media',
      writeEnvelope({ asset, ...lengths }, data, ...(previewData ? [previewData] : [])),
    )
  }

  saveWithReceipt(): SaveReceipt {
    return receiptOf(this.takeOutput(this.live().compact_save_with_receipt()))
  }

  /** The document as it stands at the call, written in parts between which the page lives on. */
  async saveInSteps(isForOthers: boolean, signal?: AbortSignal): Promise<SaveReceipt> {
    this.request<'setSavePurpose'>({ op: 'setSavePurpose', isForOthers })
    const save = () => this.takeOutput(this.live().compact_save_with_receipt())
    const options = { slice: keepingSlice, ...(signal && { signal }) }
    return receiptOf(await carryOn<Uint8Array<ArrayBuffer>>((request) => this.ask(request), save, options))
  }

  /** A request that brings bytes, or gets some. */
  binary<Op extends keyof WordKernelBinaryOperations>(
    op: Op,
    members: MembersOf<Op>,
    payload: Uint8Array = NOTHING,
  ): BinaryAnswer<Op> {
    return readAnswer(this.call('compact_binary', writeEnvelope({ op, ...members }, payload)))
  }

  /** As `binary`, in parts between which the page lives on. */
  async binaryInSteps<Op extends keyof WordKernelBinaryOperations>(
    op: Op,
    members: MembersOf<Op>,
    payload: Uint8Array,
    signal?: AbortSignal,
  ): Promise<BinaryAnswer<Op>> {
    const request = writeEnvelope({ op, ...members }, payload)
    return readAnswer(await this.inSteps(() => this.call('compact_binary', request), signal))
  }

  readPackagePart(path: string, font?: { readonly key?: string }): Uint8Array<ArrayBuffer> {
    return this.binary('readPackagePart', { path, ...(font && { deobfuscate: true, ...font }) }).bytes
  }

  /** Goes on with the state that another instance has exported, and gives the resources that came with it. */
  restoreLiveBase(bytes: Uint8Array): LiveBaseResources {
    return readLiveBaseResources(this.call('compact_restore_live_base', bytes))
  }

  /** Runs a long step, which may be a promise, and tells the listener how it goes. */
  withProcessing<Result>(operation: string, options: ProcessingOptions, step: () => Result): Result {
    const { onProcessingProgress, signal } = options
    if (!onProcessingProgress || this.progress) return step()
    const report = throttleProgress(operation, options)
    const complete = <Answer>(answer: Answer): Answer => {
      throwIfAborted(signal, 'Word processing')
      report({ phase: 'complete', completed: 1, total: 1 })
      return answer
    }
    const end = () => {
      this.exports?.compact_set_processing_progress(0)
      this.progress = undefined
    }
    this.live().compact_set_processing_progress(1)
    this.progress = report
    let isUnderWay = false
    try {
      report({ phase: operation === 'load' ? 'read-source' : 'prepare-document', completed: 0 })
      throwIfAborted(signal, 'Word processing')
      const result = step()
      if (!(result instanceof Promise)) return complete(result)
      isUnderWay = true
      return result.then(complete).finally(end) as Result
    } finally {
      if (!isUnderWay) end()
    }
  }

  close(): void {
    this.exports = undefined
  }

  private live(): WordKernelExports {
    if (!this.exports) throw new WordEditorError('KernelError', 'Compact Word session is closed')
    return this.exports
  }

  private writeInput(bytes: Uint8Array): number {
    const kernel = this.live()
    const offset = kernel.word_alloc(bytes.length)
    new Uint8Array(kernel.memory.buffer, offset, bytes.length).set(bytes)
    return offset
  }

  private call(
    name: 'compact_open' | 'compact_register_media' | 'compact_binary' | 'compact_restore_live_base',
    bytes: Uint8Array,
  ): Uint8Array<ArrayBuffer> {
    const kernel = this.live()
    const offset = this.writeInput(bytes)
    try {
      return this.takeOutput(kernel[name](offset, bytes.length))
    } finally {
      kernel.word_dealloc(offset, bytes.length)
    }
  }

  /** The bytes that a call left behind; they belong to the caller. */
  private takeOutput(status: number): Uint8Array<ArrayBuffer> {
    if (status !== 0) throw this.failure()
    const kernel = this.live()
    const value = kernel.compact_output_value()
    kernel.compact_output_clear()
    return value instanceof Uint8Array ? (value as Uint8Array<ArrayBuffer>) : NOTHING
  }

  private failure(): WordEditorError {
    const kernel = this.live()
    const value = kernel.compact_output_value()
    kernel.compact_output_clear()
    if (!(value instanceof Error)) return new WordEditorError('KernelError', String(value))
    const { code, message, details } = value as Error & Partial<KernelRefusal>
    return new WordEditorError(code ?? 'KernelError', message, details, { cause: value })
  }
}

const NOTHING = new Uint8Array(0)

type MembersOf<Op extends keyof WordKernelBinaryOperations> = WordKernelBinaryOperations[Op]['members']

interface BinaryAnswer<Op extends keyof WordKernelBinaryOperations> {
  readonly header: WordKernelBinaryOperations[Op]['answer']
  readonly bytes: Uint8Array<ArrayBuffer>
}

function readAnswer<Op extends keyof WordKernelBinaryOperations>(answer: Uint8Array<ArrayBuffer>): BinaryAnswer<Op> {
  const { header, payload } = readEnvelope(answer)
  return { header: header as BinaryAnswer<Op>['header'], bytes: payload }
}

export function errorOf({ code, message, details }: KernelRefusal): WordEditorError {
  const isUnknown = message.startsWith('Unsupported command type:')
  return new WordEditorError(isUnknown ? 'NotSupported' : code, message, details)
}

/** What comes with a live base: the package that the document was read from and the media that it names. */
export interface LiveBaseResources {
  readonly source: Uint8Array<ArrayBuffer>
  readonly assets: ReadonlyMap<string, WordMediaAsset>
  /** Media whose bytes are shared elsewhere. */
  readonly references: readonly unknown[]
}

interface LiveBaseHeader {
  readonly sourceLength: number
  readonly assets: readonly (Omit<WordMediaAsset, 'data' | 'previewData'> & {
    readonly dataLength: number
    readonly previewLength?: number
  })[]
  readonly references?: readonly unknown[]
}

function readLiveBaseResources(bytes: Uint8Array<ArrayBuffer>): LiveBaseResources {
  const { header, payload } = readEnvelope(bytes)
  const { sourceLength, assets: records, references = [] } = header as LiveBaseHeader
  let offset = 0
  const take = (length: number) => {
    if (!Number.isSafeInteger(length) || length < 0 || offset + length > payload.length) {
      throw new WordEditorError('KernelError', 'Invalid live base resources.')
    }
    offset += length
    return payload.slice(offset - length, offset)
  }
  const source = take(sourceLength)
  const assets = new Map<string, WordMediaAsset>()
  for (const { dataLength, previewLength, ...asset } of records) {
    const data = take(dataLength)
    assets.set(asset.id, {
      ...asset,
      data,
      ...(previewLength !== undefined && { previewData: take(previewLength) }),
    })
  }
  if (offset !== payload.length) throw new WordEditorError('KernelError', 'Unexpected live base resource bytes.')
  return { source, assets, references }
}
