import { loadKernelBesideScript } from './compile'
import { OfficeKernelError } from './error'
import { evaluateKernelModule } from './evaluate'
import { KernelFetchError } from './fetch'
import { OfficeKernelInstance, type OfficeKernelExports, type OfficeKernelRequest } from './instance'
import type { KernelModuleFactory } from './module'

let factory: KernelModuleFactory | undefined
let loading: Promise<void> | undefined

/** Loads the formats kernel once for the page. After a failure the next call tries again. */
export function loadFormatsKernel(): Promise<void> {
  loading ??= load().catch((error: unknown) => {
    loading = undefined
    throw error
  })
  return loading
}

async function load(): Promise<void> {
  try {
    factory = await evaluateKernelModule(await loadKernelBesideScript('formats-kernel'))
  } catch (error) {
    if (!(error instanceof KernelFetchError)) throw error
    throw new Error(`The formats kernel could not load (${error.status}).`, { cause: error })
  }
}

/** A colour that the kernel can't convert by itself. */
export interface FormatsColorRequest {
  /** From 0 to 1. */
  readonly components: readonly number[]
  readonly type: string
  readonly bitsPerComponent: number
  /** Document path of the ICC profile, where the colour space names one. */
  readonly profilePath?: string
}

/** Gives red, green and blue from 0 to 255. */
export type FormatsColorProvider = (request: FormatsColorRequest) => readonly number[]

export interface FormatsConfiguration {
  /** Limits and modes of the format. */
  readonly [member: string]: unknown
}

const longestColorError = 4096

/** One document of the formats kernel, which must be loaded. Whoever makes it closes it. */
export class FormatsKernelDocument {
  private kernel: OfficeKernelInstance | undefined
  private colorProvider: FormatsColorProvider | undefined
  private isConverting = false

  constructor(
    format: 'text' | 'pdf' | 'ofd' | 'epub',
    encoding = 'utf-8',
    configuration: FormatsConfiguration = {},
    create: KernelModuleFactory | undefined = factory,
  ) {
    if (!create) throw new Error('Call loadFormatsKernel() before constructing a format document.')
    let exports: OfficeKernelExports | undefined
    const color = (offset: number, length: number, slot: number) => this.convertColor(exports!, offset, length, slot)
    this.kernel = OfficeKernelInstance.from(
      (imports) => {
        exports = create(imports) as OfficeKernelExports
        if (exports.office_abi_version() !== 1) throw new Error('Unsupported Vornhall formats ABI.')
        return exports
      },
      { vornhall_ofd_host_v1: { color } },
    )
    this.request({ ...configuration, op: 'configure', format, encoding })
  }

  /** Usually set for the time of one rendering only. */
  setColorProvider(provider?: FormatsColorProvider): void {
    this.colorProvider = provider
  }

  request<Answer = unknown>(request: OfficeKernelRequest): Answer {
    return this.call((kernel) => kernel.request<Answer>(request))
  }

  open<Answer = unknown>(bytes: Uint8Array): Answer {
    return this.call((kernel) => kernel.open<Answer>(bytes))
  }

  save(): Uint8Array<ArrayBuffer> {
    return this.call((kernel) => kernel.save())
  }

  setPart<Answer = unknown>(path: string, bytes: Uint8Array, render = false): Answer {
    return this.upload({ op: 'preparePart', path, render }, bytes, 'Unsupported OFD binary upload extension.')
  }

  /** Such as a font for rendering. */
  setRenderAsset(key: string, bytes: Uint8Array): void {
    this.upload({ op: 'prepareAsset', key }, bytes, 'Unsupported OFD asset upload extension.')
  }

  setPdfImage(bytes: Uint8Array): void {
    this.upload({ op: 'preparePdfImage' }, bytes, 'Unsupported PDF image upload extension.')
  }

  close(): void {
    if (this.isConverting) throw new Error('OFD color providers cannot close their rendering document.')
    this.kernel?.close()
    this.kernel = this.colorProvider = undefined
  }

  private upload<Answer>(prepare: OfficeKernelRequest, bytes: Uint8Array, refusal: string): Answer {
    if (this.request<{ extensionVersion?: number }>(prepare).extensionVersion !== 1) throw new Error(refusal)
    return this.call((kernel) => kernel.upload<Answer>('vornhall_formats_upload', bytes))
  }

  private call<Answer>(work: (kernel: OfficeKernelInstance) => Answer): Answer {
    if (this.isConverting) throw new Error('OFD color providers cannot re-enter their rendering document.')
    if (!this.kernel) throw new Error('The document kernel is closed.')
    try {
      return work(this.kernel)
    } catch (error) {
      throw error instanceof OfficeKernelError ? documentError(error) : error
    }
  }

  /** Called by the kernel while it renders. The reply belongs to the kernel, which frees it. */
  private convertColor(kernel: OfficeKernelExports, offset: number, length: number, slot: number): number {
    let reply: unknown
    let status = 0
    this.isConverting = true
    try {
      if (!this.colorProvider) throw new Error('No OFD color provider is configured.')
      const request = new TextDecoder().decode(new Uint8Array(kernel.memory.buffer, offset, length).slice())
      const color = this.colorProvider(JSON.parse(request) as FormatsColorRequest)
      if (color.length !== 3 || !color.every((value) => value >= 0 && value <= 255)) {
        throw new Error('Invalid colorConverter RGB result.')
      }
      reply = color
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error)
      reply = { error: message.slice(0, longestColorError) || 'OFD color provider failed.' }
      status = 1
    } finally {
      this.isConverting = false
    }
    const bytes = new TextEncoder().encode(JSON.stringify(reply))
    const address = kernel.office_alloc(bytes.length)
    new Uint8Array(kernel.memory.buffer, address, bytes.length).set(bytes)
    const view = new DataView(kernel.memory.buffer as ArrayBuffer)
    view.setUint32(slot, address, true)
    view.setUint32(slot + 4, bytes.length, true)
    return status
  }
}

/** Callers tell bad input from exceeded limits by the type of the error. */
function documentError({ code, message, details, cause }: OfficeKernelError): Error {
  const type = /^(InvalidEncoding|BinaryData)$/.test(code)
    ? TypeError
    : /^(LimitExceeded|InvalidRange)$/.test(code)
      ? RangeError
      : Error
  return Object.assign(new type(message, { cause }), { code, ...(details && { details }) })
}

let searches: FormatsKernelDocument | undefined

export interface FormatsTextMatch {
  readonly from: number
  readonly to: number
}

/** Where the words stand in a text. The same call always gives the same matches. */
export function searchFormatsText(text: string, query: string, limit = 500): readonly FormatsTextMatch[] {
  searches ??= new FormatsKernelDocument('text')
  return searches.request({ op: 'search', text, query, limit })
}
