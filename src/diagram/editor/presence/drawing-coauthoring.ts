import { computed, type ComputedRef, type ShallowRef, shallowRef, watch } from 'vue'
import { type CollaborationAdapter, type ParticipantPresence } from '@/core/collaboration'
import { type DocumentFrameState, useSharedDocument } from '@/ui/document'
import type { PresenceParticipant } from '@/ui/tools'
import type {
  DrawingCoauthoringOptions,
  DrawingCoauthoringSession,
  DrawingConnection,
  DrawingTransaction,
} from '../../collaboration'
import type { DrawingBinding } from '../drawing-binding'
import type { DrawingSelection } from '../drawing-selection'
import type { PresencePeer } from '../editor-context'
import { type DrawingTexts, useDrawingTexts } from '../typed-texts'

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
  /** This person, as the service knows them. */
  readonly own: Readonly<ShallowRef<ParticipantPresence | undefined>>
  /** The same people with the places where they work. */
  readonly peers: Readonly<ShallowRef<readonly PresencePeer[]>>
  /** What is typed, until the drawing has it. */
  readonly texts: DrawingTexts
  /** What happened last to the shared drawing, until another one is opened. */
  readonly trouble: Readonly<ShallowRef<SharingTrouble | undefined>>
  /** Shares the open drawing. Fails when none is open, or when it is shared already. */
  join(adapter: CollaborationAdapter<DrawingTransaction>, options?: DrawingJoinOptions): Promise<DrawingConnection>
}

export interface SharingTrouble {
  readonly kind: 'ended' | 'error' | 'refused' | 'idsUnavailable'
  /** Who has what was to be changed. */
  readonly name?: string
}

interface CoauthoringPorts {
  readonly drawing: DrawingBinding
  readonly selection: DrawingSelection
  readonly frame: () => DocumentFrameState
  readonly finishTyping: () => void
  /** What others should see as this person's place. */
  readonly onPlace: (place: DrawingPlace | undefined) => void
}

export function useDrawingCoauthoring({
  drawing,
  selection,
  frame,
  finishTyping,
  onPlace,
}: CoauthoringPorts): DrawingCoauthoring {
  const { session, participants, own, people, share, takeBack, tellGone } = useSharedDocument<
    DrawingCoauthoringSession,
    DrawingParticipant,
    DrawingPlace
  >({
    frame,
    place() {
      const { value: page } = selection.page
      return page && { pageId: page.id, elementIds: selection.elementIds.value }
    },
    onPlace,
    hasComment: (id) =>
      drawing.pages.value.some((page) =>
        [page, ...page.elements].some(({ comments }) => comments?.some((comment) => comment.id === id)),
      ),
  })
  const texts = useDrawingTexts(drawing, () => session.value, tellGone)
  const trouble = shallowRef<SharingTrouble>()
  watch(drawing.session, () => (trouble.value = undefined))

  return {
    own,
    people,
    peers: computed(() =>
      participants.value.map(({ participantId, displayName, color, selection: place }) => ({
        participantId,
        displayName: displayName || participantId,
        ...(color && { color }),
        ...(place && { pageId: place.pageId }),
        elementIds: place?.elementIds ?? [],
      })),
    ),
    texts,
    trouble,
    async join(adapter, options = {}) {
      const { DrawingCoauthoringSession: Session, connectionOf } = await import('../../collaboration')
      const session = await share(options, (heard) => {
        const { value: open } = drawing.session
        if (!open) throw new Error('No drawing is open')
        finishTyping()
        const joined = new Session(open, adapter, {
          ...heard,
          onRollback(transactionId, outcome) {
            takeBack(transactionId, outcome, texts)
            options.onRollback?.(transactionId, outcome)
          },
        })
        joined.subscribe((status) => {
          if (status.type === 'error') trouble.value = { kind: 'error' }
          // The next change was made.
          else if (status.type === 'remapped')
            trouble.value = trouble.value?.kind === 'refused' ? undefined : trouble.value
          else if (status.type === 'ended') trouble.value = status.reason === 'left' ? undefined : { kind: 'ended' }
          else if (status.type === 'refused') {
            const { reason, holder } = status
            const kind = reason.startsWith('Id segment exhausted') ? 'idsUnavailable' : 'refused'
            trouble.value = { kind, ...(holder && { name: holder.displayName || holder.participantId }) }
          }
        })
        return joined
      })
      return connectionOf(session)
    },
  }
}
