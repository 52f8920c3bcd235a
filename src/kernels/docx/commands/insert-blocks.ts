import {
  createParagraph,
  type InlineNode,
  inlineLength,
  isEmptyInlines,
  pageBreaksOf,
  type ParagraphBlock,
  type WordBlock,
  type WordPosition,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { changeProperties } from '../track/properties'

/**
 * Puts blocks into the text: the first paragraph joins the text before the place, the last one takes what stands behind
 * it, and what is between stands between. A single paragraph gives its content only, and an empty target its properties
 * too. `isWhole` tells which paragraphs keep their ends nevertheless.
 */
export function insertContent(
  edit: DocumentEdit,
  at: WordPosition,
  blocks: readonly WordBlock[],
  isWhole: (paragraph: ParagraphBlock) => boolean = () => false,
): void {
  const target = edit.paragraph(at.blockId)
  const offset = Math.min(at.offset, inlineLength(target.children))
  const [first] = blocks
  if (!first) return edit.select(at.blockId, offset)
  const joins = (block: WordBlock): block is ParagraphBlock => block.type === 'paragraph' && !isWhole(block)
  if (blocks.length === 1 && joins(first)) {
    if (isEmptyInlines(target.children)) adoptProperties(edit, target, first)
    return edit.insertWritten({ ...at, offset }, first.children)
  }
  const wasEmpty = isEmptyInlines(target.children)
  const rest = edit.splitParagraph({ blockId: target.id, offset })
  const last = blocks.at(-1)!
  const joinsFirst = joins(first)
  const joinsLast = joins(last) && blocks.length > 1
  if (joinsFirst) {
    // Before the words of a paragraph, it is one of its own.
    if (wasEmpty || (offset === 0 && first.styleId !== undefined)) {
      adoptProperties(edit, edit.paragraph(target.id), first)
      if (!edit.isTracked) adoptEnd(edit, edit.paragraph(target.id), first)
    }
    append(edit, target.id, first.children)
  }
  const between = blocks.slice(joinsFirst ? 1 : 0, joinsLast ? -1 : undefined)
  if (between.length > 0) edit.insertBlocks(target.id, 'after', between)
  const length = joinsLast ? inlineLength(last.children) : 0
  if (joinsLast) {
    const tail = edit.paragraph(rest.id)
    if (isEmptyInlines(tail.children) && length > 0) adoptProperties(edit, tail, last)
    edit.insertInlines({ blockId: rest.id, offset: 0 }, last.children)
  }
  // A table or the like at the beginning leaves no empty paragraph before it.
  if (!joinsFirst && isEmptyInlines(edit.paragraph(target.id).children) && offset === 0 && !edit.isTracked) {
    edit.removeBlocks([target.id])
    // Nor does a paragraph that only takes the place of an empty one.
    if (wasEmpty && !joinsLast && last.type === 'paragraph') {
      edit.removeBlocks([rest.id])
      return edit.select(last.id, inlineLength(last.children))
    }
  }
  edit.select(rest.id, length)
}

/**
 * Puts a piece of a document into the text. At the beginning of a paragraph, those that come with their ends stay as they
 * were, and only the last one joins what follows; elsewhere it is as with other content.
 */
export function insertPiece(
  edit: DocumentEdit,
  at: WordPosition,
  blocks: readonly WordBlock[],
  isWhole: (paragraph: ParagraphBlock) => boolean,
): void {
  const target = edit.paragraph(at.blockId)
  const joins = (block: WordBlock): block is ParagraphBlock => block.type === 'paragraph' && !isWhole(block)
  const last = blocks.at(-1)
  // A place in a line that only ends a page stands before that end.
  const isBehindBreak =
    pageBreaksOf(target.children)[0]?.offset === 0 && (at.breaks ?? inlineLength(target.children)) > 0
  const isInside = at.offset > 0 || target.generatedListEnd !== undefined || isBehindBreak
  if (!last || isInside || (blocks.length === 1 && joins(last))) return insertContent(edit, at, blocks, isWhole)
  const isEmpty = isEmptyInlines(target.children)
  const tail = joins(last) ? last : undefined
  edit.insertBlocks(target.id, 'before', insideList(edit, target, tail ? blocks.slice(0, -1) : blocks), true)
  if (tail && tail.children.length > 0) {
    // The paragraphs before it are as they were, too, also those without a style.
    if (isEmpty) adoptProperties(edit, edit.paragraph(target.id), tail, true)
    edit.insertInlines({ blockId: target.id, offset: 0 }, tail.children)
  } else if (isEmpty && !tail && last.type === 'paragraph' && !edit.isTracked) {
    // It has taken the place of the empty one.
    edit.removeBlocks([target.id])
    return edit.select(last.id, inlineLength(last.children))
  }
  edit.select(target.id, tail ? inlineLength(tail.children) : 0)
}

/** An empty line between placed blocks and those around them where a table would meet another: they would be one. */
export function partTables(edit: DocumentEdit, placed: readonly WordBlock[]): void {
  for (const [block, side, step] of [
    [placed[0], 'before', -1],
    [placed.at(-1), 'after', 1],
  ] as const) {
    if (block?.type !== 'table') continue
    const list = edit.listOf(block.id)
    const beside = list[list.findIndex(({ id }) => id === block.id) + step]
    if (beside?.type === 'table') edit.insertBlocks(block.id, side, [createParagraph(edit.ids.paragraph())])
  }
}

/** What comes between two entries of a generated list belongs to it. */
function insideList(edit: DocumentEdit, target: ParagraphBlock, blocks: readonly WordBlock[]): readonly WordBlock[] {
  const { generatedList } = target
  if (!generatedList) return blocks
  const before = edit.blocks.at((edit.blocks.positionOf(target.id) ?? 0) - 1)
  const isInside = before?.type === 'paragraph' && before.generatedList?.id === generatedList.id
  return isInside ? blocks.map((block) => (block.type === 'paragraph' ? { ...block, generatedList } : block)) : blocks
}

/** The end of a paragraph that came whole is as it was there. */
function adoptEnd(edit: DocumentEdit, target: ParagraphBlock, from: ParagraphBlock): void {
  const { __paragraphMarkFormat: _, ...rest } = target
  const { __paragraphMarkFormat, markRevision } = from
  edit.replace({
    ...rest,
    ...(__paragraphMarkFormat && { __paragraphMarkFormat }),
    ...(markRevision && { markRevision }),
  })
}

function append(edit: DocumentEdit, blockId: string, nodes: readonly InlineNode[]): void {
  if (nodes.length > 0) edit.insertInlines({ blockId, offset: Infinity }, nodes)
}

/**
 * What a paragraph is like, apart from its place and what has been read with it. One that says nothing leaves the target
 * as it is, and one without a style leaves it its own, unless they are to be alike.
 */
export function adoptProperties(
  edit: DocumentEdit,
  target: ParagraphBlock,
  from: ParagraphBlock,
  becomesAlike = false,
): void {
  const { format, styleId, listId, listLevel, outlineLevel, lineHeightRule, __paragraphBorders } = from
  const { sourceType, sourcePath } = from
  const isFromMarkdown =
    sourceType === 'markdown:code-block' || sourceType === 'markdown:mermaid' || sourceType === 'markdown:list-text'
  // Markers of lists look like the end of their paragraph.
  const mark = edit.isTracked || listId === undefined ? undefined : from.__paragraphMarkFormat
  const { listId: _, listLevel: __, outlineLevel: ___, lineHeightRule: ____, numbering: _____, ...rest } = target
  const { styleId: ______, ...plain } = rest
  const own = [styleId, listId, outlineLevel, lineHeightRule, __paragraphBorders, mark]
  if (!becomesAlike && Object.keys(format).length === 0 && own.every((one) => one === undefined)) return
  changeProperties(edit, {
    ...(becomesAlike ? plain : rest),
    format,
    ...(styleId !== undefined && { styleId }),
    ...(listId !== undefined && { listId }),
    ...(listLevel !== undefined && { listLevel }),
    ...(outlineLevel !== undefined && { outlineLevel }),
    ...(lineHeightRule && { lineHeightRule }),
    ...(__paragraphBorders && { __paragraphBorders }),
    ...(mark && { __paragraphMarkFormat: mark }),
    // Of code from Markdown it is the language, of a diagram its text. Further words of an item belong to that.
    ...(isFromMarkdown && { sourceType, ...(sourcePath !== undefined && { sourcePath }) }),
  })
}
