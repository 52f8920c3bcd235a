import { resolveTableGeometry, textColumnWidth, withLayoutSettings } from '@/word/layout'
import { type ClipboardFragment, pointsText, type TableBlock, twipsOf, type WordDocument } from '@/word/model'

/** The width of the text where a block of the body stands, in pixels; nothing in cells, notes and headers. */
function roomAt({ blocks, sections }: WordDocument, blockId: string): number | undefined {
  const place = blocks.findIndex(({ id }) => id === blockId)
  if (place < 0) return undefined
  const breaks = blocks.slice(0, place).filter(({ type }) => type === 'sectionBreak').length
  return textColumnWidth(sections[breaks] ?? sections.at(-1) ?? { id: '' })
}

/**
 * Tables that are wider than the text are as wide as their words need. Their columns say so: not every program finds these
 * widths by itself.
 */
export function withFittingTables(fragment: ClipboardFragment, document: WordDocument, at: string): ClipboardFragment {
  const room = roomAt(document, at)
  if (room === undefined) return fragment
  const fitting = (table: TableBlock): TableBlock => {
    const given = table.columns?.map(({ width }) => twipsOf(width) ?? 0) ?? []
    if (given.reduce((sum, width) => sum + width, 0) <= room * 15) return table
    const { columnWidths } = resolveTableGeometry({ ...table, width: 'auto' }, room, document.styles)
    const widths = columnWidths.map((width) => Math.floor(width * 15))
    const width = pointsText(widths.reduce((sum, one) => sum + one, 0))
    return { ...table, width, columns: widths.map((one) => ({ width: pointsText(one) })) }
  }
  return withLayoutSettings(document.settings, () => ({
    ...fragment,
    blocks: fragment.blocks.map((block) => (block.type === 'table' ? fitting(block) : block)),
  }))
}
