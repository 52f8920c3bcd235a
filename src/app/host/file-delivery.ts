import { withEditorTaskAbort } from '@/core/artifacts'
import { downloadFile, nativeHost, OBJECT_URL_LIFETIME, sendSlices } from '@/core/host'
import type { DocumentSourceRef, NativeHost } from '@/core/host'
import { AppFailure, isCancellation } from '../failure'
import type { AppText } from '../texts'

/** Over the document's own file, as a new file, to the share sheet, or to a printer. */
export type DeliveryIntent = 'save' | 'export' | 'share' | 'print'

const statuses = ['saved', 'cancelled', 'shared', 'printed', 'share-opened', 'print-opened'] as const

export interface FileOperationResult {
  /** `share-opened` and `print-opened`: the system's panel opened and doesn't tell how it ends. */
  readonly status: (typeof statuses)[number]
  /** Where the file went, in words. */
  readonly destination?: string
  /** The file that was written. */
  readonly source?: DocumentSourceRef
}

export interface FileToShare {
  readonly blob: Blob
  readonly fileName: string
}

const POLL_INTERVAL = 150

/**
 * Gives a file to the person: through the native host, else by the browser's own means. The host may wait for an answer
 * as long as the person likes; `signal` ends that, and the file counts as not delivered.
 */
export async function deliverFile(
  blob: Blob,
  fileName: string,
  intent: DeliveryIntent = 'export',
  { source, signal }: { readonly source?: DocumentSourceRef; readonly signal?: AbortSignal } = {},
): Promise<FileOperationResult> {
  const host = nativeHost()
  if (!host) return deliverInBrowser(blob, fileName, intent)
  if (intent !== 'export' && !host.finishFileOperation) throw new AppFailure('host.tooOldToSave')

  return transfer(host, signal, async (begin, within) => {
    const id = await begin(blob, fileName, 'host.prepareFailed', 'host.transferFailed')
    let answer: FileOperationResult | undefined
    if (host.finishFileOperation) {
      const text = await within(host.finishFileOperation(id, intent, JSON.stringify(source ?? null)))
      if (!host.takeFileResult) answer = parseResult(text)
    } else {
      const destination = await within(host.finishSave?.(id))
      answer = { status: 'saved', ...(destination && { destination }) }
    }
    return host.takeFileResult ? pollResult(host, id, within, signal) : answer!
  })
}

/** Hands several files to the share sheet at once. */
export async function shareFiles(
  files: readonly FileToShare[],
  { signal }: { readonly signal?: AbortSignal } = {},
): Promise<FileOperationResult> {
  const [first] = files
  if (!first) throw new AppFailure('host.nothingToShare')
  if (files.length === 1) return deliverFile(first.blob, first.fileName, 'share', signal && { signal })
  const host = nativeHost()
  if (!host) return shareInBrowser(files, 'host.cannotShareSeveral')
  if (!host.finishShareFiles) throw new AppFailure('host.tooOldToShareSeveral')

  return transfer(host, signal, async (begin, within) => {
    const ids: string[] = []
    for (const { blob, fileName } of files) {
      ids.push(await begin(blob, fileName, 'host.prepareShareFailed', 'host.shareTransferFailed'))
    }
    const text = await within(host.finishShareFiles!(JSON.stringify(ids)))
    return host.takeFileResult ? pollResult(host, ids[0]!, within, signal) : parseResult(text)
  })
}

/** Waits for an answer of the host, or until the delivery is called off. */
type Within = <T>(answer: T | Promise<T>) => Promise<T>

type Begin = (blob: Blob, fileName: string, noId: AppText, refused: AppText) => Promise<string>

/** Whatever goes wrong inside, the host is told to drop every transfer that began. */
async function transfer(
  host: NativeHost,
  signal: AbortSignal | undefined,
  work: (begin: Begin, within: Within) => Promise<FileOperationResult>,
): Promise<FileOperationResult> {
  const begun: string[] = []
  let dropped = false
  const drop = (id: string) => {
    try {
      host.abortSave(id)
    } catch {
      // What went wrong first says more.
    }
  }
  const within: Within = (answer) => withEditorTaskAbort(Promise.resolve(answer), signal)
  try {
    return await work(async (blob, fileName, noId, refused) => {
      const beginning = Promise.resolve(host.beginSave(fileName)).then((id) => {
        // It may come after the delivery was called off.
        if (id && dropped) drop(id)
        else if (id) begun.push(id)
        return id
      })
      const id = await within(beginning)
      if (!id) throw new AppFailure(noId)
      const sent = await sendSlices(blob, (base64) => within(host.appendSaveChunk(id, base64)), signal)
      if (!sent) throw new AppFailure(refused)
      return id
    }, within)
  } catch (error) {
    dropped = true
    begun.forEach(drop)
    throw error
  }
}

async function pollResult(
  host: NativeHost,
  id: string,
  within: Within,
  signal: AbortSignal | undefined,
): Promise<FileOperationResult> {
  for (;;) {
    signal?.throwIfAborted()
    const text = await within(host.takeFileResult!(id))
    if (text) return parseResult(text)
    await within(new Promise((resolve) => setTimeout(resolve, POLL_INTERVAL)))
  }
}

/** An answer that makes no sense is no success. */
function parseResult(text: string): FileOperationResult {
  let answer: Partial<FileOperationResult> | null
  try {
    answer = JSON.parse(text) as typeof answer
  } catch (cause) {
    throw new AppFailure('host.resultUnclear', {}, { cause })
  }
  const status = statuses.find((known) => known === answer?.status)
  if (!status) throw new AppFailure('host.resultUnclear')
  const { destination, source } = answer!
  return {
    status,
    ...(typeof destination === 'string' && { destination }),
    ...(typeof source === 'object' && source && { source }),
  }
}

async function deliverInBrowser(blob: Blob, fileName: string, intent: DeliveryIntent): Promise<FileOperationResult> {
  if (intent === 'save') throw new AppFailure('host.cannotWriteBack')
  if (intent === 'share') return shareInBrowser([{ blob, fileName }], 'host.cannotShare')
  if (intent === 'print') return printInBrowser(blob)
  downloadFile(blob, fileName)
  return { status: 'saved', destination: fileName }
}

async function shareInBrowser(shared: readonly FileToShare[], impossible: AppText): Promise<FileOperationResult> {
  const files = shared.map(({ blob, fileName }) => new File([blob], fileName, { type: blob.type }))
  if (!navigator.canShare?.({ files })) throw new AppFailure(impossible)
  try {
    await navigator.share({ files })
    return { status: 'shared' }
  } catch (error) {
    if (isCancellation(error)) return { status: 'cancelled' }
    throw error
  }
}

function printInBrowser(blob: Blob): Promise<FileOperationResult> {
  if (blob.type !== 'application/pdf') return Promise.reject(new AppFailure('host.printNeedsPdf'))
  const url = URL.createObjectURL(blob)
  const frame = document.createElement('iframe')
  frame.src = url
  frame.style.cssText = 'position: fixed; width: 1px; height: 1px; opacity: 0; pointer-events: none; border: 0'
  frame.setAttribute('aria-hidden', 'true')
  // The browser's print dialog reads the frame for as long as it is open.
  setTimeout(() => {
    frame.remove()
    URL.revokeObjectURL(url)
  }, OBJECT_URL_LIFETIME)
  return new Promise((resolve, reject) => {
    frame.addEventListener('load', () => {
      try {
        frame.contentWindow!.focus()
        frame.contentWindow!.print()
        resolve({ status: 'printed' })
      } catch (error) {
        reject(error)
      }
    })
    frame.addEventListener('error', () => reject(new AppFailure('host.printPreviewFailed')))
    document.body.append(frame)
  })
}
