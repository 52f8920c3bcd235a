import { nextTick } from 'vue'
import { addDraft } from '../../host/draft-store'
import { surfaceOf } from '../document-surface'
import type { DocumentTab } from '../document-tab'
import { forgetEarlier, keepRecord, noteLoaded, recordFields, updateRecord } from './recent-list'
import { inSpareTime } from './spare-time'
import { findTab, revisionOf, type Workspace } from '../workspace'

/**
 * Puts a document that was opened into the recent list, and takes its picture again when it has changed. Failures only
 * cost the picture.
 */
export async function refreshPreview(workspace: Workspace, tab: DocumentTab): Promise<void> {
  if (!tab.editor || workspace.deleted.has(tab.autosaveId)) return
  if (tab.previewPending) {
    tab.previewStale = true
    return
  }
  if (tab.previewRevision !== undefined && tab.previewRevision === revisionOf(tab.editor)) return
  tab.previewPending = true
  try {
    // A document that can't be opened says so in its editor.
    const isReady = await tab.editor.ready().then(
      () => true,
      () => false,
    )
    if (!isReady || !isOpen(workspace, tab)) return
    noteLoaded(tab)
    await keepOpened(workspace, tab)
    await takePicture(workspace, tab)
  } catch (error) {
    console.warn('Document preview unavailable', error)
  } finally {
    tab.previewPending = false
  }
  if (tab.previewStale) {
    tab.previewStale = false
    await refreshPreview(workspace, tab)
  }
}

function isOpen(workspace: Workspace, tab: DocumentTab): boolean {
  return !!findTab(workspace, tab.id) && !!tab.editor && !workspace.deleted.has(tab.autosaveId)
}

/** Every file that was opened is in the recent list, also what nobody changed. */
async function keepOpened(workspace: Workspace, tab: DocumentTab): Promise<void> {
  const { autosaveId: id, format, fileName, source: blob } = tab
  if (!blob || tab.isUnsaved || workspace.state.records.some((record) => record.id === id)) return
  const opened = { id, format, fileName, blob, savedAt: Date.now(), ...recordFields(tab), isDraft: tab.isDraft }
  const stored = await addDraft(opened)
  if (isOpen(workspace, tab) && !workspace.state.records.some((record) => record.id === id)) {
    keepRecord(workspace, stored)
    await forgetEarlier(workspace, tab)
  }
}

/**
 * Pictures needn't be in view for theirs: people open many at once, and leave one that is still being written. In wide
 * windows that holds until one is changed, as only the page shows its changes.
 */
const isWholeUnseen = ({ state }: Workspace, { format, dirty, savedRevision }: DocumentTab) =>
  format === 'image' && (state.phone || (!dirty && savedRevision === undefined))

async function takePicture(workspace: Workspace, tab: DocumentTab): Promise<void> {
  const { isSecret, drawForPicture } = tab.editor!.exposed as {
    isSecret?(): boolean
    /** For views that don't show what the picture is taken of. Gives what ends it. */
    drawForPicture?(): () => void
  }
  if (isSecret?.()) {
    tab.preview = undefined
    tab.previewRevision = revisionOf(tab.editor)
    return updateRecord(workspace, tab.autosaveId, { preview: undefined })
  }
  await nextTick()
  await nextFrame()
  await nextFrame()
  const surface = surfaceOf(tab)
  const isShown = () => !!surface?.isConnected && (workspace.state.activeId === tab.id || isWholeUnseen(workspace, tab))
  if (!surface || !isShown()) return
  const taken = await inSpareTime(async (signal) => {
    await idle()
    // A stroke that is being drawn must not wait for its picture.
    if (!isShown() || surface.querySelector('.vorn-notes[data-drawing="true"]')) return undefined
    const { captureDocumentPreview } = await import('../../host/preview-capture')
    signal.throwIfAborted()
    const revision = revisionOf(tab.editor)
    const endDrawing = drawForPicture?.()
    try {
      const preview = await captureDocumentPreview(surface, signal)
      return preview && { preview, revision }
    } finally {
      endDrawing?.()
    }
  })
  if (!taken || !isOpen(workspace, tab)) return
  tab.preview = taken.preview
  tab.previewRevision = taken.revision
  await updateRecord(workspace, tab.autosaveId, { preview: taken.preview })
}

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))

/** Until the page has nothing to do, at most 1.5 seconds. */
function idle(): Promise<unknown> {
  return new Promise((resolve) => {
    if (typeof requestIdleCallback === 'function') requestIdleCallback(resolve, { timeout: 1500 })
    else setTimeout(resolve, 100)
  })
}
