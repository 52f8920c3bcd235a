import { computed, type ComputedRef, onScopeDispose, type ShallowRef, shallowRef, watch } from 'vue'
import type { CollaborationAdapter, EndReason, ParticipantPresence } from '@/core/collaboration'
import { until } from '@/ui/base'
import type { PresenceParticipant } from '@/ui/tools'
import type { DrawingCoauthoringOptions, DrawingCoauthoringSession, DrawingTransaction } from '../../collaboration'
import type { DrawingBinding } from '../drawing-binding'
import type { DrawingSelection } from '../drawing-selection'
import type { PresencePeer } from '../editor-context'

/** Where somebody is at work. */
export interface DrawingPlace {
  readonly pageId: number
  readonly elementIds: readonly string[]
}

export interface DrawingParticipant extends ParticipantPresence {
  readonly selection?: DrawingPlace
}

export interface DrawingJoinOptions extends DrawingCoauthoringOptions {
  /** Where this person is at work, for others to see. Told at once, and whenever it changes. */
  readonly onSelection?: (place: DrawingPlace | undefined) => void
}

/** Who else works on the drawing. */
export interface DrawingCoauthoring {
  /** The others, as avatars show them. */
  readonly people: ComputedRef<readonly PresenceParticipant[]>
  /** The same people with the places where they work. */
  readonly peers: Readonly<ShallowRef<readonly PresencePeer[]>>
  /** What happened last to the shared drawing, until another one is opened. */
  readonly trouble: Readonly<ShallowRef<SharingTrouble | undefined>>
  /** Shares the open drawing. Fails when none is open, or when it is shared already. */
  join(
    adapter: CollaborationAdapter<DrawingTransaction>,
    options?: DrawingJoinOptions,
  ): Promise<DrawingCoauthoringSession>
}

export interface SharingTrouble {
  readonly kind: 'ended' | 'error' | 'refused' | 'idsUnavailable'
  /** Who has what was to be changed. */
  readonly name?: string
}

interface CoauthoringPorts {
  readonly drawing: DrawingBinding
  readonly selection: DrawingSelection
  readonly finishTyping: () => void
  /** An edit was taken out again after it had been made. */
  readonly onRefused: (error: Error) => void
  readonly onError: (error: Error) => void
  /** The service has stored all that the document has. */
  readonly onStored: () => void
  /** The drawing isn't shared any more, for another reason than that this person left. */
  readonly onCutOff: (reason: EndReason) => void
  /** What others should see as this person's place. */
  readonly onPlace: (place: DrawingPlace | undefined) => void
}

export function useDrawingCoauthoring(ports: CoauthoringPorts): DrawingCoauthoring {
  const { drawing, selection } = ports
  const participants = shallowRef<readonly DrawingParticipant[]>([])
  const peers = shallowRef<readonly PresencePeer[]>([])
  const trouble = shallowRef<SharingTrouble>()
  watch(drawing.session, () => (trouble.value = undefined))
  let current: DrawingCoauthoringSession | undefined
  let onSelection: DrawingJoinOptions['onSelection']

  function show(list: readonly DrawingParticipant[]) {
    participants.value = list
    peers.value = list.map(({ participantId, displayName, color, selection: place }) => ({
      participantId,
      displayName: displayName || participantId,
      ...(color && { color }),
      ...(place && { pageId: place.pageId }),
      elementIds: place?.elementIds ?? [],
    }))
  }

  async function join(adapter: CollaborationAdapter<DrawingTransaction>, options: DrawingJoinOptions = {}) {
    const { DrawingCoauthoringSession: Session } = await import('../../collaboration')
    await until(() => !drawing.loading.value)
    const { value: open } = drawing.session
    if (!open) throw new Error('No drawing is open')
    if (current && !current.ended) throw new Error('This editor is already co-authoring')
    ports.finishTyping()
    const joined = new Session(open, adapter, {
      ...options,
      onRefused(error) {
        ports.onRefused(error)
        options.onRefused?.(error)
      },
      onStored() {
        ports.onStored()
        options.onStored?.()
      },
      onError(error, message) {
        ports.onError(error instanceof Error ? error : new Error(String(error)))
        options.onError?.(error, message)
      },
      onEnded(reason) {
        if (current === joined) {
          current = undefined
          onSelection = undefined
          show([])
          if (reason === 'left') trouble.value = undefined
          else ports.onCutOff(reason)
        }
        options.onEnded?.(reason)
      },
    })
    current = joined
    onSelection = options.onSelection
    onSelection?.(place.value)
    joined.subscribe((status) => {
      if (status.type === 'error' || (status.type === 'ended' && status.reason !== 'left')) {
        trouble.value = { kind: status.type }
      } else if (status.type === 'refused') {
        const { reason, holder } = status
        const kind = reason === 'ids-exhausted' ? 'idsUnavailable' : 'refused'
        trouble.value = { kind, ...(holder?.displayName && { name: holder.displayName }) }
      }
    })
    joined.subscribeParticipants((list) => show(list as readonly DrawingParticipant[]))
    return joined
  }

  const place = computed((): DrawingPlace | undefined => {
    const { value: page } = selection.page
    return page && { pageId: page.id, elementIds: selection.elementIds.value }
  })
  const written = computed(() => JSON.stringify(place.value) ?? '')
  watch(written, () => {
    ports.onPlace(place.value)
    onSelection?.(place.value)
  })

  onScopeDispose(() => void current?.leave())
  const people = computed(() =>
    participants.value.map((one) => ({ ...one, displayName: one.displayName || one.participantId })),
  )
  return { people, peers, trouble, join }
}
