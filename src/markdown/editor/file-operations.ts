/*
 * Makes files of a Markdown text and hands them over. An operation first takes a snapshot from
 * `source()`, then makes its file from that, so later edits don't get into it. Saving and
 * downloading pass through one shared queue for the delivery, and report the snapshot as saved
 * once a Markdown file was kept. Exporting just returns the file: it neither waits in the queue
 * nor marks anything as saved.
 */
import { throwIfEditorTaskAborted } from '@/core/artifacts'
import type { FileDeliveryIntent } from '@/core/host'
import { fetchedAhead } from '@/ui/base'
import type { ExportOptions, useFileDelivery } from '@/ui/document'
import { markdownMimeType } from '../artifact-plugin'
import type { MarkdownExportSettings } from '../word/export'

const loadExport = fetchedAhead(() => import('../word/export'))

export const markdownExportFormats = ['md', 'docx', 'pdf'] as const

/** What the operations need of the editor at the moment in which they begin. */
export interface MarkdownFileSource {
  readonly fileName: string
  /** Rises with every edit. */
  readonly generation: number
  /**
   * Called without its object, so it can't rely on `this`.
   */
  bytes(): Uint8Array
  /** The text itself, for other formats. */
  readonly content: string
  readonly settings: Omit<MarkdownExportSettings, 'fileName' | keyof ExportOptions>
}

export interface MarkdownFilePorts {
  source(): MarkdownFileSource
  giveAway: ReturnType<typeof useFileDelivery>
  /** This state of the text is in a file. */
  markSaved(saved: Pick<MarkdownFileSource, 'generation' | 'content'>): void
}

export interface SaveFileOptions {
  readonly signal?: AbortSignal
  /**
   * Answering `false` means that the file wasn't kept; any other answer, or no function at all,
   * counts as saved.
   */
  readonly deliver?: (file: Blob) => unknown
}

export interface DownloadFileOptions extends ExportOptions {
  readonly intent?: FileDeliveryIntent
}

/**
 * The document as files. They leave one after another, each with the text as it was when asked. Saving doesn't wait for
 * another file that takes long to make.
 */
export function createMarkdownFileOperations({ source, giveAway, markSaved }: MarkdownFilePorts) {
  let queue: Promise<unknown> = Promise.resolve()
  const inTurn = <T>(work: () => Promise<T>): Promise<T> => {
    const run = queue.then(work)
    // The queue goes on after a failure, while the caller still gets the error through `run`.
    queue = run.catch(() => {})
    return run
  }
  const makeMarkdown = ({ bytes }: MarkdownFileSource) => new Blob([bytes() as BlobPart], { type: markdownMimeType })
  const makeFile = async (snapshot: MarkdownFileSource, format: string, options: ExportOptions) => {
    if (format === 'md') return makeMarkdown(snapshot)
    // Checked before the import, so an unknown format fails without loading the exporter.
    if (format !== 'docx' && format !== 'pdf') throw new TypeError(`Unsupported Markdown export format: ${format}`)
    const { exportMarkdownDocument } = await loadExport()
    const { fileName, content, settings } = snapshot
    // Later entries win: the options over the settings, and the file name of the snapshot over
    // both.
    return exportMarkdownDocument(content, format, { ...settings, ...options, fileName })
  }
  return {
    async exportFile(format = 'md', { signal, onPage }: ExportOptions = {}): Promise<Blob> {
      throwIfEditorTaskAborted(signal)
      return makeFile(source(), normalizeFormat(format), { ...(signal && { signal }), ...(onPage && { onPage }) })
    },
    async saveFile({ signal, deliver }: SaveFileOptions = {}): Promise<Blob> {
      const snapshot = source()
      const file = makeMarkdown(snapshot)
      return inTurn(async () => {
        throwIfEditorTaskAborted(signal)
        const isKept = (await deliver?.(file)) !== false
        // Asked again after the delivery: a save that was aborted meanwhile must not mark the text
        // as saved.
        throwIfEditorTaskAborted(signal)
        if (isKept) markSaved(snapshot)
        return file
      })
    },
    async downloadFile(
      format = 'md',
      name?: string,
      { intent = 'export', ...options }: DownloadFileOptions = {},
    ): Promise<Blob> {
      const snapshot = source()
      const target = normalizeFormat(format)
      throwIfEditorTaskAborted(options.signal)
      // The download joins the queue when its file is ready, so a save asked for later may leave
      // first.
      const blob = await makeFile(snapshot, target, options)
      return inTurn(async () => {
        throwIfEditorTaskAborted(options.signal)
        const fileName = markdownDownloadName(name || snapshot.fileName || 'Document.md', target)
        // Compares when it is called, so an edit made in the meantime turns it false. For docx and
        // pdf it is false from the start.
        const isCurrent = () => target === 'md' && source().generation === snapshot.generation
        const { isKept } = await giveAway({ blob, fileName, intent, isCurrent })
        if (target === 'md' && isKept) markSaved(snapshot)
        return blob
      })
    },
  }
}

function normalizeFormat(format: string): string {
  const name = format.trim().toLowerCase()
  return name === 'markdown' ? 'md' : name
}

export function markdownDownloadName(name: string, format = 'md'): string {
  if (format === 'md' && /\.(?:md|markdown)$/i.test(name)) return name
  // Replaces a known ending and keeps others: "a.docx" becomes "a.pdf" for pdf, but "a.txt"
  // becomes "a.txt.md" for md.
  return `${name.replace(/\.(?:md|markdown|docx|pdf)$/i, '')}.${format}`
}
