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

const COLORS = ['#2a62c4', '#c2410c', '#7346b5', '#0f7d5c', '#b3266b', '#8f5a00', '#0b7285']

/** The participant's own colour, else always the same one for the same id. */
export function presenceColor({ participantId, color }: Pick<PresenceParticipant, 'participantId' | 'color'>): string {
  if (color) return color
  let hash = 0x811c9dc5
  for (let i = 0; i < participantId.length; i++) hash = Math.imul(hash ^ participantId.charCodeAt(i), 0x01000193)
  return COLORS[(hash >>> 8) % COLORS.length]!
}

/** One Han or Kana character, or the first letters of the first and the last word; an empty text for no name. */
export function presenceInitials(name: string): string {
  const words = name.trim().split(/\s+/u).filter(Boolean)
  const first = (word: string | undefined) => /[\p{L}\p{N}]/u.exec(word ?? '')?.[0] ?? ''
  const initial = first(words[0])
  if (words.length < 2 || /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}]/u.test(initial)) return initial.toUpperCase()
  return (initial + first(words.at(-1))).toUpperCase()
}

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
