import {
  computed,
  type ComputedRef,
  inject,
  type InjectionKey,
  onScopeDispose,
  provide,
  type ShallowRef,
  shallowRef,
  watch,
} from 'vue'
import type { CollaborationAdapter, ParticipantPresence, PresenceSelection } from '@/core/collaboration'
import { until } from '@/ui/base'
import type { PresenceParticipant } from '@/ui/tools'
import type {
  CoauthoringSession,
  DeckCoauthoringOptions,
  DeckTransaction,
  PptxCollaborationRefusedError,
} from '../../collaboration'
import { paragraphText, type PptxDeckSelection } from '../../model'
import type { DeckBinding } from '../deck-binding'
import type { DeckSelection } from '../deck-selection'
import type { TextEditing } from '../text/text-editing'
import { offsetOfPoint } from '../text/text-offsets'

export interface DeckParticipant extends ParticipantPresence {
  readonly selection?: PresenceSelection
}

export interface DeckJoinOptions extends DeckCoauthoringOptions {
  /** Where this person is at work, for others to see. Told at once, and whenever it changes. */
  readonly onSelection?: (place: PresenceSelection | undefined) => void
}

/** Who else works on the presentation. */
export interface DeckCoauthoring {
  readonly participants: Readonly<ShallowRef<readonly DeckParticipant[]>>
  /** The same as avatars show them. */
  readonly people: ComputedRef<readonly PresenceParticipant[]>
  /** Nothing while the presentation isn't shared. */
  readonly session: Readonly<ShallowRef<CoauthoringSession | undefined>>
  /** Other editors of the document in this browser. People of a shared presentation come first. */
  showOthers(participants: readonly DeckParticipant[]): void
  /** Shares the open presentation. Fails when none is open, or when it is shared already. */
  join(adapter: CollaborationAdapter<DeckTransaction>, options?: DeckJoinOptions): Promise<CoauthoringSession>
}

interface CoauthoringPorts {
  readonly deck: DeckBinding
  readonly selection: DeckSelection
  readonly text: TextEditing
  readonly onRefused: (error: PptxCollaborationRefusedError) => void
  readonly onError: (error: Error) => void
  /** The service has stored all that the document has. */
  readonly onStored: () => void
  /** What others should see as this person's place. */
  readonly onPlace: (place: PresenceSelection | undefined) => void
}

const key: InjectionKey<Readonly<ShallowRef<readonly DeckParticipant[]>>> = Symbol('DeckParticipants')

/** Nobody outside of a shared presentation. */
export const useDeckParticipants = () => inject(key, () => shallowRef<readonly DeckParticipant[]>([]), true)

export function useDeckCoauthoring(ports: CoauthoringPorts): DeckCoauthoring {
  const { deck, selection, text } = ports
  const participants = shallowRef<readonly DeckParticipant[]>([])
  const session = shallowRef<CoauthoringSession>()
  provide(key, participants)

  let onSelection: DeckJoinOptions['onSelection']
  let placeNow: PresenceSelection | undefined
  async function join(adapter: CollaborationAdapter<DeckTransaction>, options: DeckJoinOptions = {}) {
    const { CoauthoringSession: Session } = await import('../../collaboration')
    await until(() => !deck.loading.value)
    const { value: open } = deck.session
    if (!open) throw new Error('No presentation is open')
    if (session.value && !session.value.ended) throw new Error('This editor is already co-authoring')
    text.flush()
    const joined = new Session(open, adapter, {
      ...options,
      onRefused(error) {
        ports.onRefused(error)
        options.onRefused?.(error)
      },
      onRollback(transactionId, outcome) {
        const { reason, refusal } = outcome
        const isTaken = reason === 'contested' || reason === 'lease-denied' || refusal === 'lease-conflict'
        if (isTaken) text.takeBack(transactionId)
        options.onRollback?.(transactionId, outcome)
      },
      onStored() {
        ports.onStored()
        options.onStored?.()
      },
      onError(error, message) {
        ports.onError(error instanceof Error ? error : new Error(String(error)))
        options.onError?.(error, message)
      },
      onAssetsResolved(assetIds) {
        deck.showMedia()
        options.onAssetsResolved?.(assetIds)
      },
      onEnded(reason) {
        if (session.value === joined) {
          session.value = undefined
          participants.value = []
          onSelection = undefined
        }
        options.onEnded?.(reason)
      },
    })
    session.value = joined
    onSelection = options.onSelection
    onSelection?.(placeNow)
    joined.subscribeParticipants((list) => (participants.value = list as readonly DeckParticipant[]))
    return joined
  }

  let last = ''
  function publish({ slideId, elementIds }: PptxDeckSelection) {
    const { value: place } = text.place
    const { value: range } = text.range
    const element = selection.elements.value.find(({ id }) => id === place?.elementId)
    const paragraphs = element?.type === 'text' && !place?.cell ? element.paragraphs.map(paragraphText) : undefined
    const record =
      slideId === undefined
        ? undefined
        : {
            slideId,
            elementIds: [...elementIds],
            ...(paragraphs &&
              range && {
                text: {
                  elementId: element!.id,
                  anchor: offsetOfPoint(paragraphs, range.from),
                  focus: offsetOfPoint(paragraphs, range.to),
                },
              }),
          }
    const written = JSON.stringify(record) ?? ''
    if (written === last) return
    last = written
    placeNow = record
    ports.onPlace(record)
    onSelection?.(record)
  }
  watch([selection.record, text.place, text.range], ([record]) => publish(record))

  onScopeDispose(() => void session.value?.leave())
  const people = computed(() =>
    participants.value.map((one) => ({ ...one, displayName: one.displayName || one.participantId })),
  )
  const showOthers = (list: readonly DeckParticipant[]) => void (session.value || (participants.value = list))
  return { participants, people, session, showOthers, join }
}
