import { canOpenBeside, requestFileDelivery } from '@/core/host'
import { createPersistenceWorkspace, type PersistenceWorkspace, type RecoveryUse } from './persistence-workspace'

export interface TextRecoveryOptions {
  readonly format: string
  readonly fileName: () => string
  /** What the text was opened from. */
  readonly source: () => unknown
  readonly use: () => RecoveryUse
  readonly revision: () => number
  readonly isDirty: () => boolean
  readonly text: () => string
  /** Puts the text in place of the present one, as a change that can be undone. */
  readonly replace: (text: string) => void
  readonly onError: (error: Error) => void
}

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
      exportSnapshot: async () => new Blob([options.text()], { type: 'text/plain' }),
      openSnapshot: async (file) => options.replace(await file.text()),
    },
    versionAdapter: () => undefined,
    recoveryStore: () => undefined,
    recoveryEnabled: options.use,
    fileName: options.fileName,
    source: options.source,
    onError: options.onError,
    canOpenBeside,
    onOpenCopy: (blob) => requestFileDelivery({ blob, fileName: options.fileName(), intent: 'open' }),
  })
}
