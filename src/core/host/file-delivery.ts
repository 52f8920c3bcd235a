import { downloadFile } from './download'

/**
 * What is to happen with a file that an editor made:
 * - `open`: it becomes a document of its own in the workspace;
 * - `save`: it goes over the active document's file where that can be written, else becomes a new file;
 * - `save-as`, `export`: it becomes a new file;
 * - `share`, `print`: the system's panel for it opens.
 */
export type FileDeliveryIntent = 'open' | 'save' | 'save-as' | 'export' | 'share' | 'print'

export interface FileDeliveryRequest {
  readonly blob: Blob
  readonly fileName: string
  readonly intent: FileDeliveryIntent
  /** For `open`: it was made here and is in no file yet, so it opens as unsaved work. */
  readonly isUnsaved?: boolean
  /** Whether the file still holds all that the document does. The workspace compares them itself where nobody says it. */
  readonly isCurrent?: () => boolean
  /** The host's name for the document that it comes from, where it gave the editor one. */
  readonly documentId?: string
}

export type FileDeliveryHandler = (request: FileDeliveryRequest) => Promise<void>

let handler: FileDeliveryHandler | undefined

/**
 * The one way for editors to give a file away. Resolves when it has arrived; rejects with the reason when it has not,
 * which the editor tells the person, and with an `AbortError` when the person cancelled, which is no fault to show.
 *
 * An editor that stands alone, without the workspace, downloads the file instead and gets `true`: the browser doesn't
 * tell how that ends, so the document isn't known to be saved.
 */
export async function requestFileDelivery(request: FileDeliveryRequest): Promise<boolean> {
  if (handler) {
    await handler(request)
    return false
  }
  if (request.intent === 'open') throw new Error('Only the workspace can open another document.')
  downloadFile(request.blob, request.fileName)
  return true
}

const saves = new Set<Promise<unknown>>()

/** Writes a document's file and gives it away, for a person who saves. Whoever closes the document waits for it. */
export async function whileSaving<Result>(save: () => Promise<Result>): Promise<Result> {
  const running = save()
  saves.add(running)
  try {
    return await running
  } finally {
    saves.delete(running)
  }
}

/** Resolves when the files that editors are saving have arrived or failed. Nothing while there are none. */
export const runningSaves = (): Promise<unknown> | undefined => (saves.size > 0 ? Promise.allSettled(saves) : undefined)

/** The workspace, or another host, takes over all deliveries of the page, until the function that it gets is called. */
export function registerFileDelivery(next: FileDeliveryHandler): () => void {
  handler = next
  return () => {
    if (handler === next) handler = undefined
  }
}

/** Whether a workspace is there that shows other documents. */
export const canOpenBeside = (): boolean => handler !== undefined
