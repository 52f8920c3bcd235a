import type { OperationRecord } from '@/core/artifacts'
import { type ActivityEntry, showPanel, type Workspace } from './workspace'

const MOST_ENTRIES = 200

/** Puts an entry first, or in the place of the one with its id. */
export function logActivity({ state }: Workspace, entry: ActivityEntry): void {
  const index = state.activity.findIndex(({ id }) => id === entry.id)
  state.activity = index < 0 ? [entry, ...state.activity].slice(0, MOST_ENTRIES) : state.activity.with(index, entry)
}

/** Logs what connected AI applications do, as it happens. Gives the function that ends this. */
export function followOperations(workspace: Workspace): () => void {
  let hasWritten = false
  const pointer = followPointer()
  const end = workspace.registry.harness.subscribeOperations((record) => {
    const { state, platform } = workspace
    if (!hasWritten && record.effect !== 'read') {
      hasWritten = true
      // Once: whoever closes the panel has seen it. On phones it would cover the document.
      const isWanted = state.settings.openAiActivityAutomatically && !platform.mobile && !state.phone
      if (isWanted) pointer.whenFree(() => showPanel(workspace, 'activity', true))
    }
    state.lastRequest = record.startedAt
    logActivity(workspace, entryOf(workspace, record))
  })
  return () => {
    end()
    pointer.stop()
  }
}

/** Whoever selects or drags something would drop it elsewhere if the document moved meanwhile. */
function followPointer() {
  let isHeld = false
  let waiting: (() => void) | undefined
  // The browser cancels the pointer of whoever drags something out or scrolls by finger.
  const types = ['pointerdown', 'pointerup', 'dragend', 'touchend'] as const
  const follow = ({ type }: Event) => {
    isHeld = type === 'pointerdown'
    // What is let go of comes first.
    if (!isHeld && waiting) setTimeout(waiting)
    if (!isHeld) waiting = undefined
  }
  for (const type of types) addEventListener(type, follow, true)
  return {
    whenFree(act: () => void) {
      if (isHeld) waiting = act
      else act()
    },
    stop() {
      for (const type of types) removeEventListener(type, follow, true)
    },
  }
}

function entryOf({ state }: Workspace, record: OperationRecord): ActivityEntry {
  const { operationId, artifactId, commandTypes, startedAt, completedAt, beforeRevision, afterRevision } = record
  const [first = ''] = commandTypes
  const tab = state.tabs.find(({ id }) => id === artifactId)
  const op = commandTypes.length > 1 ? `${first} +${commandTypes.length - 1}` : first
  return {
    id: operationId,
    operationId,
    status: record.error ? 'error' : completedAt ? 'ok' : 'running',
    title: record.summary ?? op,
    op,
    summary: record.error?.message ?? '',
    target: tab?.fileName ?? artifactId,
    ...(tab && { format: tab.format, location: tab.id }),
    at: startedAt,
    ...(typeof beforeRevision === 'number' && { beforeRevision }),
    ...(typeof afterRevision === 'number' && { afterRevision }),
    ...(completedAt && { durationMs: Date.parse(completedAt) - Date.parse(startedAt) }),
    ...(record.error && { detail: JSON.stringify(record.error, null, 2) }),
  }
}
