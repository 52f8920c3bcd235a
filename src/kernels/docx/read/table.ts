/*
 * Reads a table element, with its rows, cells and tracked changes, into a table block of the
 * model. readTable walks the rows in document order, and each row walks its cells with a running
 * grid column; vertical merges, open formats and cell changes are matched from row to row by that
 * column. Small readers turn borders, margins, widths and property elements into model values, and
 * some of them serve the table styles as well. The shared context is changed on the way: changes
 * that cover a whole row or cell are pushed before its content is read and taken off again
 * afterwards. Revisions are tied to a paragraph only after the content exists, so these steps
 * can't be reordered.
 */
import {
  changesOfMark,
  createParagraph,
  paragraphsOf,
  type CellBorder,
  type CellBorders,
  type CssDeclarations,
  type MarkRevision,
  type PropertyRevision,
  type TableBlock,
  type TableCell,
  type TablePosition,
  type TableRow,
  type TableStyleOptions,
  withDeletion,
} from '@/word/model'
import {
  childOf,
  childrenNamed,
  findIn,
  isOn,
  numberOf,
  pointsOf,
  switchOf,
  valueOf,
  type XmlElement,
} from '../xml/element'
import { openControl } from './content-control'
import { nodeId, pathOf, type ReadContext, type SourcePart } from './context'
import { defined, readColor, readShading } from './formats'
import type { WordTheme } from './theme'

/**
 * Zero gives "0pt", not undefined; callers that want no zero compare with that string.
 */
export const pt = (points: number | undefined) => (points === undefined ? undefined : `${points}pt`)

/** A width as a CSS length; nothing for "auto". */
export function readWidth(element: XmlElement | undefined): string | undefined {
  if (!element) return undefined
  const { 'w:w': value, 'w:type': type } = element.attributes
  if (type === 'auto' || type === 'nil' || value === undefined) return undefined
  if (value.endsWith('%')) return value
  // A percentage without a sign is written in fiftieths of a percent: 5000 gives "100%" and 2500
  // gives "50%".
  if (type === 'pct') return `${(numberOf(value) ?? 0) / 50}%`
  return pt(pointsOf(value))
}

const SIDES = ['top', 'right', 'bottom', 'left', 'insideH', 'insideV'] as const
/**
 * Left and right may also be written as start and end. The names w:left and w:right are looked for
 * first.
 */
const OTHER_NAMES: Readonly<Record<string, string>> = { left: 'w:start', right: 'w:end' }

export type TableBorders = NonNullable<TableBlock['borders']>

/**
 * Line styles without an entry keep the name they have in the file.
 */
const LINES: Readonly<Record<string, string>> = { nil: 'none', dashSmallGap: 'dashed', dotDash: 'dashed' }

/**
 * Gives the stated sides only, and undefined if there are none, so that callers can tell "no
 * borders given" from "borders switched off". A side set to nil or none is kept with the style
 * 'none', but has no width or color.
 */
export function readBorders(theme: WordTheme, element: XmlElement | undefined): TableBorders | undefined {
  if (!element) return undefined
  const borders: Record<string, CellBorder> = {}
  for (const side of SIDES) {
    const border = childOf(element, `w:${side}`) ?? childOf(element, OTHER_NAMES[side] ?? '')
    if (!border) continue
    const value = border.attributes['w:val'] ?? 'none'
    // w:sz counts eighths of a point: 12 gives 1.5 points, and the fallback of 4 gives 0.5.
    const size = numberOf(border.attributes['w:sz'])
    borders[side] = {
      style: LINES[value] ?? value,
      ...(value !== 'nil' &&
        value !== 'none' && {
          widthPt: (size ?? 4) / 8,
          color: readColor(theme, border, ['w:color', 'w:themeColor']) ?? '000000',
        }),
    }
  }
  return Object.keys(borders).length > 0 ? borders : undefined
}

const MARGIN_SIDES = ['top', 'right', 'bottom', 'left'] as const

export function readMargins(element: XmlElement | undefined): Partial<Record<(typeof MARGIN_SIDES)[number], number>> {
  const margins: Partial<Record<(typeof MARGIN_SIDES)[number], number>> = {}
  for (const side of MARGIN_SIDES) {
    const margin = childOf(element, `w:${side}`) ?? childOf(element, OTHER_NAMES[side] ?? '')
    // The type nil states a margin of zero. A side that isn't written stays out of the result, so
    // it can't override a margin from elsewhere.
    const value = margin?.attributes['w:type'] === 'nil' ? 0 : pointsOf(margin?.attributes['w:w'])
    if (value !== undefined) margins[side] = value
  }
  return margins
}

/**
 * Each option has an attribute of its own and a bit in the older w:val mask. The two banding
 * entries are negative, as the file says "no bands" where the model says "bands".
 */
const LOOK: Readonly<Record<keyof TableStyleOptions, [name: string, bit: number]>> = {
  headerRow: ['w:firstRow', 0x20],
  totalRow: ['w:lastRow', 0x40],
  firstColumn: ['w:firstColumn', 0x80],
  lastColumn: ['w:lastColumn', 0x100],
  bandedRows: ['w:noHBand', 0x200],
  bandedColumns: ['w:noVBand', 0x400],
}

function readLook(look: XmlElement | undefined): TableStyleOptions | undefined {
  if (!look) return undefined
  // The mask is hexadecimal; one that can't be parsed counts as 0. For 04A0 the bits 0x400, 0x80
  // and 0x20 are set: header row and first column are on, banded columns are off, and banded rows
  // are on because 0x200 isn't set.
  const bits = parseInt(look.attributes['w:val'] ?? '0', 16) || 0
  const options: Record<string, boolean> = {}
  for (const [key, [name, bit]] of Object.entries(LOOK)) {
    const written = look.attributes[name]
    // A written attribute decides alone, even when the mask says otherwise.
    const isSet = written === undefined ? (bits & bit) !== 0 : isOn(written)
    options[key] = key.startsWith('banded') ? !isSet : isSet
  }
  return options
}

function readPosition(element: XmlElement | undefined): TablePosition | undefined {
  if (!element) return undefined
  const { attributes } = element
  const length = (name: string) => pt(pointsOf(attributes[name]))
  // A named position such as "center" replaces the offset on its axis, so x or y is left out then.
  // With neither, the offset is "0pt". Anchors that aren't written count as column and page.
  return defined<TablePosition>({
    x: attributes['w:tblpXSpec'] ? undefined : (length('w:tblpX') ?? '0pt'),
    y: attributes['w:tblpYSpec'] ? undefined : (length('w:tblpY') ?? '0pt'),
    xSpec: attributes['w:tblpXSpec'],
    ySpec: attributes['w:tblpYSpec'],
    horizontalAnchor: attributes['w:horzAnchor'] ?? 'column',
    verticalAnchor: attributes['w:vertAnchor'] ?? 'page',
    leftFromText: length('w:leftFromText'),
    rightFromText: length('w:rightFromText'),
    topFromText: length('w:topFromText'),
    bottomFromText: length('w:bottomFromText'),
  })
}

/**
 * Looks in the first cell only and gives undefined when there are no cells or that cell has no
 * paragraph.
 */
const firstParagraphId = (cells: readonly Pick<TableCell, 'blocks'>[]): string | undefined =>
  paragraphsOf({ blocks: cells[0]?.blocks ?? [] })[0]?.id

interface CellPlace {
  readonly tableId: string
  readonly rowId?: string
  readonly cellId?: string
}

const changeType = ({ name }: XmlElement) => (name === 'w:ins' || name === 'w:cellIns' ? 'insert' : 'delete')

/**
 * Builds a mark with an id that exists already and doesn't touch the context. That lets several
 * marks share one change while each keeps its own author and date.
 */
function markOf(element: XmlElement, id: string): MarkRevision {
  const { 'w:author': author, 'w:date': date } = element.attributes
  return defined<MarkRevision>({ id, type: changeType(element), author, date })
}

/**
 * Registers a new change with the context and builds its mark. The context's place is spread last,
 * so its fields go before those given here.
 */
function change(context: ReadContext, element: XmlElement, table: CellPlace): MarkRevision {
  const facts = { type: changeType(element), table, ...context.place } as const
  return markOf(element, context.revision(element, facts))
}

/**
 * Describes a change of properties together with the values before it. Without an element the
 * result is empty, so callers can spread it unconditionally. With a known id nothing new is
 * registered and the revision joins that change. The former properties are taken from the
 * element's first child.
 */
function propertyChange(
  context: ReadContext,
  element: XmlElement | undefined,
  place: CellPlace,
  cells: readonly Pick<TableCell, 'blocks'>[],
  previous: (properties: XmlElement | undefined) => Readonly<Record<string, unknown>>,
  /** The change that this one is part of. */
  known?: string,
): { propertyRevision?: PropertyRevision } {
  if (!element) return {}
  const { 'w:author': author, 'w:date': date } = element.attributes
  const blockId = firstParagraphId(cells)
  const facts = { type: 'format', ...(blockId && { blockId }), table: { ...place, property: true } } as const
  const id = known ?? context.revision(element, { ...facts, ...context.place })
  return {
    propertyRevision: defined({ id, author, date, previous: previous(element.children[0]) }),
  }
}

function readTableProperties(theme: WordTheme, properties: XmlElement | undefined) {
  const width = childOf(properties, 'w:tblW')
  // A fixed layout goes before the width type. A table with a fixed layout and a width in percent
  // is therefore 'fixed', not 'window'.
  const isFixed = childOf(properties, 'w:tblLayout')?.attributes['w:type'] === 'fixed'
  const isShare = width?.attributes['w:type'] === 'pct'
  const position = readPosition(childOf(properties, 'w:tblpPr'))
  const indent = readWidth(childOf(properties, 'w:tblInd'))
  const spacing = readWidth(childOf(properties, 'w:tblCellSpacing'))
  const margins = readMargins(childOf(properties, 'w:tblCellMar'))
  const alignment = valueOf(properties, 'w:jc')
  // Cell spacing shows only with separate borders, as CSS ignores border-spacing in the collapsed
  // model. Hence both are set together, and neither for "0pt".
  const style: CssDeclarations = defined({
    'margin-inline-start': indent,
    'border-collapse': spacing && spacing !== '0pt' ? 'separate' : undefined,
    'border-spacing': spacing && spacing !== '0pt' ? spacing : undefined,
    float: position && 'left',
    direction: switchOf(properties, 'w:bidiVisual') ? 'rtl' : undefined,
  }) as CssDeclarations
  return defined({
    styleId: valueOf(properties, 'w:tblStyle'),
    styleOptions: readLook(childOf(properties, 'w:tblLook')),
    rowBandSize: numberOf(valueOf(properties, 'w:tblStyleRowBandSize')),
    columnBandSize: numberOf(valueOf(properties, 'w:tblStyleColBandSize')),
    width: readWidth(width),
    style: Object.keys(style).length > 0 ? style : undefined,
    borders: readBorders(theme, childOf(properties, 'w:tblBorders')),
    shading: readShading(theme, childOf(properties, 'w:shd')),
    autoFit: isFixed ? ('fixed' as const) : isShare ? ('window' as const) : ('content' as const),
    alignment: alignment === 'start' ? 'left' : alignment === 'end' ? 'right' : alignment,
    cellPaddingPt: Object.keys(margins).length > 0 ? margins : undefined,
    position,
    overlap: valueOf(properties, 'w:tblOverlap') === 'never' ? 'never' : undefined,
  })
}

/** As many columns as word processors make; a table may list more of them itself. */
const MOST_COLUMNS = 63

function readRowProperties(properties: XmlElement | undefined, mostColumns: number) {
  // Caps the skipped columns, so that a huge number in the file can't push the running column far
  // beyond the grid.
  const skipped = (name: string) => {
    const columns = numberOf(valueOf(properties, name))
    return columns === undefined ? undefined : Math.min(columns, mostColumns)
  }
  const height = childOf(properties, 'w:trHeight')?.attributes
  const cantSplit = switchOf(properties, 'w:cantSplit')
  const value = pointsOf(height?.['w:val'])
  // The height rule defaults to 'atLeast', but only if the row has a height element. An explicit
  // "may split" sets __docxExplicitAllowRowBreak as well, since the row has then decided for
  // itself, which differs from saying nothing.
  return defined({
    gridBefore: skipped('w:gridBefore'),
    gridAfter: skipped('w:gridAfter'),
    gridBeforeWidth: readWidth(childOf(properties, 'w:wBefore')),
    gridAfterWidth: readWidth(childOf(properties, 'w:wAfter')),
    height: pt(value),
    heightRule: height && ((height['w:hRule'] ?? 'atLeast') as TableRow['heightRule']),
    isHeader: switchOf(properties, 'w:tblHeader'),
    allowBreakAcrossPages: cantSplit === undefined ? undefined : !cantSplit,
    __docxExplicitAllowRowBreak: cantSplit === false ? true : undefined,
    hidden: switchOf(properties, 'w:hidden'),
  })
}

const DIRECTIONS: Readonly<Record<string, string>> = { tbRl: 'vertical-rl', btLr: 'sideways-lr', tbRlV: 'vertical-rl' }

function readCellProperties(theme: WordTheme, properties: XmlElement | undefined) {
  const margins = readMargins(childOf(properties, 'w:tcMar'))
  // A direction that isn't in the table gives undefined, and no writing mode is set.
  const direction = DIRECTIONS[valueOf(properties, 'w:textDirection') ?? '']
  const alignment = valueOf(properties, 'w:vAlign')
  const style: CssDeclarations = {
    ...Object.fromEntries(Object.entries(margins).map(([side, value]) => [`padding-${side}`, `${value}pt`])),
    ...(direction && { 'writing-mode': direction }),
    ...(switchOf(properties, 'w:noWrap') && { 'white-space': 'nowrap' }),
  }
  // CSS has no counterpart for the vertical alignment "both", so it becomes 'top'; "center"
  // becomes 'middle'.
  return defined({
    width: readWidth(childOf(properties, 'w:tcW')),
    style: Object.keys(style).length > 0 ? style : undefined,
    borders: readBorders(theme, childOf(properties, 'w:tcBorders')) as CellBorders | undefined,
    shading: readShading(theme, childOf(properties, 'w:shd')),
    verticalAlign: alignment === 'center' ? 'middle' : alignment === 'both' ? 'top' : alignment,
    hideMark: switchOf(properties, 'w:hideMark'),
  })
}

/**
 * The grid can also hold a w:tblGridChange, which must not count as a column. A column without a
 * width still gets an entry, so that positions in the list match the grid.
 */
const readColumns = (grid: XmlElement | undefined) =>
  (grid?.children ?? [])
    .filter((column) => column.name === 'w:gridCol')
    .map((column) => defined({ width: pt(pointsOf(column.attributes['w:w'])) }))

const firstCellChange = (table: XmlElement): XmlElement | undefined =>
  table.children
    .flatMap((row) => childrenNamed(row, 'w:tc'))
    .map((cell) => findIn(cell, 'w:tcPr', 'w:tcPrChange'))
    .find((change) => change !== undefined)

/**
 * A cell that started a vertical merge or goes on with one. The cell field is replaced by a new
 * object each time the merge grows, and row and index tell where the copy in the rows has to be
 * replaced too.
 */
interface OpenCell {
  cell: TableCell
  readonly column: number
  readonly span: number
  /** Where the cell stands among the rows, to be written once its height is known. */
  readonly row: number
  readonly index: number
}

export function readTable(context: ReadContext, part: SourcePart, element: XmlElement, path: string): TableBlock {
  const { theme } = context
  const id = nodeId('table', path)
  const properties = childOf(element, 'w:tblPr')
  const grid = childOf(element, 'w:tblGrid')
  // The limit on columns is 63 unless the grid lists more; with 80 entries it is 80. Spans and
  // skipped columns are cut to it.
  const mostColumns = Math.max(MOST_COLUMNS, grid?.children.length ?? 0)
  const rows: (Omit<TableRow, 'cells'> & { cells: TableCell[] })[] = []
  /** The cell that a vertical merge may go on with, by its first grid column. */
  let above = new Map<number, OpenCell>()
  // Unlike the map of open merges, this one isn't replaced after each row, so an entry stays until
  // a later cell starts in the same column.
  const formatsAbove = new Map<number, ReadContext['openFormats']>()
  // Ids of the changes made so far, by kind of mark, column, author and minute. cellChange and
  // mergeChange share the map; the mark's name in the key keeps their entries apart.
  const columnChanges = new Map<string, string>()
  /** The cells of a column that one person has put in, or taken out, within a minute are one change. */
  const cellChange = (mark: XmlElement, column: number, place: CellPlace) => {
    const { 'w:author': author, 'w:date': date } = mark.attributes
    // The first 16 characters of the date end with the minute. It is the minute on the clock that
    // counts: 10:15:05 and 10:15:50 share a change, 10:15:59 and 10:16:01 don't.
    const key = JSON.stringify([mark.name, column, author, date?.slice(0, 16)])
    const known = columnChanges.get(key)
    if (known !== undefined) return markOf(mark, known)
    const made = change(context, mark, place)
    columnChanges.set(key, made.id)
    return made
  }

  /** The cells that one person has merged are one change, too. */
  const mergeChange = (
    properties: XmlElement | undefined,
    column: number,
    place: CellPlace,
    cell: Pick<TableCell, 'blocks'>,
  ) => {
    const mark = childOf(properties, 'w:cellMerge')
    const merge = mark?.attributes['w:vMerge']
    // Any other value gives undefined, which adds nothing when it is spread into the cell.
    if (merge !== 'rest' && merge !== 'cont') return undefined
    const { 'w:author': author, 'w:date': date } = mark!.attributes
    const key = JSON.stringify([mark!.name, column, author, date?.slice(0, 16)])
    // The argument is ignored on purpose of the signature: a w:cellMerge holds no former
    // properties, so the cell's present ones are taken.
    const previous = () => readCellProperties(theme, properties)
    const made = propertyChange(context, mark, place, [cell], previous, columnChanges.get(key))
    // The revision exists here, because merge can be "rest" or "cont" only if there is a mark, and
    // propertyChange returns a revision for every element it is given.
    columnChanges.set(key, made.propertyRevision!.id)
    return { pendingMerge: merge === 'rest' ? ('restart' as const) : ('continue' as const), ...made }
  }

  const looksChanges = new Map<string, string>()
  /** What one person has changed at once, such as a style and the borders that gave way to it, is one change. */
  const looksChange = (
    element: XmlElement | undefined,
    place: CellPlace,
    cells: readonly Pick<TableCell, 'blocks'>[],
    previous: (properties: XmlElement | undefined) => Readonly<Record<string, unknown>>,
  ) => {
    const { 'w:author': author, 'w:date': date } = element?.attributes ?? {}
    // Here the full date has to match, but the column plays no part, so one change can span the
    // table, its rows and its cells. Without a date nothing is shared, and each element becomes a
    // change of its own.
    const key = date && JSON.stringify([author, date])
    const made = propertyChange(context, element, place, cells, previous, key && looksChanges.get(key))
    if (key) looksChanges.set(key, made.propertyRevision!.id)
    return made
  }
  const columns = readColumns(grid)
  // The grid as it was before a tracked change of it. Its widths become part of the former table
  // properties if it has as many columns as now, or lists none.
  const formerGrid = findIn(grid, 'w:tblGridChange', 'w:tblGrid')
  const former = formerGrid && readColumns(formerGrid)
  // Columns that have come or gone since are changes of their cells.
  const isResized = former && (former.length === 0 || former.length === columns.length)
  // If only the grid has changed, the first changed cell lends its author and date. Its former
  // properties are those of a cell, so the table's present ones are used below. This runs before
  // any row is read; row and cell changes with the same author and date then join the table's
  // change.
  const tableChange = childOf(properties, 'w:tblPrChange')
  // Widths alone are told by those of cells, with the name of who changed them.
  const ownChange = looksChange(
    tableChange ?? (isResized ? firstCellChange(element) : undefined),
    { tableId: id },
    [],
    (before) => ({
      ...readTableProperties(theme, tableChange ? before : properties),
      ...(isResized && { columns: former }),
    }),
  )

  const readRow = (row: XmlElement, at: string) => {
    const rowId = nodeId('row', at)
    const rowProperties = childOf(row, 'w:trPr')
    const own = readRowProperties(rowProperties, mostColumns)
    const [inserted, deleted] = ['w:ins', 'w:del'].map((name) => {
      const changed = childOf(rowProperties, name)
      return changed && change(context, changed, { tableId: id, rowId })
    })
    // A row can be both inserted and deleted. The deletion is then laid over the insertion, and
    // changesOfMark gives the changes to announce while the cells are read.
    const revision = deleted ? withDeletion(inserted, deleted) : inserted
    const changes = changesOfMark(revision)
    const cells: TableCell[] = []
    const keeps: NonNullable<TableRow['__docxMergeContinuationKeeps']>[number][] = []
    // Collects the merges that the following row may go on with. It replaces the map of this row
    // at the end, so a row without a merged cell in a column ends the merge there.
    const next = new Map<number, OpenCell>()
    // Columns skipped at the start count, or the cells of this row would be matched with the wrong
    // ones above.
    let column = own.gridBefore ?? 0

    /**
     * The insertion of a cell that is deleted by now: the ends of all its paragraphs were inserted with it. Others are lines
     * that somebody has added to an older one.
     */
    const insertionBefore = (mark: XmlElement, cell: XmlElement) => {
      // Asked only for a deleted cell, and not in an inserted row, where the row's own mark tells
      // of the insertion.
      if (mark.name !== 'w:cellDel' || inserted) return undefined
      const ends = cell.children.filter(({ name }) => name === 'w:p')
      const insertions = ends.map((end) => childOf(findIn(end, 'w:pPr', 'w:rPr'), 'w:ins'))
      // One paragraph end without an insertion is enough to say no. A cell without direct
      // paragraphs gives undefined as well, as the list is empty.
      return insertions.includes(undefined) ? undefined : insertions.at(-1)
    }
    const readCell = (cell: XmlElement, cellPath: string) => {
      const cellId = nodeId('cell', cellPath)
      const cellProperties = childOf(cell, 'w:tcPr')
      const wanted = numberOf(valueOf(cellProperties, 'w:gridSpan')) ?? 1
      // The span is cut to the columns left, but is at least 1. At column 60 of 63, a wanted span
      // of 10 becomes 3; a wanted 0 becomes 1.
      const span = Math.max(1, Math.min(wanted, mostColumns - column))
      const merge = childOf(cellProperties, 'w:vMerge')
      // A w:vMerge without a value means "continue", so everything but "restart" looks for an
      // owner. The owner must start in the same column of the row before.
      const owner = merge && merge.attributes['w:val'] !== 'restart' ? above.get(column) : undefined
      const place = { tableId: id, rowId, cellId }
      const changed = cellProperties?.children.find(({ name }) => name === 'w:cellIns' || name === 'w:cellDel')
      // A cell that will be absorbed by an owner of the same span doesn't become a cell of the
      // model, so its insertion or deletion isn't recorded. For the others, an earlier insertion
      // comes before the deletion, the order in which the reduce below needs them.
      const changedCells = (changed && owner?.span !== span ? [insertionBefore(changed, cell), changed] : []).flatMap(
        (mark) => (mark ? [cellChange(mark, column, place)] : []),
      )
      const revision = changedCells.reduce<MarkRevision | undefined>(withDeletion, undefined)
      // These changes cover all that is read inside the cell. They are taken off by count further
      // down, so whatever runs in between must leave the list as long as it found it.
      context.wholeChanges.push(...changedCells)
      // The formats left open by the cell above in this column are handed over before reading, and
      // those open afterwards are stored for the next cell below.
      context.openFormatsAbove(formatsAbove.get(column))
      const read = context.readBlocks(cell.children, cellPath, part)
      formatsAbove.set(column, context.openFormats)
      context.wholeChanges.length -= changedCells.length
      const last = read.at(-1)
      // A cell ends with a paragraph. If it is empty or ends with something else, such as a nested
      // table, one is added with an id derived from the cell's.
      const blocks = last?.type === 'paragraph' ? read : [...read, createParagraph(`${cellId}-paragraph`)]
      // This has to follow the line above, since the first paragraph may be the one just added.
      for (const one of changedCells) context.placeRevision(one.id, firstParagraphId([{ blocks }]))
      // Only cells of equal span can join into one rectangle. A continuing cell that is narrower
      // or wider than its owner stays a cell of its own, marked with verticalMerge 'continue'.
      if (owner && owner.span === span) {
        // Each continuing row adds one: the owner counts as 1, then 2, then 3. As the cell is
        // copied, the copy must also be written to its row, which is already in rows because
        // owners come from earlier rows.
        owner.cell = { ...owner.cell, rowSpan: (owner.cell.rowSpan ?? 1) + 1 }
        rows[owner.row]!.cells[owner.index] = owner.cell
        next.set(column, owner)
        // The blocks of an absorbed cell aren't added to the owner. Only the keep-with-next
        // setting and the style of its first paragraph are remembered on the row.
        const paragraph = blocks.find((block) => block.type === 'paragraph')
        if (paragraph?.type === 'paragraph' && (paragraph.format.keepWithNext || paragraph.styleId)) {
          keeps.push(
            defined({
              ownerId: owner.cell.id,
              keepWithNext: paragraph.format.keepWithNext,
              styleId: paragraph.styleId,
            }),
          )
        }
        column += span
        return
      }
      // Later spreads win: if a cell has both a merge change and a w:tcPrChange, the property
      // revision of the latter holds, while pendingMerge stays.
      const made: TableCell = {
        id: cellId,
        type: 'tableCell',
        blocks,
        ...(span > 1 && { columnSpan: span }),
        ...readCellProperties(theme, cellProperties),
        ...(merge && merge.attributes['w:val'] !== 'restart' && { verticalMerge: 'continue' }),
        ...(revision && { revision }),
        ...mergeChange(cellProperties, column, place, { blocks }),
        ...looksChange(childOf(cellProperties, 'w:tcPrChange'), place, [{ blocks }], (before) =>
          readCellProperties(theme, before),
        ),
        sourceType: 'cell',
        sourcePath: cellPath,
      }
      // A continuing cell that found no fitting owner is entered too, so cells below can join it.
      // rows.length is the index of this row, as the row is pushed only after its cells.
      if (merge) next.set(column, { cell: made, column, span, row: rows.length, index: cells.length })
      cells.push(made)
      column += span
    }

    // Content controls and custom XML can wrap cells. They are entered recursively with the same
    // column counter, so wrapped cells take their normal place in the row, while their paths
    // include the wrappers.
    const readCells = (parent: XmlElement, parentPath: string) => {
      for (const [index, child] of parent.children.entries()) {
        const childPath = pathOf(parentPath, index)
        if (child.name === 'w:tc') readCell(child, childPath)
        else if (child.name === 'w:sdt') {
          const control = openControl(context, child, childPath)
          // Cells added from here on lie in the control. Absorbed ones add nothing to the list, so
          // their blocks aren't among its ids.
          const from = cells.length
          const content = child.children.findIndex((one) => one.name === 'w:sdtContent')
          if (content >= 0) readCells(child.children[content]!, pathOf(childPath, content))
          const inner = cells.slice(from).flatMap((cell) => cell.blocks.map((block) => block.id))
          control.close({ blockIds: inner, rootBlockIds: inner })
        } else if (child.name === 'w:customXml') readCells(child, childPath)
      }
    }
    // The row's own changes lie around those of its cells, so they are pushed first and removed
    // last.
    context.wholeChanges.push(...changes)
    readCells(row, at)
    context.wholeChanges.length -= changes.length
    // Must wait until all cells are read, as each looks up its owner in the old map.
    above = next
    for (const one of changes) context.placeRevision(one.id, firstParagraphId(cells))
    rows.push({
      id: rowId,
      type: 'tableRow',
      cells,
      ...own,
      ...(revision && { revision }),
      ...looksChange(childOf(rowProperties, 'w:trPrChange'), { tableId: id, rowId }, cells, (before) =>
        readRowProperties(before, mostColumns),
      ),
      ...(keeps.length > 0 && {
        __docxMergeContinuationKeeps: keeps,
        mergeContinuationKeepIds: keeps.filter((keep) => keep.keepWithNext).map((keep) => keep.ownerId),
      }),
      sourceType: 'row',
      sourcePath: at,
    })
  }

  // Works like readCells one level up: wrapped rows land in the same flat list, and a control gets
  // the ids of the rows added while it was open.
  const readRows = (parent: XmlElement, parentPath: string) => {
    for (const [index, child] of parent.children.entries()) {
      const at = pathOf(parentPath, index)
      if (child.name === 'w:tr') readRow(child, at)
      else if (child.name === 'w:sdt') {
        const control = openControl(context, child, at)
        const from = rows.length
        const content = child.children.findIndex((one) => one.name === 'w:sdtContent')
        if (content >= 0) readRows(child.children[content]!, pathOf(at, content))
        control.close({ rowIds: rows.slice(from).map((row) => row.id), blockIds: [id] })
      } else if (child.name === 'w:customXml') readRows(child, at)
    }
  }
  readRows(element, path)
  // The table's change was registered before any paragraph was read, so it can be placed only now.
  if (ownChange.propertyRevision) {
    context.placeRevision(ownChange.propertyRevision.id, firstParagraphId(rows[0]?.cells ?? []))
  }

  return {
    id,
    type: 'table',
    rows,
    ...(columns.length > 0 && { columns }),
    ...readTableProperties(theme, properties),
    ...ownChange,
    sourceType: 'table',
    sourcePath: path,
  }
}
