import { type FileDeliveryRequest, nativeHost } from '@/core/host'
import { noteSaveFailure, until } from '@/ui/base'
import { AppFailure, cancelled } from '../failure'
import { deliverFile, type DeliveryIntent, type FileOperationResult } from '../host/file-delivery'
import { type AppText, chineseOf } from '../texts'
import type { DocumentTab } from './document-tab'
import { forgetDraft } from './kept/recent-list'
import { keepsEveryChange, saveDraftNow, writeDraft } from './kept/draft-keeping'
import { extensionOf, nameOfContent, withExtension } from './formats/file-kinds'
import { promptFileName } from './formats/file-name'
import { openFiles } from './opening'
import {
  activeTab,
  findTab,
  formatRow,
  reportError,
  revisionOf,
  runFileOperation,
  textOf,
  type Workspace,
  workOf,
} from './workspace'

export interface DeliveryAction {
  readonly intent: DeliveryIntent
  /** Of the export; the document's own unless given. */
  readonly format?: string
  /** Delivers the file as it was opened, without the changes. */
  readonly original?: boolean
}

/** Endings of export formats whose ids aren't their ending. */
const extensions: Readonly<Record<string, string>> = { text: 'txt', jpeg: 'jpg' }
const endingOf = (format: string) => extensions[format] ?? format

/** The formats that the document's editor can write besides the document's own, with their endings. */
export function otherExportFormats({ editor, extension, fileName, format: kind }: DocumentTab) {
  // Pictures are of several kinds.
  const own = kind === 'image' ? extensionOf(fileName) : extension
  const { exportFormats = [] } = (editor?.exposed ?? {}) as { readonly exportFormats?: readonly string[] }
  return exportFormats.map((format) => ({ format, ending: endingOf(format) })).filter(({ ending }) => ending !== own)
}

/** The bytes of an open document. */
export async function exportForDelivery(tab: DocumentTab, format?: string): Promise<Blob> {
  if (!tab.editor) throw new AppFailure('deliver.notLoaded')
  return tab.editor.export(format ? { format } : undefined)
}

/**
 * What the editor writes, saved by `deliver`: afterwards the editor knows that nothing is unsaved any more. Saving may change
 * the document first; `revision` is then the one that the file holds.
 */
async function saveByEditor(
  tab: DocumentTab,
  deliver: (blob: Blob, revision?: string) => Promise<FileOperationResult>,
): Promise<FileOperationResult> {
  const { ready, saveFile } = (tab.editor?.exposed ?? {}) as {
    ready?: unknown
    saveFile?(options: { readonly deliver: (blob: Blob, isCurrent?: () => boolean) => Promise<void> }): Promise<Blob>
  }
  if (typeof ready === 'function' && ready() === false) throw new AppFailure('deliver.notLoaded')
  if (!saveFile) return deliver(await exportForDelivery(tab))
  let result: FileOperationResult | undefined
  try {
    await saveFile({
      async deliver(blob, isCurrent) {
        result = await deliver(blob, isCurrent?.() ? revisionOf(tab.editor) : undefined)
        if (result.status === 'cancelled') throw cancelled()
      },
    })
  } catch (error) {
    if (result?.status !== 'cancelled') throw error
  }
  return result!
}

/**
 * Saves the active document where it came from if it can, else as a copy. One that still loads is saved once it is there: its
 * text may show before that.
 */
export async function saveActiveDocument(workspace: Workspace): Promise<void> {
  const tab = activeTab(workspace)
  if (!tab) return
  const work = workOf(workspace, tab)
  if (work.isSaveWaiting) return
  work.isSaveWaiting = true
  try {
    await until(() => !!tab.editor || !findTab(workspace, tab.id))
    await tab.editor?.ready()
  } catch {
    // Why it couldn't be opened stands in its place.
    return
  } finally {
    work.isSaveWaiting = false
  }
  if (tab.sourceRef?.writable) await deliverActiveDocument(workspace, { intent: 'save' }, tab)
  else await saveCopy(workspace, tab)
}

export async function saveCopy(workspace: Workspace, tab = activeTab(workspace)): Promise<void> {
  if (!tab?.editor) return
  await runFileOperation(workspace, async (signal) => {
    noteDelivery(tab, undefined)
    try {
      const fileName = workspace.platform.mobile
        ? await promptFileName(workspace, tab.fileName, textOf(workspace, 'name.saveTitle'))
        : tab.fileName
      if (fileName === undefined) return
      await workOf(workspace, tab).saving
      let revision = revisionOf(tab.editor)!
      const ticket = workspace.writer.capture()
      const result = await saveByEditor(tab, async (blob, saved = revision) => {
        revision = saved
        await keepBeside(workspace, tab, () => writeDraft(workspace, tab, blob, revision, ticket))
        const deliveredName = nameOfContent(fileName, blob.type)
        const delivered = await deliverFile(blob, deliveredName, 'export', { signal })
        if (delivered.status === 'cancelled') return delivered
        tab.fileName = fileName
        tab.exportedAt = Date.now()
        tab.savedRevision = revision
        if (!tab.sourceRef && delivered.source) noteSourceFile(tab, delivered, blob, deliveredName, revision)
        return delivered
      })
      if (result.status === 'cancelled') return noteDelivery(tab, 'deliver.copyCancelled', revision)
      noteDelivery(tab, 'deliver.copyExported', revision)
      await keepBeside(workspace, tab, () => keepSaved(workspace, tab, revision))
    } catch (error) {
      noteDelivery(tab, 'deliver.copyFailed', revisionOf(tab.editor))
      noteSaveFailure(error)
      throw error
    }
  })
}

/** Books have no pages of their own, only those of the screen. */
export const canPrint = ({ format }: DocumentTab): boolean => format !== 'epub'

/** In browsers editors print their own pages; apps on phones, and editors without pages, need a PDF file. */
export async function printActiveDocument(workspace: Workspace): Promise<void> {
  const tab = activeTab(workspace)
  if (tab && !canPrint(tab)) return reportError(workspace, new AppFailure('deliver.notPrintable'))
  const exposed: { print?(): unknown } = tab?.editor?.exposed ?? {}
  if (exposed.print && !nativeHost()) await exposed.print()
  else await deliverActiveDocument(workspace, { intent: 'print', format: 'pdf' })
}

export async function deliverActiveDocument(
  workspace: Workspace,
  action: DeliveryAction,
  tab = activeTab(workspace),
): Promise<void> {
  if (!tab) return
  await runFileOperation(workspace, async (signal) => {
    noteDelivery(tab, undefined)
    try {
      await deliver(workspace, tab, action, signal)
    } catch (error) {
      noteDelivery(tab, 'deliver.failed', revisionOf(tab.editor) ?? '0')
      if (action.intent === 'save') noteSaveFailure(error)
      throw error
    }
  })
}

async function deliver(
  workspace: Workspace,
  tab: DocumentTab,
  action: DeliveryAction,
  signal: AbortSignal,
): Promise<void> {
  const { format, original } = action
  const keepsDraft = formatRow(workspace, tab.format).editable
  if (action.intent === 'save' && !tab.sourceRef?.writable) throw new AppFailure('deliver.notWritable')
  if (keepsDraft) await workOf(workspace, tab).saving
  let revision = revisionOf(tab.editor) ?? '0'
  const ticket = workspace.writer.capture()
  const send = async (blob: Blob, saved = revision): Promise<FileOperationResult> => {
    revision = saved
    const ownName = deliveredName(tab, action)
    const fileName = original ? ownName : nameOfContent(ownName, blob.type)
    // A file of another kind never goes over the one that was opened.
    const intent = action.intent === 'save' && fileName !== ownName ? 'export' : action.intent
    if (!original && keepsDraft) {
      await keepBeside(workspace, tab, () =>
        format ? saveDraftNow(workspace, tab) : writeDraft(workspace, tab, blob, revision, ticket),
      )
    }
    const result = await deliverFile(blob, fileName, intent, { source: tab.sourceRef, signal })
    if (result.status === 'cancelled') {
      noteDelivery(tab, 'deliver.cancelled', revision)
      return result
    }
    noteDelivery(tab, outcomeOf(intent, result), revision)
    if (intent === 'save') noteSourceFile(tab, result, blob, fileName, revision)
    if (intent === 'export') {
      tab.exportedAt = Date.now()
      if (!original && !format) tab.savedRevision = revision
    }
    return result
  }
  const isSaving = !original && !format && (action.intent === 'save' || action.intent === 'export')
  const { exportForPrint }: { exportForPrint?(): Promise<Blob> } = tab.editor?.exposed ?? {}
  const write = () => (action.intent === 'print' && exportForPrint ? exportForPrint() : exportForDelivery(tab, format))
  const blob = original ? tab.originalBlob : isSaving ? undefined : await write()
  if (!blob && !isSaving) throw new AppFailure('deliver.noOriginal')
  const { status } = blob ? await send(blob) : await saveByEditor(tab, send)
  if (status === 'cancelled') return
  if (keepsDraft) await keepBeside(workspace, tab, () => keepSaved(workspace, tab, revision))
}

function deliveredName(tab: DocumentTab, { intent, format, original }: DeliveryAction): string {
  if (original) return tab.originalName ?? tab.fileName
  if (intent === 'save') return tab.sourceRef!.name
  if (!format || format === tab.format || format === 'image') return tab.fileName
  return withExtension(tab.fileName, endingOf(format))
}

function outcomeOf(intent: DeliveryIntent, { status }: FileOperationResult): AppText {
  if (intent === 'save') return 'deliver.sourceSaved'
  if (intent === 'export') return 'deliver.copyExported'
  if (status === 'share-opened') return 'deliver.shareOpened'
  if (status === 'print-opened') return 'deliver.printOpened'
  return intent === 'share' ? 'deliver.shared' : 'deliver.printed'
}

/**
 * A draft that keeps every change goes on with the document. Others stay what the file is: whoever closes the document
 * without saving gives up what was changed since.
 */
const keepSaved = (workspace: Workspace, tab: DocumentTab, revision: string | undefined) =>
  saveDraftNow(workspace, tab, keepsEveryChange(workspace, tab) ? undefined : revision)

/** Drafts keep the outcome as text, which every version of the page can show. */
function noteDelivery(tab: DocumentTab, outcome: AppText | undefined, revision?: string): void {
  tab.deliveryStatus = outcome && chineseOf(outcome)
  if (outcome) tab.deliveryRevision = revision
}

/** The document is now the same as a file on the device. */
function noteSourceFile(
  tab: DocumentTab,
  result: FileOperationResult,
  blob: Blob,
  name: string,
  revision: string | undefined,
): void {
  tab.sourceRef = result.source ?? tab.sourceRef
  tab.sourceSavedRevision = revision
  tab.savedRevision = revision
  tab.originalBlob = blob
  tab.originalName = name
}

/** What editors ask for: see `requestFileDelivery`. Fails with the reason, of which the editor tells the person. */
export async function handleEditorDelivery(workspace: Workspace, request: FileDeliveryRequest): Promise<void> {
  const { blob, fileName, intent, isCurrent, documentId = '' } = request
  const { state } = workspace
  if (intent === 'open') {
    const isNamed = blob instanceof File && blob.name === fileName
    const file = isNamed ? blob : new File([blob], fileName, { type: blob.type })
    return openFiles(workspace, [file], { isUnsaved: request.isUnsaved })
  }
  const tab = findTab(workspace, documentId) ?? activeTab(workspace)
  // Who saves one document after the other doesn't wait for their files. What else runs may itself wait for this one.
  while (workspace.delivery) await workspace.delivery.catch(() => {})
  if (state.operation) throw new AppFailure('deliver.busy')
  const operation = new AbortController()
  state.operation = operation
  state.message = undefined
  workspace.delivery = deliverForEditor(
    workspace,
    tab,
    { blob, fileName, intent, isWhole: isCurrent?.() },
    operation.signal,
  )
  try {
    await workspace.delivery
  } finally {
    state.operation = workspace.delivery = undefined
  }
}

interface EditorDelivery extends Pick<FileDeliveryRequest, 'blob' | 'fileName'> {
  readonly intent: Exclude<FileDeliveryRequest['intent'], 'open'>
  /** The file holds all that the document does at this moment. Nothing where the editor doesn't say it. */
  readonly isWhole: boolean | undefined
}

async function deliverForEditor(
  workspace: Workspace,
  tab: DocumentTab | undefined,
  { blob, fileName, intent, isWhole }: EditorDelivery,
  signal: AbortSignal,
): Promise<void> {
  const ticket = workspace.writer.capture()
  const sourceRef = tab?.sourceRef
  // A file of another kind never goes over the one that was opened.
  const inPlace =
    intent === 'save' && !!sourceRef?.writable && nameOfContent(sourceRef.name, blob.type) === sourceRef.name
  const revision = revisionOf(tab?.editor)
  if (inPlace && tab?.editor && !isWhole && !(await hasSameBytes(blob, await exportForDelivery(tab)))) {
    throw new AppFailure('deliver.changedMeanwhile')
  }
  const { phone } = workspace.state
  /** Large documents take long to write: the file is their draft, too, unless they went on since on a phone. */
  const keepDraft = async (kept: DocumentTab) => {
    const holdsAll = isWhole && revision !== undefined && (!phone || revision === revisionOf(kept.editor))
    if (holdsAll && revision !== kept.autosaveRevision) await writeDraft(workspace, kept, blob, revision, ticket)
    await keepSaved(workspace, kept, revision)
  }
  const keepsWork = phone && !!tab?.editor && intent !== 'export'
  if (keepsWork) await keepBeside(workspace, tab, () => keepDraft(tab))
  const how = inPlace ? 'save' : intent === 'share' || intent === 'print' ? intent : 'export'
  const name = inPlace ? sourceRef.name : nameOfContent(fileName, blob.type)
  const result = await deliverFile(blob, name, how, { source: sourceRef, signal })
  if (result.status === 'cancelled') throw cancelled()
  if (inPlace && tab) {
    noteSourceFile(tab, result, blob, sourceRef.name, revision)
    if (keepsWork) await keepBeside(workspace, tab, () => keepDraft(tab))
  } else if (tab && isWhole !== false && (intent === 'save' || intent === 'save-as')) {
    tab.savedRevision = revision
    // From now on the new file is the document's: saving again must neither ask anew nor change the first one.
    if (isWhole && result.source && nameOfContent(result.source.name, blob.type) === result.source.name) {
      noteSourceFile(tab, result, blob, result.source.name, revision)
      tab.fileName = result.source.name
    }
  }
  if (tab && how === 'export') {
    tab.exportedAt = Date.now()
    noteDelivery(tab, 'deliver.copyExported', revision)
  }
  // Whoever saves on the desktop finds the saved document in the recent list, not the one that was opened.
  const isSaved = intent === 'save' || intent === 'save-as'
  if (!phone && tab && isSaved && formatRow(workspace, tab.format).editable) {
    await keepBeside(workspace, tab, () => keepDraft(tab))
  } else if (tab?.autosaveRevision !== undefined && how === 'export') {
    // The draft stays what it is, but the recent list no longer says that nothing was exported.
    await keepBeside(workspace, tab, () => saveDraftNow(workspace, tab, tab.autosaveRevision))
  }
}

/**
 * Writes the draft of a document that is being delivered. Its failure is said, but stops no delivery: when the browser's
 * storage is full, a file on the device is what saves the work.
 */
async function keepBeside(workspace: Workspace, tab: DocumentTab, write: () => Promise<void>): Promise<void> {
  try {
    await write()
  } catch (error) {
    const isFull = error instanceof DOMException && error.name === 'QuotaExceededError'
    const isInFile = tab.savedRevision !== undefined && tab.savedRevision === revisionOf(tab.editor)
    if (!isFull || !isInFile) return reportError(workspace, error)
    try {
      // In the recent list an older state would pass for the saved one. Without it there may be room.
      if (tab.autosaveRevision !== tab.savedRevision) await forgetDraft(workspace, tab.autosaveId)
      await write()
    } catch {
      reportError(workspace, new AppFailure('deliver.savedOnly', {}, { cause: error }))
    }
  }
}

async function hasSameBytes(one: Blob, other: Blob): Promise<boolean> {
  const step = 196_608
  if (one.size !== other.size) return false
  for (let offset = 0; offset < one.size; offset += step) {
    const slices = [one, other].map((blob) => blob.slice(offset, offset + step).arrayBuffer())
    const [left, right] = (await Promise.all(slices)).map((buffer) => new Uint8Array(buffer))
    if (left!.some((byte, index) => byte !== right![index])) return false
  }
  return true
}
