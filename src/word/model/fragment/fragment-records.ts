import type { ContentControl, RichTextParagraph, WordComment, WordNote } from '../records/annotation'
import type { WordBlock } from '../records/block'
import type { WordDocument } from '../records/document'
import type { InlineNode } from '../records/inline'
import { changesOfMark, idsOfParagraphChanges } from '../review/mark-changes'
import { inlineLength } from '../text/text'
import { walkBlocks, walkInlineNodes } from '../text/walk'

/**
 * What a piece of text takes along of its document. Its notes, comments, changes and controls stand beside the text. Styles
 * and lists are there when it may come to another document.
 */
export type FragmentRecords = Partial<
  Pick<
    WordDocument,
    | 'footnotes'
    | 'endnotes'
    | 'comments'
    | 'revisions'
    | 'contentControls'
    | 'styles'
    | 'tableStyles'
    | 'numberingDefinitions'
  >
>

/** Visits all blocks, those in text boxes too. */
function visitBlocks(blocks: readonly WordBlock[], visit: (block: WordBlock) => void): void {
  walkBlocks(blocks, visit)
  walkInlineNodes(blocks, (node) => {
    if (node.type === 'inlineDrawing') for (const { textBlocks = [] } of node.elements) visitBlocks(textBlocks, visit)
  })
}

/** Visits all nodes, those in text boxes too. */
function visitNodes(blocks: readonly WordBlock[], visit: (node: InlineNode) => void): void {
  walkInlineNodes(blocks, (node) => {
    visit(node)
    if (node.type === 'inlineDrawing') for (const { textBlocks = [] } of node.elements) visitNodes(textBlocks, visit)
  })
}

/** Kinds of controls whose text people write: chosen alone, it is only the text that goes. */
const WRITTEN: ReadonlySet<string | undefined> = new Set([undefined, 'text', 'richText', 'comboBox', 'date'])

/** A question that is still open is nothing without its control. */
const isAnswer = ({ type, importedShowingPlaceholder: isAsking }: ContentControl) => !isAsking && WRITTEN.has(type)

const isBoundToPlace = ({ lock }: ContentControl) => lock === 'sdtLocked' || lock === 'sdtContentLocked'

/** The controls that lie whole in blocks of a document, with something beside them. `wholeIds` are the blocks that weren't cut. */
function controlsIn(
  { contentControls }: WordDocument,
  blocks: readonly WordBlock[],
  wholeIds: ReadonlySet<string>,
  nodes: ReadonlyMap<string, InlineNode>,
): ContentControl[] {
  const [only, ...more] = blocks
  const length = only?.type === 'paragraph' && more.length === 0 ? inlineLength(only.children) : undefined
  const isWhole = (ids: readonly string[]) => ids.length > 0 && ids.every((id) => wholeIds.has(id))
  const rowsOf = (id: string | undefined) => contentControls.find((control) => control.id === id)?.rowIds ?? []
  return contentControls.filter((control) => {
    const { inlineNodeId, blockIds = [], rootBlockIds = blockIds, rowIds } = control
    if (isBoundToPlace(control)) return false
    if (inlineNodeId !== undefined) {
      const node = nodes.get(inlineNodeId)
      return node !== undefined && !(isAnswer(control) && inlineLength([node]) === length)
    }
    // An item is nothing without its section.
    if (rowIds) return isWhole(control.type === 'repeatingSectionItem' ? rowsOf(control.parentId) : rowIds)
    return isWhole(blockIds) && !(isAnswer(control) && blocks.every(({ id }) => rootBlockIds.includes(id)))
  })
}

/** The records that blocks cut out of a document need beside them. `cutIds` are the paragraphs of which only a part was taken. */
export function recordsOfBlocks(
  document: WordDocument,
  blocks: readonly WordBlock[],
  cutIds: ReadonlySet<string>,
): FragmentRecords {
  const noteIds = new Set<string>()
  const revisionIds = new Set<string | undefined>()
  const anchors = new Map<string, string[]>()
  const nodes = new Map<string, InlineNode>()
  visitNodes(blocks, (node) => {
    nodes.set(node.id, node)
    if (node.type === 'footnoteReference') noteIds.add(node.footnoteId)
    else if (node.type === 'endnoteReference') noteIds.add(node.endnoteId)
    else if (node.type === 'revision') revisionIds.add(node.revisionId)
    else if (node.type === 'commentAnchor') anchors.set(node.commentId, [])
  })
  const wholeIds = new Set<string>()
  visitBlocks(blocks, (block) => {
    if (!cutIds.has(block.id)) wholeIds.add(block.id)
    if (block.type === 'paragraph') {
      for (const id of idsOfParagraphChanges(block)) revisionIds.add(id)
    }
    if (block.type !== 'table') return
    revisionIds.add(block.propertyRevision?.id)
    for (const row of block.rows) {
      wholeIds.add(row.id)
      for (const part of [row, ...row.cells]) {
        for (const mark of changesOfMark(part.revision)) revisionIds.add(mark.id)
        revisionIds.add(part.propertyRevision?.id)
      }
    }
  })
  // A comment goes along when all of its words do.
  if (anchors.size > 0) {
    visitNodes(document.blocks, (node) => {
      if (node.type === 'commentAnchor') anchors.get(node.commentId)?.push(node.id)
    })
  }
  const isNoted = ({ id }: WordNote) => noteIds.has(id)
  const notes = [...document.footnotes, ...document.endnotes].filter(isNoted)
  const inNotes = new Set(
    notes.flatMap(({ body = [] }) => body.flatMap(({ runs }) => runs.flatMap((run) => run.comments ?? []))),
  )
  const isTaken = ({ id }: WordComment) =>
    inNotes.has(id) || anchors.get(id)?.every((anchor) => nodes.has(anchor)) === true
  const records: FragmentRecords = {
    footnotes: document.footnotes.filter(isNoted),
    endnotes: document.endnotes.filter(isNoted),
    comments: document.comments.filter(isTaken),
    revisions: document.revisions.filter(({ id, note }) => revisionIds.has(id) || (note && noteIds.has(note.noteId))),
    contentControls: controlsIn(document, blocks, wholeIds, nodes),
  }
  return Object.fromEntries(Object.entries(records).filter(([, list]) => list.length > 0))
}

/** The text of the note or comment that a node stands for. */
function besideNode(document: WordDocument, node: InlineNode): readonly RichTextParagraph[] {
  const textOf = (notes: readonly WordNote[], noteId: string) => notes.find(({ id }) => id === noteId)?.body ?? []
  if (node.type === 'footnoteReference') return textOf(document.footnotes, node.footnoteId)
  if (node.type === 'endnoteReference') return textOf(document.endnotes, node.endnoteId)
  const comment = node.type === 'commentAnchor' && document.comments.find(({ id }) => id === node.commentId)
  return comment ? [comment, ...(comment.replies ?? [])].flatMap(({ body = [] }) => body) : []
}

/** The styles and lists by which blocks look as they do, for documents that lack them. */
export function looksOfBlocks(
  document: WordDocument,
  blocks: readonly WordBlock[],
): Required<Pick<FragmentRecords, 'styles' | 'tableStyles' | 'numberingDefinitions'>> {
  const styleIds = new Set<string | undefined>(['Normal'])
  const tableStyleIds = new Set<string | undefined>()
  const usualTable = document.tableStyles.findLast(({ isDefault }) => isDefault)?.id
  const listIds = new Set<string | undefined>()
  visitNodes(blocks, (node) => {
    if ('format' in node) styleIds.add(node.format?.characterStyleId)
    for (const { styleId, listId, runs, cells = [] } of besideNode(document, node)) {
      for (const { table } of cells) tableStyleIds.add(table.styleId ?? usualTable)
      styleIds.add(styleId)
      listIds.add(listId)
      for (const { format } of runs) styleIds.add(format?.characterStyleId)
    }
  })
  const add = (block: WordBlock) => {
    if (block.type === 'table') tableStyleIds.add(block.styleId ?? usualTable)
    if (block.type !== 'paragraph') return
    styleIds.add(block.styleId)
    listIds.add(block.listId)
  }
  visitBlocks(blocks, add)
  // A set that grows is visited to its end.
  for (const id of styleIds) {
    const style = id === undefined ? undefined : document.styles.find((one) => one.id === id)
    if (!style) continue
    styleIds.add(style.basedOn).add(style.nextStyleId).add(style.linkedStyleId)
    listIds.add(style.listId)
  }
  for (const id of tableStyleIds) tableStyleIds.add(document.tableStyles.find((one) => one.id === id)?.basedOn)
  return {
    styles: document.styles.filter(({ id }) => styleIds.has(id)),
    tableStyles: document.tableStyles.filter(({ id }) => tableStyleIds.has(id)),
    numberingDefinitions: document.numberingDefinitions.filter(({ id }) => listIds.has(id)),
  }
}
