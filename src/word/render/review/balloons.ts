/*
 * Turns the tracked changes in a page's blocks into notes beside it. EntryCollector walks the
 * blocks in order and gathers entries for the pending changes that the options list;
 * revisionBalloonItems then joins entries of the same kind, id, author and date until a balloon is
 * full. The wording comes from the callbacks in BalloonOptions, for which balloonOptions has
 * translated defaults. Apart from that path, trackedChangeThreadLabel looks up the comment behind
 * a change, and balloonColumnWidth works out the column's width from the revisions and preferences
 * alone, without walking blocks.
 */
import {
  childrenOf,
  type InlineNode,
  inlineText,
  isEmptyInlines,
  type ParagraphBlock,
  type PropertyRevision,
  type RevisionProvenance,
  type TableBlock,
  type WordBlock,
  type WordComment,
  type WordRevision,
  type WordStyle,
} from '@/word/model'
import type { LayoutKeys } from '../../layout'
import { describeFormatChange, describeParagraphFormatChange, type Translate } from './format-changes'
import { isMarkedView, type ReviewDisplayContext, revisionKind, type RevisionKind } from './review-display'

/** A tracked change, or several of a kind, as a note beside the page. */
export interface RevisionBalloon {
  readonly id: string
  readonly kind: BalloonKind
  /** All changes that one decision settles; the first is the balloon's own. */
  readonly revisionIds: readonly string[]
  readonly groupedTableProperties?: boolean
  /** The blocks that it points to. */
  readonly anchorBlockIds: readonly string[]
  readonly author: string
  readonly date?: string
  readonly lines: readonly string[]
  readonly provenance?: RevisionProvenance
}

type BalloonKind = Extract<RevisionKind, 'format' | 'delete' | 'moveFrom'> | 'paragraphFormat'

export interface BalloonOptions {
  /**
   * Governs deleted text, text moved away and deleted paragraph marks alike.
   */
  readonly deletions: boolean
  readonly formatting: boolean
  /**
   * Gets the author as recorded: undefined for a change without one, not the 'Reviewer' that its
   * balloon shows.
   */
  readonly shown: (author: string | undefined, category: 'insertDelete' | 'format') => boolean
  readonly describeText: (previous: readonly InlineNode[], nodes: readonly InlineNode[]) => string
  readonly describeParagraph: (paragraph: ParagraphBlock) => string
  readonly describeTable?: () => string
}

/** Lists everything, described in the language that `translate` speaks. */
export const balloonOptions = (
  translate: Translate,
  options: Partial<BalloonOptions> = {},
  styles: readonly WordStyle[] = [],
): BalloonOptions => ({
  deletions: true,
  formatting: true,
  shown: () => true,
  describeText: (previous, nodes) => describeFormatChange(previous, nodes, translate, styles),
  describeParagraph(paragraph) {
    // Without a recorded previous format the paragraph counts as having set nothing itself, so its
    // old values are taken from the previous style.
    const { previousFormat = {}, previousStyleId } = paragraph.propertyRevision ?? {}
    const previous = { format: previousFormat, styleId: previousStyleId }
    return describeParagraphFormatChange(previous, paragraph, translate, styles)
  },
  describeTable: () => translate('docx.trackChanges.format.table'),
  ...options,
})

interface Entry {
  readonly kind: BalloonKind
  readonly revisionId: string
  readonly blockId: string
  readonly author: string
  readonly date?: string
  readonly text: string
  readonly provenance?: RevisionProvenance
  /** Settled together with it. */
  readonly related: readonly string[]
  readonly isTable?: boolean
}

const ANONYMOUS = 'Reviewer'
const MOST_LINES = 6
/**
 * Both limits hold for lines that join a balloon. A first line of 700 characters stays whole, as
 * nothing here cuts it.
 */
const MOST_CHARACTERS = 480

/** The pending changes of a page's blocks that aren't marked in the text. */
export function revisionBalloonItems(
  blocks: readonly WordBlock[],
  revisions: readonly WordRevision[],
  options: BalloonOptions,
): RevisionBalloon[] {
  // The status is looked up here once. Revision nodes in the text whose id isn't in this set get
  // no balloon.
  const pending = new Set(revisions.filter(({ status }) => status === 'pending').map(({ id }) => id))
  if (pending.size === 0) return []
  const balloons: RevisionBalloon[] = []
  /** Where the last balloon of each change stands in the list, and how many it has. */
  const known = new Map<string, { index: number; count: number }>()
  for (const entry of new EntryCollector(pending, options).of(blocks)) {
    const { kind, revisionId, blockId, author, date, text, provenance, related, isTable } = entry
    // As JSON the four parts can't run into each other, and a missing date still gives a usable
    // key.
    const key = JSON.stringify([kind, revisionId, author, date])
    // A key not met before gives index -1, where the list has nothing, so `last` is undefined and
    // a new balloon is begun.
    const { index = -1, count = 0 } = known.get(key) ?? {}
    const last = balloons[index]
    const length = last?.lines.reduce((sum, line) => sum + line.length, 0) ?? 0
    // A format described in the same words needs no second line, even in a full balloon. Deletions
    // are exempt: the same word deleted twice is two deletions.
    const isSaid = kind !== 'delete' && kind !== 'moveFrom' && last?.lines.includes(text) === true
    // With 470 characters in the balloon, a text of 10 still fits and one of 11 begins another.
    const hasRoom = last && last.lines.length < MOST_LINES && length + text.length <= MOST_CHARACTERS
    if (isSaid || hasRoom) {
      balloons[index] = {
        ...last!,
        lines: isSaid ? last!.lines : [...last!.lines, text],
        anchorBlockIds: [...new Set([...last!.anchorBlockIds, blockId])],
        revisionIds: [...new Set([...last!.revisionIds, ...related])],
      }
      continue
    }
    // From here on, entries of this key go to the new balloon, and earlier ones stay closed. The
    // number keeps their ids apart: a deletion r7 has the id word-revision-balloon-r7 first, then
    // word-revision-balloon-r7-2.
    known.set(key, { index: balloons.length, count: count + 1 })
    balloons.push({
      id: `word-revision-balloon-${kind === 'delete' ? '' : `${kind}-`}${revisionId}${count > 0 ? `-${count + 1}` : ''}`,
      kind,
      revisionIds: [...new Set([revisionId, ...related])],
      ...(isTable && related.length > 0 && { groupedTableProperties: true }),
      anchorBlockIds: [blockId],
      author,
      ...(date !== undefined && { date }),
      lines: [text],
      ...(provenance && { provenance }),
    })
  }
  return balloons
}

class EntryCollector {
  /**
   * Shared by all the recursive calls, so a collector serves for one walk. A second call of `of`
   * would return the first one's entries as well.
   */
  private readonly entries: Entry[] = []

  constructor(
    private readonly pending: ReadonlySet<string>,
    private readonly options: BalloonOptions,
  ) {}

  of(blocks: readonly WordBlock[]): readonly Entry[] {
    for (const block of blocks) {
      if (block.type === 'paragraph') this.paragraph(block)
      if (block.type === 'table') this.table(block)
    }
    return this.entries
  }

  private lists(
    revision: { readonly id: string; readonly author?: string } | undefined,
    category: 'insertDelete' | 'format',
  ) {
    // False for a missing revision, which is why callers may use `!` on it after a true answer.
    const { deletions, formatting, shown } = this.options
    const isListed = category === 'format' ? formatting : deletions
    return revision !== undefined && isListed && this.pending.has(revision.id) && shown(revision.author, category)
  }

  private add(
    kind: BalloonKind,
    { id, author, date }: { readonly id: string; readonly author?: string; readonly date?: string },
    blockId: string,
    text: string,
    more: Partial<Entry> = {},
  ) {
    // `more` comes last so that it can replace the empty `related`.
    const shared = { kind, revisionId: id, blockId, author: author ?? ANONYMOUS, text, related: [], ...more }
    this.entries.push({ ...shared, ...(date !== undefined && { date }) })
  }

  private paragraph(paragraph: ParagraphBlock & LayoutKeys) {
    const { id, children, propertyRevision, markRevision } = paragraph
    if (this.lists(propertyRevision, 'format')) {
      this.add('paragraphFormat', propertyRevision!, id, this.options.describeParagraph(paragraph))
    }
    // Counted after the paragraph's own format entry, so that `last` below can only be an entry
    // from its text.
    const before = this.entries.length
    this.inlines(children, id)
    if (markRevision?.type !== 'delete' || !this.lists(markRevision, 'insertDelete')) return
    const last = this.entries.length > before ? this.entries.at(-1) : undefined
    // A paragraph that is deleted or moved away whole is one change to the reader.
    const belongs =
      (last?.kind === 'delete' || last?.kind === 'moveFrom') &&
      last.author === (markRevision.author ?? ANONYMOUS) &&
      last.date === markRevision.date &&
      !paragraph.__layoutStartOffset &&
      isEmptyInlines(children.filter((node) => node.type !== 'revision' || node.changeType !== 'delete'))
    // A deletion 11 followed by the mark's deletion 12, of the same author and date and with no
    // other text left, becomes one entry 11 with `related` [12]. It keeps its text, and deciding
    // on the balloon settles both.
    if (belongs) this.entries[this.entries.length - 1] = { ...last, related: [...last.related, markRevision.id] }
    else this.add('delete', markRevision, id, '')
  }

  private inlines(nodes: readonly InlineNode[], blockId: string) {
    for (const node of nodes) {
      if (node.type === 'revision') {
        const { revisionId: id, author, date, changeType, children, previousChildren = [], provenance } = node
        // An empty author or date is left out here, so that `add` puts in the substitute name and
        // omits the date.
        const revision = { id, ...(author && { author }), ...(date && { date }) }
        const more = provenance && { provenance }
        if (changeType === 'delete') {
          // Line breaks and runs of spaces shrink to one space. A deletion of nothing but white
          // space ends up empty and gets no entry.
          const text = inlineText(children, 'text').replace(/\s+/g, ' ').trim()
          const kind = revisionKind(node) === 'moveFrom' ? 'moveFrom' : 'delete'
          if (text && this.lists(revision, 'insertDelete')) this.add(kind, revision, blockId, text, more)
          // Changes nested in deleted text aren't listed by themselves.
          continue
        }
        if (changeType === 'format' && this.lists(revision, 'format')) {
          this.add('format', revision, blockId, this.options.describeText(previousChildren, children), more)
        }
      }
      // Insertions and format changes are searched further, as are other nodes with children, so a
      // deletion inside an insertion is found.
      this.inlines(childrenOf(node) ?? [], blockId)
    }
  }

  private table({ id, propertyRevision: own, rows }: TableBlock) {
    const describe = () => this.options.describeTable?.() ?? ''
    const listed = this.lists(own, 'format') ? own : undefined
    const related: string[] = []
    // The table's entry is added before its rows are walked, so it stands ahead of theirs. Its
    // place is remembered because `related` is known only after the walk.
    const at = this.entries.length
    if (listed) this.add('format', listed, id, describe(), { related, isTable: true })
    /** Rows and cells that changed together with the table are settled with it. */
    const property = (revision: PropertyRevision | undefined) => {
      if (!this.lists(revision, 'format')) return
      // Date and author are all that tie a row or cell to its table. A table change without a date
      // gathers none, and each listed row or cell change then gets its own entry, pointing to the
      // table's id.
      const isSame = listed?.date && listed.date === revision!.date && listed.author === revision!.author
      if (isSame) related.push(revision!.id)
      else this.add('format', revision!, id, describe())
    }
    for (const row of rows) {
      property(row.propertyRevision)
      for (const cell of row.cells) {
        property(cell.propertyRevision)
        // A table inside a cell comes back to `table` with a `related` list of its own, so its
        // rows are settled with it and not with the outer table.
        this.of(cell.blocks)
      }
    }
    const first = this.entries[at]
    // Replaced with a copy, so that the entry no longer shares the list that `property` fills.
    if (listed && first) this.entries[at] = { ...first, related: [...related] }
  }
}

const LONGEST_LABEL = 120

/** What the comment thread says that a tracked change came from. */
export function trackedChangeThreadLabel(
  { provenance }: { readonly provenance?: RevisionProvenance },
  comments: readonly WordComment[],
  translate: Translate,
): string {
  const idOf = (key: string) => {
    const value = provenance?.[key]
    return typeof value === 'string' ? value.trim() : ''
  }
  // The reviewed thread goes first. It alone gets a general label when its comment is gone or
  // empty; a thread known just by `fixesThreadId` then gives ''.
  const reviewed = idOf('reviewThreadId')
  const id = reviewed || idOf('fixesThreadId')
  if (!id) return ''
  // All comments are tried by external id before any is tried by its own id.
  const comment = comments.find(({ externalId }) => externalId === id) ?? comments.find((one) => one.id === id)
  // Spread into code points, so that the cut below can't split a surrogate pair.
  const text = [...(comment?.text ?? '').replace(/\s+/g, ' ').trim()]
  if (text.length === 0) return reviewed ? translate('docx.trackChanges.thread.trackedChange') : ''
  // A text of 130 becomes its first 119 and the ellipsis, 120 in all.
  return text.length > LONGEST_LABEL ? `${text.slice(0, LONGEST_LABEL - 1).join('')}…` : text.join('')
}

/** Pixels of the page that balloons take beside it; 0 when there is nothing for them to tell. */
export function balloonColumnWidth({ review, revisionsView, revisions }: BalloonFacts): number {
  const { balloons, balloonWidthIn, showFormatting, showInsertionsDeletions } = review.preferences
  if (!isMarkedView(revisionsView) || balloons === 'inline') return 0
  // Format changes take up the column in each mode but 'inline', deletions just in 'balloons'.
  // Other types, such as insertions, don't open it.
  const tells = ({ status, type }: WordRevision) =>
    status === 'pending' &&
    ((type === 'format' && showFormatting) || (type === 'delete' && showInsertionsDeletions && balloons === 'balloons'))
  // CSS counts 96 pixels to the inch: a width of 2.5 gives 240.
  return revisions.some(tells) ? balloonWidthIn * 96 : 0
}

interface BalloonFacts {
  readonly review: ReviewDisplayContext
  readonly revisionsView: string
  readonly revisions: readonly WordRevision[]
}
