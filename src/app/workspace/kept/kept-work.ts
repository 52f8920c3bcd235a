import { chooseKeptWork, contentTag, NEW_DOCUMENT, type RecoveryRecord, RecoveryStore } from '@/core/recovery'
import { AppFailure } from '../../failure'
import type { DraftRecord } from '../../host/draft-record'
import { nameOfContent } from '../formats/file-kinds'
import type { AppFormat } from '../formats/format-table'
import { awaitText, awaitTyping, openDocument, whileOpening } from '../opening'
import { reportError, textOf, type Workspace, type WorkspaceState } from '../workspace'

const store = new RecoveryStore()

export const nameOfKeptWork = ({ fileName, documentId }: RecoveryRecord): string => fileName ?? documentId

/** Work on a document that became a file of another kind when it was saved has the name that it was opened with. */
const isOf = (work: RecoveryRecord) => {
  const name = nameOfKeptWork(work)
  const nameIn = ({ type }: Blob) => (work.draftEtag === undefined ? name : nameOfContent(name, type))
  return ({ format, fileName, blob }: DraftRecord) =>
    format === work.format && (fileName === name || fileName === nameIn(blob))
}

/** A document that was never saved is in no list, though another one may have got its name in another window. */
const isUnlisted = ({ etag, draftEtag }: RecoveryRecord) => etag === NEW_DOCUMENT && draftEtag === undefined

/**
 * The work by the ids of the documents that it was done in. Several files can have one name: one that is open has work
 * of its own, and is no way to this.
 */
async function recordsOf(
  works: readonly RecoveryRecord[],
  state: WorkspaceState,
): Promise<ReadonlyMap<string, RecoveryRecord>> {
  const open = new Set(state.tabs.map(({ autosaveId }) => autosaveId))
  const byUse = state.records.toSorted((one, other) => other.savedAt - one.savedAt)
  const rest = new Set(byUse.toSorted((one, other) => Number(open.has(one.id)) - Number(open.has(other.id))))
  const found = new Map<string, RecoveryRecord>()
  const take = (work: RecoveryRecord, record: DraftRecord | undefined) => {
    if (!record) return false
    rest.delete(record)
    found.set(record.id, work)
    return true
  }
  const others: RecoveryRecord[] = []
  for (const work of works) {
    if (isUnlisted(work)) continue
    const named = (work.draftEtag ?? work.etag) === undefined ? [] : [...rest].filter(isOf(work))
    const tags = await Promise.all(named.map(({ blob }) => contentTag(blob).catch(() => undefined)))
    const isFrom = (etag: string | undefined) => (_: DraftRecord, index: number) =>
      etag !== undefined && tags[index] === etag
    if (!take(work, named.find(isFrom(work.draftEtag)) ?? named.find(isFrom(work.etag)))) others.push(work)
  }
  // Of a file that was saved since, the content isn't known any more: it is the one that was used last.
  for (const work of others) take(work, [...rest].find(isOf(work)))
  return found
}

/**
 * Looks for unsaved work that a crash left in this browser. What stands in the recent list is marked there, and offered
 * when it is opened.
 */
export async function refreshKeptWork(workspace: Workspace): Promise<void> {
  const { state, appFormats } = workspace
  try {
    const left = await store.listLeftBehind()
    state.keptWork = left.filter(
      (work) =>
        (isUnlisted(work) || !state.records.some(isOf(work))) &&
        appFormats.some(({ format }) => format === work.format),
    )
    const found = await recordsOf(left, state)
    state.recordsWithKeptWork = new Map(
      Array.from(found, ([id, { createdAt }]) => [id, Date.parse(createdAt) || 0] as const),
    )
    // Documents that were renamed while they were open kept it under their old names.
    for (const { id, fileName } of state.records) {
      const work = found.get(id)
      if (work) await store.rename(work, fileName)
    }
  } catch (cause) {
    reportError(workspace, new AppFailure('drafts.databaseFailed', {}, { cause }))
  }
}

/** The work that was left behind in a document of the recent list goes along with its new name. */
export async function renameKeptWork({ state }: Workspace, id: string, fileName: string): Promise<void> {
  const work = (await recordsOf(await store.listLeftBehind(), state)).get(id)
  if (work) await store.rename(work, fileName)
}

/** Whoever deletes a document from the recent list gives up the work that was left behind in it, too. */
export async function forgetKeptWork({ state }: Workspace, id: string): Promise<void> {
  const work = (await recordsOf(await store.listLeftBehind(), state)).get(id)
  if (work) await store.delete(work.documentId, work.format)
}

/** Another window may have gone on with the work, or given it up, since it was listed here. */
async function askIfLeft(workspace: Workspace, work: RecoveryRecord): Promise<void> {
  await refreshKeptWork(workspace)
  const isThis = ({ documentId, format }: RecoveryRecord) => documentId === work.documentId && format === work.format
  if (!workspace.state.keptWork.some(isThis)) throw new AppFailure('kept.isElsewhere', { name: nameOfKeptWork(work) })
}

/** Opens it as a document with unsaved changes. The snapshot stays until these are saved or given up. */
export async function restoreKeptWork(workspace: Workspace, work: RecoveryRecord): Promise<void> {
  // Cells are filled: what is typed before anybody sees them must not replace any.
  if (work.format === 'xlsx') awaitText(workspace)
  else awaitTyping(workspace, work.format as AppFormat, true)
  await whileOpening(workspace, async () => {
    const fileName = nameOfKeptWork(work)
    await askIfLeft(workspace, work)
    chooseKeptWork(work, fileName)
    await openDocument(workspace, work.format as AppFormat, fileName)
  })
}

export async function discardKeptWork(workspace: Workspace, work: RecoveryRecord): Promise<void> {
  const isSure = await workspace.dialogs.confirm(
    textOf(workspace, 'kept.discardQuestion', { name: nameOfKeptWork(work) }),
    { destructive: true, confirmLabel: textOf(workspace, 'kept.discard') },
  )
  if (!isSure) return
  try {
    await askIfLeft(workspace, work)
    await store.delete(work.documentId, work.format)
  } catch (error) {
    reportError(workspace, error)
  }
  await refreshKeptWork(workspace)
}
