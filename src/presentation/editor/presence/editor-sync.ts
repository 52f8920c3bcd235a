/*
 * Links the open presentation to other editors in this browser over a broadcast channel, and
 * passes on where each person is at work. A watcher builds the link anew when the session, the
 * switch or the document id changes, and takes down the old one first. Each change of the
 * selection is told over the link, and presences that come in go to showOthers.
 */
import { onScopeDispose, type Ref, ref, watch } from 'vue'
import { EditorSyncLink, type EditorSyncPresence } from '../../session'
import type { DeckBinding } from '../deck-binding'
import type { DeckSelection } from '../deck-selection'
import type { DeckParticipant } from './deck-coauthoring'

interface SyncPorts {
  readonly deck: DeckBinding
  readonly selection: DeckSelection
  readonly isOn: () => boolean
  /** Editors with the same one show the same document. */
  readonly documentId: () => string | undefined
  readonly userName: () => string | undefined
  readonly showOthers: (participants: readonly DeckParticipant[]) => void
}

/** What keeps editors from staying in step. */
export type SyncProblem = 'unavailable' | { readonly errors: number }

const CHANNEL = 'vornhall-pptx-sync'

const participantOf = ({ actorId, name, color, selection }: EditorSyncPresence): DeckParticipant => ({
  participantId: actorId,
  displayName: name ?? '',
  ...(color && { color }),
  ...(selection.slideId && { selection: { slideId: selection.slideId, elementIds: selection.elementIds } }),
})

/** Keeps all editors in this browser that show the same document in step, and shows where the others are at work. */
export function useEditorSync(ports: SyncPorts): Readonly<Ref<SyncProblem | undefined>> {
  const problem = ref<SyncProblem>()
  const { deck, selection } = ports
  // One person may have the document open in two windows.
  const actorId = crypto.randomUUID()
  let link: EditorSyncLink | undefined
  let channel: BroadcastChannel | undefined

  // Does nothing while there is no link, so the watcher of the selection can call it at any time.
  const tell = () => {
    const name = ports.userName()
    const { slideId, elementIds } = selection.record.value
    link?.broadcastPresence({
      actorId,
      ...(name && { name }),
      selection: { ...(slideId !== undefined && { slideId }), elementIds: [...elementIds] },
      updatedAt: Date.now(),
    })
  }
  // The order matters: the others are told first, as a closed channel can't send any more.
  // Clearing the list at the end keeps people of the old link from staying on screen.
  function leave() {
    link?.removePresence(actorId)
    link?.disconnect()
    channel?.close()
    link = channel = undefined
    ports.showOthers([])
  }

  watch(
    [deck.session, ports.isOn, ports.documentId] as const,
    ([session, isOn, documentId]) => {
      if (link) leave()
      problem.value = undefined
      if (!session || !isOn) return
      if (typeof BroadcastChannel === 'undefined') {
        problem.value = 'unavailable'
        return
      }
      const opened = new BroadcastChannel(CHANNEL)
      channel = opened
      const port = {
        send: (message: unknown) => opened.postMessage(message),
        subscribe(handler: (message: unknown) => void) {
          const listen = ({ data }: MessageEvent) => handler(data)
          opened.addEventListener('message', listen)
          return () => opened.removeEventListener('message', listen)
        },
      }
      // Without a document id the key is left out altogether.
      link = new EditorSyncLink(session, port, {
        actorId,
        ...(documentId && { documentId }),
        onPresence: (presences) => ports.showOthers(presences.map(participantOf)),
        onError(report) {
          console.warn('Editor sync error', report)
          // An error reported while the link is still being built finds no link to ask, and counts
          // as 1.
          problem.value = { errors: link?.getState().errorCount ?? 1 }
        },
      })
      // The selection is watched only for changes, so the others wouldn't see this editor until it
      // moved.
      tell()
    },
    { immediate: true },
  )
  watch(selection.record, tell)
  onScopeDispose(() => link && leave())
  return problem
}
