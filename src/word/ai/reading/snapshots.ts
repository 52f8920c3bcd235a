/*
 * Keeps flattened states of a document and compares a later state with them. `snapshotEntries`
 * turns blocks and comments into a plain list, with the same shape for `capture` and `diff`, so
 * that entries can be matched by id and compared as JSON. The store holds a limited number of
 * states and can be written out and restored together with its counter.
 */
import { sha256 } from '@/core/ai'
import { blockText, type WordDocument, walkBlocks } from '@/word/model'
import { refusal } from '../errors'
import { redacted, sensitiveBlockIds } from './sensitive-blocks'

type Fields = Readonly<Record<string, unknown>>

interface SnapshotEntry extends Fields {
  readonly id: string
  readonly kind: string
  readonly text: string
}

interface StoredSnapshot {
  readonly revision: number
  readonly entries: readonly SnapshotEntry[]
  readonly digest: string
}

export interface SnapshotState {
  readonly sequence: number
  readonly saved: readonly (readonly [string, StoredSnapshot])[]
}

/**
 * The limit applies to one snapshot's entries as UTF-8 JSON, not to the store as a whole.
 */
const MAX_BYTES = 1_000_000
const MOST_SNAPSHOTS = 8

/** What a comparison tells, and what it says nothing about. */
const coverage = {
  includes: ['paragraph text, style, format and outline level', 'table cells and spans', 'comments'],
  excludes: ['run formats', 'pictures and drawings', 'headers, footers and notes', 'sections and styles'],
}

function snapshotEntries(document: WordDocument): SnapshotEntry[] {
  // Hidden blocks enter with the mark as text, so a change to their wording alone doesn't show in
  // a comparison.
  const hidden = sensitiveBlockIds(document)
  const entries: SnapshotEntry[] = []
  walkBlocks(document.blocks, (block, cell) => {
    const { id, type: kind } = block
    // A table's own text stays empty because its cells' blocks follow as entries of their own,
    // tied to it by the ids in `structure`.
    const text = hidden.has(id) ? redacted : block.type === 'table' ? '' : blockText(block)
    entries.push({
      id,
      kind,
      text,
      ...(cell && { parentId: cell.id }),
      ...(block.type === 'paragraph' && {
        styleId: block.styleId,
        structure: { format: block.format, outlineLevel: block.outlineLevel },
      }),
      ...(block.type === 'table' && {
        structure: block.rows.map(({ cells }) =>
          cells.map(({ columnSpan, rowSpan, blocks }) => ({
            columnSpan,
            rowSpan,
            blockIds: blocks.map((one) => one.id),
          })),
        ),
      }),
    })
  })
  for (const { id, text, range, resolved } of document.comments) {
    // The prefix keeps ids of comments apart from those of blocks, as both share one lookup in
    // `diff`.
    entries.push({ id: `comment:${id}`, kind: 'comment', text, structure: { range, resolved } })
  }
  return entries
}

/** States of a document that a caller keeps, to be told later what has changed since. */
export class DocumentSnapshotStore {
  /**
   * Only counts up between restores; `clear` leaves it alone, so an id given out earlier doesn't
   * come to mean another state.
   */
  private sequence = 0
  private readonly saved = new Map<string, StoredSnapshot>()

  async capture(document: WordDocument) {
    const entries = snapshotEntries(document)
    const bytes = new TextEncoder().encode(JSON.stringify(entries))
    const size = { bytes: bytes.length, maxBytes: MAX_BYTES }
    // Checked before the counter or the map is touched, so a refused capture costs no older
    // snapshot.
    if (bytes.length > MAX_BYTES) {
      const message = 'Document snapshot exceeds 1,000,000 UTF-8 bytes; no snapshot was created or evicted.'
      throw refusal('LimitExceeded', message, { ...size, coverage })
    }
    const digest = await sha256(bytes)
    const snapshotId = `snapshot-${++this.sequence}`
    this.saved.set(snapshotId, { revision: document.revision, entries, digest })
    // A map keeps its keys in the order of insertion, so the first is the oldest. The ninth
    // capture drops the first.
    if (this.saved.size > MOST_SNAPSHOTS) this.saved.delete(this.saved.keys().next().value!)
    const blockCount = entries.filter(({ kind }) => kind !== 'comment').length
    return { snapshotId, coverage, ...size, revision: document.revision, blockCount, digest }
  }

  diff(document: WordDocument, snapshotId: string) {
    const stored = this.saved.get(snapshotId)
    if (!stored) {
      const message = 'Snapshot is unavailable; snapshots expire on reload or after eight newer snapshots.'
      throw refusal('NotFound', message, { path: 'snapshotId' })
    }
    const now = snapshotEntries(document)
    const places = (entries: readonly SnapshotEntry[]) => new Map(entries.map((entry, index) => [entry.id, index]))
    const [before, after] = [places(stored.entries), places(now)]
    // Entries present on both sides, each with its place in both lists. The rest become `added` or
    // `removed`.
    const shared = now.flatMap((entry, afterIndex) => {
      const beforeIndex = before.get(entry.id)
      return beforeIndex === undefined ? [] : [{ entry, old: stored.entries[beforeIndex]!, beforeIndex, afterIndex }]
    })
    // Comparing JSON leaves out undefined fields, so a snapshot restored from JSON still equals a
    // fresh one. `moved` goes by place in the flat list: an entry added at the front shifts the
    // shared ones from 0 to 1, from 1 to 2 and so on.
    return {
      against: snapshotId,
      beforeRevision: stored.revision,
      revision: document.revision,
      added: now.filter(({ id }) => !before.has(id)),
      removed: stored.entries.filter(({ id }) => !after.has(id)),
      changed: shared
        .filter(({ entry, old }) => JSON.stringify(entry) !== JSON.stringify(old))
        .map(({ entry, old }) => ({ id: entry.id, before: old, after: entry })),
      moved: shared
        .filter(({ beforeIndex, afterIndex }) => beforeIndex !== afterIndex)
        .map(({ entry, beforeIndex, afterIndex }) => ({ id: entry.id, beforeIndex, afterIndex })),
      coverage,
    }
  }

  clear(): void {
    this.saved.clear()
  }

  serialize(): SnapshotState {
    return { sequence: this.sequence, saved: [...this.saved] }
  }

  /**
   * Replaces the present state instead of merging. The counter comes back too, so new ids go on
   * after the restored ones; without a state the store is empty and starts at 0.
   */
  restore(state: SnapshotState | undefined): void {
    this.saved.clear()
    this.sequence = state?.sequence ?? 0
    for (const [id, snapshot] of state?.saved ?? []) this.saved.set(id, snapshot)
  }
}
