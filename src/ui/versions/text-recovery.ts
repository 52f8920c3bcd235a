import { workInSlices } from '@/core/artifacts'
import { canOpenBeside, requestFileDelivery } from '@/core/host'
import type { RecoveryControllerOptions } from '@/core/recovery'
import { createPersistenceWorkspace, type PersistenceWorkspace, type RecoveryUse } from './persistence-workspace'

export interface TextRecoveryOptions {
  readonly format: string
  readonly fileName: () => string
  /** What the text was opened from. */
  readonly source: () => unknown
  readonly use: () => RecoveryUse
  /** The workspace's; the browser's own without it. */
  readonly store: () => RecoveryControllerOptions['store'] | undefined
  readonly revision: () => number
  readonly isDirty: () => boolean
  /** The present text, in pieces that are written one by one: whoever types in a long one isn't held up. */
  readonly pieces: () => Iterable<string>
  /** In which the file is read, where people can choose that. */
  readonly encoding?: () => string
  /** Puts the text in place of the present one, as a change that can be undone. It was written in a file of that encoding. */
  readonly replace: (text: string, encoding: string | undefined) => void
  readonly onError: (error: Error) => void
}

/** Kept text is always Unicode; its type says what its file is. */
const FILE_ENCODING = /;\s*file-encoding=([\w-]+)/

/** Keeps the unsaved work of an editor whose document is plain text, and offers it when the document is opened again. */
export function useTextRecovery(options: TextRecoveryOptions): PersistenceWorkspace {
  return createPersistenceWorkspace({
    artifact: {
      format: options.format,
      get documentId() {
        return options.fileName()
      },
      get revision() {
        return options.revision()
      },
      get dirty() {
        return options.isDirty()
      },
      async exportSnapshot({ signal } = {}) {
        const encoding = options.encoding?.()
        const pieces = options.pieces()[Symbol.iterator]()
        const written: Blob[] = []
        await workInSlices(() => {
          const { value } = pieces.next()
          if (value !== undefined) written.push(new Blob([value]))
          return value !== undefined
        }, signal)
        return new Blob(written, { type: `text/plain${encoding ? `;file-encoding=${encoding}` : ''}` })
      },
      openSnapshot: async (file) => options.replace(await file.text(), FILE_ENCODING.exec(file.type)?.[1]),
    },
    versionAdapter: () => undefined,
    recoveryStore: options.store,
    recoveryEnabled: options.use,
    fileName: options.fileName,
    source: options.source,
    onError: options.onError,
    canOpenBeside,
    onOpenCopy: (blob) => requestFileDelivery({ blob, fileName: options.fileName(), intent: 'open' }),
  })
}
