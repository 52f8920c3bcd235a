/*
 * Boils presence down to a single status bar item, recomputed as the snapshot, the holds or the
 * peers change. The conditions are tried in a fixed order and the first that applies wins: a peer
 * who holds the whole document, this person's own need for it, a held paragraph at either end of
 * the selection, then the mere number of peers. When none applies the result is undefined.
 */
import type { TextKey, TextIn } from '@/ui/base'
import { computed, type ComputedRef, type Ref } from 'vue'
import type { StatusBarItem } from '@/ui/shell'
import { walkBlocks, type WordDocument } from '@/word/model'
import type { WordEditorSnapshot } from '@/word/session'
import { type DocxPresenceStore, holderName } from './presence-store'

interface StatusPorts {
  readonly snapshot: Readonly<Ref<WordEditorSnapshot>>
  readonly presence: DocxPresenceStore
  /** This person's own changes need the whole document. */
  readonly isExclusiveSession: () => boolean
  /** Whether others keep this person from changing a paragraph. */
  readonly isTaken: (blockId: string) => boolean
  tr(key: TextKey, parameters?: Readonly<Record<string, unknown>>): string
}

/** The blocks of the body that an id names or lies in. */
function holdOf(document: WordDocument, presence: DocxPresenceStore, id: string | undefined) {
  const { value: holds } = presence.holds
  if (id === undefined || holds.size === 0) return undefined
  const direct = holds.get(id)
  if (direct) return direct
  // A hold may name an outer block while the selection names a paragraph within it. Only top-level
  // blocks that are held themselves get walked, which spares the rest of the document.
  const outer = document.blocks.find((block) => {
    if (!holds.has(block.id)) return false
    let contains = false
    walkBlocks([block], (inner) => (contains ||= inner.id === id))
    return contains
  })
  return outer && holds.get(outer.id)
}

/** What the status bar says about the others, the most important first. */
export function useDocxPresenceStatus(ports: StatusPorts): ComputedRef<StatusBarItem | undefined> {
  const { snapshot, presence, tr } = ports
  return computed(() => {
    const { exclusiveHolder, peers } = presence
    const warning = (id: string, key: TextIn<'docx.collab.status'>, name?: string): StatusBarItem => ({
      id,
      label: tr(`docx.collab.status.${key}`, { name }),
      tone: 'warning',
    })
    if (exclusiveHolder.value) {
      return warning('collab-document-held', 'documentHeld', exclusiveHolder.value.displayName)
    }
    if (ports.isExclusiveSession()) return warning('collab-exclusive-session', 'exclusiveSession')
    const { document, selection } = snapshot.value
    // The anchor comes first, so its holder is named when both ends are taken. A taken place
    // without a known hold drops out here, and the number of peers is told instead.
    const [hold] = [selection?.anchor, selection?.focus].flatMap(
      (place) => (place && ports.isTaken(place.blockId) && holdOf(document, presence, place.blockId)) || [],
    )
    if (hold) return warning('collab-paragraph-held', 'paragraphHeld', holderName(hold))
    const { length: count } = peers.value
    if (count === 0) return undefined
    const label = tr(`docx.collab.status.${count === 1 ? 'participant' : 'participants'}`, { count })
    return { id: 'collab-participants', label, tone: 'accent' }
  })
}
