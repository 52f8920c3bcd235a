import { readMarkdownStructure, type MarkdownParserOptions, type MarkdownStructure } from '../model'

/** Up to here reading takes a few milliseconds, less than a worker's answer. */
const maxReadAtOnce = 16_000

/** Reads the structure of texts, long ones beside the interface thread. Of several requests the latest is answered. */
export class StructureReader {
  #worker: Worker | undefined
  #latest = 0

  /** Nothing when a newer text was asked about meanwhile. */
  async read(source: string, options: MarkdownParserOptions): Promise<MarkdownStructure | undefined> {
    const id = ++this.#latest
    if (source.length <= maxReadAtOnce) return readMarkdownStructure(source, options)
    const { allowHtml, breaks, linkify, typographer, attrs, cjkFriendly, math } = options
    const settings = { allowHtml, breaks, linkify, typographer, attrs, cjkFriendly, math }
    const worker = (this.#worker ??= new Worker(new URL('./structure-worker.ts', import.meta.url), { type: 'module' }))
    return new Promise((resolve, reject) => {
      const finish = (settle: () => void) => {
        worker.removeEventListener('message', answer)
        worker.removeEventListener('error', fail)
        settle()
      }
      const answer = ({ data }: MessageEvent<{ readonly id: number; readonly structure: MarkdownStructure }>) => {
        if (data.id === id) finish(() => resolve(id === this.#latest ? data.structure : undefined))
      }
      const fail = ({ message }: ErrorEvent) => finish(() => reject(new Error(message)))
      worker.addEventListener('message', answer)
      worker.addEventListener('error', fail)
      worker.postMessage({ id, source, options: settings })
    })
  }

  dispose(): void {
    this.#worker?.terminate()
  }
}
