import { readMarkdownStructure, type MarkdownParserOptions, type MarkdownStructure } from '../model'
import type { StructureAnswer, StructureRequest } from './structure-worker'

/** Up to here reading takes a few milliseconds, less than a worker's answer. */
const maxReadAtOnce = 16_000

/**
 * Reads the structure of texts, long ones beside the interface thread: what can be shown of them comes before the rest.
 * Of several requests the latest is answered.
 */
export class StructureReader {
  private worker: Worker | undefined
  private latest = 0
  private stopWaiting: (() => void) | undefined

  /** Resolves with the last answer, or early when a newer text is asked about. */
  async read(
    source: string,
    options: MarkdownParserOptions,
    show: (structure: MarkdownStructure) => void,
  ): Promise<void> {
    const id = ++this.latest
    this.stopWaiting?.()
    if (source.length <= maxReadAtOnce) return show(readMarkdownStructure(source, options))
    const { allowHtml, breaks, linkify, typographer, attrs, cjkFriendly, math } = options
    const settings = { allowHtml, breaks, linkify, typographer, attrs, cjkFriendly, math }
    const worker = (this.worker ??= new Worker(new URL('./structure-worker.ts', import.meta.url), { type: 'module' }))
    const hasStarted = await new Promise<boolean>((resolve) => {
      this.stopWaiting = () => resolve(true)
      worker.onmessage = ({ data }: MessageEvent<StructureAnswer>) => {
        if (data.id !== id) return
        show(data.structure)
        if (data.isWhole) resolve(true)
      }
      worker.onerror = (event) => {
        event.preventDefault()
        worker.terminate()
        if (this.worker === worker) this.worker = undefined
        resolve(false)
      }
      worker.postMessage({ id, source, options: settings } satisfies StructureRequest)
    })
    // Without a connection its script may be missing. The next text starts another one.
    if (!hasStarted && id === this.latest) show(readMarkdownStructure(source, options))
  }

  dispose(): void {
    this.stopWaiting?.()
    this.worker?.terminate()
  }
}
