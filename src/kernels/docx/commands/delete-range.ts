import {
  beginsControl,
  breaksAtEnds,
  childrenOf,
  collectGeneratedLists,
  createParagraph,
  type InlineNode,
  inlineLength,
  isDeletion,
  locateBoth,
  type ParagraphBlock,
  paragraphsOf,
  type TextRange,
  type WordBlock,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { unlinkList } from '../edit/generated-list'
import { removeSectionBreak } from '../edit/section-breaks'

/** Removes what a range covers, tables that it covers whole included. Its ends are joined where they can be. */
export function deleteRange(edit: DocumentEdit, range: TextRange, joins = true): void {
  edit.checkRange(range)
  if (!edit.isTracked) unlinkCoveredLists(edit, edit.spans(range))
  const spans = edit.spans(range)
  const first = spans[0]!
  const last = spans.at(-1)!
  const start = { blockId: first.paragraph.id, offset: first.from }
  const known = { contentControls: edit.get('contentControls') }
  const isInControl = spans.length === 1 && beginsControl(known, first.paragraph, first.from, first.to)
  const isForward = first.paragraph.id === range.anchor.blockId && first.from === range.anchor.offset
  const ends = isForward ? { start: range.anchor, end: range.focus } : { start: range.focus, end: range.anchor }
  for (const { blockId, id } of breaksAtEnds(ends, first.paragraph, last.paragraph)) {
    removeBreak(edit, edit.paragraph(blockId), id)
  }
  if (spans.length === 1) edit.deleteInlines(start.blockId, first.from, first.to)
  else {
    const list = edit.listOf(start.blockId)
    const from = list.findIndex((block) => block.id === start.blockId)
    const to = list.findIndex((block) => block.id === last.paragraph.id)
    if (to < 0) {
      return deleteAcrossTables(edit, range, joins)
    } else {
      edit.deleteInlines(last.paragraph.id, 0, last.to)
      edit.deleteInlines(start.blockId, first.from, first.to)
      const isOwnEnd = edit.isOwnEnd(first.paragraph)
      const between = list.slice(from + 1, to)
      const keepsLines = edit.isTracked || !between.some(({ type }) => type === 'sectionBreak')
      removeBetween(edit, between, edit.isTracked && joins && !isOwnEnd)
      // A section whose text goes keeps a line until its end is gone, too.
      if (!keepsLines) edit.removeBlocks(blocksBetween(edit, start.blockId, last.paragraph.id))
      // Tracked, what was deleted between them still stands there.
      const next = edit.isTracked ? edit.listOf(start.blockId)[from + 1] : last.paragraph
      const isBeside = next?.type === 'paragraph'
      if (joins && (isBeside || !isOwnEnd)) edit.mergeParagraphs(start.blockId, (isBeside ? next : last.paragraph).id)
    }
  }
  edit.select(start.blockId, start.offset, isInControl)
}

function blocksBetween(edit: DocumentEdit, startId: string, endId: string): readonly string[] {
  const ids = edit.listOf(startId).map(({ id }) => id)
  return ids.slice(ids.indexOf(startId) + 1, ids.indexOf(endId))
}

/** The fields of generated lists that go whole go with them: else the text behind would be their next entry. */
function unlinkCoveredLists(edit: DocumentEdit, spans: readonly Span[]): void {
  if (!spans.some(({ paragraph }) => paragraph.generatedList)) return
  const isWhole = ({ paragraph, from, to }: Span) => from === 0 && to === inlineLength(paragraph.children)
  const covered = new Set(spans.filter(isWhole).map(({ paragraph }) => paragraph.id))
  for (const list of collectGeneratedLists(edit.document)) {
    if (list.blockIds.every((id) => covered.has(id))) unlinkList(edit, list)
  }
}

/** Takes marks out of a range whose text goes elsewhere with them. What they hold is still there, but for deleted text. */
export function removeCarried(edit: DocumentEdit, range: TextRange, ids: ReadonlySet<string>): void {
  const without = (nodes: readonly InlineNode[]): readonly InlineNode[] =>
    nodes.flatMap((node) => {
      const children = childrenOf(node)
      if (!children) return [node]
      if (isDeletion(node) && ids.has(node.id)) return []
      const inner = without(children)
      return ids.has(node.id) ? inner : [{ ...node, children: inner } as InlineNode]
    })
  edit.checkRange(range)
  for (const { paragraph } of edit.spans(range)) {
    const holds = (nodes: readonly InlineNode[]): boolean =>
      nodes.some((node) => ids.has(node.id) || holds(childrenOf(node) ?? []))
    if (holds(paragraph.children)) edit.setContent(paragraph, without(paragraph.children))
  }
}

type Span = ReturnType<DocumentEdit['spans']>[number]

/** Takes a break out of the text, or marks it as deleted. */
export function removeBreak(edit: DocumentEdit, paragraph: ParagraphBlock, id: string): void {
  const without = (nodes: readonly InlineNode[]): InlineNode[] =>
    nodes.flatMap((node) => {
      if (node.id === id) return []
      const children = childrenOf(node)
      return [children ? ({ ...node, children: without(children) } as InlineNode) : node]
    })
  if (edit.isTracked) edit.markDeleted(paragraph.id, id)
  else edit.setContent(paragraph, without(paragraph.children))
}

/** The ends lie in different lists of blocks: what stands whole between them goes, of the rest the text only. */
function deleteAcrossTables(edit: DocumentEdit, range: TextRange, joins: boolean): void {
  const spans = edit.spans(range)
  const [first, last] = [spans[0]!, spans.at(-1)!]
  const { blocks, from, to } = locateBoth(edit.document.blocks, first.paragraph.id, last.paragraph.id)!
  const edge = (block: WordBlock, index: number) =>
    from !== to && block.type === 'table' ? paragraphsOf({ blocks: [block] }).at(index) : undefined
  const isFromStart = edge(blocks[from]!, 0)?.id === first.paragraph.id && first.from === 0
  if (isFromStart && !edit.isTracked) {
    // What is typed next comes to where the table began.
    const table = blocks[from]!
    edit.blocks.splice(table.id, 0, 1, [createParagraph(first.paragraph.id)])
    edit.leaveControls(new Set([table.id]))
    const end = { blockId: last.paragraph.id, offset: last.to }
    return deleteRange(edit, { anchor: { blockId: first.paragraph.id, offset: 0 }, focus: end }, joins)
  }
  const lastOfEnd = edge(blocks[to]!, -1)
  const isToEnd = lastOfEnd?.id === last.paragraph.id && last.to === inlineLength(lastOfEnd.children)
  const whole = blocks.slice(isFromStart ? from : from + 1, isToEnd ? to + 1 : to)
  const gone = new Set(paragraphsOf({ blocks: whole }).map(({ id }) => id))
  for (const { paragraph, from: at, to: end } of spans) {
    if (!gone.has(paragraph.id)) edit.deleteInlines(paragraph.id, at, end)
  }
  removeBetween(edit, whole)
  // What is typed next isn't to go with the table.
  if (isFromStart && !gone.has(last.paragraph.id)) edit.select(last.paragraph.id, last.from)
  else edit.select(first.paragraph.id, first.from)
}

/** `keepsSections`: the end of a section goes with that of its last paragraph, once its deletion is accepted. */
function removeBetween(edit: DocumentEdit, blocks: readonly WordBlock[], keepsSections = false): void {
  edit.deleteBlocks(blocks.filter((block) => block.type !== 'sectionBreak').map((block) => block.id))
  if (keepsSections) return
  for (const block of blocks) if (block.type === 'sectionBreak') removeSectionBreak(edit, block.id)
}
