/*
 * Maps each id it finds in a document to the kind of its node, its parent and, for paragraphs, the
 * identifier in the package. The blocks are walked first, with the inline nodes of each paragraph,
 * and the document's own lists follow. This order matters, because an entry is never replaced and
 * the walk knows parents that the lists don't. Results are kept per document object, so a document
 * has to be replaced and not changed in place for its index to stay true.
 */
import {
  childrenOf,
  type InlineNode,
  type ParagraphBlock,
  paraIdOfBlockId,
  walkBlocks,
  type WordDocument,
} from '@/word/model'

export type DocumentNodeKind =
  | 'paragraph'
  | 'table'
  | 'row'
  | 'cell'
  | 'section'
  | 'contentControl'
  | 'comment'
  | 'note'
  | 'revision'
  | 'picture'
  | 'shape'
  | 'math'
  | 'drawing'
  | 'drawingElement'
  | 'hyperlink'
  | 'bookmark'
  | 'field'
  | 'break'
  | 'other'

export interface DocumentNode {
  readonly kind: DocumentNodeKind
  readonly parentId?: string
  /** The paragraph's identifier in the package. */
  readonly paraId?: string
}

/**
 * Types that are missing here and have no branch of their own in addInline get no entry. The one
 * for break serves line breaks, as the others are told apart before the lookup.
 */
const INLINE_KINDS: Readonly<Partial<Record<InlineNode['type'], DocumentNodeKind>>> = {
  inlinePicture: 'picture',
  inlineShape: 'shape',
  math: 'math',
  hyperlink: 'hyperlink',
  bookmark: 'bookmark',
  field: 'field',
  revision: 'revision',
  inlineGroup: 'other',
  break: 'other',
}

/**
 * Held weakly, so an index can go together with its document.
 */
const indexes = new WeakMap<WordDocument, ReadonlyMap<string, DocumentNode>>()

/** Everything in a document that commands can name, by id. What comes first under an id keeps it. */
export function documentNodeIndex(document: WordDocument): ReadonlyMap<string, DocumentNode> {
  const known = indexes.get(document)
  if (known) return known
  const index = new Map<string, DocumentNode>()
  // Absent parents and identifiers are left out of the entry instead of being stored as undefined.
  const add = (id: string | undefined, kind: DocumentNodeKind, parentId?: string, paraId?: string) => {
    if (id === undefined || index.has(id)) return
    index.set(id, { kind, ...(parentId !== undefined && { parentId }), ...(paraId !== undefined && { paraId }) })
  }
  // Nested nodes keep the paragraph as their parent: a picture inside a hyperlink points to the
  // paragraph, not to the link. Just the elements and groups of a drawing point to the drawing.
  const addInline = (nodes: readonly InlineNode[], parentId: string) => {
    for (const node of nodes) {
      if (node.type === 'inlineDrawing') {
        add(node.id, 'drawing', parentId)
        // Those of diagrams are drawn anew with every change.
        const kind = node.advancedObject?.kind === 'smartArt' ? 'other' : 'drawingElement'
        for (const { id, groupId } of node.elements) {
          // Elements of one group repeat its groupId, and those without a group have none; add
          // passes over both cases.
          add(id, kind, node.id)
          add(groupId, 'other', node.id)
        }
      } else if (node.type === 'footnoteReference') add(node.footnoteId, 'note', parentId)
      else if (node.type === 'endnoteReference') add(node.endnoteId, 'note', parentId)
      else if (node.type === 'revision') add(node.revisionId, 'revision', parentId)
      else {
        // Bookmarks that programs make for themselves aren't worth a word.
        const isHidden = node.type === 'bookmark' && node.name.startsWith('_')
        // Line breaks are text.
        const isBreak = node.type === 'break' && node.breakType !== 'line'
        // A bookmark named "_x" still gets an entry, as "other", so its id counts as taken.
        const kind = isHidden ? 'other' : isBreak ? 'break' : INLINE_KINDS[node.type]
        if (kind) add(node.id, kind, parentId)
      }
      const children = childrenOf(node)
      if (children) addInline(children, parentId)
    }
  }
  // The identifier from the source goes before the one worked out from the block's id.
  const addParagraph = (paragraph: ParagraphBlock, parentId: string | undefined) => {
    add(paragraph.id, 'paragraph', parentId, paragraph.sourceParaId ?? paraIdOfBlockId(paragraph.id))
    addInline(paragraph.children, paragraph.id)
  }
  // Blocks in a table get their cell as parent, so parents lead from paragraph to cell, row and
  // table. A section break gives two entries, one for the block and one for its section.
  walkBlocks(document.blocks, (block, cell) => {
    if (block.type === 'paragraph') return addParagraph(block, cell?.id)
    add(block.id, block.type === 'table' ? 'table' : 'other', cell?.id)
    if (block.type === 'sectionBreak') add(block.section.id, 'section')
    if (block.type !== 'table') return
    for (const row of block.rows) {
      add(row.id, 'row', block.id)
      for (const inner of row.cells) add(inner.id, 'cell', row.id)
    }
  })
  for (const { id } of document.sections) add(id, 'section')
  for (const { id } of document.contentControls) add(id, 'contentControl')
  for (const { id, replies = [] } of document.comments) {
    add(id, 'comment')
    for (const reply of replies) add(reply.id, 'comment', id)
  }
  // A note that the text refers to already has its paragraph as parent; this adds the rest,
  // without one.
  for (const { id } of [...document.footnotes, ...document.endnotes]) add(id, 'note')
  for (const { id } of document.revisions) add(id, 'revision')
  indexes.set(document, index)
  return index
}
