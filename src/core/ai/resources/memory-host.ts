import { AiError } from '../answers/error'
import { randomId } from './random-id'
import type { AiPersistedResourceMetadata, AiResourceHost, AiResourceOptions } from './resource-host'
import { createResourceResolver } from './resource-resolver'
import type { AiPersistenceRequest } from '../saving'
import { aiTransferPayloadSize, type AiContentTransferStore, type TransferRecord } from '../transfer'

const transferLifetime = 30 * 60_000
const maxTransferBytes = 256 * 2 ** 20

export interface MemoryAiHostOptions {
  /**
   * Stores a document where it outlives the page; a failure tells why it couldn't. Without it `document.save` isn't
   * offered, because memory alone would be no saving.
   */
  readonly saveDocument?: (artifactId: string, request: AiPersistenceRequest) => Promise<unknown>
  readonly now?: () => number
}

/** What the workspace hands to an editor for its AI commands. */
export interface AiHostServices {
  readonly aiResourceOptions: AiResourceOptions
  readonly aiContentTransfer: AiContentTransferStore
}

const KEPT = 'Kept as a draft on this device. The file itself is written when the person saves the document.'

/**
 * The host's side of the AI interface for a page without a native host. Everything is kept in memory; temporary files
 * are object URLs, which scripts of the page's own origin can read.
 */
export function createMemoryAiHost({ saveDocument, now = Date.now }: MemoryAiHostOptions = {}): {
  servicesFor(artifactId: string): AiHostServices
} {
  const { resourceHost, resolveResource } = createResourceHost(now)
  const aiContentTransfer = createTransferStore(now)
  return {
    servicesFor: (artifactId) => ({
      aiResourceOptions: {
        resourceHost,
        resolveResource,
        ...(saveDocument && {
          persist: async (request: AiPersistenceRequest) => {
            await saveDocument(artifactId, request)
            return { persisted: true, reason: KEPT }
          },
        }),
      },
      aiContentTransfer,
    }),
  }
}

function createResourceHost(now: () => number) {
  const kept = new Map<string, { readonly record: AiPersistedResourceMetadata; readonly blob: Blob }>()
  const purge = () => {
    for (const [handle, { record }] of kept) if (Date.parse(record.expiresAt) <= now()) kept.delete(handle)
  }
  const resolveResource = createResourceResolver((handle) => {
    purge()
    return kept.get(handle)
  })
  const resourceHost: AiResourceHost = {
    async persist(handle, blob, record) {
      purge()
      kept.set(handle, { record, blob })
    },
    restore: async (handle) => kept.get(handle),
    releasePersisted: (handle) => kept.delete(handle),
    materialize: async (blob) => ({ path: URL.createObjectURL(blob) }),
    releaseMaterialized: (path) => URL.revokeObjectURL(path),
    ...(typeof ClipboardItem === 'function' && {
      copyToClipboard: (blob) => navigator.clipboard.write([new ClipboardItem({ [blob.type]: blob })]),
    }),
  }
  return { resourceHost, resolveResource }
}

/** Oldest content goes first when it expires or when there is too much of it. */
function createTransferStore(now: () => number): AiContentTransferStore {
  const kept = new Map<string, { readonly record: TransferRecord; readonly size: number; readonly expiresAt: number }>()
  const purge = () => {
    let total = 0
    for (const { size } of kept.values()) total += size
    for (const [handle, { size, expiresAt }] of kept) {
      if (expiresAt > now() && total <= maxTransferBytes) return
      kept.delete(handle)
      total -= size
    }
  }
  return {
    async put(record) {
      const handle = `transfer-${randomId()}`
      const expiresAt = now() + transferLifetime
      kept.set(handle, { record, size: aiTransferPayloadSize(record.payload), expiresAt })
      purge()
      return { handle, expiresAt: new Date(expiresAt).toISOString() }
    },
    async resolve({ handle }) {
      purge()
      const entry = kept.get(handle)
      if (entry) return entry.record.payload
      throw new AiError('ResourceNotFound', 'The transfer handle is unknown or has expired. Capture the content again.')
    },
  }
}
