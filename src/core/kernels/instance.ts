import { carryOn, type CarryOnOptions } from './carry-on'
import { officeKernelErrorFrom } from './error'
import { evaluateKernelModule, evaluatedKernel } from './evaluate'
import type { KernelModule, KernelModuleFactory, KernelModuleImports } from './module'

/** The interface that every office kernel exports. */
export interface OfficeKernelExports {
  readonly memory: { readonly buffer: ArrayBufferLike }
  office_abi_version(): number
  office_alloc(length: number): number
  office_dealloc(offset: number, length: number): void
  office_open(offset: number, length: number): number
  /** Takes the input buffer over: the caller doesn't free it. */
  office_open_owned?(offset: number, length: number): number
  office_open_blob?(length: number): number
  office_request(offset: number, length: number): number
  /** Takes the request as a value; neither side changes it afterwards. */
  office_request_value?(request: object): number
  office_save(): number
  office_output_ptr(): number
  office_output_len(): number
  office_output_clear(): void
  /** The answer as a value equal to its JSON form; after a failed call the error itself. */
  office_output_value?(): unknown
  readonly [name: string]: unknown
}

/** A request names its operation; its other members belong to that operation. */
export interface OfficeKernelRequest {
  readonly op: string
  // oxlint-disable-next-line typescript/no-explicit-any -- lets every record type pass
  readonly [member: string]: any
}

/** Sees the exports before the first call, after the interface version was checked. */
export type KernelInstanceHook = (exports: OfficeKernelExports) => unknown

const officeHost = { office_host_pow: (base: number, exponent: number) => base ** exponent }

const encoder = new TextEncoder()
const decoder = new TextDecoder()

/** One live kernel: a document, its requests and its saved bytes. All calls answer at once, but for `inSteps`. */
export class OfficeKernelInstance {
  private exports: OfficeKernelExports | undefined

  private constructor(exports: OfficeKernelExports) {
    const version = exports.office_abi_version()
    if (version !== 1) throw new Error(`Unsupported office kernel ABI ${version} (expected 1)`)
    this.exports = exports
  }

  static async create(
    module: KernelModule,
    hook?: KernelInstanceHook,
    imports?: KernelModuleImports,
  ): Promise<OfficeKernelInstance> {
    const instance = OfficeKernelInstance.from(await evaluateKernelModule(module), imports)
    await hook?.(instance.live())
    return instance
  }

  /** For a module that this realm has evaluated already, as compiling it does. */
  static instantiate(module: KernelModule, hook?: KernelInstanceHook): OfficeKernelInstance {
    const instance = OfficeKernelInstance.from(evaluatedKernel(module))
    hook?.(instance.live())
    return instance
  }

  /** An instance straight from a kernel's `createKernel`, without a built module. */
  static from(createKernel: KernelModuleFactory, imports?: KernelModuleImports): OfficeKernelInstance {
    return new OfficeKernelInstance(createKernel({ ...imports, office_host: officeHost }) as OfficeKernelExports)
  }

  /** Size of the kernel's memory; 0 once closed. */
  get memoryBytes(): number {
    return this.exports?.memory.buffer.byteLength ?? 0
  }

  open<Answer = unknown>(bytes: Uint8Array): Answer {
    const kernel = this.live()
    if (!kernel.office_open_owned) return this.call(kernel.office_open, bytes) as Answer
    const offset = this.writeInput(bytes)
    return this.take(kernel.office_open_owned(offset, bytes.length)) as Answer
  }

  /** Opens a source that the kernel reads itself, through imports given to `create`. */
  openBlob<Answer = unknown>(length: number): Answer {
    const kernel = this.live()
    if (!kernel.office_open_blob) throw new Error('This office kernel cannot open a Blob source')
    if (!Number.isInteger(length) || length < 0 || length > 0xffffffff) {
      throw new RangeError('Blob length exceeds the office browser ABI limit')
    }
    return this.take(kernel.office_open_blob(length)) as Answer
  }

  /** The answer is shared with the kernel where it offers values: read it, don't change it. */
  request<Answer = unknown>(request: OfficeKernelRequest): Answer {
    const kernel = this.live()
    if (kernel.office_request_value) return this.take(kernel.office_request_value(request)) as Answer
    return this.call(kernel.office_request, encoder.encode(JSON.stringify(request))) as Answer
  }

  /** Makes a call in parts, between which the page lives on. Close the kernel when opening fails. */
  inSteps<Answer = unknown>(call: () => unknown, options?: CarryOnOptions): Promise<Answer> {
    return carryOn<Answer>((request) => this.request(request), call, options)
  }

  /** A further export that takes bytes, such as an upload. */
  upload<Answer = unknown>(name: string, bytes: Uint8Array): Answer {
    const run = this.live()[name]
    if (typeof run !== 'function') throw new Error(`This office kernel has no ${name}`)
    return this.call(run as (offset: number, length: number) => number, bytes) as Answer
  }

  /** The file's bytes, which belong to the caller. */
  save(): Uint8Array<ArrayBuffer> {
    const kernel = this.live()
    return this.takeBytes(kernel.office_save())
  }

  close(): void {
    this.exports = undefined
  }

  private live(): OfficeKernelExports {
    if (!this.exports) throw new Error('The office kernel instance is closed')
    return this.exports
  }

  private writeInput(bytes: Uint8Array): number {
    const kernel = this.live()
    const offset = kernel.office_alloc(bytes.length)
    try {
      new Uint8Array(kernel.memory.buffer, offset, bytes.length).set(bytes)
    } catch (error) {
      kernel.office_dealloc(offset, bytes.length)
      throw error
    }
    return offset
  }

  private call(run: (offset: number, length: number) => number, bytes: Uint8Array): unknown {
    const kernel = this.live()
    const offset = this.writeInput(bytes)
    try {
      return this.take(run.call(kernel, offset, bytes.length))
    } finally {
      kernel.office_dealloc(offset, bytes.length)
    }
  }

  /** The answer to a call with that status, as a value. */
  private take(status: number): unknown {
    const kernel = this.live()
    if (status !== 0 || !kernel.office_output_value) return JSON.parse(decoder.decode(this.takeBytes(status)))
    const value = kernel.office_output_value()
    kernel.office_output_clear()
    return value
  }

  /** The output's bytes; the kernel's own copy is cleared, whatever the status. */
  private takeBytes(status: number): Uint8Array<ArrayBuffer> {
    const kernel = this.live()
    let output: Uint8Array<ArrayBuffer>
    let value: unknown
    try {
      value = kernel.office_output_value?.()
      if (status === 0 && value instanceof Uint8Array) output = new Uint8Array(value)
      else {
        const offset = kernel.office_output_ptr()
        output = new Uint8Array(new Uint8Array(kernel.memory.buffer, offset, kernel.office_output_len()))
      }
    } finally {
      kernel.office_output_clear()
    }
    if (status === 0) return output
    throw officeKernelErrorFrom(decoder.decode(output), value)
  }
}
