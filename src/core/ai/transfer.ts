import { aiCommandSchema } from './commands/command-schema'
import { aiError, type AiErrorFactory } from './answers/error'
import type { AiSchema, AiSchemaRecord } from './commands/schema'

/** Content on its way from one open document into another, in as many representations as the source can give. */
export interface TransferPayload {
  readonly plainText: string
  readonly html?: string
  /** Private formats: MIME type to text. */
  readonly custom?: Readonly<Record<string, string>>
  readonly binary?: readonly { readonly mime: string; readonly blob: Blob }[]
}

export interface TransferRecord {
  readonly payload: TransferPayload
  /** The source editor's kind, such as "vsdx". */
  readonly editorKind: string
  readonly sourceRevision: number
  readonly summary?: unknown
}

/** Where the host keeps transferred content under opaque handles. */
export interface AiContentTransferStore {
  put(
    record: TransferRecord,
    context: unknown,
  ): Promise<{ readonly handle: string; readonly expiresAt?: string } | null | undefined>
  resolve(
    request: { readonly handle: string; readonly operation: 'insert'; readonly accept: readonly string[] },
    context: unknown,
  ): Promise<TransferPayload>
}

export interface TransferInsertResult {
  readonly inserted?: boolean
  readonly reason?: string
  /** The MIME type that was used. */
  readonly representation?: string
  readonly [field: string]: unknown
}

export interface TransferCaptureResult {
  readonly handle: string
  readonly editorKind: string
  readonly size: number
  readonly representations: readonly string[]
  readonly sourceRevision: number
  readonly expiresAt?: string
  readonly summary?: unknown
}

/** What an editor does to give transferred content. */
export interface AiTransferSource {
  /** Takes the current selection. */
  capture(): TransferCapture | Promise<TransferCapture>
}

/** What an editor does to give and take transferred content. */
export interface AiTransferAdapter<InsertOptions = unknown> extends AiTransferSource {
  /** MIME types that the editor can insert, best first. */
  accept(): readonly string[]
  insert(payload: TransferPayload, options: InsertOptions): TransferInsertResult | Promise<TransferInsertResult>
}

export interface TransferCapture {
  readonly payload: TransferPayload
  readonly summary?: unknown
}

export interface AiTransferContext<Adapter extends AiTransferSource = AiTransferAdapter> {
  readonly store: AiContentTransferStore
  readonly adapter: Adapter
  readonly editorKind: string
  readonly error?: AiErrorFactory
  readonly commandIndex?: number
}

export const AI_TRANSFER_MAX_BYTES = 52_428_800

export const AI_TRANSFER_CAPTURE_COMMAND_TYPE = 'content.transfer.capture'
export const AI_TRANSFER_INSERT_COMMAND_TYPE = 'content.transfer.insert'
export const AI_TRANSFER_CAPTURE_TITLE = 'Capture content for transfer'
export const AI_TRANSFER_CAPTURE_DESCRIPTION =
  "Store the current selection as a transferable payload and return an opaque handle. Reads the document; it does not change it and does not touch the user's system clipboard. Pass the handle unchanged to `content.transfer.insert` in the destination session. Handles are host-scoped, temporary, and may expire."
export const AI_TRANSFER_INSERT_DESCRIPTION =
  'Insert content previously stored by `content.transfer.capture`. Takes the opaque handle; the payload never passes through this API. The destination picks the highest-fidelity representation it can consume and reports it in the result.'

export const aiTransferCaptureSchema = /* @__PURE__ */ aiCommandSchema(AI_TRANSFER_CAPTURE_COMMAND_TYPE, {
  baseRevision: { type: 'integer', minimum: 0, description: 'Revision the selection was last read at.' },
})

/** With the fields of the family's own, such as a target page. */
export function aiTransferInsertSchema(
  properties: Readonly<Record<string, AiSchema>> = {},
  required: readonly string[] = [],
): AiSchemaRecord {
  const description =
    'Opaque handle returned by content.transfer.capture. Handles are host-scoped, temporary, and must be passed unchanged.'
  const schema = aiCommandSchema(
    AI_TRANSFER_INSERT_COMMAND_TYPE,
    { handle: { type: 'string', minLength: 1, description } },
    properties,
  )
  return { ...schema, required: [...schema.required!, ...required] }
}

/** Texts in UTF-16 units, binary parts in bytes. */
export function aiTransferPayloadSize({ plainText, html = '', custom = {}, binary = [] }: TransferPayload): number {
  const texts = [plainText, html, ...Object.values(custom)]
  return texts.reduce((sum, text) => sum + text.length, 0) + binary.reduce((sum, { blob }) => sum + blob.size, 0)
}

/** The MIME types that a payload offers, the most faithful first. */
export function aiTransferRepresentations({ html, custom = {}, binary = [] }: TransferPayload): string[] {
  const types = [
    ...Object.keys(custom),
    ...binary.map(({ mime }) => mime),
    ...(html ? ['text/html'] : []),
    'text/plain',
  ]
  return [...new Set(types)]
}

export function aiTransferPreferredRepresentation(
  payload: TransferPayload,
  accept: readonly string[],
): string | undefined {
  const offered = new Set(aiTransferRepresentations(payload))
  return accept.find((type) => offered.has(type))
}

const sizeLimit = `Transfer payloads are limited to ${AI_TRANSFER_MAX_BYTES} bytes`

/** For payloads made outside a command, as by the clipboard. */
export function assertAiTransferPayloadSize(payload: TransferPayload): void {
  if (aiTransferPayloadSize(payload) > AI_TRANSFER_MAX_BYTES) throw new Error(`${sizeLimit}.`)
}

/** What editors say whose selection is empty. */
export const nothingToCapture = (): Error => aiError('InvalidArgument', 'Nothing is selected to capture.')

/** Stores the editor's selection with the host. */
export async function runAiTransferCapture(
  transfer: AiTransferContext<AiTransferSource>,
  context: unknown,
  sourceRevision: number,
): Promise<TransferCaptureResult> {
  const { store, adapter, editorKind, error = aiError, commandIndex } = transfer
  const { payload, summary } = await adapter.capture()
  const size = assertCommandPayloadSize(payload, 'captured', transfer)
  const summaryField = summary !== undefined && { summary }
  const stored = await store.put({ payload, editorKind, sourceRevision, ...summaryField }, context)
  if (typeof stored?.handle !== 'string' || !stored.handle) {
    const message = 'The host content-transfer store must return a non-empty opaque handle.'
    throw error('NotSupported', message, { commandIndex })
  }
  return {
    handle: stored.handle,
    editorKind,
    size,
    representations: aiTransferRepresentations(payload),
    sourceRevision,
    ...(stored.expiresAt && { expiresAt: stored.expiresAt }),
    ...summaryField,
  }
}

/** Inserts what the host keeps under a handle, in the best form that the editor takes. */
export async function runAiTransferInsert<InsertOptions>(
  transfer: AiTransferContext<AiTransferAdapter<InsertOptions>>,
  context: unknown,
  handle: string,
  options: InsertOptions,
): Promise<TransferInsertResult> {
  const { store, adapter } = transfer
  const accept = adapter.accept()
  const payload = await store.resolve({ handle, operation: 'insert', accept }, context)
  assertCommandPayloadSize(payload, 'resolved', transfer)
  const representation = aiTransferPreferredRepresentation(payload, accept)
  if (!representation) {
    const offered = aiTransferRepresentations(payload).join(', ')
    const reason = `This editor accepts ${accept.join(', ')}; the captured content offers ${offered}.`
    return { inserted: false, reason }
  }
  const result = await adapter.insert(payload, options)
  return { ...result, representation: result.representation ?? representation }
}

function assertCommandPayloadSize(
  payload: TransferPayload,
  origin: 'captured' | 'resolved',
  { error = aiError, commandIndex }: AiTransferContext<AiTransferSource>,
): number {
  const size = aiTransferPayloadSize(payload)
  if (size <= AI_TRANSFER_MAX_BYTES) return size
  throw error('LimitExceeded', `${sizeLimit}; ${origin} ${size}.`, {
    commandIndex,
    details: { limit: AI_TRANSFER_MAX_BYTES, size },
  })
}
