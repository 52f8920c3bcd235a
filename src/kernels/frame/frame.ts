import { KernelFailure, kernelErrorRecord } from './failure'
import { KernelMemory } from './memory'
import { finish, goOn, isSteps, type Steps } from './steps'

/** Functions that the host offers, by module and name. */
export type KernelImports = Readonly<Record<string, Readonly<Record<string, (...values: never[]) => unknown>>>>

/** The answer once all is done, before that at times which share is. */
export interface CarriedOn {
  readonly answer?: unknown
  readonly progress?: number
}

// oxlint-disable-next-line require-yield -- it has no steps
function* answered(answer: unknown): Steps<unknown> {
  return answer
}

const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })
const encoder = new TextEncoder()

/**
 * What every kernel instance has below its operations: the memory and the current output. Kernels
 * with exports of their own build them from `bytesCall`, `call` and `output`.
 */
export class KernelFrame {
  readonly memory = new KernelMemory()

  /** The answer of the last call: bytes, or a value that has a JSON form. */
  private answer: unknown
  private failure: unknown
  private output: { offset: number; length: number } | undefined
  /** Calls that the host carries on, by their numbers. */
  private readonly begun = new Map<number, Steps<unknown>>()
  private lastBegun = 0
  /** The number of the next call, if it will be carried on. */
  private next: number | undefined

  constructor(readonly imports: KernelImports) {}

  /**
   * Runs one call and keeps its answer as the output. The status is 0, or 1 when the output is an
   * error record (or the text that `describe` makes of the error). Work that has steps is done at once, unless the host
   * asked to carry it on.
   */
  call(work: () => unknown, describe: (error: unknown) => unknown = kernelErrorRecord): number {
    this.clearOutput()
    const number = this.next
    this.next = undefined
    try {
      const given = work()
      if (number !== undefined) this.begun.set(number, isSteps(given) ? given : answered(given))
      const answer = number !== undefined ? undefined : isSteps(given) ? finish(given) : given
      this.answer = answer === undefined ? {} : answer
      return 0
    } catch (error) {
      this.failure = error
      this.answer = describe(error)
      return 1
    }
  }

  /** How hosts carry on long calls, in any kernel. */
  readonly stepRequests = {
    /** The next call only begins, under this number; its answer comes by `carryOn`. */
    beginNext: (): { readonly call: number } => ({ call: (this.next = ++this.lastBegun) }),
    /** Goes on for some milliseconds. */
    carryOn: ({ call, milliseconds }: { readonly call: number; readonly milliseconds: number }): CarriedOn => {
      const steps = this.begun.get(call)
      if (!steps) throw new KernelFailure('NotReady', `There is no call ${call} to carry on`)
      this.begun.delete(call)
      const { done, value } = goOn(steps, milliseconds)
      if (done) return { answer: value ?? {} }
      this.begun.set(call, steps)
      return typeof value === 'number' ? { progress: value } : {}
    },
  }

  /** An export that takes a block of bytes, valid only during the call. */
  bytesCall(work: (bytes: Uint8Array<ArrayBuffer>) => unknown, describe?: (error: unknown) => unknown) {
    return (offset: number, length: number): number =>
      this.call(() => work(this.memory.view(offset >>> 0, length >>> 0)), describe)
  }

  /** An export that takes over a block of bytes: the host doesn't free it. */
  ownedCall(work: (bytes: Uint8Array<ArrayBuffer>) => unknown, describe?: (error: unknown) => unknown) {
    return (offset: number, length: number): number => {
      const bytes = this.memory.take(offset >>> 0, length >>> 0)
      return this.call(() => work(bytes), describe)
    }
  }

  /** An export that takes one JSON record. */
  jsonCall(work: (value: unknown) => unknown, describe?: (error: unknown) => unknown) {
    return this.bytesCall((bytes) => work(JSON.parse(decoder.decode(bytes))), describe)
  }

  /** The answer itself, shared with the caller; after a failed call the error that was thrown. */
  outputValue(): unknown {
    return this.failure ?? this.answer
  }

  outputOffset(): number {
    return this.writeOutput().offset
  }

  outputLength(): number {
    return this.writeOutput().length
  }

  clearOutput(): void {
    if (this.output) this.memory.dealloc(this.output.offset)
    this.output = this.answer = this.failure = undefined
  }

  /** Bytes are made only for callers that ask for them. */
  private writeOutput() {
    if (this.output) return this.output
    const { answer } = this
    const bytes =
      answer instanceof Uint8Array
        ? answer
        : encoder.encode(typeof answer === 'string' && this.failure ? answer : (JSON.stringify(answer) ?? ''))
    const offset = this.memory.alloc(bytes.length)
    this.memory.view(offset, bytes.length).set(bytes)
    return (this.output = { offset, length: bytes.length })
  }
}
