import { horizontalMargins, resolveTableGeometry, textColumnWidth } from '@/word/layout'
import { findTopLevelBlock, type WordDocument } from '@/word/model'

/** The width of the text where a block of the body stands, in pixels; nothing in cells, notes and headers. */
export function textRoomAt({ blocks, sections }: WordDocument, blockId: string): number | undefined {
  const place = blocks.findIndex(({ id }) => id === blockId)
  if (place < 0) return undefined
  const breaks = blocks.slice(0, place).filter(({ type }) => type === 'sectionBreak').length
  return textColumnWidth(sections[breaks] ?? sections.at(-1) ?? { id: '' })
}

/** How wide pictures and drawings may be among the words of a block. Tables give them what they don't need themselves. */
export function objectRoomAt(document: WordDocument, blockId: string): number | undefined {
  const top = findTopLevelBlock(document, blockId)
  const room = top && textRoomAt(document, top.id)
  if (room === undefined || top?.type !== 'table') return room
  const cells = top.rows.flatMap((row) => row.cells)
  const cell = cells.find(({ blocks }) => blocks.some(({ id }) => id === blockId))
  const { tableWidth, cellWidths } = resolveTableGeometry(top, room, document.styles)
  const width = cell && cellWidths.get(cell.id)
  return width && width + Math.max(0, room - tableWidth) - horizontalMargins(cell, top)
}
