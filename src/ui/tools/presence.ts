import { personColor, personColors, personInitials } from '@/ui/base'

/** Who takes part in a shared document. */
export interface PresenceParticipant {
  readonly participantId: string
  readonly displayName: string
  readonly avatarUrl?: string
  /** "agent" for a connected application; others are people. */
  readonly kind?: string
  /** False for someone who has left. */
  readonly connected?: boolean
  readonly username?: string
  readonly email?: string
  readonly color?: string
}

export interface PresenceFace {
  readonly id: string
  readonly name: string
  readonly avatarUrl?: string
  readonly kind?: string
  readonly connected?: boolean
  readonly color: string
  /** Such as where the participant is working. */
  readonly detail?: string
  /** User name and e-mail, as far as they say different things. */
  readonly account?: string
  readonly self?: boolean
}

/** The participant's own colour, else always the same one for the same id. */
export const presenceColor = ({ participantId, color }: Pick<PresenceParticipant, 'participantId' | 'color'>): string =>
  color || personColor(participantId)

/** Gives those a colour who have none, so that they can be told from one another. */
export function withDistinctColors<
  Participant extends { readonly participantId: string; readonly color?: string; readonly slot?: number },
>(participants: readonly Participant[]): readonly Participant[] {
  const open = participants.filter(({ color }) => !color)
  const colors = personColors(open.map(({ participantId: id, slot }) => ({ id, slot })))
  return participants.map((one) => (one.color ? one : { ...one, color: colors.get(one.participantId)! }))
}

export const presenceInitials = personInitials

function faceOf(participant: PresenceParticipant, detail?: (participant: PresenceParticipant) => string | undefined) {
  const { participantId, displayName, avatarUrl, kind, connected, username, email } = participant
  const account = [...new Set([username, email].map((text) => text?.trim()).filter(Boolean))].join(' · ')
  return {
    id: participantId,
    name: displayName,
    avatarUrl,
    kind,
    connected,
    color: presenceColor(participant),
    detail: detail?.(participant),
    account: account || undefined,
  } satisfies PresenceFace
}

/** The user's own face, connected or not, and the others who are there. */
export function presenceFaces(
  participants: readonly PresenceParticipant[],
  selfId?: string | null,
  detail?: (participant: PresenceParticipant) => string | undefined,
): { readonly self?: PresenceFace; readonly peers: readonly PresenceFace[] } {
  const byId = new Map(participants.map((participant) => [participant.participantId, participant]))
  const self = selfId ? byId.get(selfId) : undefined
  if (self) byId.delete(selfId!)
  return {
    ...(self && { self: { ...faceOf(self, detail), self: true } }),
    peers: [...byId.values()].filter(({ connected }) => connected !== false).map((peer) => faceOf(peer, detail)),
  }
}
