import { computed, type ComputedRef, shallowRef } from 'vue'
import { throwIfEditorTaskAborted } from '@/core/artifacts'
import { checkSavedPackage } from '@/core/kernels'
import { type FileDeliveryIntent, whileSaving } from '@/core/host'
import { useFileDelivery } from './file-delivery'
import { type ExportOptions, type RunningExport, useRunningExport } from './running-export'

export interface SaveOptions extends ExportOptions {
  /**
   * Takes the file; what it does is awaited before the document counts as saved. False: it may not have been kept.
   * `isCurrent` tells whether the file still holds all that the document does.
   */
  readonly deliver?: (file: Blob, isCurrent?: () => boolean) => unknown
}

/** What a session that saves by itself is asked for. */
export interface SessionSaveOptions extends SaveOptions {
  /** Refuses an unsound package, as it is before the host seals it. */
  readonly check?: (file: Blob) => Promise<void>
}

/** The open content: its session, and the name of the state that it is in. Equal names mean equal content. */
export interface DocumentState {
  readonly session: object
  readonly stateId: number
}

/** A session that knows by itself whether its document is saved. */
export interface SavingSession {
  isDirty(): boolean
  /** Another one after every change. */
  revision(): number
  /** Asks and changes what has to be asked and changed before the document is saved. */
  prepare(): Promise<void>
  /** As `DocumentFiles.saveFile`. */
  save(options: SessionSaveOptions): Promise<Blob>
}

export interface DocumentFilesPorts<Format extends string, Options extends ExportOptions> {
  /** The document's own format; others are copies, after which it is as unsaved as before. */
  readonly nativeFormat: Format
  /** Nothing while no document is open. What it reads makes `isDirty` follow. */
  readonly state: SavingSession | (() => DocumentState | undefined)
  /** Something is typed that isn't in the document yet. */
  readonly isTyping?: () => boolean
  readonly fileName: () => string
  /** What the document was opened from. Its faults may stay in what is saved. */
  readonly openedFile: () => Blob | undefined
  /** Endings that a name loses when it gets another one. */
  readonly ending: RegExp
  readonly nameless: string
  readonly write: (format: Format, options: Options) => Promise<Blob>
  /** The ending of a file that was written, such as that of documents with macros; the format unless given. */
  readonly endingOf?: (file: Blob, format: Format) => string | undefined
  /** What is still being typed belongs into the file. A copy is also made while somebody types, who mustn't notice. */
  readonly finishTyping: (isCopy: boolean) => void
  /** Not called for sessions that save by themselves. */
  readonly onSaved?: (file: Blob) => void
  /** The browser has taken a file of that name. */
  readonly onDownload?: (fileName: string) => void
  /** The person is told of a failure. */
  readonly onFailure: (error: Error) => void
}

const exportFailures = new WeakSet<Error>()
/** Whether only a file in another format failed, which says nothing of the document's own. */
export const isExportFailure = (error: Error): boolean => exportFailures.has(error)

/** Writes a document to files, and knows whether its content is in one. */
export interface DocumentFiles<
  Format extends string,
  Options extends ExportOptions = ExportOptions,
> extends RunningExport {
  readonly isDirty: ComputedRef<boolean>
  /** What is open now counts as kept, or as changed. */
  markSaved(isSaved?: boolean): void
  exportFile(format?: string, options?: Options): Promise<Blob>
  saveFile(options?: SaveOptions): Promise<Blob>
  /** What is on its way into the document, such as pictures that are being read: saving waits for it. */
  saveAfter(coming: Promise<unknown>): void
  /** Gives the file to the workspace, or to the browser's downloads. */
  deliver(format: Format, intent: FileDeliveryIntent, fileName?: string): Promise<void>
  /** As `deliver`, for buttons and keys: people and host hear of failures. */
  deliverFromUi(format: Format, intent: FileDeliveryIntent): Promise<void>
  /** The same for other work on files. */
  attempt(work: () => Promise<void>): Promise<void>
  /** The file's name without its ending. */
  baseName(): string
}

export function useDocumentFiles<Format extends string, Options extends ExportOptions = ExportOptions>(
  ports: DocumentFilesPorts<Format, Options>,
): DocumentFiles<Format, Options> {
  const { nativeFormat, finishTyping } = ports
  const giveAway = useFileDelivery()
  const session = typeof ports.state === 'function' ? undefined : ports.state
  const state = typeof ports.state === 'function' ? ports.state : () => undefined
  const saved = shallowRef<DocumentState>()
  const { run, written, ...running } = useRunningExport()
  const isSame = (one: DocumentState | undefined, other: DocumentState | undefined) =>
    one?.session === other?.session && one?.stateId === other?.stateId
  const baseName = (name = ports.fileName()) => name.replace(ports.ending, '') || ports.nameless

  const endingOf = (file: Blob, format: Format) => ports.endingOf?.(file, format)?.replace(/^\./, '') ?? format

  async function exportFile(format: string = nativeFormat, options = {} as Options): Promise<Blob> {
    throwIfEditorTaskAborted(options.signal)
    finishTyping(true)
    const file = await ports.write(format as Format, options)
    throwIfEditorTaskAborted(options.signal)
    return file
  }

  /** Tells later whether the content is still what it is now. */
  function rememberContent(): () => boolean {
    const [before, revision] = [state(), session?.revision()]
    return () => (session ? session.revision() === revision : before !== undefined && isSame(before, state()))
  }

  const coming = new Set<Promise<unknown>>()
  async function allHasCome() {
    await Promise.allSettled(coming)
    // Whoever has waited for it puts it into the document now.
    await new Promise((resolve) => setTimeout(resolve))
  }

  /** Changes made meanwhile keep the document unsaved. */
  async function saveBy(
    deliver: ((file: Blob, isCurrent: () => boolean) => unknown) | undefined,
    signal?: AbortSignal,
  ): Promise<Blob> {
    while (coming.size > 0) await allHasCome()
    finishTyping(false)
    if (session) await session.prepare()
    const isCurrent = rememberContent()
    const take = deliver && ((file: Blob) => deliver(file, isCurrent))
    const check = (file: Blob) =>
      checkSavedPackage(file, `${baseName()}.${endingOf(file, nativeFormat)}`, ports.openedFile())
    if (session) return session.save({ check, ...(take && { deliver: take }), ...(signal && { signal }) })
    const before = state()
    const file = await exportFile(nativeFormat, (signal ? { signal } : {}) as Options)
    await check(file)
    const isKept = (await take?.(file)) !== false
    throwIfEditorTaskAborted(signal)
    if (isKept && before && before.session === state()?.session) {
      saved.value = before
      if (isSame(before, state())) ports.onSaved?.(file)
    }
    return file
  }

  async function deliver(format: Format, intent: FileDeliveryIntent, fileName?: string, options: ExportOptions = {}) {
    const send = async (blob: Blob, isCurrent?: () => boolean) => {
      written()
      const name = `${baseName(fileName)}.${endingOf(blob, format)}`
      const { isDownload, isKept } = await giveAway({ blob, fileName: name, intent, ...(isCurrent && { isCurrent }) })
      if (isDownload) ports.onDownload?.(name)
      return isKept
    }
    if (format === nativeFormat && intent !== 'export') await whileSaving(() => saveBy(send))
    else await send(await exportFile(format, options as Options))
  }

  async function attempt(work: () => Promise<void>, isExport = false) {
    try {
      await work()
    } catch (error) {
      if (error instanceof Error && error.name === 'AbortError') return
      const failure = error instanceof Error ? error : new Error(String(error))
      if (isExport) exportFailures.add(failure)
      ports.onFailure(failure)
    }
  }

  return {
    isDirty: computed(() => {
      if (session) return session.isDirty()
      const now = state()
      return now !== undefined && (ports.isTyping?.() === true || !isSame(now, saved.value))
    }),
    markSaved: (isSaved = true) => (saved.value = isSaved ? state() : undefined),
    exportFile,
    saveFile: ({ signal, deliver: take } = {}) => saveBy(take, signal),
    saveAfter(work) {
      coming.add(work)
      const forget = () => void coming.delete(work)
      work.then(forget, forget)
    },
    deliver,
    deliverFromUi: (format, intent) =>
      run(
        (options) => attempt(() => deliver(format, intent, undefined, options), format !== nativeFormat),
        format === nativeFormat,
      ),
    attempt,
    ...running,
    baseName: () => baseName(),
  }
}
