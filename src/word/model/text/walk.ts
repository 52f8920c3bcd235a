import type { ParagraphBlock, TableBlock, TableCell, TableRow, WordBlock } from '../records/block'
import type { WordDocument } from '../records/document'
import type { WordDrawingElement } from '../records/drawing'
import { childrenOf, type InlineNode, isDeletion, type PictureNode } from '../records/inline'
import type { HeaderFooter } from '../records/section'
import { isEmptyInlines } from './text'

/** Visits every block in reading order, a table before the blocks of its cells. */
export function walkBlocks(
  blocks: readonly WordBlock[],
  visit: (block: WordBlock, cell: TableCell | undefined) => void,
  cell?: TableCell,
): void {
  for (const block of blocks) {
    visit(block, cell)
    if (block.type !== 'table') continue
    for (const row of block.rows) for (const inner of row.cells) walkBlocks(inner.blocks, visit, inner)
  }
}

/** Visits every inline node of every paragraph in document order, a container before its children. */
export function walkInlineNodes(
  blocks: readonly WordBlock[],
  visit: (node: InlineNode, paragraph: ParagraphBlock) => void,
): void {
  walkBlocks(blocks, (block) => {
    if (block.type === 'paragraph') walkNodes(block.children, (node) => visit(node, block))
  })
}

/** The same within one list of nodes. */
export function walkNodes(nodes: readonly InlineNode[], visit: (node: InlineNode) => void): void {
  for (const node of nodes) {
    visit(node)
    const children = childrenOf(node)
    if (children) walkNodes(children, visit)
  }
}

/** Up to here a search is cheaper than a map of all ids, which would have to be made for every typed letter. */
const FEW_LOOKUPS = 16

/**
 * Where blocks were last found in a body, by id. The next version of the document mostly has them there too, so that the
 * paragraph being typed in isn't searched for with each letter.
 */
const lastPlaces = new Map<string, number>()
const KEPT_PLACES = 256
/** So far from its old place a block is looked for. */
const DRIFT = 4

/** A block, with the one of the body that it is or that holds it. */
interface Located {
  readonly block: WordBlock
  readonly top: WordBlock
}

function locateIn(top: WordBlock | undefined, id: string): Located | undefined {
  if (!top) return undefined
  const block = top.id === id ? top : top.type === 'table' ? searchBlocks([top], id) : undefined
  return block && { block, top }
}

function findNearLastPlace(blocks: readonly WordBlock[], id: string): Located | undefined {
  const place = lastPlaces.get(id)
  if (place === undefined) return undefined
  for (let index = place - DRIFT; index <= place + DRIFT; index++) {
    const found = locateIn(blocks[index], id)
    if (!found) continue
    lastPlaces.set(id, index)
    return found
  }
  return undefined
}

function notePlace(id: string, index: number): void {
  if (index <= DRIFT) return
  if (lastPlaces.size >= KEPT_PLACES) lastPlaces.clear()
  lastPlaces.set(id, index)
}

/** What a list of blocks holds. Kept as long as the list is. */
class BlockIndex {
  private lookups = 0
  private byId?: ReadonlyMap<string, Located>
  private paragraphList?: readonly ParagraphBlock[]

  constructor(private readonly blocks: readonly WordBlock[]) {}

  find(id: string): Located | undefined {
    if (this.byId) return this.byId.get(id)
    const near = findNearLastPlace(this.blocks, id)
    if (near) return near
    if (++this.lookups > FEW_LOOKUPS) return (this.byId = mapById(this.blocks)).get(id)
    for (const [index, top] of this.blocks.entries()) {
      const found = locateIn(top, id)
      if (!found) continue
      notePlace(id, index)
      return found
    }
    return undefined
  }

  get paragraphs(): readonly ParagraphBlock[] {
    return (this.paragraphList ??= collectParagraphs(this.blocks, []))
  }
}

function collectParagraphs(blocks: readonly WordBlock[], paragraphs: ParagraphBlock[]): ParagraphBlock[] {
  for (const block of blocks) {
    if (block.type === 'paragraph') paragraphs.push(block)
    else if (block.type === 'table') {
      for (const row of block.rows) for (const cell of row.cells) collectParagraphs(cell.blocks, paragraphs)
    }
  }
  return paragraphs
}

function mapById(blocks: readonly WordBlock[]): ReadonlyMap<string, Located> {
  const byId = new Map<string, Located>()
  for (const top of blocks) {
    walkBlocks([top], (block) => {
      if (!byId.has(block.id)) byId.set(block.id, { block, top })
    })
  }
  return byId
}

function searchBlocks(blocks: readonly WordBlock[], id: string): WordBlock | undefined {
  for (const block of blocks) {
    if (block.id === id) return block
    if (block.type !== 'table') continue
    for (const row of block.rows) {
      for (const cell of row.cells) {
        const found = searchBlocks(cell.blocks, id)
        if (found) return found
      }
    }
  }
  return undefined
}

const indexes = new WeakMap<readonly WordBlock[], BlockIndex>()

/** Anything that has a body. */
type Body = Pick<WordDocument, 'blocks'>

function indexOf({ blocks }: Body): BlockIndex {
  let index = indexes.get(blocks)
  if (!index) indexes.set(blocks, (index = new BlockIndex(blocks)))
  return index
}

/** All paragraphs of the body in reading order, those in tables included. */
export function paragraphsOf(document: Body): readonly ParagraphBlock[] {
  return indexOf(document).paragraphs
}

export function findBlock(document: Body, id: string): WordBlock | undefined {
  return indexOf(document).find(id)?.block
}

/** The block of the body that has this id, or whose cells hold it. */
export function findTopLevelBlock(document: Body, id: string): WordBlock | undefined {
  return indexOf(document).find(id)?.top
}

export function findParagraph(document: Body, id: string): ParagraphBlock | undefined {
  const block = findBlock(document, id)
  return block?.type === 'paragraph' ? block : undefined
}

/** The empty last line of a document whose columns end above it: it only holds their end, and nobody sees it. */
export function lineBehindColumns({
  blocks,
  sections,
}: Pick<WordDocument, 'blocks' | 'sections'>): ParagraphBlock | undefined {
  const [before, last] = blocks.slice(-2)
  const hasColumns = (sections.at(-2)?.columnCount ?? 1) > 1
  const isBehind = hasColumns && before?.type === 'sectionBreak' && before.section.sectionType === 'continuous'
  return isBehind && last?.type === 'paragraph' && isEmptyInlines(last.children) ? last : undefined
}

export function findTable(document: Body, id: string): TableBlock | undefined {
  const block = findBlock(document, id)
  return block?.type === 'table' ? block : undefined
}

/** The list that holds a block, and its place there. */
export function locateBlock(
  blocks: readonly WordBlock[],
  id: string,
): { readonly blocks: readonly WordBlock[]; readonly index: number } | undefined {
  const index = blocks.findIndex((block) => block.id === id)
  if (index >= 0) return { blocks, index }
  for (const block of blocks) {
    if (block.type !== 'table') continue
    for (const row of block.rows) {
      for (const cell of row.cells) {
        const found = locateBlock(cell.blocks, id)
        if (found) return found
      }
    }
  }
  return undefined
}

/** The innermost list that holds two blocks, each itself or in a table of that list, and where it holds them. */
export function locateBoth(
  blocks: readonly WordBlock[],
  first: string,
  last: string,
): { readonly blocks: readonly WordBlock[]; readonly from: number; readonly to: number } | undefined {
  const indexOf = (id: string) => blocks.findIndex((block) => locateBlock([block], id))
  const [from, to] = [indexOf(first), indexOf(last)]
  if (from < 0 || to < 0) return undefined
  const table = from === to ? blocks[from] : undefined
  for (const row of table?.type === 'table' ? table.rows : []) {
    for (const cell of row.cells) {
      const inner = locateBoth(cell.blocks, first, last)
      if (inner) return inner
    }
  }
  return { blocks, from, to }
}

export function findInlineNode(
  document: Body,
  id: string,
): { readonly node: InlineNode; readonly paragraph: ParagraphBlock } | undefined {
  for (const paragraph of paragraphsOf(document)) {
    const node = findNode(paragraph.children, id)
    if (node) return { node, paragraph }
  }
  return undefined
}

function findNode(nodes: readonly InlineNode[], id: string): InlineNode | undefined {
  for (const node of nodes) {
    if (node.id === id) return node
    const children = childrenOf(node)
    const found = children && findNode(children, id)
    if (found) return found
  }
  return undefined
}

/** Whether a node is in a pending deletion. */
export const isStruckOut = (nodes: readonly InlineNode[], id: string): boolean =>
  nodes.some((node) => {
    const children = childrenOf(node)
    if (!children) return false
    return isDeletion(node) ? findNode(children, id) !== undefined : isStruckOut(children, id)
  })

type DocumentPicture = PictureNode | (WordDrawingElement & { readonly kind: 'image' })

/** Visits every picture: the body's, then those of headers and footers, then those of notes, with their part. */
export function forEachDocumentPicture(
  document: WordDocument,
  visit: (picture: DocumentPicture, partPath: string | undefined) => void,
): void {
  const visitNode = (node: InlineNode, partPath?: string) => {
    if (node.type === 'inlinePicture') visit(node, partPath)
    if (node.type !== 'inlineDrawing') return
    for (const element of node.elements) if (isImage(element)) visit(element, partPath)
  }
  walkInlineNodes(document.blocks, (node) => visitNode(node))
  for (const section of document.sections) {
    for (const side of [section.header, section.footer]) {
      for (const markup of side ? variantContents(side) : []) {
        if (markup.table) walkInlineNodes([markup.table], (node) => visitNode(node, markup.partPath))
        for (const run of markup.runs) if (run.type === 'object') visitNode(run.node, run.partPath)
      }
    }
  }
  for (const { body = [] } of [...document.footnotes, ...document.endnotes])
    for (const { runs } of body)
      for (const run of runs) if (run.type === 'object') visitNode(run.node, run.node.partPath)
}

const isImage = (element: WordDrawingElement): element is WordDrawingElement & { readonly kind: 'image' } =>
  element.kind === 'image'

/** The paragraphs of all variants of a header or footer. */
export const variantContents = (side: HeaderFooter) => [
  ...(side.content ?? []),
  ...(side.firstPageContent ?? []),
  ...(side.evenPageContent ?? []),
]

const skipped = (columns: number | undefined) =>
  columns !== undefined && Number.isFinite(columns) && columns >= 1 ? Math.trunc(columns) : 0

/** The grid columns that a row covers, those skipped at its ends included. */
export function rowGridWidth(row: TableRow): number {
  const cells = row.cells.reduce((sum, cell) => sum + Math.max(1, cell.columnSpan ?? 1), 0)
  return skipped(row.gridBefore) + cells + skipped(row.gridAfter)
}
