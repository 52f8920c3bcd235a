/**
 * How a part of the system proves itself on real documents: a file `documents.ts` beside its source
 * exports `documents`, one kind or a list of them, and `npm run documents` finds it.
 */
// oxlint-disable-next-line typescript/no-explicit-any -- each kind knows what it opens
export interface DocumentKind<Opened = any> {
  /** Tells several kinds of one folder apart. */
  name?: string
  /** Endings of file names, such as "xlsx". Several kinds may look at the same files. */
  extensions: readonly string[]
  open(bytes: Uint8Array<ArrayBuffer>, file: DocumentFile): Opened | Promise<Opened>
  /**
   * The whole content as plain values: texts, numbers, structure, formats. It must be the same
   * after saving and opening again.
   */
  describe?(document: Opened): unknown
  /** Left out where documents are only read. */
  save?(document: Opened): Uint8Array | Promise<Uint8Array>
  /** Further proofs by name, such as a comparison with expected results. Each throws where it fails. */
  checks?: Readonly<Record<string, (document: Opened, file: DocumentFile) => unknown>>
  /** Names of kernels that it opens documents with as the page does, such as "compact-kernel". */
  kernels?: readonly string[]
  /** For one document: 60 seconds of computing and 2,048 MB unless stated; half of that where it is hostile. */
  limits?: { readonly seconds?: number; readonly megabytes?: number }
}

export interface DocumentFile {
  /** Path below the folder, such as "xlsx/budget.xlsx". */
  readonly name: string
  readonly size: number
  /** What the manifest says that it exercises. */
  readonly remark: string
  readonly password?: string
  /** Damaged, hostile or encrypted: it may be refused, with a clear error. */
  readonly mayBeRefused: boolean
  /** Whether LibreOffice was asked for too: some 10 seconds a document. */
  readonly secondOpinion?: boolean
  /** How many times as much as usual is tried; 1 unless given. */
  readonly effort?: number
  /** Expected results, as paths below the folder. */
  readonly expected: readonly string[]
  read(path: string): Promise<Uint8Array<ArrayBuffer>>
}
