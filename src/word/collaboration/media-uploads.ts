/*
 * Moves bulky content out of a transaction's commands, so that they name stored assets instead of
 * carrying bytes. One path sends inline media through the host's upload function and remembers the
 * results in a cache that the caller owns. Another serializes each document to be inserted,
 * uploads it under its content hash and adds it to the command as one more media entry. A third
 * keeps media inside, but as plain number lists. All three rebuild commands through one helper
 * that leaves untouched intents as the same objects.
 */
import type { AssetPort } from '@/core/collaboration'
import { collaborationAssetId, isCollaborationAssetId } from '@/core/kernels'
import { type DocxCommand, WordEditorError } from '@/word/model'
import { buildDocumentInsertionUpload, type RemoteTransaction } from '@/word/session'

type Upload = AssetPort['upload']

/**
 * An entry without `assetRef` counts as inline and has to bring `data`, unless its id is cached
 * already.
 */
interface MediaEntry {
  readonly id: string
  readonly mimeType: string
  readonly fileName: string
  readonly data?: ArrayLike<number>
  readonly previewData?: ArrayLike<number>
  readonly previewMimeType?: string
  readonly assetRef?: string
  readonly previewAssetRef?: string
}

export interface UploadedMedia {
  readonly assetRef: string
  readonly previewAssetRef?: string
}

/** Where media were stored that this participant has sent before, by their ids in the document. */
export type UploadCache = Map<string, UploadedMedia>

const mediaOf = (command: DocxCommand): readonly MediaEntry[] =>
  (command as { readonly mediaAssets?: readonly MediaEntry[] }).mediaAssets ?? []

const invalid = (message: string) => new WordEditorError('InvalidArgument', message)

const withCommands = (
  transaction: RemoteTransaction,
  change: (command: DocxCommand) => DocxCommand,
): RemoteTransaction => ({
  ...transaction,
  intents: transaction.intents.map((intent) => {
    // Returning the same command object means "no change", so the intent keeps its identity too.
    const command = change(intent.command)
    return command === intent.command ? intent : { ...intent, command }
  }),
})

/** Content addresses that a transaction names. */
export const sharedAssetsOf = ({ intents }: Pick<RemoteTransaction, 'intents'>): readonly string[] =>
  intents.flatMap(({ command }) =>
    mediaOf(command).flatMap(({ assetRef, previewAssetRef }) =>
      [assetRef, previewAssetRef].filter((id) => id !== undefined),
    ),
  )

/** The transaction with its media inside, as lists of numbers: it may travel as JSON. */
export const withWrittenMedia = (transaction: RemoteTransaction): RemoteTransaction =>
  withCommands(transaction, (command) => {
    const entries = mediaOf(command)
    if (entries.length === 0) return command
    // A typed array would become an object with index keys in JSON, so the bytes are copied into
    // ordinary arrays. Absent fields are left out rather than set to undefined.
    const mediaAssets = entries.map(({ data, previewData, ...rest }) => ({
      ...rest,
      ...(data && { data: Array.from(data) }),
      ...(previewData && { previewData: Array.from(previewData) }),
    }))
    return { ...command, mediaAssets } as unknown as DocxCommand
  })

/** The transaction with its media in the asset channel instead of inside. */
export async function uploadInlineMedia(
  transaction: RemoteTransaction,
  upload: Upload,
  cache: UploadCache,
): Promise<RemoteTransaction> {
  // Keyed by id, so media used by several commands are uploaded once; of duplicates, the last
  // entry supplies the bytes.
  const inline = new Map<string, MediaEntry>()
  for (const { command } of transaction.intents) {
    for (const entry of mediaOf(command)) if (entry.assetRef === undefined) inline.set(entry.id, entry)
  }
  if (inline.size === 0) return transaction
  const store = async (data: ArrayLike<number>, type: string, fileName: string) => {
    const id = await upload(new Blob([Uint8Array.from(data)], { type }), type, fileName)
    if (!isCollaborationAssetId(id)) throw invalid(`The asset port returned a malformed asset id for ${fileName}.`)
    return id
  }
  await Promise.all(
    [...inline.values()].map(async ({ id, data, mimeType, fileName, previewData, previewMimeType }) => {
      // Comes before the check for bytes: an entry whose id is cached may lack them.
      if (cache.has(id)) return
      if (!data) throw invalid(`Media ${id} carries neither bytes nor an assetRef.`)
      const [assetRef, previewAssetRef] = await Promise.all([
        store(data, mimeType, fileName),
        previewData && previewMimeType ? store(previewData, previewMimeType, fileName) : undefined,
      ])
      // Written only when file and preview are both stored, so a failed upload leaves no half
      // entry. Other media that finish are still cached, and a retry skips them.
      cache.set(id, { assetRef, ...(previewAssetRef !== undefined && { previewAssetRef }) })
    }),
  )
  return withCommands(transaction, (command) => {
    const entries = mediaOf(command)
    if (!entries.some(({ id }) => inline.has(id))) return command
    const named = entries.map((entry) => {
      // Entries that came with an `assetRef` pass through unchanged, even beside inline ones.
      const uploaded = entry.assetRef === undefined ? cache.get(entry.id) : undefined
      if (!uploaded) return entry
      const { data: _, previewData: __, previewMimeType, ...rest } = entry
      // A preview's address and its type go together: without either, both are left out.
      const hasPreview = uploaded.previewAssetRef !== undefined && previewMimeType !== undefined
      return { ...rest, assetRef: uploaded.assetRef, ...(hasPreview && { ...uploaded, previewMimeType }) }
    })
    // The media list is set aside so that the recursive search for `src` covers only the rest of
    // the command.
    const { mediaAssets: _, ...content } = command as DocxCommand & { readonly mediaAssets?: unknown }
    return { ...withoutInlineSources(content, inline), mediaAssets: named } as unknown as DocxCommand
  })
}

/** Records name their media by `assetId`; the same bytes need not stand beside it. */
function withoutInlineSources<T>(value: T, media: ReadonlyMap<string, unknown>): T {
  if (Array.isArray(value)) return value.map((one) => withoutInlineSources(one, media) as unknown) as T
  // Typed arrays are returned as they are; `Object.entries` would turn them into plain records.
  if (typeof value !== 'object' || value === null || ArrayBuffer.isView(value)) return value
  const record = value as Readonly<Record<string, unknown>>
  // Only a `data:` source beside a known `assetId` is dropped; other sources stay.
  const isKnown = typeof record.assetId === 'string' && media.has(record.assetId)
  return Object.fromEntries(
    Object.entries(record)
      .filter(([key, one]) => !(isKnown && key === 'src' && typeof one === 'string' && one.startsWith('data:')))
      .map(([key, one]) => [key, withoutInlineSources(one, media)]),
  ) as T
}

const INSERTION_NAME = 'insertable-document.json'
const JSON_TYPE = 'application/json'

/** The transaction with the documents that it inserts in the asset channel. */
export async function prepareInsertableDocuments(
  transaction: RemoteTransaction,
  upload: Upload,
  memoryBudget?: number,
): Promise<RemoteTransaction> {
  // Keyed by the command object itself, which works because `withCommands` hands over the same
  // objects.
  const references = new Map<DocxCommand, string>()
  const stored = new Set<string>()
  for (const { command } of transaction.intents) {
    if (command.type !== 'document.insert' || !command.document) continue
    const payload = buildDocumentInsertionUpload(command.document, memoryBudget)
    const id = await collaborationAssetId(payload)
    // A document inserted twice in one transaction is uploaded once. The id that comes back must
    // equal the hash computed here, since that hash is what the command will name.
    if (!stored.has(id) && (await upload(payload, JSON_TYPE, INSERTION_NAME)) !== id) {
      throw invalid('The host returned a different document payload hash.')
    }
    stored.add(id)
    references.set(command, id)
  }
  return withCommands(transaction, (command) => {
    const assetRef = references.get(command)
    if (assetRef === undefined) return command
    const { document: _, ...rest } = command as DocxCommand<'document.insert'>
    // The id reuses the hash without its prefix: `sha256-ab12` gives `document_ab12`.
    const id = `document_${assetRef.slice('sha256-'.length)}`
    const entry = { id, assetRef, mimeType: JSON_TYPE, fileName: INSERTION_NAME }
    return { ...rest, documentAssetId: id, mediaAssets: [...mediaOf(command), entry] } as unknown as DocxCommand
  })
}
