import {
  type InlineNode,
  isEmptyInlines,
  type MarkRevision,
  type ParagraphBlock,
  type RevisionMove,
  withDeletion,
  type WordBlock,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { ImportedContent } from '../edit/imported-content'
import type { MarkerNode } from '../read/inline'
import { revisionNode } from './changes'

type Half = 'insert' | 'delete'

/** A paragraph as one end of a move: its content and its mark. */
function asMoved(edit: DocumentEdit, block: ParagraphBlock, half: Half, move: RevisionMove): ParagraphBlock {
  const { actor: author, date } = edit.settings
  const id = edit.revisionId(half, { blockId: block.id, move })
  const { children } = block
  const moved = isEmptyInlines(children) ? children : [{ ...revisionNode(edit.changeAuthor, half, children), move }]
  const mark: MarkRevision = { id, type: half, author, date, move }
  return { ...block, children: moved, markRevision: half === 'delete' ? withDeletion(block.markRevision, mark) : mark }
}

/** Marks round the moved text, which the format asks for. */
function withRange(
  edit: DocumentEdit,
  blocks: readonly ParagraphBlock[],
  half: Half,
  { name }: RevisionMove,
): ParagraphBlock[] {
  const { actor: author, date } = edit.settings
  const element = half === 'delete' ? 'w:moveFromRange' : 'w:moveToRange'
  const sourceId = `${name}-${half}`
  const mark = (end: 'Start' | 'End'): InlineNode => {
    const node: MarkerNode = {
      id: edit.ids.next('node'),
      type: 'inlineGroup',
      children: [],
      sourceType: 'moveRange',
      sourceId,
      rangeElement: element + end,
      ...(end === 'Start' && { name, author, date }),
    }
    return node
  }
  return blocks.map((block, index) => ({
    ...block,
    children: [
      ...(index === 0 ? [mark('Start')] : []),
      ...block.children,
      ...(index === blocks.length - 1 ? [mark('End')] : []),
    ],
  }))
}

/**
 * Marks blocks as moved away and gives what arrives elsewhere. Tables, and everything where moves aren't tracked, are a
 * deletion and an insertion.
 */
export function moveTracked(edit: DocumentEdit, blockIds: readonly string[]): WordBlock[] {
  const blocks = blockIds.map((id) => edit.block(id))
  // With comments and bookmarks of their own, as the old place keeps its. Lists go on: they aren't brought along.
  const source = { ...edit.document, blocks, numberingDefinitions: [] }
  const arriving = () => new ImportedContent(edit, source, { pasted: 'here' }).blocks
  const paragraphs = blocks.filter((block): block is ParagraphBlock => block.type === 'paragraph')
  if (edit.get('settings').doNotTrackMoves || paragraphs.length < blocks.length) {
    edit.deleteBlocks(blockIds)
    return edit.asInserted(arriving())
  }
  const move = {
    name: edit.ids
      .next('node')
      .replace(/^word-node-/, 'move')
      .replace(/\W/g, ''),
  }
  const left = paragraphs.map((block) => asMoved(edit, block, 'delete', move))
  for (const block of withRange(edit, left, 'delete', move)) edit.replace(block)
  const arrived = (arriving() as ParagraphBlock[]).map((block) => asMoved(edit, block, 'insert', move))
  return withRange(edit, arrived, 'insert', move)
}
