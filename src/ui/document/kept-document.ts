import { nextTick } from 'vue'
import { canOpenBeside, requestFileDelivery } from '@/core/host'
import type { PersistenceArtifact } from '@/core/recovery'
import type { CommentDrafts } from '@/ui/canvas'
import { createPersistenceWorkspace, type PersistenceWorkspace } from '@/ui/versions'
import type { DocumentEmit, DocumentProps } from './document-props'
import { noteShown, type OpenOptions } from './open-document'

export interface KeptDocumentPorts {
  readonly props: Readonly<DocumentProps>
  readonly emit: DocumentEmit
  readonly format: string
  /** The name of a document that has none. */
  readonly nameless: string
  readonly revision: () => number
  readonly isDirty: () => boolean
  readonly exportSnapshot: NonNullable<PersistenceArtifact['exportSnapshot']>
  readonly open: (file: File, options: OpenOptions) => Promise<void>
}

/** The document as recovery and versions see it. */
export interface KeptDocument {
  readonly workspace: PersistenceWorkspace
  /** A snapshot is being opened, which arrives as unsaved changes. */
  isOpeningSnapshot(): boolean
  /** While several people share the document. The function is called when a snapshot has taken its place. */
  noteSharing(onReplaced: (() => void) | undefined): void
  /** Opens the document as it is now beside this one, as unsaved work. False where the host has no room for it. */
  openCopy(): Promise<boolean>
  /** Where people write comments: what they haven't sent is kept with the document. */
  noteComments(drafts: Pick<CommentDrafts, 'written' | 'restore'>): void
  /** Call it when something was written there, sent or given up. */
  commented(): void
  /** What isn't sent, as plain values, for workspaces that keep drafts themselves; `restoreComments` offers it again. */
  writtenComments(): readonly unknown[]
  restoreComments(written: readonly unknown[]): void
  /** Call it when a document begins to open. */
  opening(): void
  /** Call it when a document was opened, or couldn't be; with whether it holds work already that no file has. */
  opened(isUnsaved?: boolean): void
  changed(): void
  /** The document was saved, or has no changes any more. */
  saved(): void
}

export function useKeptDocument(ports: KeptDocumentPorts): KeptDocument {
  const { props, emit } = ports
  const fileName = () => props.fileName?.trim() || ports.nameless
  let isOpeningSnapshot = false
  let onReplaced: (() => void) | undefined
  /** A damaged file that opened mended counts as changed, but a crash costs nobody's work. */
  let hasWork = false
  let drafts: Parameters<KeptDocument['noteComments']>[0] | undefined
  /** The latest snapshot may have some. */
  let hasKeptComments = false
  const comments = () => drafts?.written() ?? []
  const restoreComments = (written: readonly unknown[]) =>
    drafts?.restore(written as ReturnType<CommentDrafts['written']>)
  const artifact: PersistenceArtifact = {
    format: ports.format,
    get documentId() {
      return props.documentId?.trim() || fileName()
    },
    get revision() {
      return ports.revision()
    },
    get dirty() {
      return (hasWork && ports.isDirty()) || comments().length > 0
    },
    get comments() {
      const written = comments()
      hasKeptComments = written.length > 0
      return written
    },
    exportSnapshot: ports.exportSnapshot,
    async openSnapshot(file, { signal, comments: kept } = {}) {
      isOpeningSnapshot = true
      const replaced = onReplaced
      try {
        // The open document stays when the snapshot can't be opened.
        await ports.open(new File([file], fileName(), { type: file.type }), {
          isBeside: true,
          isUnsaved: true,
          ...(signal && { signal }),
        })
        replaced?.()
        if (!kept) return
        // The fields of the document before forget what was written there.
        await nextTick()
        restoreComments(kept)
      } finally {
        isOpeningSnapshot = false
      }
    },
  }
  const workspace = createPersistenceWorkspace({
    artifact,
    versionAdapter: () => props.versionAdapter,
    recoveryStore: () => props.recoveryStore,
    // Documents open for reading where the host keeps each change.
    recoveryEnabled: () =>
      props.recoveryEnabled === 'offered' ? 'offered' : props.recoveryEnabled === true && props.readonly !== true,
    recovery: {
      debounceMs: props.recoveryDebounceMs,
      maxAgeMs: props.recoveryMaxAgeMs,
      maxBytes: props.recoveryMaxBytes,
    },
    fileName,
    isShared: () => onReplaced !== undefined,
    canOpenBeside,
    source() {
      const { source, modelValue } = props as { readonly source?: unknown; readonly modelValue?: unknown }
      return source ?? modelValue
    },
    onError(error) {
      // The panels and messages of this workspace say it.
      noteShown(error)
      emit('error', error)
    },
    async onOpenCopy(blob, version) {
      emit('versionOpenCopy', version, blob)
      // Without a workspace the host alone can show it.
      if (canOpenBeside())
        await requestFileDelivery({ blob, fileName: fileName(), intent: 'open', isUnsaved: !version })
    },
    onVersionSaved: (version) => emit('versionSaved', version),
    onVersionRestored: (version) => emit('versionRestored', version),
    onRecoveryRestored: () => emit('recoveryRestored'),
  })
  // Failures have reached the editor's error event, and its panels show them.
  const quietly = (work: Promise<unknown>) => void work.catch(() => {})
  /** No file has them. */
  const keepComments = () => void (comments().length > 0 && workspace.documentChanged())
  return {
    workspace,
    isOpeningSnapshot: () => isOpeningSnapshot,
    async openCopy() {
      if (!canOpenBeside()) return false
      const blob = await ports.exportSnapshot()
      quietly(requestFileDelivery({ blob, fileName: fileName(), intent: 'open', isUnsaved: true }))
      return true
    },
    noteSharing: (replaced) => void (onReplaced = replaced),
    opening: () => isOpeningSnapshot || workspace.documentOpening(),
    opened(isUnsaved = false) {
      hasWork = isUnsaved
      if (!isOpeningSnapshot) quietly(workspace.documentOpened())
    },
    changed() {
      hasWork = true
      workspace.documentChanged()
    },
    saved: () => quietly(workspace.confirmSaved().then(keepComments)),
    noteComments: (given) => void (drafts = given),
    writtenComments: comments,
    restoreComments,
    commented() {
      if (artifact.dirty) workspace.documentChanged()
      else if (hasKeptComments) {
        hasKeptComments = false
        quietly(workspace.confirmSaved())
      }
    },
  }
}
