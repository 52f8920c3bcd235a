import type { TableBlock, TableCell, TableRow, WordBlock } from '@/word/model'
import { sourceOf } from '../blocks/paragraph-piece'
import type { LayoutPage } from '../page'
import { sameColumnWidths } from '../tables/geometry'
import { factsOf, rememberFacts } from './page-start'

export const sameItems = <Item>(a: readonly Item[], b: readonly Item[], same: (a: Item, b: Item) => boolean): boolean =>
  a.length === b.length && a.every((one, index) => one === b[index] || same(one, b[index]!))

/** Whether two records have the same values, but for one that holds their content. */
function sameButFor<Item extends object>(content: keyof Item, a: Item, b: Item): boolean {
  const keys = new Set([...Object.keys(a), ...Object.keys(b)]) as Set<keyof Item>
  for (const key of keys) if (key !== content && a[key] !== b[key]) return false
  return true
}

const sameCell = (a: TableCell, b: TableCell): boolean =>
  sameButFor('blocks', a, b) && sameItems(a.blocks, b.blocks, samePiece)
const sameRow = (a: TableRow, b: TableRow): boolean =>
  sameButFor('cells', a, b) && sameItems(a.cells, b.cells, sameCell)

/** Whether two tables differ in nothing but the content of their rows. */
export const sameTable = (a: TableBlock, b: TableBlock): boolean => sameButFor('rows', a, b)

const wholeLength = (piece: TableBlock): number => (sourceOf(piece) as TableBlock).rows.length

/** Parts of a table are made anew each time. Pieces of paragraphs are the same objects when they are equal. */
export function samePiece(a: WordBlock, b: WordBlock): boolean {
  if (a === b) return true
  if (a.type !== 'table' || b.type !== 'table' || !sameTable(a, b)) return false
  // Styles count rows from both ends of the whole table, and all its rows have the widths that its words need.
  return wholeLength(a) === wholeLength(b) && sameItems(a.rows, b.rows, sameRow) && sameColumnWidths(a, b)
}

/** The blocks of a page, with those of its earlier self in the place of their equals. */
function equalBlocks(page: LayoutPage, old: LayoutPage): LayoutPage['blocks'] {
  const blocks = page.blocks.map((piece, at) => {
    const before = old.blocks[at]
    return before && samePiece(piece, before) ? before : piece
  })
  return sameItems(blocks, old.blocks, () => false) ? old.blocks : blocks
}

/** The first pages of a run that goes on, with the blocks of an earlier run in the place of their equals. */
export const keepEqualBlocks = (pages: readonly LayoutPage[], known: readonly LayoutPage[]): readonly LayoutPage[] =>
  pages.map((page, index) => {
    const old = known[index]
    return !old || old === page ? page : { ...page, blocks: equalBlocks(page, old) }
  })

/** The pages, with those of an earlier run in the place of their equals, so that nothing unchanged is drawn again. */
export function keepEqualPages(pages: readonly LayoutPage[], known: readonly LayoutPage[]): readonly LayoutPage[] {
  return pages.map((page, index) => {
    const old = known[index]
    if (!old || old === page) return page
    const kept = { ...page, blocks: equalBlocks(page, old) }
    if (kept.blocks !== old.blocks || !sameFacts(kept, old)) return rememberFacts(kept, factsOf(page))
    return rememberFacts(old, factsOf(page))
  })
}

const placesOf = (page: LayoutPage): string =>
  JSON.stringify([
    page.geometry,
    page.columnFrames,
    page.sectionBands?.map(({ frames, columns, top, height }) => [frames, columns, top, height]),
    page.headerFooterVariants,
    page.footnoteHeightPx,
    page.footnoteCarry,
  ])

const sameFacts = (a: LayoutPage, b: LayoutPage): boolean =>
  a.section === b.section &&
  Math.abs(a.estimatedContentHeightPx - b.estimatedContentHeightPx) < 0.001 &&
  a.sourceStartIndex === b.sourceStartIndex &&
  a.sourceEndIndex === b.sourceEndIndex &&
  placesOf(a) === placesOf(b) &&
  sameItems(
    a.footnotes ?? [],
    b.footnotes ?? [],
    (one, other) => one.block === other.block && one.column === other.column,
  ) &&
  sameItems(a.sectionBands ?? [], b.sectionBands ?? [], (one, other) => one.section === other.section)
