/*
 * Inserted documents travel between participants as JSON files that commands name by content
 * address. One function writes such a file; on the receiving side prepare fetches and checks the
 * files, and hydrate then puts the documents into the intents without waiting. Those two share one
 * map, so prepare must have finished for the same intents before hydrate runs. A memory budget
 * limits both writing and reading.
 */
import { collaborationAssetId } from '@/core/kernels'
import {
  assertMemoryBudget,
  estimateJsonReplayMemory,
  jsonStringByteEstimate,
  type WordDocument,
  WordEditorError,
} from '@/word/model'
import type { MediaAssetSource } from '../media/media-library'
import type { TransactionIntent } from '../model'

const FORMAT = 'quarnel-document-insertion'
/** What one inserted document may take while it is read. */
const USUAL_BUDGET = 512 * 2 ** 20
const VALUE_BYTES = 256

/** A document as participants send it to one another when somebody inserts it. */
export function buildDocumentInsertionUpload(document: WordDocument, budget = USUAL_BUDGET): Blob {
  const operation = 'Document insertion upload'
  let estimate = 0
  // The replacer changes nothing and only counts. It runs for each value as the JSON is being
  // built, so an oversized document is stopped on the way. A number counts 256 + 256, plus eight
  // times the estimate of its key.
  const json = JSON.stringify({ format: FORMAT, version: 1, document }, (key, value: unknown) => {
    estimate += VALUE_BYTES + 8 * jsonStringByteEstimate(key)
    estimate += typeof value === 'string' ? 8 * jsonStringByteEstimate(value) : VALUE_BYTES
    assertMemoryBudget(estimate, budget, operation)
    return value
  })
  const upload = new Blob([json], { type: 'application/json' })
  assertMemoryBudget(upload.size, budget, operation)
  return upload
}

function readUpload(bytes: Uint8Array): WordDocument {
  const record = JSON.parse(new TextDecoder().decode(bytes)) as {
    readonly format?: unknown
    readonly version?: unknown
    readonly document?: WordDocument
  }
  if (record.format === FORMAT && record.version === 1 && Array.isArray(record.document?.blocks)) return record.document
  throw new WordEditorError('InvalidArgument', 'The insertion file is of another kind.')
}

/** The content address of the document that an intent inserts by reference. */
function payloadReference({ command }: TransactionIntent): string | undefined {
  if (command.type !== 'document.insert' || command.documentAssetId === undefined) return undefined
  if (command.document) throw new WordEditorError('InvalidArgument', 'Select document or documentAssetId, not both.')
  const entry = command.mediaAssets?.find(({ id }) => id === command.documentAssetId)
  if (typeof entry?.assetRef === 'string' && entry.mimeType === 'application/json') return entry.assetRef
  throw new WordEditorError('InvalidArgument', 'Document insertion requires a valid payload reference.')
}

/** Inserted documents on their way: fetched before the transaction that names them runs, and used by it once. */
export class InsertionPayloads {
  private documents = new Map<string, WordDocument>()

  async prepare(
    intents: readonly TransactionIntent[],
    source: MediaAssetSource | undefined,
    budget = USUAL_BUDGET,
  ): Promise<void> {
    const prepared = new Map<string, WordDocument>()
    let used = 0
    for (const reference of new Set(intents.flatMap((intent) => payloadReference(intent) ?? []))) {
      if (!source) throw unavailable(reference)
      // A file may take an eighth of what is left: 64 MiB of an unused 512 MiB, but 32 MiB once
      // 256 MiB are used.
      const blob = await source.resolve(reference, { maxBytes: Math.floor((budget - used) / 8) })
      const bytes = new Uint8Array(await blob.arrayBuffer())
      // The address derives from the bytes, so comparing them first keeps a file other than the
      // named one from being parsed.
      if ((await collaborationAssetId(bytes)) !== reference) {
        throw new WordEditorError('InvalidArgument', 'Document payload hash mismatch.')
      }
      used = estimateJsonReplayMemory(bytes, used, budget)
      prepared.set(reference, readUpload(bytes))
    }
    // Set only once all files have passed. A failure leaves the earlier map as it was; success
    // replaces it whole, along with documents not used yet.
    this.documents = prepared
  }

  /** The intents with the documents themselves. */
  hydrate(intents: readonly TransactionIntent[]): readonly TransactionIntent[] {
    const used = new Set<string>()
    const hydrated = intents.map((intent) => {
      const reference = payloadReference(intent)
      if (reference === undefined || intent.command.type !== 'document.insert') return intent
      const document = this.documents.get(reference)
      if (!document) throw unavailable(reference)
      used.add(reference)
      // documentAssetId has to go, since payloadReference refuses a command that has both it and a
      // document. Its media entry goes too; other media stay.
      const { documentAssetId, mediaAssets = [], ...command } = intent.command
      const media = mediaAssets.filter(({ id }) => id !== documentAssetId)
      return { ...intent, command: { ...command, document, ...(media.length > 0 && { mediaAssets: media }) } }
    })
    // Deleting waits until all intents are done, so that two of them may name the same document,
    // and a missing one throws before anything is removed.
    for (const reference of used) this.documents.delete(reference)
    return used.size > 0 ? hydrated : intents
  }
}

const unavailable = (assetRef: string) =>
  new WordEditorError('AssetUnavailable', 'Resolve the insertion file before applying the transaction.', { assetRef })
