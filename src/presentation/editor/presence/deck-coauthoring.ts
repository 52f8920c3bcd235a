import { type ComputedRef, inject, type InjectionKey, provide, type ShallowRef, shallowRef } from 'vue'
import { type CollaborationAdapter, type ParticipantPresence, type PresenceSelection } from '@/core/collaboration'
import { type DocumentFrameState, useSharedDocument } from '@/ui/document'
import type { PresenceParticipant } from '@/ui/tools'
import type { CoauthoringSession, DeckCoauthoringOptions, DeckTransaction } from '../../collaboration'
import { paragraphText } from '../../model'
import type { DeckBinding } from '../deck-binding'
import type { DeckSelection } from '../deck-selection'
import { followCells } from '../text/followed-cells'
import type { TextEditing } from '../text/text-editing'
import { offsetOfPoint } from '../text/text-offsets'
import type { DeckTexts } from '../text/typed-texts'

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
  /** This person, as the service knows them. */
  readonly own: Readonly<ShallowRef<ParticipantPresence | undefined>>
  /** Nothing while the presentation isn't shared. */
  readonly session: Readonly<ShallowRef<CoauthoringSession | undefined>>
  /** Tells the person which words have no place any more. */
  tellGone(typed: { readonly to: string }): void
  /** Other editors of the document in this browser. People of a shared presentation come first. */
  showOthers(participants: readonly DeckParticipant[]): void
  /** Shares the open presentation. Fails when none is open, or when it is shared already. */
  join(adapter: CollaborationAdapter<DeckTransaction>, options?: DeckJoinOptions): Promise<CoauthoringSession>
}

interface CoauthoringPorts {
  readonly deck: DeckBinding
  readonly selection: DeckSelection
  readonly text: TextEditing
  readonly typedTexts: DeckTexts
  readonly frame: () => DocumentFrameState
  /** What others should see as this person's place. */
  readonly onPlace: (place: PresenceSelection | undefined) => void
}

const key: InjectionKey<Readonly<ShallowRef<readonly DeckParticipant[]>>> = Symbol('DeckParticipants')

/** Nobody outside of a shared presentation. */
export const useDeckParticipants = () => inject(key, () => shallowRef<readonly DeckParticipant[]>([]), true)

export function useDeckCoauthoring({
  deck,
  selection,
  text,
  typedTexts,
  frame,
  onPlace,
}: CoauthoringPorts): DeckCoauthoring {
  const { session, participants, own, people, share, takeBack, tellGone } = useSharedDocument<
    CoauthoringSession,
    DeckParticipant,
    PresenceSelection
  >({
    frame,
    place,
    onPlace,
    hasComment: (id) =>
      deck.document.value?.slides.some(({ comments }) => comments?.some((comment) => comment.id === id)) === true,
  })
  provide(key, participants)

  function place(): PresenceSelection | undefined {
    const { slideId, elementIds } = selection.record.value
    if (slideId === undefined) return undefined
    const { value: typing } = text.place
    const { value: range } = text.range
    const element = selection.elements.value.find(({ id }) => id === typing?.elementId)
    const here = { slideId, elementIds: [...elementIds] }
    if (element?.type !== 'text' || typing?.cell || !range) return here
    const paragraphs = element.paragraphs.map(paragraphText)
    const [anchor, focus] = [offsetOfPoint(paragraphs, range.from), offsetOfPoint(paragraphs, range.to)]
    return { ...here, text: { elementId: element.id, anchor, focus } }
  }

  return {
    participants,
    own,
    people,
    session,
    tellGone,
    showOthers: (list) => void (session.value || (participants.value = list)),
    async join(adapter, options = {}) {
      const { CoauthoringSession: Session } = await import('../../collaboration')
      // At once from here on, or somebody could type before it is shared.
      return share(options, (heard) => {
        const { value: open } = deck.session
        if (!open) throw new Error('No presentation is open')
        return new Session(open, adapter, {
          ...heard,
          onCellsMoved(cellNow) {
            followCells(cellNow, { selection, text, typedTexts })
            options.onCellsMoved?.(cellNow)
          },
          onRollback(transactionId, outcome) {
            takeBack(transactionId, outcome, typedTexts)
            options.onRollback?.(transactionId, outcome)
          },
          onAssetsResolved(assetIds) {
            deck.showMedia()
            options.onAssetsResolved?.(assetIds)
          },
        })
      })
    },
  }
}
