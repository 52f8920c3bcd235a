/** The host's reference to the file that a document came from. Only `name` and `writable` are read here. */
export interface DocumentSourceRef {
  /** The name to write under when saving in place. */
  readonly name: string
  /** Whether the host can write over the file. */
  readonly writable: boolean
  /** Whatever else the host put there; it gets it back unchanged. */
  readonly [field: string]: unknown
}

/** What the host's strip shows of a window. */
export interface NativeTabState {
  readonly title: string
  readonly dirty: boolean
  /** It has loaded its document. */
  readonly ready: boolean
}

/** An answer that may come at once or later: await it. */
export type Answer<T> = T | Promise<T>

export interface NativeNoteEntry {
  readonly id: string
  readonly fileName: string
  /** Milliseconds since the epoch; 0 or absent where the host doesn't know. */
  readonly savedAt?: number
}

export interface NativeNoteContent {
  readonly blob: Blob
  /** Names this version of the notebook. */
  readonly digest: string
}

export interface NativeNotesResult {
  readonly changed: boolean
  /** The edited notebook, when it changed. */
  readonly blob?: Blob
  /** A picture of it, as a data URL. */
  readonly preview?: string
  readonly digest: string
}

/**
 * What the phone shells lend to the page. Structured values cross as JSON text, bytes as base64 text of one slice at a
 * time; ids are the host's own, and an empty one means failure. Test each optional method right before calling it: an
 * older shell lacks the newer ones.
 */
export interface NativeHost {
  beginSave(fileName: string): Answer<string>
  appendSaveChunk(transferId: string, base64: string): Answer<boolean>
  abortSave(transferId: string): void
  /** `intent` is save, export, share or print; `source` a `DocumentSourceRef` or null. Answers the result. */
  finishFileOperation?(transferId: string, intent: string, source: string): Answer<string>
  /** Of shells that can only export: answers where the file went. */
  finishSave?(transferId: string): Answer<string>
  /** The result, or nothing while the person still decides. */
  takeFileResult?(transferId: string): Answer<string | null | undefined>
  finishShareFiles?(transferIds: string): Answer<string>

  readOpenDocumentChunk?(documentId: string, offset: number, length: number): Answer<string>
  finishOpenDocument?(documentId: string): void

  listNativeNotes?(): Answer<readonly NativeNoteEntry[]>
  readNativeNotes?(id: string): Answer<NativeNoteContent>
  ackNativeNotes?(id: string, digest: string): void
  editNativeNotes?(transferId: string, id: string, readonly: boolean): Answer<NativeNotesResult>

  /** Empty for a page without native windows. */
  getNativeTabSession?(): string
  openNativeTab?(request: string): Answer<unknown>
  /** A `NativeTabState`. */
  publishNativeTab?(state: string): void
  /** The next command, or nothing. */
  takeNativeTabCommand?(): Answer<string | null | undefined>
  respondNativeTab?(requestId: string, answer: boolean): void

  setPresentationLandscape?(on: boolean): Answer<boolean>

  beginImageDecode?(): Answer<string>
  appendImageDecodeChunk?(handle: string, base64: string): Answer<boolean>
  /** Answers the length of the decoded JPEG in bytes. */
  finishImageDecode?(handle: string): Answer<number | string>
  readImageDecodeChunk?(handle: string, offset: number, length: number): Answer<string>
  disposeImageDecode?(handle: string): void
}

/** The shell around this page, or nothing in a plain browser. Ask each time: shells may put it there late. */
export function nativeHost(): NativeHost | undefined {
  const { selkaHarmonyHost: host } = globalThis as { selkaHarmonyHost?: NativeHost }
  // Elements whose id or name says so are found under that name, too.
  return typeof host?.beginSave === 'function' ? host : undefined
}
