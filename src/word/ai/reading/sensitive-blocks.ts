/*
 * Finds the blocks that hold or repeat the content of sensitive controls, and makes copies of a
 * document with their texts exchanged. `hiddenIn` goes in three steps: blocks held by controls,
 * then paragraphs that repeat them, then notes and comments attached to either. Its result is kept
 * per document object and shared by the functions here. `readableDocument` puts a fixed mark in
 * place of the texts, while `withHiddenTexts` lets the caller choose the replacement.
 */
import {
  collapseSpace,
  type CommentReply,
  type FieldNode,
  fieldTypeOf,
  type HeaderFooterMarkup,
  type InlineNode,
  inlineText,
  mapParagraphs,
  type ParagraphBlock,
  parseFieldInstruction,
  paragraphsOf,
  paragraphText,
  type WordBlock,
  type WordComment,
  type WordDocument,
  type WordNote,
  walkDocumentBookmarks,
  walkInlineNodes,
} from '@/word/model'

export const redacted = '[REDACTED]'

/**
 * All that is hidden in one document, by id, with the texts by which repetitions are recognized.
 */
interface Hidden {
  readonly blockIds: ReadonlySet<string>
  /** What fields elsewhere could repeat. */
  readonly texts: ReadonlySet<string>
  /** What stands beside hidden text, and tells of it. */
  readonly footnoteIds: ReadonlySet<string>
  readonly endnoteIds: ReadonlySet<string>
  readonly commentIds: ReadonlySet<string>
}

const NONE: ReadonlySet<string> = new Set()
const NOTHING: Hidden = { blockIds: NONE, texts: NONE, footnoteIds: NONE, endnoteIds: NONE, commentIds: NONE }
/**
 * Keyed by the document object, so a changed document has to be a new object: one altered in place
 * would keep its earlier result. Entries go when their document is no longer referenced.
 */
const known = new WeakMap<WordDocument, Hidden>()

function hiddenIn(document: WordDocument): Hidden {
  let hidden = known.get(document)
  if (!hidden) {
    const blockIds = protectedBlockIds(document)
    // The order matters: notes and comments are looked up from the blocks that the inner call has
    // already widened by the repeating ones.
    hidden = blockIds.size === 0 ? NOTHING : withNotesAndComments(document, withRepeatingBlocks(document, blockIds))
    known.set(document, hidden)
  }
  return hidden
}

/**
 * Blocks whose content connected applications must not see: what protected controls hold, and paragraphs that repeat some
 * of it, such as entries of a table of contents.
 */
export const sensitiveBlockIds = (document: WordDocument): ReadonlySet<string> => hiddenIn(document).blockIds

const readable = new WeakMap<WordDocument, WordDocument>()

/** The document with nothing hidden in it. It is what reads begin with; offsets in hidden paragraphs mean nothing there. */
export function readableDocument(document: WordDocument): WordDocument {
  const { blockIds } = hiddenIn(document)
  // The same object comes back when no block is hidden, so callers pay for no copy.
  if (blockIds.size === 0) return document
  let shown = readable.get(document)
  if (!shown) {
    // The mark replaces the first text of a paragraph and the others become empty: three runs turn
    // into `[REDACTED]`, an empty text and another empty text. The nodes stay in place.
    const blocks = mapParagraphs(document.blocks, (paragraph) =>
      blockIds.has(paragraph.id) ? withTexts(paragraph, (_, index) => (index === 0 ? redacted : '')) : paragraph,
    )
    shown = mapHiddenNotes(
      { ...document, blocks },
      hiddenIn(document),
      ({ id }) => ({ id, text: redacted }),
      redactComment,
    )
    readable.set(document, shown)
    // The copy takes over the findings of its source. Examined afresh, it would yield the mark as
    // hidden text instead of the real texts, and `repeatsHiddenText` would no longer recognize
    // them in headers.
    known.set(shown, hiddenIn(document))
  }
  return shown
}

function redactComment<Comment extends WordComment | CommentReply>(comment: Comment): Comment {
  // `body` and `suggestion` are dropped rather than exchanged, and replies go through the same
  // function, so they lose theirs too.
  const { body: _, suggestion: __, ...rest } = comment
  const replies = 'replies' in comment && comment.replies?.map(redactComment)
  return { ...rest, text: redacted, ...(replies && { replies }) } as Comment
}

/** The document with the notes and comments that stand at hidden text exchanged. */
function mapHiddenNotes(
  document: WordDocument,
  { footnoteIds, endnoteIds, commentIds }: Hidden,
  note: (note: WordNote) => WordNote,
  comment: (comment: WordComment) => WordComment,
): WordDocument {
  return {
    ...document,
    footnotes: document.footnotes.map((one) => (footnoteIds.has(one.id) ? note(one) : one)),
    endnotes: document.endnotes.map((one) => (endnoteIds.has(one.id) ? note(one) : one)),
    comments: document.comments.map((one) => (commentIds.has(one.id) ? comment(one) : one)),
  }
}

/** The document with all texts exchanged that it hides. */
export function withHiddenTexts(document: WordDocument, exchange: (text: string) => string): WordDocument {
  const hidden = hiddenIn(document)
  const blocks = mapParagraphs(document.blocks, (paragraph) =>
    hidden.blockIds.has(paragraph.id) ? withTexts(paragraph, exchange) : paragraph,
  )
  const comment = <Comment extends CommentReply>(one: Comment): Comment => ({ ...one, text: exchange(one.text) })
  return mapHiddenNotes(
    { ...document, blocks },
    hidden,
    ({ id, text }) => ({ id, text: exchange(text) }),
    (one) => ({ ...comment(one), ...(one.replies && { replies: one.replies.map(comment) }) }),
  )
}

/** Members of inline nodes in which words stand. */
const TEXTS: ReadonlySet<string> = new Set(['text', 'textFallback', 'altText', 'cachedText', 'title', 'placeholder'])

/** A paragraph with all texts in it exchanged, those of drawings and equations included. */
function withTexts(paragraph: ParagraphBlock, exchange: (text: string, index: number) => string): ParagraphBlock {
  // Counts across the whole paragraph, nested nodes included, so index 0 comes up once per
  // paragraph and not once per node.
  let index = 0
  // Rebuilds arrays and objects at any depth and leaves the originals untouched. Strings under
  // other keys, such as ids, pass through unchanged.
  const map = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(map)
    if (typeof value !== 'object' || value === null) return value
    return Object.fromEntries(
      Object.entries(value).map(([key, inner]) => [
        key,
        typeof inner === 'string' && TEXTS.has(key) ? exchange(inner, index++) : map(inner),
      ]),
    )
  }
  return { ...paragraph, children: map(paragraph.children) as ParagraphBlock['children'] }
}

/** Whether fields of a header or footer repeat protected text. */
export function repeatsHiddenText(document: WordDocument, content: readonly HeaderFooterMarkup[] = []): boolean {
  // The whole cached text has to match, apart from spacing. A field without any can't match,
  // because the empty text is never among `texts`.
  const { texts } = hiddenIn(document)
  return content.some(({ runs }) =>
    runs.some((run) => run.type === 'field' && texts.has(collapseSpace(run.cachedText ?? ''))),
  )
}

function protectedBlockIds({ contentControls, blocks }: WordDocument): ReadonlySet<string> {
  // Ids of blocks, rows and inline nodes share this set; the walk below tests each kind where it
  // occurs.
  const held = new Set<string>()
  for (const { binding, blockIds = [], rowIds = [], inlineNodeId } of contentControls) {
    if (!binding?.sensitive) continue
    for (const id of [...blockIds, ...rowIds, ...(inlineNodeId === undefined ? [] : [inlineNodeId])]) held.add(id)
  }
  const hidden = new Set<string>()
  // Looks into nested children as well, so a control around a run inside a link still hides the
  // paragraph.
  const holds = (nodes: readonly InlineNode[]): boolean =>
    nodes.some((node) => held.has(node.id) || ('children' in node && holds(node.children)))
  const visit = (block: WordBlock, isInside: boolean) => {
    // Hiding passes down from a table to the blocks in its cells, but not up: a hidden paragraph
    // leaves the table around it visible.
    const isHidden = isInside || held.has(block.id) || (block.type === 'paragraph' && holds(block.children))
    if (isHidden) hidden.add(block.id)
    if (block.type !== 'table') return
    for (const row of block.rows) {
      // A held row hides what its own cells contain, while other rows and the table itself stay as
      // they are.
      for (const cell of row.cells) for (const inner of cell.blocks) visit(inner, isHidden || held.has(row.id))
    }
  }
  if (held.size > 0) for (const block of blocks) visit(block, false)
  return hidden
}

/** Fields that show the text at the bookmark that they name. */
const BY_BOOKMARK: ReadonlySet<string> = new Set(['REF', 'NOTEREF'])
/** Fields that name what an index or a table of contents says of their place. */
const ENTRIES: ReadonlySet<string> = new Set(['TC', 'XE', 'TA'])

function withNotesAndComments(document: WordDocument, hidden: Pick<Hidden, 'blockIds' | 'texts'>): Hidden {
  const [footnoteIds, endnoteIds, commentIds] = [new Set<string>(), new Set<string>(), new Set<string>()]
  walkInlineNodes(document.blocks, (node, { id }) => {
    if (!hidden.blockIds.has(id)) return
    if (node.type === 'footnoteReference') footnoteIds.add(node.footnoteId)
    else if (node.type === 'endnoteReference') endnoteIds.add(node.endnoteId)
    else if (node.type === 'commentAnchor') commentIds.add(node.commentId)
  })
  for (const { id, range } of document.comments) {
    // One end of the range in a hidden block is enough, even if no anchor node for the comment
    // stands there.
    if (range && [range.anchor, range.focus].some(({ blockId }) => hidden.blockIds.has(blockId))) commentIds.add(id)
  }
  return { ...hidden, footnoteIds, endnoteIds, commentIds }
}

function withRepeatingBlocks(document: WordDocument, hidden: ReadonlySet<string>): Pick<Hidden, 'blockIds' | 'texts'> {
  const bookmarks = new Set<string>()
  const texts = new Set<string>()
  // A target stored on the field wins; otherwise it is read from the instruction.
  const targetOf = (field: FieldNode) => field.target ?? parseFieldInstruction(field.instruction).target
  // Names are gathered where a bookmark opens in a hidden block and also where it is still active
  // there, so one that begins in an earlier visible paragraph counts too.
  walkDocumentBookmarks(document, ({ id }) => ({
    enter: (name) => hidden.has(id) && bookmarks.add(name),
    leaf: (_, active) => hidden.has(id) && active.forEach((name) => bookmarks.add(name)),
  }))
  for (const paragraph of paragraphsOf(document))
    // What repeats them leaves out pictures and the marks of notes.
    if (hidden.has(paragraph.id)) texts.add(collapseSpace(paragraphText(paragraph).replaceAll('\ufffc', '')))
  // What an entry field names will appear in the generated list, though it may differ from the
  // text of its paragraph.
  walkInlineNodes(document.blocks, (node, { id }) => {
    if (node.type === 'field' && hidden.has(id) && ENTRIES.has(fieldTypeOf(node)))
      texts.add(collapseSpace(targetOf(node) ?? ''))
  })
  // An empty text would match empty parts of list entries and fields without cached text, and so
  // hide paragraphs that repeat nothing.
  texts.delete('')

  // An entry such as `1.2`, `Budget` and `7` between tabs is compared part by part. For index
  // entries the page numbers are cut off first: `Budget, 12, 15–17` becomes `Budget`.
  const isEntry = ({ children }: ParagraphBlock) =>
    inlineText(children)
      .split('\t')
      .map(collapseSpace)
      .some((part) => texts.has(part) || texts.has(part.replace(/,[\s\d,–-]*$/, '')))
  // A link or other field counts by its bookmark only in a generated list; elsewhere just the
  // types in `BY_BOOKMARK` do. STYLEREF is compared by the text that it shows instead.
  const repeats = (node: InlineNode, isListed: boolean) => {
    if (node.type === 'hyperlink') return isListed && node.anchor !== undefined && bookmarks.has(node.anchor)
    if (node.type !== 'field') return false
    const type = fieldTypeOf(node)
    if (type === 'STYLEREF') return texts.has(collapseSpace(inlineText(node.children)))
    const target = targetOf(node)
    return target !== undefined && (isListed || BY_BOOKMARK.has(type)) && bookmarks.has(target)
  }
  const found = new Set(hidden)
  for (const paragraph of paragraphsOf(document)) {
    if (paragraph.generatedList && isEntry(paragraph)) found.add(paragraph.id)
  }
  walkInlineNodes(document.blocks, (node, { id, generatedList }) => {
    if (repeats(node, generatedList !== undefined)) found.add(id)
  })
  return { blockIds: found, texts }
}
