/*
 * Turns the raw differences of a comparison into entries that hosts can show as they stand. It
 * indexes the blocks of both documents by id, works out where each block that is gone would have
 * stood, and then gives every difference its summary, its chapter, the texts before and after, and
 * a number to sort by. The two documents must be the ones that were compared, since the
 * differences name their blocks by id.
 */
import { blockPlainText, buildChapterIndex, type ChapterEntry, type WordDocument } from '@/word/model'
import type { CompareDiff, DocumentDiff } from './document-diff'

/** A difference as hosts read it, who have neither document at hand. */
export interface DescribedDiff extends CompareDiff {
  /** In English. */
  readonly summary: string
  /** The same for hosts that say it in another language. */
  readonly summaryParts: {
    readonly key: string
    readonly text?: string
    readonly blockType?: string
    readonly style?: string
  }
  /** "document" for what stands before the first heading. */
  readonly chapterKey: string
  readonly chapterTitle: string
  readonly beforeText?: string
  readonly afterText?: string
  /** By which the differences are sorted. */
  readonly order: number
}

/**
 * The key and words serve changes of kind "modify" and the page setup; insertions and deletions
 * get theirs from the verb. The place is added to ten times the block's order, so that several
 * differences of one block keep a fixed sequence: text 0, format 1, notes and objects 2, style 7.
 */
const MODIFIED: Readonly<Record<CompareDiff['kind'], readonly [key: string, words: string, place: number]>> = {
  paragraph: ['textEdited', 'Edited text', 0],
  text: ['textEdited', 'Edited text', 0],
  format: ['formattingChanged', 'Formatting changed', 1],
  note: ['inlineChanged', 'Note changed', 2],
  object: ['inlineChanged', 'Inline object or link changed', 2],
  table: ['tableStructureChanged', 'Table structure changed', 0],
  other: ['unsupportedEdited', 'Edited unsupported content', 0],
  style: ['styleModified', 'Modified style', 7],
  page: ['pageSetupChanged', 'Page or section setup changed', 0],
}

/** What became of a document, described for hosts. */
export function describeDifferences(
  { differences, currentOf }: DocumentDiff,
  original: WordDocument,
  current: WordDocument,
): readonly DescribedDiff[] {
  const entriesOf = (document: WordDocument): ReadonlyMap<string, ChapterEntry> =>
    new Map(buildChapterIndex(document).entries.map((entry) => [entry.block.id, entry]))
  const [before, after] = [entriesOf(original), entriesOf(current)]
  /** What is gone stands behind the last block before it that is still there. */
  const placeOfGone = new Map<string, number>()
  let last = 0
  for (const id of before.keys()) {
    // A block without a counterpart keeps the order of the one before it, or 0 at the very start.
    last = after.get(currentOf.get(id) ?? '')?.order ?? last
    placeOfGone.set(id, last)
  }
  const describe = (diff: CompareDiff): DescribedDiff => {
    const { kind, change, text: whole, originalBlockId = '', currentBlockId = '' } = diff
    const [old, now] = [before.get(originalBlockId), after.get(currentBlockId)]
    const [key, words, place] = MODIFIED[kind]
    const text = whole.replaceAll(/\s+/g, ' ').trim()
    const blockType = (now ?? old)?.block.type ?? 'paragraph'
    const { chapter } = (kind === 'page' ? undefined : (now ?? old)) ?? {}
    // For a block with order 1, a changed format sorts at 11 and a paragraph that was deleted
    // right behind it at 15, before the next block's 20.
    const at = now?.order ?? placeOfGone.get(originalBlockId) ?? 0
    function describeChange(): Pick<DescribedDiff, 'summary' | 'summaryParts'> {
      const did = { insert: 'Inserted', delete: 'Deleted', modify: 'Modified' }[change]
      if (kind === 'page') return { summary: words, summaryParts: { key } }
      if (kind === 'style') {
        const made = change === 'insert' ? 'Added' : did
        return { summary: `${made} style: ${text}`, summaryParts: { key: `style${made}`, style: text } }
      }
      // Empty text spreads to nothing, so the parts then have no text at all.
      const said = text && { text }
      if (change !== 'modify') {
        return { summary: `${did} ${blockType}: ${text}`, summaryParts: { key: did.toLowerCase(), blockType, ...said } }
      }
      return { summary: `${words}: ${text || (kind === 'table' ? 'Table' : '')}`, summaryParts: { key, ...said } }
    }
    return {
      ...diff,
      ...describeChange(),
      chapterKey: chapter && chapter.level > 0 ? chapter.key : 'document',
      chapterTitle: diff.chapterTitle ?? 'Document',
      ...(old && { beforeText: blockPlainText(old.block) }),
      ...(now && { afterText: blockPlainText(now.block) }),
      order: kind === 'page' ? -1 : 10 * at + (change === 'delete' && kind !== 'style' ? 5 : place),
    }
  }
  // Differences at the same place fall back to their ids, which keeps the result stable.
  return differences.map(describe).toSorted((a, b) => a.order - b.order || a.id.localeCompare(b.id))
}
