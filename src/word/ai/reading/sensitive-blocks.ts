import {
  collapseSpace,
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
  type WordDocument,
  walkDocumentBookmarks,
  walkInlineNodes,
} from '@/word/model'

export const redacted = '[REDACTED]'

interface Hidden {
  readonly blockIds: ReadonlySet<string>
  /** What fields elsewhere could repeat. */
  readonly texts: ReadonlySet<string>
}

const NOTHING: Hidden = { blockIds: new Set(), texts: new Set() }
const known = new WeakMap<WordDocument, Hidden>()

function hiddenIn(document: WordDocument): Hidden {
  let hidden = known.get(document)
  if (!hidden) {
    const blockIds = protectedBlockIds(document)
    hidden = blockIds.size === 0 ? NOTHING : withRepeatingBlocks(document, blockIds)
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
  if (blockIds.size === 0) return document
  let shown = readable.get(document)
  if (!shown) {
    const blocks = mapParagraphs(document.blocks, (paragraph) =>
      blockIds.has(paragraph.id) ? withTexts(paragraph, (_, index) => (index === 0 ? redacted : '')) : paragraph,
    )
    shown = { ...document, blocks }
    readable.set(document, shown)
    known.set(shown, hiddenIn(document))
  }
  return shown
}

/** Members of inline nodes in which words stand. */
const TEXTS: ReadonlySet<string> = new Set(['text', 'textFallback', 'altText', 'cachedText', 'title', 'placeholder'])

/** A paragraph with all texts in it exchanged, those of drawings and equations included. */
export function withTexts(
  paragraph: ParagraphBlock,
  exchange: (text: string, index: number) => string,
): ParagraphBlock {
  let index = 0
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
  const { texts } = hiddenIn(document)
  return content.some(({ runs }) =>
    runs.some((run) => run.type === 'field' && texts.has(collapseSpace(run.cachedText ?? ''))),
  )
}

function protectedBlockIds({ contentControls, blocks }: WordDocument): ReadonlySet<string> {
  const held = new Set<string>()
  for (const { binding, blockIds = [], rowIds = [], inlineNodeId } of contentControls) {
    if (!binding?.sensitive) continue
    for (const id of [...blockIds, ...rowIds, ...(inlineNodeId === undefined ? [] : [inlineNodeId])]) held.add(id)
  }
  const hidden = new Set<string>()
  const holds = (nodes: readonly InlineNode[]): boolean =>
    nodes.some((node) => held.has(node.id) || ('children' in node && holds(node.children)))
  const visit = (block: WordBlock, isInside: boolean) => {
    const isHidden = isInside || held.has(block.id) || (block.type === 'paragraph' && holds(block.children))
    if (isHidden) hidden.add(block.id)
    if (block.type !== 'table') return
    for (const row of block.rows) {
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

function withRepeatingBlocks(document: WordDocument, hidden: ReadonlySet<string>): Hidden {
  const bookmarks = new Set<string>()
  const texts = new Set<string>()
  const targetOf = (field: FieldNode) => field.target ?? parseFieldInstruction(field.instruction).target
  walkDocumentBookmarks(document, ({ id }) => ({
    enter: (name) => hidden.has(id) && bookmarks.add(name),
    leaf: (_, active) => hidden.has(id) && active.forEach((name) => bookmarks.add(name)),
  }))
  for (const paragraph of paragraphsOf(document))
    if (hidden.has(paragraph.id)) texts.add(collapseSpace(paragraphText(paragraph)))
  walkInlineNodes(document.blocks, (node, { id }) => {
    if (node.type === 'field' && hidden.has(id) && ENTRIES.has(fieldTypeOf(node)))
      texts.add(collapseSpace(targetOf(node) ?? ''))
  })
  texts.delete('')

  const isEntry = ({ children }: ParagraphBlock) =>
    inlineText(children)
      .split('\t')
      .map(collapseSpace)
      .some((part) => texts.has(part) || texts.has(part.replace(/,[\s\d,–-]*$/, '')))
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
