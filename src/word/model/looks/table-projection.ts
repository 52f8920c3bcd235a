/*
 * Lays table styles onto copies of tables, so that later steps find sizes, text defaults, padding
 * and row rules on the blocks themselves. A projector belongs to one list of styles and walks
 * blocks, text boxes and nested tables; for each table it first works out what the style's regions
 * give to each cell, then copies only the cells, rows and lists that change. Results are kept in
 * weak maps by the identity of their source, so sources must be replaced, not changed in place. An
 * untouched source comes back as the same object.
 */
import type { ParagraphBlock, TableBlock, TableCell, WordBlock } from '../records/block'
import type { WordDocument } from '../records/document'
import { childrenOf, type InlineNode } from '../records/inline'
import type { CssDeclarations, ParagraphFormat, TextFormat } from '../records/format'
import type { WordTableStyle } from '../records/style'
import { tableCellGrid } from '../structure'
import { conditionalRegionsForCell, resolveTableStyle } from './table-style'
import { rowGridWidth } from '../text/walk'

/** What a table's style gives to copies of its blocks, for the style cascade and for layout. */
export interface TableProjection {
  /**
   * On a paragraph: the size that the cell's regions set, or else the one in the style's cell
   * declarations.
   */
  readonly __layoutTableFontSizePt?: number
  /**
   * On a paragraph: the style's text defaults, with the weight from the regions laid over them.
   */
  readonly __layoutTableTextFormat?: TextFormat
  readonly __layoutTableParagraphFormat?: ParagraphFormat
  /** On a cell: the padding that its regions set. On a table: the style's declarations for all cells. */
  readonly __layoutTableCellMargins?: CssDeclarations
}

export interface TableStyleProjector {
  projectTable(table: TableBlock): TableBlock
  projectBlocks(blocks: readonly WordBlock[]): readonly WordBlock[]
}

const PADDING_SIDES = ['padding-top', 'padding-right', 'padding-bottom', 'padding-left']

/**
 * Keyed by the list itself: a new list of styles gets a new projector and starts with nothing
 * kept, even if its styles are equal.
 */
const projectors = new WeakMap<readonly WordTableStyle[], TableStyleProjector>()

/** The document with its table styles laid onto its tables; the same document where that changes nothing. */
export function projectDocumentTableStyles<Source extends Pick<WordDocument, 'blocks' | 'tableStyles'>>(
  document: Source,
): Source {
  const { tableStyles, blocks } = document
  // Without styles there is nothing to lay on, and the blocks aren't walked at all.
  if (!tableStyles?.length) return document
  let projector = projectors.get(tableStyles)
  if (!projector) projectors.set(tableStyles, (projector = createTableStyleProjector(tableStyles)))
  const projected = projector.projectBlocks(blocks)
  return projected === blocks ? document : { ...document, blocks: projected }
}

/** What is unchanged keeps its identity, and results are kept as long as their sources live. */
export function createTableStyleProjector(styles: readonly WordTableStyle[]): TableStyleProjector {
  // Four levels of memory: an edit gives new objects for the changed block and the lists around
  // it, while unchanged blocks and cells are found again here.
  const tables = new WeakMap<TableBlock, TableBlock>()
  const paragraphs = new WeakMap<ParagraphBlock, ParagraphBlock>()
  const lists = new WeakMap<readonly WordBlock[], readonly WordBlock[]>()
  const cells: KnownCells = new WeakMap()
  const projectBlock = (block: WordBlock): WordBlock => {
    if (block.type === 'table') return projectTable(block)
    // A paragraph gets no style here, only its text boxes are searched. What its surrounding cell
    // gives it is added in projectTableStyle.
    return block.type === 'paragraph' ? remember(paragraphs, block, () => projectBoxes(block, projectBlocks)) : block
  }
  const projectTable = (table: TableBlock): TableBlock =>
    remember(tables, table, () => projectTableStyle(styles, table, projectBlock, cells))
  // This and projectTable call each other through projectBlock, which is how tables within tables
  // are reached at any depth.
  const projectBlocks = (blocks: readonly WordBlock[]): readonly WordBlock[] =>
    remember(lists, blocks, () => mapKept(blocks, projectBlock))
  return { projectTable, projectBlocks }
}

/** Tables may stand in the text boxes of a paragraph, too. */
function projectBoxes(paragraph: ParagraphBlock, projectBlocks: TableStyleProjector['projectBlocks']): ParagraphBlock {
  const projectNode = (node: InlineNode): InlineNode => {
    if (node.type === 'inlineDrawing') {
      const elements = mapKept(node.elements, (element) => {
        const textBlocks = element.textBlocks && projectBlocks(element.textBlocks)
        // An element without text blocks gives undefined on both sides and so stays the same
        // object.
        return textBlocks === element.textBlocks ? element : { ...element, textBlocks }
      })
      return elements === node.elements ? node : { ...node, elements }
    }
    const before = childrenOf(node)
    const children = before && mapKept(before, projectNode)
    // For a node without children both values are undefined, so it is kept as it is.
    return children === before ? node : ({ ...node, children } as InlineNode)
  }
  const children = mapKept(paragraph.children, projectNode)
  return children === paragraph.children ? paragraph : { ...paragraph, children }
}

/**
 * Makes a result once for each source object. An undefined result would count as not known and be
 * made again, so make should return a value.
 */
function remember<Source extends object, Result>(known: WeakMap<Source, Result>, source: Source, make: () => Result) {
  let result = known.get(source)
  if (result === undefined) known.set(source, (result = make()))
  return result
}

/** Maps a list; the same list when every item stays as it is. */
function mapKept<Item>(items: readonly Item[], map: (item: Item, index: number) => Item): readonly Item[] {
  const mapped = items.map(map)
  // Compares by identity, so the map function must return the item itself to say that nothing
  // changed.
  return mapped.every((item, i) => item === items[i]) ? items : mapped
}

/** Cells by what their style gives them: a letter in one leaves the others of its table the same objects. */
type KnownCells = WeakMap<TableCell, { readonly key: string; readonly projected: TableCell }>

function projectTableStyle(
  styles: readonly WordTableStyle[],
  table: TableBlock,
  projectBlock: (block: WordBlock) => WordBlock,
  known: KnownCells,
): TableBlock {
  const style = resolveTableStyle(styles, table.styleId)
  const regions = style ? cellRegions(styles, style, table) : new Map<TableCell, CellProjection>()
  const styleSize = pointSize(style?.cellCss?.['font-size'])
  const projectCell = (cell: TableCell): TableCell => {
    const region = regions.get(cell)
    // The cell object stands for its content, so the key needs only the style id and what the
    // regions give, as in: grid {"fontSizePt":11,"margins":{"padding-top":"2pt"}}. A cell that
    // moves from one band to another gets a different key and is projected again.
    const key = `${table.styleId} ${region ? JSON.stringify(region) : ''}`
    const before = known.get(cell)
    if (before?.key === key) return before.projected
    const projected = projectNewCell(cell, region)
    known.set(cell, { key, projected })
    return projected
  }
  const projectNewCell = (cell: TableCell, region: CellProjection = {}): TableCell => {
    // The style's own size steps in only where no region set one.
    const { fontSizePt = styleSize, margins, bold } = region
    // A region may also set bold to false, which must override a bold default; only undefined
    // leaves the defaults alone.
    const textFormat = bold === undefined ? style?.textDefaults : { ...style?.textDefaults, bold }
    const hasOwn = fontSizePt !== undefined || style?.paragraphDefaults || textFormat
    const blocks = mapKept(cell.blocks, (one) => {
      // Runs first, so that tables in the paragraph's text boxes are already projected when the
      // layout fields are added. A nested table is returned with its own style's values, not those
      // of the outer one.
      const block = projectBlock(one)
      if (block.type !== 'paragraph' || !hasOwn) return block
      const projected: ParagraphBlock & TableProjection = {
        ...block,
        __layoutTableFontSizePt: fontSizePt,
        __layoutTableTextFormat: textFormat,
        __layoutTableParagraphFormat: style?.paragraphDefaults,
      }
      return projected
    })
    if (blocks === cell.blocks && !margins) return cell
    return { ...cell, blocks, ...(margins && { __layoutTableCellMargins: margins }) }
  }
  const rows = mapKept(table.rows, (row) => {
    const cells = mapKept(row.cells, projectCell)
    // Only an explicit false in the style holds rows together, and a row with its own explicit
    // setting keeps it.
    const keepsTogether = style?.allowRowBreakAcrossPages === false && !row.__docxExplicitAllowRowBreak
    const allowBreakAcrossPages = keepsTogether ? false : row.allowBreakAcrossPages
    const isSame = cells === row.cells && allowBreakAcrossPages === row.allowBreakAcrossPages
    return isSame ? row : { ...row, cells, allowBreakAcrossPages }
  })
  const projected: TableBlock & TableProjection = { ...table, rows, __layoutTableCellMargins: style?.cellCss }
  // With a style the table is a new object even if no row changed, since it carries the style's
  // cell declarations.
  return rows === table.rows && !style ? table : projected
}

interface CellProjection {
  readonly fontSizePt?: number
  /** Bold words are wider. */
  readonly bold?: boolean
  readonly margins?: CssDeclarations
}

/** What the regions of a style give to each cell, where any of them gives a size, a weight or padding. */
function cellRegions(
  styles: readonly WordTableStyle[],
  style: WordTableStyle,
  table: TableBlock,
): ReadonlyMap<TableCell, CellProjection> {
  const found = new Map<TableCell, CellProjection>()
  // Walking the grid is spared for styles whose regions set none of the values that are read
  // below. The map then stays empty and each cell gets just the style's defaults.
  const matters = [...(style.regions ?? []), ...(style.cornerRegions ?? [])].some(
    ({ textCss, cellCss }) =>
      textCss?.['font-size'] !== undefined ||
      textCss?.['font-weight'] !== undefined ||
      PADDING_SIDES.some((side) => cellCss?.[side]),
  )
  if (!matters) return found
  // The widest of the declared columns and the rows counts, and at least 1, because the last
  // column is recognised by comparing a cell's end with this number.
  const columnCount = Math.max(1, table.columns?.length ?? 0, ...table.rows.map(rowGridWidth))
  for (const { cell, rowIndex, columnStart, columnEnd } of tableCellGrid(table)) {
    let fontSizePt: number | undefined
    let bold: boolean | undefined
    let margins: CssDeclarations | undefined
    const position = { columnStart, columnEnd, columnCount }
    // Regions come in the order in which they are applied, bands before rows and corners last, so
    // a later value replaces an earlier one.
    for (const { textCss, cellCss } of conditionalRegionsForCell(styles, table, rowIndex, position)) {
      // A region without a size in points leaves the earlier one: 11pt followed by 12px stays 11.
      fontSizePt = pointSize(textCss?.['font-size']) ?? fontSizePt
      const weight = textCss?.['font-weight']
      if (weight !== undefined) bold = Number(weight) >= 600
      for (const side of PADDING_SIDES) {
        // Sides are collected one by one, so a corner that sets only the top keeps the left
        // padding from a band.
        if (cellCss?.[side] !== undefined) margins = { ...margins, [side]: cellCss[side] }
      }
    }
    found.set(cell, { fontSizePt, margins, bold })
  }
  return found
}

/**
 * Reads point sizes only: "10.5pt" gives 10.5, while "12px", "0pt" and a missing value give
 * undefined, because the comparison with zero fails for NaN too.
 */
function pointSize(css: string | number | undefined): number | undefined {
  const size = Number(/^(\d+(?:\.\d+)?)pt$/i.exec(String(css))?.[1])
  return size > 0 ? size : undefined
}
