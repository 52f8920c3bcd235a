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

/** What an editor does to give and take transferred content. */
export interface AiTransferAdapter<InsertOptions = unknown> {
  /** Takes the current selection. */
  capture():
    | { readonly payload: TransferPayload; readonly summary?: unknown }
    | Promise<{ readonly payload: TransferPayload; readonly summary?: unknown }>
  /** MIME types that the editor can insert, best first. */
  accept(): readonly string[]
  insert(payload: TransferPayload, options: InsertOptions): TransferInsertResult | Promise<TransferInsertResult>
}
