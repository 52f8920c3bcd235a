import { computed, getCurrentScope, onScopeDispose, ref, shallowRef, type Ref, type ShallowRef, watch } from 'vue'
import type { EditorBindingContext } from '@/core/artifacts'
import {
  chooseKeptWork,
  contentTag,
  type DocumentVersion,
  holdSnapshot,
  NEW_DOCUMENT,
  snapshotPlaces,
  type PersistenceArtifact,
  RecoveryController,
  type RecoveryControllerOptions,
  type RecoveryRecord,
  RecoveryStore,
  takeChosenWork,
  type VersionAdapter,
  VersionConflictError,
  VersionHistoryController,
} from '@/core/recovery'
import { failureText, holdKeys, useEditorI18n } from '@/ui/base'
import { versionTexts } from './texts'

/** "offered" where a host keeps each change itself, as a phone's workspace does: only what was kept before is offered then. */
export type RecoveryUse = boolean | 'offered'

/** What an editor in a workspace does about unsaved work. */
export const recoveryUseOf = ({ role, ribbonMode }: Pick<EditorBindingContext, 'role' | 'ribbonMode'>): RecoveryUse =>
  role === 'editor' && (ribbonMode === 'desktop' || 'offered')

export interface PersistenceWorkspaceOptions {
  readonly artifact: PersistenceArtifact
  readonly versionAdapter: () => VersionAdapter | undefined
  /** False switches recovery off; without a store of the host's own, the browser's database is used. */
  readonly recoveryStore: () => RecoveryControllerOptions['store'] | boolean | undefined
  /** May change while the document is open, as where a phone's layout, whose workspace keeps drafts, becomes a wide one. */
  readonly recoveryEnabled: () => RecoveryUse
  readonly recovery?: Pick<RecoveryControllerOptions, 'debounceMs' | 'maxAgeMs' | 'maxBytes'>
  readonly fileName: () => string
  /** What the document was opened from. With a file or bytes, kept work knows whether it belongs to them. */
  readonly source: () => unknown
  readonly onError: (error: Error) => void
  /** Others have the document, too. Kept work would take its place for one of them alone. */
  readonly isShared?: () => boolean
  /**
   * Whether `onOpenCopy` can show kept work now. It comes beside documents that are shared or were changed since they were
   * opened, and beside those that it doesn't belong to; without this it takes their place, and what was changed is kept
   * and offered in its turn.
   */
  readonly canOpenBeside?: () => boolean
  /** Shows a file as a document of its own. */
  readonly onOpenCopy: (file: Blob, version?: DocumentVersion) => unknown
  readonly onVersionSaved?: (version: DocumentVersion) => void
  readonly onVersionRestored?: (version: DocumentVersion) => void
  readonly onRecoveryRestored?: (record: RecoveryRecord) => void
}

/**
 * What keeps the work of an open document: a snapshot in this browser while somebody works, and the versions of its host.
 * The actions reject after the failure went to `onError`.
 */
export interface PersistenceWorkspace {
  readonly versions: Readonly<ShallowRef<readonly DocumentVersion[]>>
  readonly selectedVersionId: Ref<string | undefined>
  readonly isListing: Readonly<Ref<boolean>>
  readonly isBusy: Readonly<Ref<boolean>>
  readonly versionError: Readonly<Ref<string>>
  /** Kept work that is being offered. */
  readonly recoveryRecord: Readonly<ShallowRef<RecoveryRecord | undefined>>
  /** People are asked about it. Work that they have chosen already comes back by itself, unless that fails. */
  readonly isAsking: Readonly<Ref<boolean>>
  /** The offered work was done in another file of this name, or in another state of this one. */
  readonly isRecoveryForeign: Readonly<Ref<boolean>>
  /** The offered work stood in the document until other kept work was restored there. */
  readonly isRecoveryReplaced: Readonly<Ref<boolean>>
  /** Work that people have chosen is on its way; the document is empty until then. */
  readonly isReturning: Readonly<Ref<boolean>>
  /** The document is open, but kept work may still take its place. */
  readonly isUndecided: Readonly<Ref<boolean>>
  readonly recoveryError: Readonly<Ref<string>>
  /** Why unsaved work isn't kept; empty while it is, and once people have read it. */
  readonly keepingError: Ref<string>
  /** Saving a version met a newer one. */
  readonly hasConflict: Ref<boolean>
  /** The first document is on its way: looks for what was kept of it, so that the question comes along with it. */
  documentOpening(): void
  /**
   * Another document was loaded, or couldn't be: offers what was kept of it. Not for snapshots that are restored.
   */
  documentOpened(): Promise<void>
  /** After every change, also of a text that is still being typed. Its age is in milliseconds. */
  documentChanged(age?: number): void
  /** The document was saved, or has no changes any more. */
  confirmSaved(): Promise<void>
  refreshVersions(): Promise<void>
  saveVersion(label?: string): Promise<void>
  restoreVersion(version: DocumentVersion): Promise<void>
  openVersionCopy(version: DocumentVersion): Promise<void>
  restoreRecovery(): Promise<void>
  discardRecovery(): Promise<void>
  /** Keeps the offered work for another time. */
  postponeRecovery(): void
  keepLocalAfterConflict(): Promise<void>
  openRemoteAfterConflict(): Promise<void>
  saveCopyAfterConflict(): Promise<void>
  /** The version that saving has met, for editors that can compare or merge it. Ends the question. */
  readNewerVersion(): Promise<NewerVersion>
  /** The document has all that this version has: the next save goes on from it. */
  goOnFrom(version: DocumentVersion): void
}

export interface NewerVersion {
  readonly version: DocumentVersion
  readonly file: Blob
  /** What both this version and the open document began with, where the host knows it. */
  readonly base?: Blob
}

const LONGEST_OPENING = 30_000
/** Whoever works doesn't wait for a browser that gives no answer. */
const LONGEST_SEARCH = 10_000

interface Place {
  readonly documentId: string
  readonly release: () => void
  readonly record: RecoveryRecord | undefined
}

interface FoundWork {
  readonly content: string | undefined
  readonly kept: readonly Place[]
  readonly free: Place | undefined
}

/** What was begun before the document was open. */
interface EarlySearch {
  readonly documentId: string
  readonly source: unknown
  readonly finding: Promise<FoundWork>
  found?: FoundWork
}

/** Whether a file has all of some kept work. Comments that wait to be sent are in no file. */
const isInFile = ({ isInDraft, draftEtag, comments }: RecoveryRecord, content: string | undefined): boolean =>
  isInDraft === true && draftEtag === content && !comments?.length

let browserStore: RecoveryStore | undefined

export function createPersistenceWorkspace(options: PersistenceWorkspaceOptions): PersistenceWorkspace {
  const { artifact } = options
  const versions = shallowRef<readonly DocumentVersion[]>([])
  const selectedVersionId = ref<string>()
  const isListing = ref(false)
  const isBusy = ref(false)
  const i18n = useEditorI18n(versionTexts)
  const versionError = ref('')
  const recoveryRecord = shallowRef<RecoveryRecord>()
  const isChosen = ref(false)
  const isReplaced = ref(false)
  const recoveryError = ref('')
  const keepingError = ref('')
  /** What people were told already: every further snapshot would fail the same way. */
  let toldFailure: string | undefined
  const hasConflict = ref(false)
  /** The version that the next save goes on from. */
  let baseVersionId: string | undefined
  /** Names the file that the document was opened from, until it is saved to another one. */
  let content: string | undefined
  /** What is kept under the name of the document, and could be offered. */
  let offered: readonly Place[] = []
  /** Where this document's own snapshots go. */
  let own: Place | undefined
  let opening = 0
  let isOpened = false
  /** The file that the document was opened from is behind it. */
  let isSaved = false
  let early: EarlySearch | undefined
  const isLooking = ref(false)
  const isReturning = ref(false)
  /** The question may come late, and somebody has begun to work. */
  let hasNewWork = false

  const given = options.recoveryStore()
  const store = typeof given === 'object' ? given : (browserStore ??= new RecoveryStore())
  const isWanted = () => given !== false && options.recoveryEnabled() !== false
  const isKeeping = () => given !== false && options.recoveryEnabled() === true
  const recovery = new RecoveryController({
    ...options.recovery,
    artifact: Object.create(artifact, {
      documentId: { get: () => own?.documentId ?? artifact.documentId },
      dirty: { get: () => isKeeping() && artifact.dirty },
    }),
    store,
    enabled: false,
    fileName: options.fileName,
    baseVersion: () => ({ ...(baseVersionId !== undefined && { baseVersionId }), ...(content && { etag: content }) }),
    // A snapshot that nobody needs any more is no fault.
    onError(error) {
      if (error.code === 'aborted') return
      if (artifact.dirty && error.code !== toldFailure) {
        toldFailure = error.code
        keepingError.value = failureText(i18n.value, error, 'recovery')
      }
      options.onError(error)
    },
  })

  async function read(documentId: string): Promise<RecoveryRecord | undefined> {
    try {
      return await store.get(documentId, artifact.format)
    } catch (error) {
      // A broken record is gone by now.
      options.onError(error as Error)
      return undefined
    }
  }

  async function holdPlace(documentId: string): Promise<Place | undefined> {
    const release = await holdSnapshot({ documentId, format: artifact.format })
    return release && { documentId, release, record: await read(documentId) }
  }

  /** Leaves places without work to other windows. */
  async function holdKept(documentId: string): Promise<Place | undefined> {
    if (!(await read(documentId))) return undefined
    const place = await holdPlace(documentId)
    if (place?.record) return place
    place?.release()
    return undefined
  }

  const releaseAll = () => {
    // Until it has a place of its own, the document could only write over the kept work.
    recovery.setEnabled(false)
    for (const place of [...offered, ...(own ? [own] : [])]) place.release()
    offered = []
    own = undefined
    isReplaced.value = false
    recoveryRecord.value = undefined
  }

  async function documentOpened(): Promise<void> {
    isOpened = true
    isSaved = false
    const chosenId = isWanted() ? takeChosenWork({ format: artifact.format, fileName: options.fileName() }) : undefined
    if (chosenId === undefined) return lookForWork()
    // The document is empty until the chosen work takes its place: what is typed meanwhile belongs there.
    const release = holdKeys(LONGEST_OPENING)
    isReturning.value = true
    try {
      await lookForWork(chosenId)
    } finally {
      isReturning.value = false
      release()
    }
  }

  async function findWork(source: unknown): Promise<FoundWork> {
    let tag = source === undefined || source === null ? NEW_DOCUMENT : undefined
    if (source instanceof Blob || source instanceof ArrayBuffer || source instanceof Uint8Array) {
      const file = source instanceof Blob ? source : new Blob([source as BlobPart])
      // A file that can't be read any more has no name.
      tag = await contentTag(file).catch(() => undefined)
    }
    const kept: Place[] = []
    let free: Place | undefined
    const places = [...snapshotPlaces(artifact.documentId)]
    while (places.length > 0 && !free) {
      const place = await holdPlace(places.shift()!)
      if (place?.record) kept.push(place)
      else free = place
    }
    // Where work was discarded or saved, that of a later place is still there.
    const further = await Promise.all(places.map(holdKept))
    return { content: tag, kept: [...kept, ...further.filter((place) => place !== undefined)], free }
  }

  const letGo = ({ kept, free }: FoundWork) => {
    for (const place of [...kept, free]) place?.release()
  }

  function documentOpening() {
    // An open document needs its places until another one has taken its own.
    if (early || own || offered.length > 0 || !isWanted()) return
    const source = options.source()
    const search: EarlySearch = { documentId: artifact.documentId, source, finding: findWork(source) }
    early = search
    // Whoever waits for it hears of a failure.
    search.finding.then((found) => (search.found = found)).catch(() => {})
  }

  async function lookForWork(chosenId?: string): Promise<void> {
    const current = ++opening
    releaseAll()
    baseVersionId = undefined
    content = undefined
    isLooking.value = false
    hasNewWork = false
    const search = early
    early = undefined
    const isMeant =
      !!search && isWanted() && search.documentId === artifact.documentId && search.source === options.source()
    const lettingGo = isMeant ? undefined : search?.finding.then(letGo, () => {})
    if (!isWanted()) return
    // It is there as a rule. Nothing is awaited then: the question is drawn together with the document.
    let found = isMeant ? search.found : undefined
    if (!found) {
      isLooking.value = true
      const endLooking = () => current === opening && (isLooking.value = false)
      const timer = setTimeout(endLooking, LONGEST_SEARCH)
      try {
        await lettingGo
        found = await (isMeant ? search.finding : findWork(options.source()))
      } finally {
        clearTimeout(timer)
        endLooking()
      }
    }
    const held = found.kept.find(({ documentId }) => documentId === chosenId)
    const chosen = held ?? (chosenId === undefined ? undefined : await holdPlace(chosenId))
    if (current !== opening) {
      letGo(found)
      chosen?.release()
      return
    }
    content = found.content
    const kept: Place[] = []
    let { free } = found
    for (const place of found.kept) {
      if (place === chosen) continue
      if (!isInFile(place.record!, content)) {
        kept.push(place)
        continue
      }
      store.delete(place.documentId, artifact.format).catch(options.onError)
      if (free) place.release()
      else free = place
    }
    own = free ?? kept.pop()
    recovery.setEnabled(own !== undefined)
    offered = kept.toSorted((one, other) => other.record!.createdAt.localeCompare(one.record!.createdAt))
    if (chosen?.record) offered = [chosen, ...offered]
    else chosen?.release()
    isChosen.value = !!chosen?.record
    recoveryRecord.value = offered[0]?.record
    // What fails is told where the work is offered.
    if (chosen?.record) return restoreRecovery().catch(() => void (isChosen.value = false))
    // Somebody may have begun to work meanwhile.
    recovery.schedule()
  }

  /** Nothing was kept of the document since it was opened, and now something has to be. */
  async function beginKeeping() {
    const version = baseVersionId
    const looking = lookForWork()
    baseVersionId = version
    hasNewWork = artifact.dirty
    await looking
    if (isSaved) content = undefined
  }
  watch(isWanted, (wanted) => {
    if (wanted && isOpened && !own && offered.length === 0 && !isLooking.value) beginKeeping().catch(options.onError)
  })
  watch(isKeeping, (keeping) => keeping && recovery.schedule())
  // Kept work is found by the document's name.
  watch(options.fileName, () => recovery.schedule())

  function documentChanged(age?: number) {
    if (!isWanted()) return
    hasNewWork = artifact.dirty
    const { enabled, capturing, lastCapturedAt } = recovery.getState()
    if (artifact.dirty) recovery.schedule(age)
    // What was kept has been taken back since. A failure has been reported.
    else if (enabled && (capturing || lastCapturedAt)) recovery.discard().catch(() => {})
  }
  let keptAt: string | undefined
  recovery.subscribe(({ lastCapturedAt }) => {
    if (lastCapturedAt === keptAt) return
    keptAt = lastCapturedAt
    toldFailure = undefined
    keepingError.value = ''
  })

  /** The place of what was done since the document was opened, with all of it. */
  async function keepNewWork(): Promise<Place | undefined> {
    if (!own || !hasNewWork || isChosen.value) return undefined
    // A snapshot that is being taken may lack the last words.
    if (recovery.getState().capturing) await recovery.flush().catch(() => {})
    const record = await recovery.flush()
    return record && { ...own, record }
  }

  const isRecoveryForeign = computed(() => {
    const { etag, draftEtag } = recoveryRecord.value ?? {}
    return etag !== undefined && content !== undefined && etag !== content && draftEtag !== content
  })

  async function restoreRecovery(): Promise<void> {
    const { value: record } = recoveryRecord
    if (!record) return
    const isOther = isRecoveryForeign.value && content !== NEW_DOCUMENT
    const isTaken = options.isShared?.() || (!isChosen.value && (hasNewWork || isOther))
    if (isTaken && options.canOpenBeside?.()) {
      goOn()
      chooseKeptWork(record, options.fileName())
      await options.onOpenCopy(record.blob)
      return
    }
    isBusy.value = true
    const hadNewWork = hasNewWork
    let isKept = false
    try {
      const replaced = await keepNewWork()
      isKept = true
      // Until the places are changed, nothing may write over the work that was there before, or remove it.
      recovery.setEnabled(false)
      hasNewWork = false
      await recovery.restore(record)
      // From now on its place holds what becomes of it.
      const [place, ...rest] = offered
      const next = isReplaced.value ? undefined : replaced
      if (!next) own?.release()
      own = place
      offered = next ? [next] : []
      for (const other of rest) other.release()
      recoveryError.value = ''
      isReplaced.value = next !== undefined
      recoveryRecord.value = next?.record
      baseVersionId = record.baseVersionId
      options.onRecoveryRestored?.(record)
    } catch (error) {
      hasNewWork ||= hadNewWork
      // The codes of the store speak of keeping work; what failed after that is opening it.
      const { cause } = error as Error
      recoveryError.value = failureText(i18n.value, (isKept && cause) || error, 'recovery')
      throw error
    } finally {
      recovery.setEnabled(own !== undefined)
      if (hasNewWork) recovery.schedule()
      isBusy.value = false
    }
  }

  /** The offered work is decided on; the next one follows. */
  function goOn() {
    const [place, ...rest] = offered
    place?.release()
    offered = rest
    isChosen.value = false
    recoveryError.value = ''
    recoveryRecord.value = rest[0]?.record
  }

  const flushHidden = () => {
    if (document.visibilityState === 'hidden' && recovery.getState().pending) void recovery.flush().catch(() => {})
  }
  document.addEventListener('visibilitychange', flushHidden)
  if (getCurrentScope()) {
    onScopeDispose(() => {
      document.removeEventListener('visibilitychange', flushHidden)
      opening++
      recovery.dispose()
      releaseAll()
      void early?.finding.then(letGo, () => {})
    })
  }

  function history(): VersionHistoryController {
    const adapter = options.versionAdapter()
    if (!adapter) throw new Error(i18n.value.t('versions.none'))
    return new VersionHistoryController({ artifact, adapter, onError: options.onError })
  }

  async function work(run: () => Promise<unknown>): Promise<void> {
    isBusy.value = true
    versionError.value = ''
    try {
      await run()
    } catch (error) {
      if (error instanceof VersionConflictError) hasConflict.value = true
      else versionError.value = failureText(i18n.value, error, 'versions')
      throw error
    } finally {
      isBusy.value = false
    }
  }

  async function refreshVersions(): Promise<void> {
    isListing.value = true
    versionError.value = ''
    try {
      versions.value = await history().list()
    } catch (error) {
      versionError.value = failureText(i18n.value, error, 'versions')
      throw error
    } finally {
      isListing.value = false
    }
  }

  async function storeVersion(label?: string): Promise<void> {
    const saved = await history().save({
      ...(label !== undefined && { label }),
      ...(baseVersionId !== undefined && { baseVersionId }),
    })
    baseVersionId = saved.id
    selectedVersionId.value = saved.id
    options.onVersionSaved?.(saved)
    await refreshVersions()
  }

  /** The newest version, which somebody else has saved. */
  async function remoteVersion(): Promise<DocumentVersion> {
    await refreshVersions()
    const [newest] = versions.value
    if (!newest) throw new Error(i18n.value.t('versions.failure.not-found'))
    return newest
  }

  return {
    versions,
    selectedVersionId,
    isListing,
    isBusy,
    versionError,
    recoveryRecord,
    isAsking: computed(() => recoveryRecord.value !== undefined && !isChosen.value),
    isRecoveryForeign,
    isRecoveryReplaced: isReplaced,
    isReturning,
    isUndecided: computed(() => isLooking.value || recoveryRecord.value !== undefined),
    recoveryError,
    keepingError,
    hasConflict,
    documentOpening,
    documentOpened,
    documentChanged,
    confirmSaved: async () => {
      keepingError.value = ''
      content = undefined
      isSaved = true
      if (recovery.getState().enabled) await recovery.confirmSaved()
    },
    refreshVersions,
    saveVersion: (label) => work(() => storeVersion(label)),
    restoreVersion: (version) =>
      work(async () => {
        await history().restore(version.id)
        baseVersionId = version.id
        options.onVersionRestored?.(version)
      }),
    openVersionCopy: (version) => work(async () => options.onOpenCopy(await history().load(version.id), version)),
    restoreRecovery,
    async discardRecovery() {
      const [place] = offered
      if (!place) return
      try {
        await store.delete(place.documentId, artifact.format)
        goOn()
      } catch (error) {
        recoveryError.value = failureText(i18n.value, error, 'recovery')
        options.onError(error as Error)
        throw error
      }
    },
    postponeRecovery() {
      for (const place of offered) place.release()
      offered = []
      recoveryError.value = ''
      recoveryRecord.value = undefined
    },
    keepLocalAfterConflict: () =>
      work(async () => {
        baseVersionId = (await remoteVersion()).id
        await storeVersion()
        hasConflict.value = false
      }),
    openRemoteAfterConflict: () =>
      work(async () => {
        const remote = await remoteVersion()
        // Beside the own work, which stays as it is.
        await options.onOpenCopy(await history().load(remote.id), remote)
        hasConflict.value = false
      }),
    saveCopyAfterConflict: () =>
      work(async () => {
        await options.onOpenCopy(await artifact.exportSnapshot())
        hasConflict.value = false
      }),
    async readNewerVersion() {
      let found: NewerVersion | undefined
      await work(async () => {
        const version = await remoteVersion()
        const file = await history().load(version.id)
        const base = baseVersionId === undefined ? undefined : await history().load(baseVersionId)
        found = { version, file, ...(base && { base }) }
        hasConflict.value = false
      })
      return found!
    },
    goOnFrom: (version) => void (baseVersionId = version.id),
  }
}
