import { nextTick, shallowReactive } from 'vue'
import type { DocumentSourceRef } from '@/core/host'
import { holdKeys } from '@/ui/base'
import { AppFailure } from '../failure'
import { openNativeDocumentWindow } from '../host/document-window'
import type { DraftRecord } from '../host/draft-record'
import { sourceRefOf } from '../host/opened-document'
import { describeLosses } from './conversion-losses'
import type { DocumentTab, OpenOptions } from './document-tab'
import { holdDraft } from './kept/draft-lock'
import { hasSameBytes, updateRecord } from './kept/recent-list'
import { extensionOf, loaderForExtension, registryKeyOf, withExtension, withoutLogNumber } from './formats/file-kinds'
import { mayBeText, refuseWrongEnding } from './formats/file-content'
import { loadAllContributions, loadFormatContributions } from './formats/format-loaders'
import type { AppFormat } from './formats/format-table'
import { adoptOperations } from './kept/kept-operations'
import { keepEarlyText, keepEarlyTyping, WHILE_IT_LOADS } from './early-typing'
import { openNativeNotebook } from './native-notebooks'
import { createAppI18n, formatRow, isEditable, reportError, type Workspace, workOf } from './workspace'

const current = new WeakMap<Workspace, Promise<void>>()
/** They forget what was typed for the document that is being opened. */
const forgetTyping = new WeakMap<Workspace, (() => void)[]>()

/** Nothing else is opened meanwhile; what is asked for then is dropped, as a second press on a slow button. */
export async function whileOpening(workspace: Workspace, work: () => Promise<void>): Promise<void> {
  const { state } = workspace
  if (state.opening) return
  state.opening = true
  state.message = undefined
  const { tabs } = state
  const opening = announceReading(workspace)
    .then(work)
    .catch((error: unknown) => reportError(workspace, error))
    .finally(() => {
      state.opening = false
      state.progress = undefined
      if (state.tabs === tabs) for (const forget of forgetTyping.get(workspace) ?? []) forget()
      forgetTyping.delete(workspace)
    })
  current.set(workspace, opening)
  await opening
}

const ifNothingOpens = (workspace: Workspace, forget: () => void) =>
  void forgetTyping.set(workspace, [...(forgetTyping.get(workspace) ?? []), forget])

/** Whether anybody has pressed anything since. */
function watchHands() {
  const watching = new AbortController()
  const hands = { areBusy: false, stop: () => watching.abort() }
  for (const type of ['pointerdown', 'keydown']) {
    addEventListener(type, () => (hands.areBusy = true), { capture: true, signal: watching.signal })
  }
  return hands
}

/**
 * Opens files that the person chose or dropped, or that the system passes in, one after another. They wait for what is
 * being opened. One that can't be opened doesn't stop the others. Whoever begins to work with the first ones, or writes
 * already while they open, stays there: the next press would meet another document.
 */
export async function openFiles(
  workspace: Workspace,
  chosen: Iterable<File>,
  options: Pick<OpenOptions, 'isUnsaved'> = {},
): Promise<void> {
  const files = [...chosen]
  while (workspace.state.opening) await current.get(workspace)
  awaitText(workspace)
  await whileOpening(workspace, async () => {
    const failures: { readonly name: string; readonly error: unknown }[] = []
    const losses: string[] = []
    const hands = watchHands()
    let isFirst = true
    for (const [index, file] of files.entries()) {
      try {
        if (index > 0) await announceReading(workspace)
        const lost = await openFile(workspace, file, { ...options, activate: () => isFirst || !hands.areBusy })
        if (lost) losses.push(files.length > 1 ? `${file.name}: ${lost}` : lost)
        isFirst = false
      } catch (error) {
        failures.push({ name: file.name, error })
      }
    }
    hands.stop()
    if (losses.length) workspace.state.message = { key: 'open.losses', parameters: { losses: losses.join('; ') } }
    if (failures.length === 0) return
    for (const { name, error } of failures) reportError(workspace, error, name)
    if (files.length > 1) {
      const names = failures.map(({ name }) => name).join(', ')
      workspace.state.message = losses.length
        ? { key: 'open.someFailedOrLost', parameters: { names, losses: losses.join('; ') } }
        : { key: 'open.someFailed', parameters: { names } }
    }
  })
}

const isSameFile = (a: DocumentSourceRef | undefined, b: DocumentSourceRef) =>
  JSON.stringify({ ...a, writable: true }) === JSON.stringify({ ...b, writable: true })

/**
 * The system passes a file in whenever it is tapped. Where nobody else has changed it meanwhile, the document that came
 * from it is shown again: another one would be saved over its changes.
 */
async function showAgain(workspace: Workspace, file: File): Promise<boolean> {
  const source = sourceRefOf(file)
  const { state, platform } = workspace
  if (!source || platform.session) return false
  for (const tab of state.tabs) {
    if (!isSameFile(tab.sourceRef, source) || !(await hasSameBytes(tab.originalBlob, file))) continue
    state.activeId = tab.id
    return true
  }
  for (const record of state.records) {
    if (!isSameFile(record.sourceRef, source) || !(await hasSameBytes(record.originalBlob, file))) continue
    await openRecord(workspace, record)
    return true
  }
  return false
}

/** Larger files stay where they are, in bytes. */
const LARGEST_COPY = 2 ** 26

/** A file that can still be read when it was changed, moved or deleted on the disk, as by whoever saves over it. */
async function lastingCopy(file: File): Promise<File> {
  // The host's are in memory, and known by themselves.
  if (file.size > LARGEST_COPY || sourceRefOf(file)) return file
  const { name, type, lastModified } = file
  // One that can't be read says so in its editor.
  return file.arrayBuffer().then(
    (bytes) => new File([bytes], name, { type, lastModified }),
    () => file,
  )
}

/**
 * Opens a file of any kind: by its ending, else by its type, else through a converter, which makes a draft of it. Gives
 * what the converter couldn't take over.
 */
export async function openFile(
  workspace: Workspace,
  given: File,
  options: Pick<OpenOptions, 'activate' | 'isUnsaved'> = {},
): Promise<string | undefined> {
  if (await showAgain(workspace, given)) return undefined
  const file = await lastingCopy(given)
  const { registry } = workspace
  const extension = extensionOf(withoutLogNumber(file.name))
  const hinted = loaderForExtension(extension)
  // Some kinds are known by their whole name, such as "Makefile".
  const byName = () =>
    extension
      ? registry.get(registryKeyOf(extension))
      : registry.list().find(({ plugin }) => plugin.manifest.extensions.includes(file.name.toLowerCase()))
  await loadFormatContributions(workspace, hinted ?? 'text')
  // Nearly all other endings are those of source code, for which the other editors needn't be fetched.
  if (!hinted && !byName()) await loadAllContributions(workspace)

  const byType = () => registry.list().find(({ plugin }) => plugin.manifest.mimeTypes.includes(file.type))
  const contribution = byName() || (file.type ? byType() : undefined)
  const isText = /^(?:text|markdown)$/.test(contribution?.plugin.manifest.id ?? '') || /^(?:csv|tsv)$/.test(extension)
  // Broken downloads leave such files, and so does synchronising.
  const refuseEmpty = () => {
    if (file.size === 0) throw new AppFailure('open.empty', { name: file.name })
  }
  if (contribution && !isText) refuseEmpty()
  const expected = contribution?.plugin.manifest.id ?? hinted
  if (expected && !(isText && (await mayBeText(file)))) {
    await refuseWrongEnding(file, isText ? undefined : expected, workspace.appFormats)
  }
  if (contribution) {
    await openDocument(workspace, contribution.plugin.manifest.id as AppFormat, file.name, file, options)
    return undefined
  }

  const { conversions } = registry.engine
  const converterFor = (source: Blob) =>
    conversions.resolveImport(
      { source, fileName: file.name, ...(file.type && { mimeType: file.type }) },
      { openable: (format) => !!registry.get(format) },
    )
  // One that knows the beginning, but wouldn't take the whole file, says why when it is asked to convert it.
  const converter = (await converterFor(file)) ?? (await converterFor(file.slice(0, 4096)))
  if (!converter) {
    await refuseWrongEnding(file, undefined, workspace.appFormats)
    throw new AppFailure('open.unknownKind')
  }
  refuseEmpty()
  const { source, target } = converter.manifest
  // Phones show every kind of picture as it is, with all its pages.
  if (workspace.state.phone && target.format === 'image') {
    await openDocument(workspace, 'image', file.name, file, options)
    return undefined
  }
  const input = { kind: 'bytes', blob: file, fileName: file.name, sourceFormat: source.format } as const
  const losses: string[] = []
  const converted = await conversions.convert(input, target.format, { onLoss: (loss) => losses.push(loss) })
  const sourceRef = sourceRefOf(file)
  await openDocument(
    workspace,
    target.format as AppFormat,
    withExtension(file.name, target.extensions[0] ?? target.format),
    converted,
    {
      ...options,
      originalBlob: file,
      originalName: file.name,
      isDraft: true,
      // It must never be written over the file that it came from.
      sourceRef: sourceRef && { ...sourceRef, writable: false },
    },
  )
  return losses.length ? describeLosses(losses, isInChinese(workspace)) : undefined
}

const isInChinese = ({ state }: Workspace) => createAppI18n(state.settings).locale === 'zh-CN'

let tabs = 0

/** Opens bytes of a known format; without bytes, a new document. */
export async function openDocument(
  workspace: Workspace,
  format: AppFormat,
  fileName: string,
  source?: Blob,
  options: OpenOptions = {},
): Promise<void> {
  if (format === 'notes' && workspace.platform.nativeNotes) {
    return openNativeNotebook(workspace, fileName, source, options)
  }
  const sourceRef = options.sourceRef ?? sourceRefOf(source)
  const originalBlob = options.originalBlob ?? source
  const originalName = options.originalName ?? fileName
  const favorite = options.favorite ?? false
  const { isUnsaved = false } = options
  const isDraft = options.isDraft ?? (!source || isUnsaved)
  if (workspace.platform.session && !options.nativeLocal) {
    const { autosaveId, autosavedAt, mobileMode } = options
    const file = { format, fileName, source, sourceRef, originalBlob, originalName }
    await openNativeDocumentWindow({ ...file, autosaveId, autosavedAt, mobileMode, favorite, isDraft, isUnsaved })
    return
  }

  const { state } = workspace
  const id = `harmony-artifact-${++tabs}`
  await loadFormatContributions(workspace, format)
  if (!workspace.loans) {
    const { createEditorLoans } = await import('./editor-services')
    workspace.loans ??= createEditorLoans(workspace)
  }
  // Phone shells take back a file's handle when the system's chooser has closed.
  const kept =
    source && workspace.platform.mobile
      ? new Blob([await source.arrayBuffer()], { type: source.type || 'application/octet-stream' })
      : source
  state.progress = 'open.preparing'
  await nextTick()
  const modelValue = await workspace.registry.prepareModelValue(format, kept)

  const row = formatRow(workspace, format)
  const draft = await takeDraft(options.autosaveId)
  const tab: DocumentTab = shallowReactive({
    id,
    autosaveId: draft.id,
    fileName,
    format,
    extension: row.extension,
    source: kept,
    sourceRef: draft.isCopy ? sourceRef && { ...sourceRef, writable: false } : sourceRef,
    originalBlob: options.originalBlob ?? kept,
    originalName,
    favorite,
    isDraft,
    isUnsaved,
    sourceSavedRevision: isDraft ? undefined : options.sourceSavedRevision,
    deliveryStatus: options.deliveryStatus,
    deliveryRevision: options.deliveryRevision,
    exportedAt: options.exportedAt,
    sizeBytes: kept?.size,
    modelValue,
    preview: state.records.find((record) => record.id === options.autosaveId)?.preview,
    autosaveStatus: options.autosavedAt === undefined ? 'idle' : 'saved',
    autosavedAt: draft.isCopy ? undefined : options.autosavedAt,
    mobileMode: isEditable(workspace, { format, source: kept })
      ? (options.mobileMode ?? (source ? 'reading' : 'editing'))
      : 'reading',
    mobileAutofocusPending: state.phone && !source && (format === 'docx' || format === 'markdown'),
  })
  const work = workOf(workspace, tab)
  work.releaseDraft = draft.release
  if (options.comments?.length) {
    work.toRestore = options.comments
    work.keptComments = JSON.stringify(options.comments)
  }
  adoptOperations(workspace, id, options.operations)
  state.tabs = [...state.tabs, tab]
  const { activate = true } = options
  if (typeof activate === 'function' ? activate() : activate) {
    state.activeId = id
    // The button that it was asked for with doesn't need the keys any more: the editor takes them.
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  }
  state.message = draft.isCopy ? { key: 'open.isCopy', parameters: { name: fileName } } : undefined
}

/** A draft that another window has open is opened as a copy, so that neither overwrites the other. */
async function takeDraft(id: string | undefined) {
  const release = id && (await holdDraft(id))
  if (id && release) return { id, release, isCopy: false }
  const own = `draft-${crypto.randomUUID()}`
  return { id: own, release: await holdDraft(own), isCopy: !!id }
}

/** Says that a file is being read, and waits until it shows: older formats are converted first, which can take seconds. */
async function announceReading({ state }: Workspace): Promise<void> {
  state.progress = 'open.reading'
  await rendered()
}

/** Until the page shows what was changed. A page in the background doesn't draw; it needn't be waited for. */
async function rendered(): Promise<void> {
  await nextTick()
  if (document.visibilityState === 'hidden') return
  await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
}

export async function openDraft(
  workspace: Workspace,
  record: DraftRecord,
  mode: 'reading' | 'editing' = 'reading',
): Promise<void> {
  const open = workspace.state.tabs.find((tab) => tab.autosaveId === record.id)
  if (open) {
    workspace.state.activeId = open.id
    return
  }
  awaitText(workspace)
  await whileOpening(workspace, () => openRecord(workspace, record, mode))
  const isOpen = workspace.state.tabs.some((tab) => tab.autosaveId === record.id)
  // What is read every day stands at the top, as if its file had been opened again. Drafts keep the time of their words.
  if (isOpen && !record.isDraft) await updateRecord(workspace, record.id, { savedAt: Date.now() }).catch(() => {})
}

function openRecord(workspace: Workspace, record: DraftRecord, mobileMode: 'reading' | 'editing' = 'reading') {
  const { id, format, fileName, blob, savedAt, preview: _, ...fields } = record
  const kept = { ...fields, autosaveId: id, autosavedAt: savedAt, mobileMode }
  return openDocument(workspace, format as AppFormat, fileName, blob, kept)
}

/** Their new documents take letters at once, or what is pasted. */
const TYPED_FORMATS: ReadonlySet<AppFormat> = new Set(['docx', 'xlsx', 'pptx', 'vsdx', 'markdown'])

/** What is typed from now on is meant for a document that is about to open without bytes, or with unsaved work. */
export function awaitTyping(workspace: Workspace, format: AppFormat, isRestored = false): void {
  const { state } = workspace
  if (TYPED_FORMATS.has(format))
    ifNothingOpens(
      workspace,
      keepEarlyTyping(() => state.opening, isRestored),
    )
}

/** The same of one with bytes. On phones files open for reading. */
export function awaitText(workspace: Workspace): void {
  const { state } = workspace
  if (!state.opening && !state.phone)
    ifNothingOpens(
      workspace,
      keepEarlyText(() => state.opening),
    )
}

/** Kinds of which a new document is on its way: a second press on a slow button makes no other one. */
const onTheirWay = new WeakMap<Workspace, Set<AppFormat>>()

/** It waits for what is being opened. */
export async function createNewDocument(workspace: Workspace, format: AppFormat): Promise<void> {
  const formats = onTheirWay.get(workspace) ?? new Set()
  onTheirWay.set(workspace, formats)
  if (formats.has(format)) return
  formats.add(format)
  if (workspace.state.opening) {
    // What is typed meanwhile is for this one.
    const release = holdKeys(WHILE_IT_LOADS)
    while (workspace.state.opening) {
      await current.get(workspace)
      await nextTick()
    }
    awaitTyping(workspace, format)
    release()
  } else awaitTyping(workspace, format)
  await whileOpening(workspace, () => createNumbered(workspace, format))
  formats.delete(format)
}

/** Numbered where a document of that name is open, in the recent list or has unsaved work left: "Notes 2.md". */
async function createNumbered(workspace: Workspace, format: AppFormat): Promise<void> {
  const { baseNames, extension } = formatRow(workspace, format)
  const baseName = baseNames[isInChinese(workspace) ? 1 : 0]
  // A device with many notebooks may take long to list them.
  await Promise.race([workspace.listing?.catch(() => {}), new Promise((resolve) => setTimeout(resolve, 3000))])
  const { tabs, records, keptWork } = workspace.state
  const taken = new Set([...tabs, ...records, ...keptWork].map(({ fileName }) => fileName))
  let fileName = `${baseName}.${extension}`
  for (let number = 2; taken.has(fileName); number++) fileName = `${baseName} ${number}.${extension}`
  await openDocument(workspace, format, fileName)
}

/** Opens a template's bytes as a new document of that name. */
export async function openTemplate(workspace: Workspace, fileName: string, content: Blob): Promise<void> {
  const key = loaderForExtension(extensionOf(fileName))
  if (!key) throw new AppFailure('open.unknownKind')
  awaitText(workspace)
  await whileOpening(workspace, () =>
    openDocument(workspace, key, fileName, content, { isDraft: true, mobileMode: 'editing' }),
  )
}
