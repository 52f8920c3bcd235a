/*
 * Keeps what is known of the others in a shared document and derives what the editor shows from
 * it. Each call of setParticipants replaces the whole list; peers leaves out this person and fills
 * in defaults, and the carets, the exclusive holder and most of the holds follow from peers. A
 * refusal adds two things that end at different times: holds that last until the next list, and a
 * notice that a timer removes. What each participant held last is plain memory outside Vue's
 * tracking, read when the places of writing are asked for.
 */
import { computed, type ComputedRef, type Ref, shallowRef, type ShallowRef } from 'vue'
import { PERSON_WRITING_PAUSE } from '@/core/ai'
import type { Holder, ParticipantPresence } from '@/core/collaboration'
import { withDistinctColors } from '@/ui/tools'
import type { TextRange, WordPosition } from '@/word/model'

/** Somebody else, as the editor shows them. */
export interface DocxPeer extends ParticipantPresence {
  readonly displayName: string
  readonly heldBlockIds: readonly string[]
  readonly exclusive: boolean
}

export type DenialReason = 'reverted' | 'blocked'

export interface Denial {
  readonly reason: DenialReason
  readonly blockIds: readonly string[]
  readonly holder?: Holder
  readonly sequence: number
}

export interface DocxPresenceStore {
  readonly peers: ComputedRef<readonly DocxPeer[]>
  /** Who holds which block, as far as known. */
  readonly holds: ComputedRef<ReadonlyMap<string, Holder>>
  readonly exclusiveHolder: ComputedRef<DocxPeer | undefined>
  /** What the others have selected. */
  readonly carets: ComputedRef<readonly { readonly peer: DocxPeer; readonly range: TextRange }[]>
  /** Where others write, or have until a moment ago: between two words they hold their paragraph for no time. */
  placesOfWriting(): readonly WordPosition[]
  /** The latest refusal, for as long as people need to notice it. */
  readonly denial: Readonly<Ref<Denial | undefined>>
  readonly active: ComputedRef<boolean>
  setParticipants(participants: readonly ParticipantPresence[]): void
  deny(reason: DenialReason, blockIds: readonly string[], holder?: Holder): void
  clear(): void
}

const SHOWN_FOR: Readonly<Record<DenialReason, number>> = { reverted: 8000, blocked: 4000 }

/**
 * Looks only for the two ends, not at what they contain.
 */
const isRange = (value: unknown): value is TextRange =>
  typeof value === 'object' && value !== null && 'anchor' in value && 'focus' in value

/**
 * An empty display name counts as missing, and a missing holder gives undefined instead of an
 * error.
 */
export const holderName = (holder: unknown): string | undefined => {
  const { displayName, participantId } = (holder ?? {}) as Partial<Holder>
  return displayName || participantId
}

export function createDocxPresenceStore(selfId: () => string | undefined): DocxPresenceStore {
  const participants = shallowRef<readonly ParticipantPresence[]>([])
  const denialHolds: ShallowRef<ReadonlyMap<string, Holder>> = shallowRef(new Map())
  const denial = shallowRef<Denial>()
  /** By participant what they held last, and when. */
  const lastHeld = new Map<string, { readonly blockIds: readonly string[]; readonly at: number }>()
  let sequence = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  const peers = computed(() =>
    participants.value
      .filter(({ participantId }) => participantId !== selfId())
      .map((one): DocxPeer => ({
        ...one,
        displayName: one.displayName || one.participantId,
        heldBlockIds: one.heldBlockIds ?? [],
        exclusive: one.exclusive === true,
      })),
  )
  const carets = computed(() =>
    peers.value.flatMap((peer) => (isRange(peer.selection) ? [{ peer, range: peer.selection }] : [])),
  )
  return {
    peers,
    denial,
    holds: computed(
      () =>
        new Map<string, Holder>([
          ...denialHolds.value,
          ...peers.value.flatMap((peer) => peer.heldBlockIds.map((id) => [id, peer] as const)),
        ]),
    ),
    exclusiveHolder: computed(() => peers.value.find(({ exclusive }) => exclusive)),
    carets,
    placesOfWriting: () =>
      carets.value.flatMap(({ peer: { participantId, heldBlockIds }, range: { focus } }) => {
        // Somebody who never held anything gets an infinite age, which no pause can exceed, and so
        // is never recent.
        const { blockIds = [], at = -Infinity } = lastHeld.get(participantId) ?? {}
        const isRecent = blockIds.includes(focus.blockId) && performance.now() - at < PERSON_WRITING_PAUSE
        return isRecent || heldBlockIds.includes(focus.blockId) ? [focus] : []
      }),
    active: computed(() => peers.value.length > 0 || denialHolds.value.size > 0),
    setParticipants(next) {
      participants.value = withDistinctColors(next)
      // The new list replaces what was merely concluded from refusals; kept, those holds would
      // outlast their holders.
      denialHolds.value = new Map()
      const at = performance.now()
      for (const { participantId, heldBlockIds: blockIds = [] } of next) {
        // An empty list of holds leaves the earlier entry alone: its time is what tells a pause
        // between two words from having stopped.
        if (blockIds.length > 0) lastHeld.set(participantId, { blockIds, at })
      }
    },
    deny(reason, blockIds, holder) {
      if (blockIds.length === 0) return
      // Without a participant id nobody can be named as holding the blocks, but the refusal is
      // still shown.
      if (holder?.participantId) {
        denialHolds.value = new Map([...denialHolds.value, ...blockIds.map((id) => [id, holder] as const)])
      }
      denial.value = { reason, blockIds: [...blockIds], ...(holder && { holder }), sequence: ++sequence }
      // The timer of an earlier refusal would otherwise remove this one too soon: "blocked" at 0
      // ms ends at 4000, though "reverted" at 3000 has to stay until 11000.
      clearTimeout(timer)
      timer = setTimeout(() => (denial.value = undefined), SHOWN_FOR[reason])
    },
    clear() {
      clearTimeout(timer)
      lastHeld.clear()
      participants.value = []
      denialHolds.value = new Map()
      denial.value = undefined
    },
  }
}
