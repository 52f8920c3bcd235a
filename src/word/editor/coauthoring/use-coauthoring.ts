/*
 * Puts the open document into a shared session and turns what the session reports into what the
 * editor shows. Both ways in wait until the document has loaded, then create their client within
 * the share call, so that its callbacks are wired from the start. Participant lists go to the
 * presence store, from which people, carets and status items are computed; rollbacks become a
 * refusal in the status bar, and typing that was kept out waits in the typed texts. Once the
 * session is gone, a watcher empties the presence and the refusal.
 */
import { computed, type ComputedRef, inject, type InjectionKey, provide, ref, shallowRef, watch } from 'vue'
import type { CollaborationAdapter, Holder, ParticipantPresence } from '@/core/collaboration'
import { until } from '@/ui/base'
import { type SharingEvents, useSharedDocument } from '@/ui/document'
import { presenceColor, type PresenceParticipant } from '@/ui/tools'
import type { StatusBarItem } from '@/ui/shell'
import type { PresenceEntry } from '@/word/canvas'
import type {
  DocxCollaboration,
  DocxCollaborationOptions,
  DocxJoinOptions,
  DocxSessionBinding,
} from '@/word/collaboration'
import { WordEditorError, type WordPosition } from '@/word/model'
import type { LeaseRollback, RemoteTransaction } from '@/word/session'
import type { DocxEditorController } from '../editor-context'
import { useDocxPresenceStatus } from './presence-status'
import { createDocxPresenceStore, holderName } from './presence-store'
import { useDocxTypedTexts } from './typed-texts'

/** A shared session, whoever carries its messages. */
type Sharing = Pick<DocxCollaboration, 'ended' | 'latestEdit' | 'exclusiveSession' | 'canEdit' | 'leave'> &
  Partial<Pick<DocxCollaboration, 'writeAside'>>

export interface DocxCoauthoring {
  /** Shares the open document. Fails when it is shared already. */
  connectCollaboration(
    adapter: CollaborationAdapter<RemoteTransaction>,
    options?: DocxCollaborationOptions,
  ): Promise<DocxCollaboration>
  /** The same for hosts with a client of their own, which carries the transactions. */
  joinCollaboration(options: DocxJoinOptions): Promise<DocxSessionBinding>
  readonly people: ComputedRef<readonly PresenceParticipant[]>
  readonly statusItems: ComputedRef<readonly StatusBarItem[]>
  /** Where somebody is at work; nothing when unknown. */
  placeOf(participantId: string): string | undefined
  /** Where others have just written. */
  placesOfWriting(): readonly WordPosition[]
}

const key: InjectionKey<ComputedRef<readonly PresenceEntry[]>> = Symbol('DocxPresence')

/** What others have selected; nothing in a document that isn't shared. */
export const useDocxPresence = () => inject(key, undefined)

/** To be called by the editor's root component: the shared session ends before the document is closed. */
export function useDocxCoauthoring(
  editor: Pick<
    DocxEditorController,
    | 'controller'
    | 'snapshot'
    | 'frame'
    | 'tr'
    | 'props'
    | 'isTypingKeptOut'
    | 'sharedName'
    | 'presentColors'
    | 'isBlockTaken'
    | 'isCommentWaiting'
    | 'endWaiting'
    | 'noteOthersLists'
  >,
): DocxCoauthoring {
  const { controller, snapshot, tr } = editor
  const { session, colors, share, takeBackComment, tellGone } = useSharedDocument<Sharing>({
    frame: () => editor.frame,
    hasComment: (id) =>
      snapshot.value.document.comments.some(({ id: own, replies = [] }) =>
        [own, ...replies.map((reply) => reply.id)].includes(id),
      ),
  })
  watch(colors, (present) => (editor.presentColors.value = present))
  // Set before a client is created, so that the first participant list can already tell this
  // person from the others. Being a ref, it also makes the peers recompute when it changes.
  const selfId = ref<string>()
  const refusal = shallowRef<StatusBarItem>()
  const typed = useDocxTypedTexts(controller, () => session.value, tellGone)
  // Synchronous, so that the editor's flag never lags behind the waiting texts until the next
  // flush.
  watch(typed.isWaiting, (isWaiting) => (editor.isTypingKeptOut.value = isWaiting), { flush: 'sync' })
  // An ended session keeps nobody out: without that check its last answers would go on blocking
  // paragraphs.
  editor.isBlockTaken.value = (id) => session.value?.ended === false && !session.value.canEdit(id)
  const presence = createDocxPresenceStore(() => selfId.value)
  function showParticipants(participants: readonly ParticipantPresence[]) {
    presence.setParticipants(participants)
    editor.sharedName.value = participants.find(({ participantId }) => participantId === selfId.value)?.displayName
  }
  const status = useDocxPresenceStatus({
    snapshot,
    presence,
    isExclusiveSession: () => session.value?.exclusiveSession === true,
    isTaken: (id) => editor.isBlockTaken.value(id),
    tr,
  })

  // Tells two outcomes apart. A lease conflict, or no reason at all, means that somebody else's
  // hold undid the change, which also marks the blocks as held. Another reason means that the
  // write itself was refused, and no holder is involved.
  function rolledBack({ blockIds, holder, refusal: reason }: LeaseRollback) {
    const isRefused = reason !== undefined && reason !== 'lease-conflict'
    if (isRefused) {
      const word = reason === 'out-of-range' ? 'refusedOutOfRange' : 'refusedPermission'
      refusal.value = { id: 'collab-write-refused', label: tr(`docx.collab.status.${word}`), tone: 'warning' }
      // No denial is recorded here, so no timer removes this message; it stays until another
      // replaces it or the session goes.
      return
    }
    const { participantId } = (holder ?? {}) as Partial<Holder>
    // Changes bear the name that their author has in the document, people know each other by the one shown here.
    const peer = presence.peers.value.find((one) => one.participantId === participantId)
    const name = peer?.displayName ?? holderName(holder)
    // The name stands in for a missing id, because the presence store records holds only for a
    // holder with an id.
    const by = name === undefined ? undefined : { participantId: participantId ?? name, displayName: name }
    presence.deny('reverted', blockIds, by)
    const label =
      name === undefined ? tr('docx.collab.status.revertedAlone') : tr('docx.collab.status.reverted', { name })
    refusal.value = { id: 'collab-lease-reverted', label, tone: 'warning' }
  }
  watch(session, (shared) => {
    if (shared) return
    presence.clear()
    editor.sharedName.value = undefined
    refusal.value = undefined
  })
  // It is said until it has been noticed.
  watch(presence.denial, (denial) => {
    // The id is compared because a refused write may have replaced the message meanwhile, and that
    // one must not vanish with the older denial.
    if (!denial && refusal.value?.id === 'collab-lease-reverted') refusal.value = undefined
  })

  // The collaboration code is loaded only when somebody shares a document; the imports from it
  // above are types and load nothing.
  async function prepared() {
    await until(() => !editor.frame.document.loading.value)
    await controller.ready()
    return import('@/word/collaboration')
  }
  function checkIsFree() {
    // A session that has ended may still be the current value, and doesn't stand in the way of a
    // new one.
    if (!session.value || session.value.ended) return
    throw new WordEditorError('InvalidArgument', 'The editor is already in a co-authoring session; leave it first.')
  }
  // The caller's lease options stay in force: their own onRollback is replaced in the copy, but
  // called at the end of the new one.
  const withRollbacks = <Leases extends { readonly onRollback?: (rollback: LeaseRollback) => void }>(
    leases?: Leases,
  ) => ({
    ...(leases as Leases),
    onRollback(rollback: LeaseRollback) {
      // A rollback marked as kept raises no message, yet its comments are taken back and the
      // caller hears of it all the same.
      if (!rollback.isKept) rolledBack(rollback)
      for (const id of [...rollback.transactionIds, ...rollback.unrevertedTransactionIds]) takeBackComment(id)
      leases?.onRollback?.(rollback)
    },
  })

  const connectCollaboration: DocxCoauthoring['connectCollaboration'] = async (adapter, options = {}) => {
    checkIsFree()
    // Assigned within the callback given to share, hence the assertion; it is read for the result
    // only after share has finished.
    let client!: DocxCollaboration
    const { DocxCollaboration: Client } = await prepared()
    // At once from here on, or somebody could type before it is shared.
    await share(options, (heard) => {
      selfId.value = adapter.participantId
      const { resourceMemoryBudgetBytes } = editor.props
      client = new Client(controller, adapter, {
        ...(resourceMemoryBudgetBytes !== undefined && { resourceMemoryBudgetBytes }),
        ...heard,
        leases: {
          ...withRollbacks(options.leases),
          onChange() {
            options.leases?.onChange?.()
            // The client may report a change while it is still being constructed. It is undefined
            // then, the comparison with 0 fails, and the waiting goes on.
            if (client?.pendingBlockIds.length === 0 && !client.isStepWaiting) editor.endWaiting()
          },
        },
        onTypingKeptOut(stretches) {
          // The text is stored before the caller is told, so a caller that throws can't make it
          // lost.
          typed.keep(stretches)
          options.onTypingKeptOut?.(stretches)
        },
        onTypingRefused(at, text) {
          typed.keepLetters(at, text)
          options.onTypingRefused?.(at, text)
        },
        onOthersChange: editor.noteOthersLists,
        // Stands after the spread of the shared callbacks and so replaces theirs, which is why it
        // has to call that one itself.
        onParticipants(participants) {
          showParticipants(participants)
          heard.onParticipants?.(participants)
        },
      })
      return client
    })
    return client
  }

  const joinCollaboration: DocxCoauthoring['joinCollaboration'] = async (options) => {
    // Checked at run time for callers without type checking, who might pass an adapter here. As
    // the function is async, they get a rejected promise.
    if (typeof options?.leases?.onTransactionReady !== 'function') {
      throw new TypeError(
        'joinCollaboration needs "leases" with onTransactionReady. Adapters go to connectCollaboration.',
      )
    }
    checkIsFree()
    let binding!: DocxSessionBinding
    const { joinDocxSession } = await prepared()
    await share({}, (heard: SharingEvents<never>) => {
      selfId.value = options.participantId
      let ended = false
      const onLeave = () => {
        // Set first, so that whoever reacts to the end already finds the session ended.
        ended = true
        heard.onEnded?.('left')
        options.onLeave?.()
      }
      binding = joinDocxSession(
        controller,
        { ...options, leases: withRollbacks(options.leases), onLeave },
        (participants) => {
          showParticipants(participants)
          heard.onParticipants?.(participants)
        },
      )
      return {
        // A getter, because the flag changes later; a plain property would stay false for good.
        get ended() {
          return ended
        },
        latestEdit: undefined,
        exclusiveSession: binding.exclusiveSession,
        canEdit: (id) => binding.canEdit(id),
        leave: () => binding.leave(),
      }
    })
    return binding
  }

  const entries = computed(() =>
    presence.peers.value.map((peer): PresenceEntry => {
      const { participantId, displayName: name, heldBlockIds } = peer
      // Comparing by identity works because the carets carry the very objects that the list of
      // peers holds.
      const { range } = presence.carets.value.find((caret) => caret.peer === peer) ?? {}
      // Without a range both sides are undefined, so a peer who has selected nothing counts as
      // collapsed.
      const collapsed = range?.anchor.blockId === range?.focus.blockId && range?.anchor.offset === range?.focus.offset
      const entry = { peer: { participantId, name, color: presenceColor(peer) }, collapsed, heldBlockIds }
      return range ? { ...entry, range } : entry
    }),
  )
  provide(key, entries)

  return {
    connectCollaboration,
    joinCollaboration,
    people: computed(() => presence.peers.value),
    statusItems: computed(() => {
      const label = tr('docx.collab.status.typingWaits')
      const waits: StatusBarItem = { id: 'collab-typing-waits', label, tone: 'warning' }
      const isWaiting = typed.isWaiting.value || editor.isCommentWaiting.value
      // At most two items: the state of the others, then either the waiting text or the latest
      // refusal. A refusal hidden by waiting text shows again afterwards if it still stands.
      return [status.value, isWaiting ? waits : refusal.value].filter((item) => item !== undefined)
    }),
    placeOf(participantId) {
      const peer = presence.peers.value.find((one) => one.participantId === participantId)
      const caret = presence.carets.value.find((one) => one.peer === peer)
      // The selection tells more exactly where somebody is than the first held block, which serves
      // when no selection is known. An unknown participant matches neither and gives undefined.
      return caret?.range.focus.blockId ?? peer?.heldBlockIds[0]
    },
    placesOfWriting: presence.placesOfWriting,
  }
}
