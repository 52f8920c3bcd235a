import { canOpenBeside, requestFileDelivery } from '@/core/host'
import type { RecoveryControllerOptions } from '@/core/recovery'
import { createPersistenceWorkspace, type PersistenceWorkspace } from '@/ui/versions'
import type { ImageSource } from '../source/load-image'
import type { ImageSourceController } from '../source/use-image-source'
import type { ImageSnapshot } from './use-edit-history'

interface RecoveryOptions {
  readonly picture: ImageSourceController
  readonly source: () => ImageSource | undefined
  readonly fileName: () => string
  readonly isEnabled: () => boolean
  /** The workspace's; the browser's own without it. */
  readonly store: () => RecoveryControllerOptions['store'] | undefined
  readonly revision: () => number
  readonly isDirty: () => boolean
  readonly current: () => ImageSnapshot
  /** Shows a picture as unsaved work, with what was done to it. */
  readonly restore: (picture: File, snapshot: ImageSnapshot) => Promise<void>
  readonly onError: (error: Error) => void
}

const LINE_END = 10

/** What was done to a picture, and the picture itself. */
async function readKept(file: Blob) {
  const bytes = new Uint8Array(await file.arrayBuffer())
  const end = bytes.indexOf(LINE_END)
  const { image, texts, name, type } = JSON.parse(new TextDecoder().decode(bytes.subarray(0, end))) as {
    readonly image: ImageSnapshot['image']
    readonly texts: readonly (readonly [string, string])[]
    readonly name: string
    readonly type: string
  }
  return { picture: new File([bytes.subarray(end + 1)], name, { type }), snapshot: { image, texts: new Map(texts) } }
}

/**
 * Keeps what was done to a picture in this browser, for the next time after a crash: a line that describes it, and the
 * picture itself, so that nothing is drawn or compressed for it.
 */
export function useImageRecovery(options: RecoveryOptions): PersistenceWorkspace {
  const { picture } = options
  return createPersistenceWorkspace({
    artifact: {
      format: 'image',
      get documentId() {
        return options.fileName()
      },
      get revision() {
        return options.revision()
      },
      get dirty() {
        return options.isDirty()
      },
      exportSnapshot() {
        const { image, texts } = options.current()
        const blob = (picture.isVector.value ? picture.originalBlob : picture.shownBlob).value!
        const line = JSON.stringify({ image, texts: [...texts], name: picture.name.value, type: blob.type })
        return new Blob([`${line}\n`, blob])
      },
      async openSnapshot(file) {
        const { picture: kept, snapshot } = await readKept(file)
        await options.restore(kept, snapshot)
      },
    },
    versionAdapter: () => undefined,
    recoveryStore: options.store,
    recoveryEnabled: options.isEnabled,
    fileName: options.fileName,
    source: options.source,
    onError: options.onError,
    canOpenBeside,
    async onOpenCopy(file) {
      const { picture: kept } = await readKept(file)
      await requestFileDelivery({ blob: kept, fileName: options.fileName(), intent: 'open' })
    },
  })
}
