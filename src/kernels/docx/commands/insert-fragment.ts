import {
  type CellIndexes,
  cellIndexesOf,
  childrenOf,
  type ClipboardFragment,
  type ContentControl,
  type DocxCommand,
  inlineLength,
  type InlineNode,
  type HeaderFooter,
  isEmptyInlines,
  mapInlineNodes,
  type ParagraphBlock,
  paragraphsOf,
  placeBehindControl,
  pointsText,
  type SectionBreakBlock,
  stableStringify,
  type TableBlock,
  TableDraft,
  twipsOf,
  withMovedFormulas,
  type WordBlock,
  type WordPosition,
  type WordSection,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { closeList, withListFields } from '../edit/generated-list'
import { ImportedContent, withHeadersOf } from '../edit/imported-content'
import { setSections } from '../edit/section-breaks'
import { sectionAt, textWidthAt } from '../edit/text-width'
import { withChartData } from '../charts/chart-data'
import { withDiagramDrawing } from './diagrams'
import { insertPiece, partTables } from './insert-blocks'
import { asOwnTable, insertCells, movedBetween } from './insert-cells'
import { keepLinkStyle } from './links'
import { copiedLevel, numberUnusedStyles, withItemsJoined, withListsAnew, withPastedLists } from './lists'

const nothing = {
  styles: [],
  tableStyles: [],
  numberingDefinitions: [],
  footnotes: [],
  endnotes: [],
  comments: [],
  revisions: [],
  contentControls: [],
}

/** Puts a piece of text in, with all that belongs to it. One that brings styles comes from another document. */
export function insertFragment(edit: DocumentEdit, { at, fragment: given }: DocxCommand<'fragment.insert'>): void {
  const fragment = inlineLength(edit.paragraph(at.blockId).children) > 0 ? withControlInText(given) : given
  const isText = fragment.blocks.every(({ type }) => type === 'paragraph')
  if (edit.isTracked && at.offset === 0 && isText) edit.continueLine(at.blockId)
  keepLinkStyle(edit, fragment.blocks)
  const isOwn = fragment.styles === undefined
  const notes = isOwn && { footnotes: edit.get('footnotes'), endnotes: edit.get('endnotes') }
  const known = new Set(edit.get('contentControls'))
  const source = { ...nothing, ...notes, ...fragment }
  const { part, place } = fragment
  // Pages are set up in the body only, and no tracked change can say so.
  const keepsSections = !part && !edit.isTracked && edit.blocks.isTopLevel(at.blockId)
  const pasted = isOwn ? 'here' : 'elsewhere'
  const joining = joiningBlocks(edit, at, fragment)
  // Cells that come into a table look like it, and text without styles like this document.
  const isInTable = part !== undefined && part !== 'table' && edit.cellAround(at.blockId) !== undefined
  const keepsTableStyles = isOwn || isInTable || source.styles.length === 0
  const section = keepsSections ? sectionAt(edit, at.blockId) : undefined
  const rules = { pasted, keepsSections, keepsTableStyles, joining, ...(section && { section }) } as const
  if (!isOwn) numberUnusedStyles(edit, fragment, joining)
  const content = new ImportedContent(edit, source, rules).blocks
  const controls = edit.get('contentControls').filter((control) => !known.has(control))
  const drawn = mapInlineNodes(content, (node) =>
    node.type === 'inlineDrawing' ? withDiagramDrawing(edit, withChartData(node, edit.document)) : node,
  )
  const brought = fragment.isPart ? drawn.map(wordsOf) : drawn
  // Where nothing was left out, they are the same.
  const levels = brought.length === fragment.blocks.length ? fragment.blocks.map(copiedLevel) : []
  const isFromElsewhere = !isOwn || fragment.blocks.some((block) => '__pastedList' in block)
  const items = brought.map((block, index) => ({ block, level: levels[index] }))
  const joined = isFromElsewhere && !part ? withItemsJoined(edit, items, at.blockId) : undefined
  const adopted = withPastedLists(edit, withListFields(edit, joined ?? brought))
  const blocks = isOwn && !part ? withListsAnew(edit, adopted, at.blockId) : adopted
  // Controls and generated lists hold whole paragraphs.
  const held = new Set(controls.flatMap(({ inlineNodeId, blockIds = [] }) => (inlineNodeId ? [] : blockIds)))
  const isWhole = ({ id, generatedList }: ParagraphBlock) => held.has(id) || generatedList !== undefined
  const isInside = (block: WordBlock) => !isMargin(part, block)
  const [from, to] = [blocks.findIndex(isInside), blocks.findLastIndex(isInside)]
  const isInCells = part && part !== 'table' && insertCells(edit, at, part, blocks, isWhole, fragment)
  if (!isInCells) {
    const inside = blocks.slice(Math.max(0, from), to + 1)
    const piece = place ? withFormulasAt(edit, at.blockId, inside, place, part !== undefined) : inside
    insertPiece(edit, at, fitting(edit, at.blockId, piece), isWhole)
    partTables(edit, piece)
  }
  placeControls(edit, new Set(controls.map(({ id }) => id)))
  placeSections(
    edit,
    blocks.filter((block) => block.type === 'sectionBreak'),
    blocks[0]?.id,
    fragment.section,
    isOwn,
  )
  for (const id of listsIn(blocks)) closeList(edit, id)
  // One writes on behind a field that came along, not in it.
  const { selection, document } = edit
  const own = new Set(controls.map(({ id }) => id))
  const contentControls = document.contentControls.filter(({ id }) => own.has(id))
  const behind = selection && own.size > 0 && placeBehindControl({ ...document, contentControls }, selection.focus)
  if (behind) edit.selection = { ...selection, anchor: behind, focus: behind }
}

/** Copied formulas as they count where they come to: in another cell, or in a table of their own. */
function withFormulasAt(
  edit: DocumentEdit,
  blockId: string,
  blocks: readonly WordBlock[],
  from: CellIndexes,
  areCells: boolean,
): readonly WordBlock[] {
  if (areCells) return blocks.map((block) => (block.type === 'table' ? asOwnTable(block, from) : block))
  const { table } = edit.cellAround(blockId) ?? {}
  return table ? withMovedFormulas(blocks, movedBetween(from, cellIndexesOf(table, blockId)!)) : blocks
}

/** A field that fills the only paragraph, on its way to a place beside words: there it holds only its text. */
function withControlInText(fragment: ClipboardFragment): ClipboardFragment {
  const { blocks, contentControls = [] } = fragment
  const [paragraph] = blocks
  const around = contentControls.filter(({ inlineNodeId }) => inlineNodeId === undefined)
  if (paragraph?.type !== 'paragraph' || blocks.length > 1 || around.length !== 1) return fragment
  const { blockIds: _, rootBlockIds: __, ...control } = around[0]!
  const id = `${paragraph.id}-control`
  const held = { id, type: 'inlineGroup', contentControlId: control.id, children: paragraph.children } as const
  return {
    ...fragment,
    blocks: [{ ...paragraph, children: [held] }],
    contentControls: contentControls.map((one) => (one === around[0] ? { ...control, inlineNodeId: id } : one)),
  }
}

/** A paragraph without what it is like, which an empty one would take over. */
const wordsOf = (block: WordBlock): WordBlock =>
  block.type === 'paragraph' ? { id: block.id, type: 'paragraph', format: {}, children: block.children } : block

/** The blocks whose words will stand in one paragraph with text that is there, and the empty ones that won't come in. */
function joiningBlocks(
  edit: DocumentEdit,
  at: WordPosition,
  { blocks, isPart, part }: ClipboardFragment,
): ReadonlySet<string> {
  const length = inlineLength(edit.paragraph(at.blockId).children)
  const joined = [
    ...(isPart || at.offset > 0 || (length > 0 && blocks.length === 1) ? blocks.slice(0, 1) : []),
    ...(at.offset < length ? blocks.slice(-1) : []),
    ...blocks.filter((block) => isMargin(part, block)),
  ]
  return new Set(joined.map(({ id }) => id))
}

/** Whether only its columns say how wide a table is, as those of sheets and slides. */
const hasOnlyColumns = ({ width, rows }: TableBlock): boolean =>
  width === undefined && rows.every(({ cells }) => cells.every((cell) => cell.width === undefined))

/**
 * Tables that come into a cell are no wider than it, or they would lie over its neighbours. Those of sheets and slides are
 * no wider than the text: not every program fits them to the page by itself.
 */
function fitting(edit: DocumentEdit, blockId: string, blocks: readonly WordBlock[]): readonly WordBlock[] {
  const inCell = twipsOf(edit.cellAround(blockId)?.cell.width)
  return blocks.map((block) => {
    if (block.type !== 'table' || (inCell === undefined && !hasOnlyColumns(block))) return block
    const room = textWidthAt(edit, blockId)
    const draft = new TableDraft(block, room)
    if (draft.widths.reduce((sum, width) => sum + width, 0) <= (inCell ?? room)) return block
    draft.stretch(room)
    const table = draft.toTable()
    return twipsOf(table.width) === undefined ? table : { ...table, width: pointsText(room) }
  })
}

/** How pages are set up, apart from what they show at their edges. */
function setupOf(section: WordSection): string {
  const { id: _, type: __, sectionType: ___, clientKey: ____, header: _____, footer: ______, ...setup } = section
  return stableStringify(setup)
}

/** The same without the columns on them. */
function pagesOf(section: WordSection): string {
  const { columnCount: _, columnGap: __, columnTracks: ___, columnSeparator: ____, ...pages } = section
  return setupOf(pages)
}

/** The header or footer of text that goes on behind other pages: its first page is none of its own, and numbers count on. */
function goesOn(side: HeaderFooter): HeaderFooter {
  const { pageNumberStart: _, differentFirstPage: __, firstPageText: ___, firstPageContent: ____, ...shown } = side
  const { firstPageFormat: _____, firstPageLinkedToPrevious: ______, ...rest } = shown
  return rest
}

/** Notes the sections that came in. What follows keeps the pages that it had. */
function placeSections(
  edit: DocumentEdit,
  breaks: readonly SectionBreakBlock[],
  firstId: string | undefined,
  /** The pages of what stands before the first break. */
  before: WordSection | undefined,
  isOwn: boolean,
): void {
  const [first] = breaks
  const around = first && sectionAt(edit, first.id)
  if (!around) return
  const added = breaks.map(({ section }) => section)
  const { selection } = edit
  const place = selection?.focus
  const start = edit.blocks.positionOf(firstId ?? first.id)
  const isStart = start !== undefined && (start === 0 || edit.blocks.at(start - 1)?.type === 'sectionBreak')
  // The line of a document that was empty needs no page of its own.
  const isOnly =
    start === 0 &&
    place !== undefined &&
    edit.blocks.positionOf(place.blockId) === edit.blocks.length - 1 &&
    isEmptyInlines(edit.paragraph(place.blockId).children)
  if (place?.offset === 0 && !isOnly && setupOf(added.at(-1)!) !== setupOf(around)) {
    const { clientKey: _, ...whole } = around
    const { header, footer } = around
    const edges = { ...(header && { header: goesOn(header) }), ...(footer && { footer: goesOn(footer) }) }
    const setup = isStart ? whole : { ...whole, ...edges }
    // Behind columns the text goes on below them.
    const type = pagesOf(added.at(-1)!) === pagesOf(around) ? 'continuous' : 'nextPage'
    const section: WordSection = { ...setup, id: edit.ids.next('created'), type, sectionType: type }
    edit.insertBlocks(place.blockId, 'before', [{ id: edit.ids.block('insert'), type: 'sectionBreak', section }], true)
    added.push(section)
  }
  // Other pages that come between lines stay what they were, as a wide one does.
  if (isOwn && !isStart && start !== undefined && before && pagesOf(before) !== pagesOf(around)) {
    const { clientKey: _, header, footer, ...pages } = before
    const edges = { ...(header && { header: goesOn(header) }), ...(footer && { footer: goesOn(footer) }) }
    const section: WordSection = {
      ...pages,
      ...edges,
      id: edit.ids.next('created'),
      type: 'nextPage',
      sectionType: 'nextPage',
    }
    const begin = { id: edit.ids.block('insert'), type: 'sectionBreak', section } as const
    edit.insertBlocks(firstId ?? first.id, 'before', [begin], true)
    added.unshift(section)
  }
  const all = edit.get('sections')
  edit.set('sections', all.toSpliced(all.indexOf(around) + 1, 0, ...added))
  for (const { id } of added) edit.affected.add(id)
  if (isStart && before) {
    const { id, type, sectionType, header, footer } = around
    const headers = { ...(header && { header }), ...(footer && { footer }) }
    const { clientKey: _, ...setup } = isOwn ? before : { ...withHeadersOf(around, before), ...headers }
    const own = { ...setup, id, ...(type && { type }), ...(sectionType && { sectionType }) }
    setSections(
      edit,
      edit.get('sections').map((one) => (one === around ? own : one)),
    )
  }
  edit.selection = selection
}

/** An empty line beside a copied table. */
const isMargin = (part: ClipboardFragment['part'], block: WordBlock) =>
  part !== undefined && block.type === 'paragraph' && isBlank(block)
const isBlank = ({ children, format, styleId }: ParagraphBlock) =>
  isEmptyInlines(children) && styleId === undefined && Object.keys(format).length === 0

const listsIn = (blocks: readonly WordBlock[]): ReadonlySet<string> =>
  new Set(blocks.flatMap((block) => (block.type === 'paragraph' && block.generatedList?.id) || []))

/** Controls that came in say where they are, and inside which others. */
function placeControls(edit: DocumentEdit, added: ReadonlySet<string>): void {
  if (added.size === 0) return
  const places = new Map<string, { readonly blockId: string; readonly around: string | undefined }>()
  const search = (blocks: readonly WordBlock[]) => {
    for (const { id: blockId, children } of paragraphsOf({ blocks })) {
      const visit = (nodes: readonly InlineNode[], around?: string) => {
        for (const node of nodes) {
          const control = node.type === 'inlineGroup' ? node.contentControlId : undefined
          if (control !== undefined && added.has(control)) places.set(control, { blockId, around })
          visit(childrenOf(node) ?? [], control ?? around)
          if (node.type === 'inlineDrawing') for (const { textBlocks = [] } of node.elements) search(textBlocks)
        }
      }
      visit(children)
    }
  }
  search(edit.blocks.blocks)
  const controls = edit.get('contentControls')
  /** The innermost of the controls round a block that were there before. */
  const roundBlock = (blockId: string): string | undefined =>
    controls
      .filter(({ id, inlineNodeId, blockIds }) => !added.has(id) && !inlineNodeId && blockIds?.includes(blockId))
      .toSorted((a, b) => a.blockIds!.length - b.blockIds!.length)[0]?.id
  const placed = controls.flatMap((control): ContentControl[] => {
    if (!added.has(control.id)) return [control]
    const place = places.get(control.id)
    if (control.inlineNodeId !== undefined && !place) return []
    const blockIds = place ? [place.blockId] : control.blockIds
    const parentId = place?.around ?? control.parentId ?? roundBlock(blockIds![0]!)
    return [{ ...control, ...(blockIds && { blockIds }), ...(parentId !== undefined && { parentId }) }]
  })
  edit.set('contentControls', placed)
}
