/*
 * Turns a table of the model into a w:tbl element, reusing what the source file said about it
 * where it came from one. Three lists of properties, for tables, rows and cells, tie each XML
 * child to the value behind it, and writeProperties works through them by the order lists.
 * writeTable first looks up the old table, rows and cells by their source paths and lays the cells
 * out on a grid. It then writes the properties, the columns and the rows, with a continuation cell
 * in each further row that a merged cell covers. Tracked changes are made from the revisions in
 * the model and join the properties as marks.
 */
import {
  changesOfMark,
  formerColumns,
  presetBorders,
  tableCellGrid,
  type TableBlock,
  type TableCell,
  type TableRow,
} from '@/word/model'
import type { TableBorders } from '../read/table'
import { childOf, descendants, findIn, type XmlElement } from '../xml/element'
import type { BlockWriter } from './block-writer'
import { writeControl } from './control'
import { isMergedAway } from './kept-source'
import {
  cssPoints,
  hex,
  type Property,
  type PropertyRules,
  type PropertySource,
  tag,
  toggle,
  units,
  valueTag,
  writeAttributes,
  writeProperties,
} from './property-table'
import { saysTheSame, type SourceElement } from './source'

const words = (text: string) => text.split(' ')

/**
 * These lists give the order of children that the format demands. They also name children that no
 * property below writes, such as w:tblCaption.
 */
const TABLE_ORDER = words(
  'w:tblStyle w:tblpPr w:tblOverlap w:bidiVisual w:tblStyleRowBandSize w:tblStyleColBandSize w:tblW w:jc w:tblCellSpacing w:tblInd w:tblBorders w:shd w:tblLayout w:tblCellMar w:tblLook w:tblCaption w:tblDescription w:tblPrChange',
)
const ROW_ORDER = words(
  'w:cnfStyle w:divId w:gridBefore w:gridAfter w:wBefore w:wAfter w:cantSplit w:trHeight w:tblHeader w:tblCellSpacing w:jc w:hidden w:ins w:del w:trPrChange',
)
const CELL_ORDER = words(
  'w:cnfStyle w:tcW w:gridSpan w:hMerge w:vMerge w:tcBorders w:shd w:noWrap w:tcMar w:textDirection w:tcFitText w:vAlign w:hideMark w:headers w:cellIns w:cellDel w:cellMerge w:tcPrChange',
)

/** A width as it stands in tables: twentieths of a point, or fiftieths of a percent. */
function widthTag(name: string, width: string | number | undefined): string {
  // No width gives no element, while a width that can't be read as a length gives an explicit
  // "auto".
  if (width === undefined) return ''
  const share = /^([\d.]+)%$/.exec(String(width))
  // "50%" becomes 2500 and "33.3%" becomes 1665.
  if (share) return tag(name, { 'w:w': Math.round(Number(share[1]) * 50), 'w:type': 'pct' })
  const points = cssPoints(width)
  return points === undefined
    ? tag(name, { 'w:w': 0, 'w:type': 'auto' })
    : tag(name, { 'w:w': units(points), 'w:type': 'dxa' })
}

const LINES: Readonly<Record<string, string>> = { solid: 'single', none: 'nil' }

/**
 * A side that is missing is left out and so says nothing. A side with the style "none" is written
 * as nil, which states that there is no line.
 */
function writeBorders(name: string, borders: TableBorders | undefined): string {
  if (!borders) return ''
  const lines = (['top', 'left', 'bottom', 'right', 'insideH', 'insideV'] as const).flatMap((side) => {
    const border = borders[side]
    if (!border) return []
    const value = LINES[border.style] ?? border.style
    if (value === 'nil') return [tag(`w:${side}`, { 'w:val': 'nil' })]
    // In eighths of a point, at least 2: a border without a width counts as 0.5 points and gives
    // 4, one of 1.5 points gives 12.
    const width = Math.max(2, Math.round((border.widthPt ?? 0.5) * 8))
    return [tag(`w:${side}`, { 'w:val': value, 'w:sz': width, 'w:space': 0, 'w:color': hex(border.color) ?? 'auto' })]
  })
  return lines.length > 0 ? `<${name}>${lines.join('')}</${name}>` : ''
}

/**
 * Sides are tested against undefined, so a margin of 0 is written. Without any side the element is
 * left out.
 */
function writeMargins(name: string, margins: Partial<Record<string, number | undefined>>): string {
  const sides = (['top', 'left', 'bottom', 'right'] as const).flatMap((side) =>
    margins[side] === undefined ? [] : [tag(`w:${side}`, { 'w:w': units(margins[side]), 'w:type': 'dxa' })],
  )
  return sides.length > 0 ? `<${name}>${sides.join('')}</${name}>` : ''
}

const shade = (color: string | undefined) => {
  const fill = hex(color)
  return fill ? tag('w:shd', { 'w:val': 'clear', 'w:color': 'auto', 'w:fill': fill }) : ''
}

/**
 * In each entry `of` picks what the element rests on, and `write` gives its XML, or an empty
 * string where there is nothing to say. `of` narrows values to what the XML can tell apart:
 * w:tblLayout looks just at whether `autoFit` is 'fixed', so other modes count as the same.
 */
const tableProperties: readonly Property<TableBlock>[] = [
  { names: ['w:tblStyle'], of: ({ styleId }) => styleId, write: ({ styleId }) => valueTag('w:tblStyle', styleId) },
  {
    names: ['w:tblpPr'],
    of: ({ position }) => position,
    // Distances are lengths and are converted; anchors and the two spec values are words that pass
    // unchanged.
    write: ({ position }) =>
      position
        ? tag('w:tblpPr', {
            'w:leftFromText': units(cssPoints(position.leftFromText)),
            'w:rightFromText': units(cssPoints(position.rightFromText)),
            'w:topFromText': units(cssPoints(position.topFromText)),
            'w:bottomFromText': units(cssPoints(position.bottomFromText)),
            'w:vertAnchor': position.verticalAnchor,
            'w:horzAnchor': position.horizontalAnchor,
            'w:tblpXSpec': position.xSpec,
            'w:tblpX': units(cssPoints(position.x)),
            'w:tblpYSpec': position.ySpec,
            'w:tblpY': units(cssPoints(position.y)),
          })
        : '',
  },
  {
    names: ['w:tblOverlap'],
    of: ({ overlap }) => overlap,
    // Both 'never' and false forbid the overlap. Any other value leaves the element out.
    write: ({ overlap }) => (overlap === 'never' || overlap === false ? valueTag('w:tblOverlap', 'never') : ''),
  },
  {
    names: ['w:bidiVisual'],
    of: ({ style }) => style?.direction,
    write: ({ style }) => (style?.direction === 'rtl' ? '<w:bidiVisual/>' : ''),
  },
  {
    names: ['w:tblStyleRowBandSize'],
    of: ({ rowBandSize }) => rowBandSize,
    write: ({ rowBandSize }) => valueTag('w:tblStyleRowBandSize', rowBandSize),
  },
  {
    names: ['w:tblStyleColBandSize'],
    of: ({ columnBandSize }) => columnBandSize,
    write: ({ columnBandSize }) => valueTag('w:tblStyleColBandSize', columnBandSize),
  },
  {
    names: ['w:tblW'],
    // `autoFit` counts here too, because a change to 'window' alters the written width even if
    // `width` stays as it was.
    of: ({ width, autoFit }) => [width, autoFit === 'window'],
    write: ({ width, autoFit }) => {
      // A table as wide as the window states a share, whatever it measured last.
      const share = autoFit === 'window' && !String(width).endsWith('%') ? '100%' : width
      // With 'window', a width of 480 is written as 100%, so 5000, but "80%" stays and gives 4000.
      // A table without a width still gets the element, as "auto".
      return widthTag('w:tblW', share) || '<w:tblW w:w="0" w:type="auto"/>'
    },
  },
  { names: ['w:jc'], of: ({ alignment }) => alignment, write: ({ alignment }) => valueTag('w:jc', alignment) },
  {
    names: ['w:tblCellSpacing'],
    of: ({ style }) => style?.['border-spacing'],
    write: ({ style }) => widthTag('w:tblCellSpacing', style?.['border-spacing']),
  },
  {
    names: ['w:tblInd'],
    of: ({ style }) => style?.['margin-inline-start'],
    write: ({ style }) => widthTag('w:tblInd', style?.['margin-inline-start']),
  },
  {
    names: ['w:tblBorders'],
    of: ({ borders, borderPreset }) => [borders, borderPreset],
    // As on the screen: own lines stand over those of a preset, but for the one without any.
    write: ({ borders, borderPreset }) => {
      const preset = borderPreset ? presetBorders(borderPreset) : undefined
      // Spreading `false` adds nothing, so with the preset 'none' the table's own lines don't come
      // back. With another preset, a side given in `borders` replaces that of the preset.
      const lines = preset && { ...preset, ...(borderPreset !== 'none' && borders) }
      return writeBorders('w:tblBorders', lines ?? borders)
    },
  },
  { names: ['w:shd'], of: ({ shading }) => shading, write: ({ shading }) => shade(shading) },
  {
    names: ['w:tblLayout'],
    of: ({ autoFit }) => autoFit === 'fixed',
    write: ({ autoFit }) => (autoFit === 'fixed' ? '<w:tblLayout w:type="fixed"/>' : ''),
  },
  {
    names: ['w:tblCellMar'],
    of: ({ cellPaddingPt }) => cellPaddingPt,
    write({ cellPaddingPt: padding }) {
      if (padding === undefined) return ''
      // A single number holds for the four sides; otherwise each side speaks for itself and may be
      // missing.
      return writeMargins(
        'w:tblCellMar',
        typeof padding === 'number' ? { top: padding, left: padding, bottom: padding, right: padding } : padding,
      )
    },
  },
  {
    names: ['w:tblLook'],
    of: ({ styleOptions }) => styleOptions,
    // A table without options is written as one with a header row and banded rows, which gives
    // 0420.
    write({ styleOptions: look = { headerRow: true, bandedRows: true } }) {
      const { headerRow, totalRow, firstColumn, lastColumn, bandedRows, bandedColumns } = look
      // The two banding bits are turned round: they are set when banding is off. Header row, first
      // column and banded rows give 0x20 + 0x80 + 0x400, written as 04A0. The attributes below say
      // the same one by one and must agree with it.
      const bits =
        (headerRow ? 0x20 : 0) +
        (totalRow ? 0x40 : 0) +
        (firstColumn ? 0x80 : 0) +
        (lastColumn ? 0x100 : 0) +
        (bandedRows ? 0 : 0x200) +
        (bandedColumns ? 0 : 0x400)
      return tag('w:tblLook', {
        'w:val': bits.toString(16).toUpperCase().padStart(4, '0'),
        'w:firstRow': headerRow ?? false,
        'w:lastRow': totalRow ?? false,
        'w:firstColumn': firstColumn ?? false,
        'w:lastColumn': lastColumn ?? false,
        'w:noHBand': !bandedRows,
        'w:noVBand': !bandedColumns,
      })
    },
  },
]

const rowProperties: readonly Property<TableRow>[] = [
  { names: ['w:gridBefore'], of: (row) => row.gridBefore, write: (row) => valueTag('w:gridBefore', row.gridBefore) },
  { names: ['w:gridAfter'], of: (row) => row.gridAfter, write: (row) => valueTag('w:gridAfter', row.gridAfter) },
  {
    names: ['w:wBefore'],
    of: (row) => row.gridBeforeWidth,
    write: (row) => widthTag('w:wBefore', row.gridBeforeWidth),
  },
  { names: ['w:wAfter'], of: (row) => row.gridAfterWidth, write: (row) => widthTag('w:wAfter', row.gridAfterWidth) },
  {
    names: ['w:cantSplit'],
    of: (row) => row.allowBreakAcrossPages,
    // The model says that a row may break, the format that it can't, hence the negation. An
    // undefined value stays undefined, so that a row without a setting isn't given one.
    write: ({ allowBreakAcrossPages: may }) => toggle('w:cantSplit', may === undefined ? undefined : !may),
  },
  {
    names: ['w:trHeight'],
    of: ({ height, heightRule }) => [height, heightRule],
    // A height rule without a height writes nothing.
    write: ({ height, heightRule }) =>
      height === undefined ? '' : tag('w:trHeight', { 'w:val': units(cssPoints(height)), 'w:hRule': heightRule }),
  },
  { names: ['w:tblHeader'], of: (row) => row.isHeader, write: (row) => toggle('w:tblHeader', row.isHeader) },
  { names: ['w:hidden'], of: (row) => row.hidden, write: (row) => toggle('w:hidden', row.hidden) },
]

/**
 * Directions without an entry, plain horizontal text among them, find no value here.
 */
const DIRECTIONS: Readonly<Record<string, string>> = { 'vertical-rl': 'tbRl', 'sideways-lr': 'btLr' }

/**
 * Serves both as the value of w:tcMar and as what is written, so the two can't drift apart. Sides
 * that the style doesn't name stay undefined, and writeMargins skips them.
 */
function cellPadding({ style }: TableCell) {
  const side = (name: string) =>
    style?.[`padding-${name}`] === undefined ? undefined : cssPoints(style[`padding-${name}`])
  return { top: side('top'), left: side('left'), bottom: side('bottom'), right: side('right') }
}

const cellProperties: readonly Property<TableCell>[] = [
  { names: ['w:tcW'], of: ({ width }) => width, write: ({ width }) => widthTag('w:tcW', width) },
  {
    names: ['w:gridSpan'],
    // A missing span and a span of 1 are the same, so neither counts as a change from the other.
    of: ({ columnSpan }) => columnSpan ?? 1,
    write: ({ columnSpan = 1 }) => (columnSpan > 1 ? valueTag('w:gridSpan', columnSpan) : ''),
  },
  {
    names: ['w:vMerge'],
    // Just whether the cell spans rows matters, not how many: the length of a merge shows in the
    // continuation cells below it. Growing from 2 to 3 rows leaves this cell as it is.
    of: ({ rowSpan = 1, verticalMerge }) => [rowSpan > 1, verticalMerge],
    // A continuation is asked for first, since it has the bare element. With a `rowSpan` of 3, the
    // first cell gets "restart" and writeContinuation gives the next two rows a bare w:vMerge.
    write: ({ rowSpan = 1, verticalMerge }) =>
      verticalMerge ? '<w:vMerge/>' : rowSpan > 1 ? valueTag('w:vMerge', 'restart') : '',
  },
  {
    names: ['w:tcBorders'],
    of: ({ borders }) => borders,
    write: ({ borders }) => writeBorders('w:tcBorders', borders),
  },
  { names: ['w:shd'], of: ({ shading }) => shading, write: ({ shading }) => shade(shading) },
  {
    names: ['w:noWrap'],
    of: ({ style }) => style?.['white-space'],
    write: ({ style }) => (style?.['white-space'] === 'nowrap' ? '<w:noWrap/>' : ''),
  },
  { names: ['w:tcMar'], of: cellPadding, write: (cell) => writeMargins('w:tcMar', cellPadding(cell)) },
  {
    names: ['w:textDirection'],
    of: ({ style }) => style?.['writing-mode'],
    write: ({ style }) => valueTag('w:textDirection', DIRECTIONS[style?.['writing-mode'] ?? '']),
  },
  {
    names: ['w:vAlign'],
    of: ({ verticalAlign }) => verticalAlign,
    // The model uses the word of CSS here; top and bottom have the same name in both.
    write: ({ verticalAlign }) => valueTag('w:vAlign', verticalAlign === 'middle' ? 'center' : verticalAlign),
  },
  { names: ['w:hideMark'], of: ({ hideMark }) => hideMark, write: ({ hideMark }) => toggle('w:hideMark', hideMark) },
]

/**
 * Tracked changes have no entry among the properties. They are listed in `left`, and writeTable
 * makes them from the model's revisions and passes them as marks. Rows and cells do the same.
 */
const tableRules: PropertyRules<TableBlock> = {
  properties: tableProperties,
  order: TABLE_ORDER,
  left: ['w:tblPrChange'],
}
const rowRules: PropertyRules<TableRow> = {
  properties: rowProperties,
  order: ROW_ORDER,
  left: ['w:ins', 'w:del', 'w:trPrChange'],
}
const cellRules: PropertyRules<TableCell> = {
  properties: cellProperties,
  order: CELL_ORDER,
  left: ['w:cellIns', 'w:cellDel', 'w:cellMerge', 'w:tcPrChange'],
}

/** The properties element that a record was read from, with what it said. */
function known<Value>(
  source: SourceElement | undefined,
  name: string,
  value: Value | undefined,
): PropertySource<Value> | undefined {
  const element: XmlElement | undefined = source && childOf(source.element, name)
  // Both halves are needed: an element without its old value, or a value without its element,
  // gives nothing to compare with.
  return element && value ? { element, source: source!.source, value } : undefined
}

const wrapped = (name: string, content: string) => (content === '' ? '' : `<${name}>${content}</${name}>`)

export function writeTable(writer: BlockWriter, table: TableBlock): string {
  const { part } = writer
  const { sources } = part.save
  // Undefined for a table that didn't come from the file. The maps below are then empty, and rows
  // and cells are written from the model alone.
  const before = sources.block(table.sourcePath) as TableBlock | undefined
  const source = sources.element(table.sourcePath)
  // A copied row shares its source path with the original, so both find the same old row. Where it
  // matters, their ids tell them apart.
  const oldRows = new Map(before?.rows.map((row) => [row.sourcePath, row]))
  const oldCells = new Map(before?.rows.flatMap((row) => row.cells.map((cell) => [cell.sourcePath, cell] as const)))
  // Writes a tracked change of properties with the old values inside it. `part.change` gives a
  // start tag that is still open, which is why the callers end it with ">" or "/>".
  const change = (
    name: string,
    inner: string,
    rules: PropertyRules<never>,
    holder: { propertyRevision?: { author?: string; date?: string; previous?: unknown } },
  ) => {
    const revision = holder.propertyRevision
    if (!revision) return ''
    // The old values go through the same rules as the present ones. A revision without any gives
    // an empty element: nothing was set before.
    const previous = writeProperties(rules, (revision.previous ?? {}) as never, undefined)
    return `${part.change(name, revision)}><${inner}>${previous}</${inner}></${name}>`
  }
  // Tells in which column a cell stood in the file, which writeContinuation needs to find its old
  // markup.
  const oldGrid = new Map((before ? tableCellGrid(before) : []).map((entry) => [entry.cell.sourcePath, entry]))
  const grid = tableCellGrid(table)
  // `columnEnd` is the last column that a cell covers, hence the 1 added. A cell ending in column
  // 3 needs four columns, even if the table lists three.
  const columnCount = Math.max(table.columns?.length ?? 0, ...grid.map((entry) => entry.columnEnd + 1))

  /** A merge that is pending has a mark of its own, and is no change of the looks. */
  const propertyMarks = (cell: TableCell) => {
    const { pendingMerge, propertyRevision } = cell
    if (!pendingMerge || !propertyRevision)
      return change('w:tcPrChange', 'w:tcPr', cellRules as PropertyRules<never>, cell)
    const merge = `${part.change('w:cellMerge', propertyRevision)} w:vMerge="${pendingMerge === 'restart' ? 'rest' : 'cont'}"/>`
    const previous = Object.entries(propertyRevision.previous ?? {})
    // If the old values all equal the present ones, or there are none, the merge is the sole
    // change and its mark is enough. Otherwise the change of looks is written after it.
    const isSame = previous.every(([key, value]) => saysTheSame(value, cell[key as keyof TableCell]))
    return merge + (isSame ? '' : change('w:tcPrChange', 'w:tcPr', cellRules as PropertyRules<never>, cell))
  }

  const writeCell = (cell: TableCell) => {
    // An inserted or deleted cell is marked ahead of the changes to its properties, as CELL_ORDER
    // has it.
    const marks =
      (cell.revision
        ? `${part.change(cell.revision.type === 'insert' ? 'w:cellIns' : 'w:cellDel', cell.revision)}/>`
        : '') + propertyMarks(cell)
    const properties = known(sources.element(cell.sourcePath), 'w:tcPr', oldCells.get(cell.sourcePath))
    return `<w:tc>${wrapped('w:tcPr', writeProperties(cellRules, cell, properties, marks))}${writer.blocks(cell.blocks)}</w:tc>`
  }
  /** Nothing of it is seen, so that its markup stays, but for what changed with the cell that it continues. */
  const writeContinuation = (cell: TableCell, row: TableRow) => {
    // A copy of a row has another id than the row at its source path, so it doesn't take over
    // markup from there.
    const rowSource = oldRows.get(row.sourcePath)?.id === row.id ? sources.element(row.sourcePath) : undefined
    const old = oldGrid.get(cell.sourcePath)
    // Looks in the column where the cell stood in the file, not where it stands now: after a
    // column is inserted to its left, the old row still has it in the old place.
    const element = old && rowSource && continuationAt(rowSource.element, old.columnStart)
    // What the old continuation stood for: the old merged cell, but as one that goes on. Compared
    // with the present cell in the same form, a new shading of the merged cell reaches this row
    // too.
    const value = { ...old?.cell, verticalMerge: 'continue' } as TableCell
    const properties = known(element && { element, source: rowSource!.source }, 'w:tcPr', value)
    const written = writeProperties(cellRules, { ...cell, verticalMerge: 'continue' }, properties)
    const look = element && findIn(element, 'w:p', 'w:pPr')
    // The look of the old paragraph is copied as it stands, unless it holds tracked changes, which
    // would then be repeated under their old marks.
    const kept = look && !isTracked(look) ? rowSource!.source.slice(look.start, look.end) : ''
    // The format demands a paragraph in each cell, so an empty one is written even though it isn't
    // seen.
    return `<w:tc><w:tcPr>${written}</w:tcPr>${writer.emptyParagraph(`${cell.id} continued`, kept)}</w:tc>`
  }
  const writeRow = (row: TableRow, rowIndex: number) => {
    const rowSource = sources.element(row.sourcePath)
    // Marks of an inserted or deleted row come before that of changed properties, in the order of
    // ROW_ORDER.
    const marks =
      changesOfMark(row.revision)
        .map((mark) => `${part.change(mark.type === 'insert' ? 'w:ins' : 'w:del', mark)}/>`)
        .join('') + change('w:trPrChange', 'w:trPr', rowRules as PropertyRules<never>, row)
    const old = oldRows.get(row.sourcePath)
    const properties = writeProperties(rowRules, row, known(rowSource, 'w:trPr', old), marks)
    // Exceptions from the table's properties are copied from the source unchanged. They have to
    // stand before w:trPr.
    const exceptions = rowSource && childOf(rowSource.element, 'w:tblPrEx')
    const kept = exceptions ? rowSource.source.slice(exceptions.start, exceptions.end) : ''
    // A merged cell goes on in each row that it covers.
    const cells = grid
      .filter((entry) => entry.rowIndex <= rowIndex && rowIndex <= entry.rowEndIndex)
      .sort((a, b) => a.columnStart - b.columnStart)
      .map(({ cell, rowIndex: first }) => (first === rowIndex ? writeCell(cell) : writeContinuation(cell, row)))
    return `<w:tr${writeAttributes(rowAttributes(rowSource, old?.id !== row.id))}>${kept}${wrapped('w:trPr', properties)}${cells.join('')}</w:tr>`
  }

  /** Rows with the controls round them. */
  const writeRows = (from: number, to: number, depth = 0): string => {
    let out = ''
    for (let index = from; index < to;) {
      const row = table.rows[index]!
      // `depth` counts the controls that are already open round this row, so each call takes the
      // next one inwards.
      const control = part.save.controlsByRow.get(row.id)?.[depth]
      if (!control) {
        out += writeRow(row, index++)
        continue
      }
      // Takes in the rows that follow one another under the same control. `to` bounds the run, so
      // that an inner control can't reach past the outer one.
      const covered = new Set(control.rowIds)
      let end = index + 1
      while (end < to && covered.has(table.rows[end]!.id)) end++
      const around = writeControl(part.save, control.id)
      // With rows 0 to 3 and a control round 1 and 2, row 0 is written plain, the call for 1 to 3
      // (end not included) stands inside the control, and row 3 follows plain.
      out += around.start + writeRows(index, end, depth + 1) + around.end
      index = end
    }
    return out
  }

  const properties = writeProperties(
    tableRules,
    table,
    known(source, 'w:tblPr', before),
    change('w:tblPrChange', 'w:tblPr', tableRules as PropertyRules<never>, table),
  )
  // `count` may exceed the columns given, and a column without a readable width is still written,
  // without a size, so that the number of columns is right.
  const columns = (given: TableBlock['columns'], count: number) =>
    Array.from({ length: count }, (_, index) => {
      const width = cssPoints(given?.[index]?.width)
      return width === undefined ? '<w:gridCol/>' : tag('w:gridCol', { 'w:w': units(width) })
    }).join('')
  // Where columns changed under tracking, the earlier grid is written inside the present one, with
  // its own number of columns.
  const former = formerColumns(table)
  const gridChange = former
    ? `<w:tblGridChange w:id="${part.nextChange()}"><w:tblGrid>${columns(former, former.length)}</w:tblGrid></w:tblGridChange>`
    : ''
  return `<w:tbl><w:tblPr>${properties}</w:tblPr><w:tblGrid>${columns(table.columns, columnCount)}${gridChange}</w:tblGrid>${writeRows(0, table.rows.length)}</w:tbl>`
}

/** The identifiers of a row (`w14:…`) are its own: a copy has none. */
function rowAttributes(source: SourceElement | undefined, isCopy: boolean): Record<string, string> {
  const attributes = Object.entries(source?.element.attributes ?? {})
  // The prefix "w" lets both w: and w14: names through, "w:" just the first. A row without a
  // source has no attributes.
  return Object.fromEntries(attributes.filter(([name]) => name.startsWith(isCopy ? 'w:' : 'w')))
}

/** The cell of a row that goes on with the one above it from a column on. */
function continuationAt(row: XmlElement, column: number): XmlElement | undefined {
  // Walks along the columns: with a `gridBefore` of 1 and spans of 2 and 1, the cells start at
  // columns 1 and 3. A search for column 3 finds the second cell; one for column 2 finds none, as
  // it lies inside the first.
  let at = numberIn(findIn(row, 'w:trPr', 'w:gridBefore'), 0)
  for (const cell of cellsIn(row)) {
    // The cell must start exactly at the column and be merged with the one above. An ordinary cell
    // there isn't a continuation.
    if (at >= column) return at === column && isMergedAway(cell) ? cell : undefined
    at += numberIn(findIn(cell, 'w:tcPr', 'w:gridSpan'), 1)
  }
  return undefined
}

/** Cells may stand in controls. */
const cellsIn = ({ children }: XmlElement): XmlElement[] =>
  children.flatMap((child) => {
    // A cell isn't searched any further, so those of a table inside it don't count as cells of
    // this row.
    if (child.name === 'w:tc') return [child]
    return /^w:(?:sdt|sdtContent|customXml)$/.test(child.name) ? cellsIn(child) : []
  })

/**
 * `absent` holds both for a missing element and for one without a value.
 */
const numberIn = (element: XmlElement | undefined, absent: number): number =>
  Number(element?.attributes['w:val'] ?? absent)

/**
 * Looks at any depth, since some of these marks stand inside the run properties of the paragraph
 * mark.
 */
const isTracked = (properties: XmlElement): boolean =>
  ['w:ins', 'w:del', 'w:moveFrom', 'w:moveTo', 'w:rPrChange', 'w:pPrChange'].some(
    (name) => descendants(properties, name).length > 0,
  )
