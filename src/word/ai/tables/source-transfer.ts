/*
 * Carries a table's typed data from one document to a plan in another. Capturing checks that the
 * table is current and plain, stores a snapshot and returns a handle with the hash of the data.
 * Resolving takes the handles and hashes that a plan names, fetches the snapshots and refuses
 * those whose data has another hash. The store in between can be built here from a host's
 * `persist` and `restore`, with a size limit and an expiry time.
 */
import { type AiContentTransferStore, type AiResourceHost, sha256 } from '@/core/ai'
import { tableViewSignature } from '@/word/model'
import type { WordEditorController } from '../../session'
import { invalid, refusal } from '../errors'
import { assertHostTransferHandle } from '../host/content-capture'
import { type BindCommand, bindTable, requireTable } from './binding'
import { canonicalHash } from './dataset'
import {
  decodeTableViewMetadata,
  encodeTableViewMetadata,
  type TableSourceSnapshot,
  validateTableViewMetadata,
} from './view-metadata'
import type { ViewCommand } from './view-plan'

/**
 * Serves as the key of the custom payload, as the blob's type and as the accepted type, so storing
 * and resolving must use the same text.
 */
const SNAPSHOT_TYPE = 'application/x-quarnel-table-snapshot'
/**
 * 4 * 1,048,576 = 4,194,304 bytes.
 */
const MOST_BYTES = 4 * 2 ** 20
/**
 * 30 * 60,000 = 1,800,000 milliseconds, half an hour.
 */
const LIFETIME = 30 * 60_000

/** Keeps tables of one document for plans of another, where the host has no store for captured content. */
export function createTableSourceStorage(host: AiResourceHost | undefined): AiContentTransferStore | undefined {
  if (!host?.persist || !host.restore) return undefined
  return {
    async put({ payload }) {
      const entries = Object.entries(payload.custom ?? {})
      const isSnapshot = entries.length === 1 && entries[0]![0] === SNAPSHOT_TYPE
      // Other content is refused because it would otherwise be lost silently: only the snapshot is
      // written. An empty plainText, as captureTableSource sends it, passes.
      if (!isSnapshot || payload.binary?.length || payload.html || payload.plainText) {
        throw invalid('Table source storage accepts only a table snapshot.')
      }
      const envelope = new Blob([JSON.stringify({ version: 1, encoded: entries[0]![1] })], { type: SNAPSHOT_TYPE })
      // The size is that of the whole envelope in UTF-8, including the escapes that JSON adds to
      // the encoded text.
      if (envelope.size > MOST_BYTES) throw refusal('LimitExceeded', 'Table source exceeds 4 MiB.')
      // A UUID has 36 characters, the length that the pattern in `resolve` expects after the
      // prefix.
      const handle = `resource-${crypto.randomUUID()}`
      const expiresAt = new Date(Date.now() + LIFETIME).toISOString()
      await host.persist!(handle, envelope, {
        mimeType: SNAPSHOT_TYPE,
        extension: 'json',
        bytes: envelope.size,
        sha256: await sha256(new Uint8Array(await envelope.arrayBuffer())),
        expiresAt,
      })
      return { handle, expiresAt }
    },
    async resolve({ handle, accept }) {
      if (!/^resource-[0-9a-f-]{36}$/.test(handle) || !accept.includes(SNAPSHOT_TYPE)) {
        throw invalid('Invalid table source resource request.')
      }
      const found = await host.restore!(handle)
      // Written as a negation so that an unreadable date counts as expired: it parses to NaN, and
      // NaN is not greater than anything.
      if (!found || !(Date.parse(found.record.expiresAt) > Date.now())) {
        throw refusal('TargetNotFound', 'Table source is absent or expired in this Host scope.')
      }
      const { record, blob } = found
      // An oversized blob is not read into memory. The empty array in its place then differs from
      // the recorded length, so the check below refuses it.
      const bytes = blob.size > MOST_BYTES ? new Uint8Array() : new Uint8Array(await blob.arrayBuffer())
      const isWhole = record.mimeType === SNAPSHOT_TYPE && record.bytes === bytes.length
      if (!isWhole || record.sha256 !== (await sha256(bytes))) {
        throw invalid('Table source resource failed type, size or integrity checks.')
      }
      const envelope = JSON.parse(new TextDecoder().decode(bytes)) as { version?: unknown; encoded?: unknown }
      // `?.` is needed because the JSON text may be a mere null.
      if (envelope?.version !== 1 || typeof envelope.encoded !== 'string') {
        throw invalid('Invalid table source resource envelope.')
      }
      return { plainText: '', custom: { [SNAPSHOT_TYPE]: envelope.encoded } }
    },
  }
}

const unavailable = () => refusal('NotSupported', 'Host table source transfer is unavailable.')

/** What other documents have captured for a plan, by the names that the plan gives it. */
export async function resolveCapturedSources(
  { sources = [] }: Pick<ViewCommand, 'sources'>,
  store: AiContentTransferStore | undefined,
  context: unknown,
): Promise<ReadonlyMap<string, TableSourceSnapshot>> {
  const resolved = new Map<string, TableSourceSnapshot>()
  for (const { name, handle, datasetHash } of sources) {
    // Sources without a handle are left out of the map, so a plan that names only such sources
    // needs no store.
    if (handle === undefined) continue
    if (!store) throw unavailable()
    const payload = await store.resolve({ handle, operation: 'insert', accept: [SNAPSHOT_TYPE] }, context)
    const text = payload.custom?.[SNAPSHOT_TYPE]
    // The store is passed in and need not be the one built above, so the text is bounded here too.
    // This length counts UTF-16 units, not bytes.
    if (typeof text !== 'string' || text.length > MOST_BYTES) {
      throw invalid('Invalid or over-budget table source handle.')
    }
    let snapshot: TableSourceSnapshot
    try {
      snapshot = decodeTableViewMetadata(text) as TableSourceSnapshot
    } catch (cause) {
      throw invalid('Table source payload is not valid JSON.', { cause: String(cause) })
    }
    // The fallbacks let a snapshot that is null or lacks its dataset reach the validator as
    // undefined members, instead of failing while it is taken apart.
    const { dataset, table: baseline, headerRows } = snapshot ?? {}
    const { key, columns } = dataset ?? {}
    // The validator expects the state of a whole view, so the snapshot is presented as one without
    // steps or sources.
    const state = { version: 1, key, headerRows, columns, baseline, dataset, steps: [], sources: {} }
    validateTableViewMetadata({ ...state, outputHash: 'source', planHash: 'source' })
    // `datasetHash` is the one that captureTableSource returned, so a plan runs only on the data
    // it was written for.
    if (canonicalHash(dataset) !== datasetHash) {
      throw refusal('RevisionConflict', 'Captured source dataset does not match its expected hash.')
    }
    if (resolved.has(name)) throw refusal('AmbiguousTarget', 'Duplicate source alias.')
    resolved.set(name, snapshot)
  }
  return resolved
}

/**
 * `key` and `rebind` are left out because capturing sets them itself. `expectedRevision` guards
 * the whole document, `expectedHash` this one table.
 */
export interface CaptureTableCommand extends Omit<BindCommand, 'key' | 'rebind'> {
  readonly expectedRevision: number
  readonly expectedHash: string
}

/** Keeps a table as typed data, so that a plan in another document can use it. The document stays as it is. */
export async function captureTableSource(
  controller: WordEditorController,
  command: CaptureTableCommand,
  store: AiContentTransferStore | undefined,
  context: unknown,
) {
  if (!store) throw unavailable()
  const document = controller.getDocument()
  const { revision } = document
  if (command.expectedRevision !== revision) throw refusal('RevisionConflict', 'Source revision is stale.')
  const source = requireTable(document, { tableId: command.tableId })
  if (command.expectedHash !== tableViewSignature(source)) {
    throw refusal('RevisionConflict', 'Source table hash is stale.')
  }
  // A UUID without hyphens has 32 hex digits; the first 16 are kept, so the key has 20 characters.
  const key = `src_${crypto.randomUUID().replaceAll('-', '').slice(0, 16)}`
  // Binding is used only to work out the typed data. Just the view state is taken from its result,
  // and nothing is handed back to the controller.
  const { viewState } = bindTable(document, { ...command, key, rebind: true })
  const { baseline: table, dataset, headerRows } = viewState
  const cells = table.rows.flatMap((row) => row.cells)
  // Stricter than the test for complex cells in inspectTable: bookmarks and comment anchors are
  // refused here as well.
  const isPlain = cells.every(({ blocks }) =>
    blocks.every(
      (block) =>
        block.type === 'paragraph' &&
        block.children.every(({ type }) => type === 'text' || type === 'tab' || type === 'break'),
    ),
  )
  if (!isPlain) {
    const message = 'Cross-document sources require text cells without annotations or fields.'
    throw refusal('UnsafeReplacement', message)
  }
  const [rows, columns] = [dataset.rows.length, dataset.columns.length]
  const stored = assertHostTransferHandle(
    await store.put(
      {
        payload: {
          plainText: '',
          custom: { [SNAPSHOT_TYPE]: encodeTableViewMetadata({ dataset, table, headerRows }) },
        },
        editorKind: 'docx',
        sourceRevision: revision,
        summary: `Table source: ${rows} rows, ${columns} columns`,
      },
      context,
    ),
  )
  // Storing is awaited, and the document may be edited meanwhile. The revision is compared again
  // so that no handle is returned for a table that may have changed.
  if (controller.getRevision() !== revision) throw refusal('RevisionConflict', 'Source changed while capturing.')
  return {
    ...stored,
    sourceRevision: revision,
    sourceHash: command.expectedHash,
    datasetHash: canonicalHash(dataset),
    rows,
    columns,
  }
}
