import { throwIfEditorTaskAborted } from '@/core/artifacts'
import { FormatsKernelDocument, loadFormatsKernel } from '@/core/kernels'
import { decodeXmlBytes } from '@/ooxml'
import { parseSafeXml } from './markup'
import { checkedLimits, loadOfdSource, type OfdLimits, type OfdSource } from './source'

export interface OfdOpenOptions extends OfdLimits {
  readonly signal?: AbortSignal
}

/** The parts of a document's package, read when they are asked for. Whoever opens it closes it. */
export class OfdArchive {
  readonly paths: ReadonlySet<string>
  /** Parts that take the place of others while pages are drawn. */
  readonly renderOverrides = new Map<string, Uint8Array>()
  private readonly read = new Map<string, Uint8Array>()

  private constructor(readonly kernel: FormatsKernelDocument) {
    this.paths = new Set(kernel.request<{ paths: string[] }>({ op: 'state' }).paths)
  }

  static async open(source: OfdSource, options: OfdOpenOptions = {}): Promise<OfdArchive> {
    const limits = checkedLimits(options)
    const bytes = await loadOfdSource(source, options)
    await loadFormatsKernel()
    throwIfEditorTaskAborted(options.signal)
    const kernel = new FormatsKernelDocument('ofd', 'utf-8', { ...limits })
    try {
      kernel.open(bytes)
      throwIfEditorTaskAborted(options.signal)
      return new OfdArchive(kernel)
    } catch (error) {
      kernel.close()
      throw error
    }
  }

  /** A view of the package as it is now. */
  static fromKernel(kernel: FormatsKernelDocument): OfdArchive {
    return new OfdArchive(kernel)
  }

  has(path: string): boolean {
    return this.renderOverrides.has(path) || this.paths.has(path)
  }

  /** Nothing for a part that isn't there. */
  bytes(path: string): Uint8Array | undefined {
    const known = this.renderOverrides.get(path) ?? this.read.get(path)
    if (known || !this.paths.has(path)) return known
    this.kernel.request({ op: 'part', path })
    const bytes = this.kernel.save()
    this.read.set(path, bytes)
    return bytes
  }

  text(path: string): string {
    const bytes = this.bytes(path)
    if (!bytes) throw new Error(`Missing document part: ${path}`)
    return decodeXmlBytes(bytes)
  }

  xml(path: string): Element {
    return parseSafeXml(this.text(path))
  }

  close(): void {
    this.kernel.close()
  }
}
