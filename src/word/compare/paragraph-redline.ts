import {
  type GroupNode,
  hasVisibleContent,
  inlineLength,
  inlineNodeLength,
  type MarkRevision,
  type ParagraphBlock,
  type RevisionMove,
  type RevisionNode,
  stableStringify,
  type TextFormat,
  walkNodes,
} from '@/word/model'
import type { ChangeMarks } from './change-marks'
import { type InlineComparison, markBreaks, redlineInlines, textFormatKey } from './inline-redline'
import { asKept } from './kept-formats'
import { InlineMarker } from './mark-inlines'
import { type SeenDocuments, type SeenLook, seenLooks } from './seen-looks'

/** The look that a paragraph states itself. Of a list only the level counts: its number is that of its document. */
export function paragraphFormatKey({
  styleId = 'Normal',
  format,
  listLevel = 0,
}: Pick<ParagraphBlock, 'format' | 'styleId' | 'listLevel'>): string {
  const { listType: _, listLevel: __, ...own } = format
  return stableStringify([styleId, own, listLevel], asKept)
}

/** The revised paragraph with everything marked in which it differs. */
export function redlineParagraph(
  { looks, ...comparison }: InlineComparison & { readonly looks?: SeenDocuments },
  original: ParagraphBlock,
  revised: ParagraphBlock,
): ParagraphBlock {
  const seen = looks && seenLooks(looks, original, revised)
  const looksSame = (before: TextFormat, after: TextFormat) =>
    !!seen && textFormatKey(seen[0].text(before)) === textFormatKey(seen[1].text(after))
  const place = { blockId: revised.id }
  const children = redlineInlines({ ...comparison, looksSame }, original.children, revised.children, place)
  const next = children === revised.children ? revised : withNumberLook({ ...revised, children }, original)
  const keyOf = (paragraph: ParagraphBlock, { own, listLevel }: SeenLook) =>
    paragraphFormatKey({ ...paragraph, format: own, listLevel })
  const isSame =
    paragraphFormatKey(original) === paragraphFormatKey(revised) ||
    (seen && keyOf(original, seen[0]) === keyOf(revised, seen[1]))
  return comparison.scope.formatting && !isSame
    ? { ...next, propertyRevision: propertyRevision(comparison.marks, original, revised) }
    : next
}

/** A list's number looks as the end of its paragraph: where that changes with the text, it is part of the same change. */
function withNumberLook(
  paragraph: ParagraphBlock,
  { __paragraphMarkFormat: previousFormat = {} }: ParagraphBlock,
): ParagraphBlock {
  if (textFormatKey(previousFormat) === textFormatKey(paragraph.__paragraphMarkFormat ?? {})) return paragraph
  const changes: RevisionNode[] = []
  walkNodes(paragraph.children, (node) => {
    if (node.type === 'revision' && node.changeType === 'format') changes.push(node)
  })
  const change = changes.at(-1)
  if (!change) return paragraph
  const { revisionId: id, author, date } = change
  const by = { ...(author !== undefined && { author }), ...(date !== undefined && { date }) }
  return { ...paragraph, markFormatRevision: { id, ...by, previousFormat } }
}

/** Refusing the change leaves the paragraph in the list in which it is now, on the level that it had in its own. */
export function propertyRevision(marks: ChangeMarks, original: ParagraphBlock, revised: ParagraphBlock) {
  const { type: _, ...mark } = marks.mark('format', { blockId: revised.id, paragraphFormat: true })
  const { listType: __, listLevel: ___, ...previous } = original.format
  const { listType, leftIndentPt, firstLineIndentPt } = revised.format
  // Refused, it has the number of its style again.
  const hadStyleList = original.listId === undefined && original.numbering !== undefined
  // A list brings its indents along.
  const isNewInList = revised.listId !== undefined && original.listId === undefined && !hadStyleList
  const isInBoth = revised.listId !== undefined && original.listId !== undefined
  const { format, listLevel, numbering } = isInBoth || hadStyleList ? original : revised
  return {
    ...mark,
    previousFormat: {
      ...(isNewInList && leftIndentPt !== undefined && { leftIndentPt }),
      ...(isNewInList && firstLineIndentPt !== undefined && { firstLineIndentPt }),
      ...previous,
      ...(listType && !hadStyleList && { listType }),
      ...(format.listLevel !== undefined && { listLevel: format.listLevel }),
    },
    ...(original.styleId !== undefined && { previousStyleId: original.styleId }),
    ...(revised.listId !== undefined && !hadStyleList && { previousListId: revised.listId }),
    ...(listLevel !== undefined && { previousListLevel: listLevel }),
    ...(original.outlineLevel !== undefined && { previousOutlineLevel: original.outlineLevel }),
    ...(original.lineHeightRule && { previousLineHeightRule: original.lineHeightRule }),
    ...(original.__paragraphBorders && { previousBorders: original.__paragraphBorders }),
    ...(numbering && { previousNumbering: { ...numbering, id: revised.numbering?.id ?? numbering.id } }),
  }
}

/** A paragraph that is new or gone as a whole. */
export function markParagraph(
  { marks }: InlineComparison,
  paragraph: ParagraphBlock,
  type: 'insert' | 'delete',
  move: RevisionMove | undefined,
): ParagraphBlock {
  const place = { blockId: paragraph.id, ...(move && { move }) }
  const length = inlineLength(paragraph.children)
  let { children } = paragraph
  if (hasVisibleContent(children)) {
    const mark = marks.mark(type, place)
    children =
      type === 'delete'
        ? [marks.node(mark, children)]
        : markBreaks(
            new InlineMarker([{ kind: 'inserted', from: 0, to: length, mark }], marks, inlineNodeLength).run(children),
            marks,
            mark,
          )
  }
  const markRevision = marks.mark(type, { ...place, paragraphMark: true })
  if (move) children = [rangeMark(markRevision, 'Start', move), ...children, rangeMark(markRevision, 'End', move)]
  return { ...paragraph, children, markRevision }
}

/** The file format wants moved text between two marks, of which the first one names the move. */
function rangeMark({ id, type, author, date }: MarkRevision, end: 'Start' | 'End', { name }: RevisionMove): GroupNode {
  const mark = {
    id: `${id}-range${end}`,
    type: 'inlineGroup',
    children: [],
    sourceType: 'moveRange',
    sourceId: `${name}-${type}`,
    rangeElement: `w:move${type === 'delete' ? 'From' : 'To'}Range${end}`,
    ...(end === 'Start' && { name, author, date }),
  } as const
  return mark
}
