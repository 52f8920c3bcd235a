/*
 * Works out how much room sections give to text and which blocks belong to them.
 * `sectionsOfBlocks` walks the body once and switches sections after each break; `layoutSections`
 * uses that map to find where each section starts and has `sectionLayoutSummary` compute its
 * sizes.
 */
import type { WordDocument, WordSection } from '@/word/model'

/**
 * Stands in for values that a section leaves out. With these alone, the content is 816 - 2 × 96 =
 * 624 wide, and two columns get (624 - 48) / 2 = 288 each.
 */
const PAGE = { width: 816, height: 1056, margin: 96, columnGap: 48 }

/** How much room a section's pages give to text, in pixels. */
export interface SectionLayout {
  readonly id: string
  readonly clientKey?: string
  /** Its first block. */
  readonly startBlockId?: string
  readonly pageWidthPx: number
  readonly pageHeightPx: number
  readonly contentWidthPx: number
  readonly contentHeightPx: number
  readonly columnCount: number
  readonly columnWidthPx: number
}

export function sectionLayoutSummary(section: WordSection, startBlockId?: string): SectionLayout {
  const { id, clientKey, pageSize, pageMargins: margins, columnGap = PAGE.columnGap } = section
  const pageWidthPx = pageSize?.width ?? PAGE.width
  const pageHeightPx = pageSize?.height ?? PAGE.height
  const sides = (margins?.left ?? PAGE.margin) + (margins?.right ?? PAGE.margin) + (margins?.gutter ?? 0)
  const ends = (margins?.top ?? PAGE.margin) + (margins?.bottom ?? PAGE.margin)
  const contentWidthPx = Math.max(160, pageWidthPx - sides)
  // Fractions are cut off and the result kept from 1 to 12, so 2.7 gives 2 and 0 gives 1. The
  // division below thus never meets a zero.
  const columnCount = Math.min(12, Math.max(1, Math.trunc(section.columnCount ?? 1)))
  return {
    id,
    ...(clientKey !== undefined && { clientKey }),
    ...(startBlockId !== undefined && { startBlockId }),
    pageWidthPx,
    pageHeightPx,
    contentWidthPx,
    contentHeightPx: Math.max(220, pageHeightPx - ends),
    columnCount,
    columnWidthPx: Math.max(80, (contentWidthPx - columnGap * (columnCount - 1)) / columnCount),
  }
}

/** Each block of the body with the section that it stands in. */
export function sectionsOfBlocks({ blocks, sections }: WordDocument): ReadonlyMap<string, WordSection> {
  const places = new Map<string, WordSection>()
  let current: WordSection = sections[0] ?? { id: 'word-section-default' }
  for (const block of blocks) {
    // Set before the switch below, so a break belongs to the section that it ends.
    places.set(block.id, current)
    if (block.type !== 'sectionBreak') continue
    const { section } = block
    // The entry in the document's list wins over the copy in the break, which serves only when the
    // list lacks that id.
    current = sections.find(({ id }) => id === section.id) ?? section
  }
  return places
}

export function layoutSections(document: WordDocument): SectionLayout[] {
  const starts = new Map<string, string>()
  const places = sectionsOfBlocks(document)
  for (const { id, type } of document.blocks) {
    const section = places.get(id)!
    // Breaks don't count as a start, so a section with nothing but its break has no
    // `startBlockId`.
    if (type !== 'sectionBreak' && !starts.has(section.id)) starts.set(section.id, id)
  }
  return document.sections.map((section) => sectionLayoutSummary(section, starts.get(section.id)))
}
