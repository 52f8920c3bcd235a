import { throwIfEditorTaskAborted } from '@/core/artifacts'
import { requestFileDelivery, type FileDeliveryIntent } from '@/core/host'
import { markdownMimeType } from '../artifact-plugin'

export const markdownExportFormats = ['md'] as const

/** What the operations need of the editor at the moment in which they begin. */
export interface MarkdownFileSource {
  readonly fileName: string
  /** Rises with every edit. */
  readonly generation: number
  bytes(): Uint8Array
}

export interface MarkdownFilePorts {
  source(): MarkdownFileSource
  /** Everything up to this generation is in a file. */
  markSaved(generation: number): void
}

export interface SaveFileOptions {
  readonly signal?: AbortSignal
  readonly deliver?: (file: Blob) => unknown
}

export interface DownloadFileOptions {
  readonly signal?: AbortSignal
  readonly intent?: FileDeliveryIntent
}

/** The document as files. Saving and downloads run one after another; each works on the text as it was when asked. */
export function createMarkdownFileOperations({ source, markSaved }: MarkdownFilePorts) {
  let queue: Promise<unknown> = Promise.resolve()
  const inTurn = <T>(work: () => Promise<T>): Promise<T> => {
    const run = queue.then(work)
    queue = run.catch(() => {})
    return run
  }
  const makeFile = ({ bytes }: MarkdownFileSource, format: string) => {
    if (format !== 'md') throw new TypeError(`Unsupported Markdown export format: ${format}`)
    return new Blob([bytes() as BlobPart], { type: markdownMimeType })
  }
  return {
    async exportFile(format = 'md', { signal }: { readonly signal?: AbortSignal } = {}): Promise<Blob> {
      throwIfEditorTaskAborted(signal)
      return makeFile(source(), normalizeFormat(format))
    },
    async saveFile({ signal, deliver }: SaveFileOptions = {}): Promise<Blob> {
      const snapshot = source()
      const file = makeFile(snapshot, 'md')
      return inTurn(async () => {
        throwIfEditorTaskAborted(signal)
        await deliver?.(file)
        throwIfEditorTaskAborted(signal)
        markSaved(snapshot.generation)
        return file
      })
    },
    async downloadFile(
      format = 'md',
      name?: string,
      { signal, intent = 'export' }: DownloadFileOptions = {},
    ): Promise<Blob> {
      const snapshot = source()
      const blob = makeFile(snapshot, normalizeFormat(format))
      return inTurn(async () => {
        throwIfEditorTaskAborted(signal)
        const fileName = markdownDownloadName(name || snapshot.fileName || 'Document.md')
        await requestFileDelivery({ blob, fileName, intent })
        markSaved(snapshot.generation)
        return blob
      })
    },
  }
}

function normalizeFormat(format: string): string {
  const name = format.trim().toLowerCase()
  return name === 'markdown' ? 'md' : name
}

export function markdownDownloadName(name: string): string {
  return /\.(?:md|markdown)$/i.test(name) ? name : `${name.replace(/\.(?:docx|pdf)$/i, '')}.md`
}
