import {
  horizontalMargins,
  isFixedLayout,
  resolveTableGeometry,
  tableColumnBounds,
  textColumnWidth,
} from '@/word/layout'
import {
  type ClipboardFragment,
  createTableStyleProjector,
  findTopLevelBlock,
  type InlineNode,
  isBesideText,
  tableCellGrid,
  type WordDocument,
  type WordSection,
} from '@/word/model'

/** Of an object in a cell, in pixels. */
const LEAST = 48

/** What is put back into its cell keeps its size, though it may reach a little into the margins. */
const SPARED = 1.1

/** The section of a block of the body; nothing in cells, notes and headers. */
export function sectionAt({ blocks, sections }: WordDocument, blockId: string): WordSection | undefined {
  const place = blocks.findIndex(({ id }) => id === blockId)
  if (place < 0) return undefined
  const breaks = blocks.slice(0, place).filter(({ type }) => type === 'sectionBreak').length
  return sections[breaks] ?? sections.at(-1) ?? { id: '' }
}

/** The width of the text where a block of the body stands, in pixels; nothing in cells, notes and headers. */
export function textRoomAt(document: WordDocument, blockId: string): number | undefined {
  const section = sectionAt(document, blockId)
  return section && textColumnWidth(section)
}

/** How wide pictures and drawings may be among the words of a block. In tables the other columns give way to them. */
export function objectRoomAt(document: WordDocument, blockId: string): number | undefined {
  const found = findTopLevelBlock(document, blockId)
  const room = found && textRoomAt(document, found.id)
  if (room === undefined || found?.type !== 'table') return room
  // Its style may have bold words, which need more.
  const top = createTableStyleProjector(document.tableStyles).projectTable(found)
  const place = tableCellGrid(top).find(({ cell }) => cell.blocks.some(({ id }) => id === blockId))
  if (!place) return undefined
  const { cell, columnStart, columnEnd } = place
  const margins = horizontalMargins(cell, top)
  if (isFixedLayout(top)) return resolveTableGeometry(top, room, document.styles).cellWidths.get(cell.id)! - margins
  const others = tableColumnBounds(top, document.styles).filter((_, at) => at < columnStart || at > columnEnd)
  return Math.max(LEAST, room - others.reduce((sum, { min }) => sum + min, 0) - margins)
}

/** Pictures and charts that come among the words of a cell or text box are no wider than it. */
export function withFittingObjects(
  fragment: ClipboardFragment,
  document: WordDocument,
  blockId: string,
  isInBox = false,
): ClipboardFragment {
  if (!isInBox && findTopLevelBlock(document, blockId)?.type !== 'table') return fragment
  const room = objectRoomAt(document, blockId)
  if (room === undefined) return fragment
  const fitted = (node: InlineNode): InlineNode => {
    const isBeside: boolean = isBesideText(node)
    const isChart = node.type === 'inlineDrawing' && node.advancedObject?.kind === 'chart'
    if (isBeside || (!isChart && node.type !== 'inlinePicture')) return node
    const { widthPx = 0, heightPx = 0 } = node
    return widthPx > room * SPARED ? { ...node, widthPx: room, heightPx: (heightPx * room) / widthPx } : node
  }
  const blocks = fragment.blocks.map((block) =>
    block.type === 'paragraph' ? { ...block, children: block.children.map(fitted) } : block,
  )
  return { ...fragment, blocks }
}
