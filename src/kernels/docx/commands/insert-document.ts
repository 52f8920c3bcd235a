/*
 * Brings another document into the edited one. Its blocks are imported and placed at the position,
 * and then the sections of their breaks are entered, which has to come after placing because the
 * breaks are looked up among the blocks that stand there. The last paragraph brought in gets the
 * selection at its end. The blocks, with any closing break, go back to the caller, which can put a
 * content control around them.
 */
import { KernelFailure } from '@/kernels/frame'
import {
  type ContentControl,
  type DocxCommand,
  inlineLength,
  isEmptyInlines,
  type SectionBreakBlock,
  type WordBlock,
  type WordDocument,
  type WordPosition,
  type WordSection,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { ImportedContent } from '../edit/imported-content'
import { sectionAt } from '../edit/text-width'
import { allBlockIds } from '../read/blocks'

/** Puts whole blocks where a position lies, cutting its paragraph in two when it lies inside. An empty one gives way. */
export function placeBlocks(edit: DocumentEdit, at: WordPosition | undefined, blocks: readonly WordBlock[]): void {
  if (!at) return edit.appendBlocks(blocks)
  const target = edit.paragraph(at.blockId)
  edit.checkBlocks([target.id])
  const length = inlineLength(target.children)
  const isEmpty = isEmptyInlines(target.children)
  if (at.offset > 0 && at.offset < length) edit.splitParagraph(at)
  // Offset 2 in a paragraph of five letters splits it first, and the blocks go behind its front
  // part. Offset 5 puts them behind the whole paragraph, and offset 0 before it unless it is
  // empty.
  edit.insertBlocks(target.id, at.offset > 0 || isEmpty ? 'after' : 'before', blocks)
  if (isEmpty && !edit.isTracked && blocks.at(-1)?.type === 'paragraph') edit.removeBlocks([target.id])
}

/** Adds the sections of breaks that were placed, and ends the last one, so that what follows keeps its own set-up. */
function addSections(
  edit: DocumentEdit,
  blocks: readonly WordBlock[],
  sections: readonly WordSection[],
): SectionBreakBlock[] {
  if (sections.length === 0) return []
  edit.isTracked = false
  const first = blocks.find((block): block is SectionBreakBlock => block.type === 'sectionBreak')!
  const around = sectionAt(edit, edit.blocks.at(edit.blocks.positionOf(first.id)! - 1)?.id ?? first.id)!
  const all = edit.get('sections')
  const index = all.findIndex((one) => one.id === around.id)
  const last = blocks.at(-1)!
  const following = edit.blocks.at(edit.blocks.positionOf(last.id)! + 1)
  const back: SectionBreakBlock[] = []
  // Without a closing break, what follows would stay in the last section brought in. At the end of
  // the document, or right before another break, none is needed.
  if (following && following.type !== 'sectionBreak') {
    const { clientKey: _, ...setup } = around
    const section: WordSection = { ...setup, id: edit.ids.next('created'), type: 'nextPage', sectionType: 'nextPage' }
    back.push({ id: edit.ids.block('insert'), type: 'sectionBreak', section })
    edit.insertBlocks(last.id, 'after', back, true)
  }
  // With sections A and C, and B brought into the middle of A, the list becomes A, B, a copy of A,
  // C.
  edit.set('sections', all.toSpliced(index + 1, 0, ...sections, ...back.map(({ section }) => section)))
  for (const section of sections) edit.affected.add(section.id)
  return back
}

/** Inserts another document and gives its blocks as they stand here. */
export function insertDocument(
  edit: DocumentEdit,
  at: WordPosition | undefined,
  document: WordDocument,
): readonly WordBlock[] {
  // Inside a table cell or another nested place, the imported content doesn't keep its sections.
  const isTop = !at || edit.blocks.isTopLevel(at.blockId)
  const { blocks, sections } = new ImportedContent(edit, document, { keepsSections: isTop })
  if (blocks.length === 0) return blocks
  placeBlocks(edit, at, blocks)
  const ends = addSections(edit, blocks, sections)
  const last = blocks.findLast((block) => block.type === 'paragraph')
  if (last) edit.select(last.id, inlineLength(last.children))
  return [...blocks, ...ends]
}

function wrap(edit: DocumentEdit, blocks: readonly WordBlock[], fields: Partial<ContentControl>): void {
  const { id: named, ...rest } = fields
  const controls = edit.get('contentControls')
  if (named !== undefined && controls.some((one) => one.id === named)) {
    throw new KernelFailure('InvalidArgument', `A content control with the id ${named} exists already.`)
  }
  const id = edit.ids.control(named)
  const blockIds = blocks.flatMap(allBlockIds)
  const inside = new Set(blockIds)
  const control: ContentControl = { ...rest, id, blockIds, rootBlockIds: blocks.map((block) => block.id) }
  // The length is asked for because every() holds for an empty list: a control without blocks
  // would become a child otherwise.
  const inner = controls.map((one) =>
    one.parentId === undefined && one.blockIds?.length && one.blockIds.every((blockId) => inside.has(blockId))
      ? { ...one, parentId: id }
      : one,
  )
  edit.set('contentControls', [...inner, control])
  edit.affected.add(id)
}

export function runInsertDocument(edit: DocumentEdit, command: DocxCommand<'document.insert'>): void {
  const { at, document, contentControl } = command
  if (!document) throw new KernelFailure('AssetUnavailable', 'The document to insert is not available.')
  const blocks = insertDocument(edit, at, document)
  if (contentControl && blocks.length > 0) wrap(edit, blocks, contentControl)
}
