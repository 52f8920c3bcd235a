/*
 * Turns a table's markup into a model with column widths, rows and cells whose look is already
 * worked out. The flags in the table properties and the place of a cell in the grid select regions
 * of the table style, and the list of regions is used with the strongest first. Fills and borders
 * take the cell's own markup before the first region that offers something, while text styles are
 * layered from the weakest region to the strongest. The reader holds the scope, style and flags of
 * one table, so cells of another table need a reader of their own.
 */
import type {
  PptxCellBorder,
  PptxCellEdge,
  PptxRunStyle,
  PptxTable,
  PptxTableCell,
  PptxTableFlags,
} from '@/presentation/model'
import { cssOfChannels } from '@/graphics/colour'
import { fillElementOf, type ReadFill, readFill } from '../drawing/fill'
import { type ReadLine, readLine } from '../drawing/line'
import { cascadeOver, type TextCascade, withRunStyle } from '../text/cascade'
import { readParagraphs } from '../text/paragraphs'
import { themeTypeface } from '../text/run-style'
import { channelsOf, readColor } from '../theme/color'
import { childOf, childrenNamed, defined, findIn, isOn, numberOf, pixelsOf, type XmlElement } from '../xml/element'
import { readThemeFill } from './look'
import { cached, type Scope } from './scope'
import { plainCascade } from './shape'
import { type CellPlace, regionBorder, regionsOf, tableStyleOf } from './table-style'

const MOST_CELLS = 100_000

export const TABLE_FLAGS: Readonly<Record<keyof PptxTableFlags, string>> = {
  firstRow: 'firstRow',
  lastRow: 'lastRow',
  firstColumn: 'firstCol',
  lastColumn: 'lastCol',
  bandedRows: 'bandRow',
  bandedColumns: 'bandCol',
  rightToLeft: 'rtl',
}

export function readTableFlags(properties: XmlElement | undefined): PptxTableFlags {
  const flags: Record<string, boolean> = {}
  for (const [field, attribute] of Object.entries(TABLE_FLAGS)) {
    // A flag that is off or absent gets no field at all, so spreading the result into the table
    // adds only flags that are on.
    if (isOn(properties?.attributes[attribute])) flags[field] = true
  }
  return flags
}

export function readTable(element: XmlElement, scope: Scope): PptxTable {
  const properties = childOf(element, 'a:tblPr')
  const tableStyleId = childOf(properties, 'a:tableStyleId')?.text.trim() || undefined
  const flags = readTableFlags(properties)
  const colWidths = childrenNamed(childOf(element, 'a:tblGrid'), 'a:gridCol').map(
    ({ attributes: { w } }) => pixelsOf(w) ?? 0,
  )
  const rows = childrenNamed(element, 'a:tr')
  // Rows are cut so that the product stays within the limit: 50,000 rows of 4 columns make 200,000
  // cells, so 25,000 rows are kept. A table without columns has the product 0 and never reaches
  // the division.
  const isTooLarge = rows.length * colWidths.length > MOST_CELLS
  const style = tableStyleOf(scope.deck.tableStyles, tableStyleId)
  const reader = new CellReader(scope, style, flags)
  // Counts the rows before any cut, so the last row kept from a too large table doesn't pass for
  // the table's last row.
  const place = { rows: rows.length, columns: colWidths.length }
  return {
    ...flags,
    ...(tableStyleId && { tableStyleId }),
    colWidths,
    rows: (isTooLarge ? rows.slice(0, Math.floor(MOST_CELLS / colWidths.length)) : rows).map((row, rowIndex) => {
      // Cells are taken by column index: a short row is filled up with cells read from undefined,
      // and cells beyond the grid are dropped.
      const cells = childrenNamed(row, 'a:tc')
      return {
        height: pixelsOf(row.attributes.h) ?? 0,
        cells: colWidths.map((_, column) => reader.read(cells[column], { ...place, row: rowIndex, column })),
      }
    }),
  }
}

const EDGES: readonly [PptxCellEdge, string][] = [
  ['left', 'a:lnL'],
  ['right', 'a:lnR'],
  ['top', 'a:lnT'],
  ['bottom', 'a:lnB'],
  ['diagonalDown', 'a:lnTlToBr'],
  ['diagonalUp', 'a:lnBlToTr'],
]

/** Reads cells with the look that the table's style gives them. */
export class CellReader {
  constructor(
    private readonly scope: Scope,
    private readonly style: XmlElement | undefined,
    private readonly flags: PptxTableFlags,
  ) {}

  read(cell: XmlElement | undefined, place: CellPlace): PptxTableCell {
    const { scope } = this
    const properties = childOf(cell, 'a:tcPr')
    const regions = regionsOf(this.style, this.flags, place)
    const body = childOf(cell, 'a:txBody')
    const { rowSpan, gridSpan, hMerge, vMerge } = cell?.attributes ?? {}
    const { marL, marR, marT, marB, anchor, anchorCtr, vert, horzOverflow } = properties?.attributes ?? {}
    const own = fillElementOf(properties)
    // The cell's own fill element wins even when it says that there is no fill; the regions are
    // asked only when there is no such element.
    const fill = this.seenFill(own ? readFill(own, scope) : this.regionFill(regions))
    const { borders, refs } = this.bordersOf(properties, regions, place)
    if (fill?.ref) refs.fill = fill.ref
    const span = (text: string | undefined) => {
      const count = numberOf(text)
      // A span of 1, 0 or nothing means no span and is left out, while 3 stays 3.
      return count && count > 1 ? count : undefined
    }
    return defined({
      text: readParagraphs(body, this.cascade(cell, place), scope),
      rowSpan: span(rowSpan),
      colSpan: span(gridSpan),
      hMerge: isOn(hMerge) || undefined,
      vMerge: isOn(vMerge) || undefined,
      merged: isOn(hMerge) || isOn(vMerge) || undefined,
      padding: {
        left: pixelsOf(marL) ?? 9.6,
        top: pixelsOf(marT) ?? 4.8,
        right: pixelsOf(marR) ?? 9.6,
        bottom: pixelsOf(marB) ?? 4.8,
      },
      fill: fill?.type === 'none' ? undefined : fill?.color,
      fillGradient: fill?.gradient,
      verticalAlign: anchor === 'ctr' || anchor === 'b' ? (anchor as 'ctr' | 'b') : undefined,
      anchorCenter: isOn(anchorCtr) || undefined,
      textDirection: vert && vert !== 'horz' ? vert : undefined,
      horizontalOverflow: horzOverflow && horzOverflow !== 'clip' ? horzOverflow : undefined,
      borders: Object.keys(borders).length > 0 ? borders : undefined,
      themeRefs: Object.keys(refs).length > 0 ? refs : undefined,
    })
  }

  /** What is painted in a cell, with the ground that its style may give to the whole table below it. */
  private seenFill(fill: ReadFill | undefined): ReadFill | undefined {
    const { palette } = this.scope.inheritance
    const background = childOf(this.style, 'a:tblBg')
    const ground =
      readColor(childOf(background, 'a:fillRef'), palette) ??
      readColor(findIn(background, 'a:fill', 'a:solidFill'), palette)
    if (!ground) return fill
    // Gradients and other fills that are neither none nor solid cover the ground unmixed.
    if (fill && !/^(?:none|solid)$/.test(fill.type)) return fill
    const [upper, lower] = [fill?.color ? channelsOf(fill.color) : undefined, channelsOf(ground.css)]
    // No colour, or a fully transparent one, lets the ground show, along with its theme reference.
    if (!upper?.alpha) return { type: 'solid', color: ground.css, ...(ground.ref && { ref: ground.ref }) }
    if (upper.alpha === 1) return fill
    // Weighs the channels by the upper alpha: 200 at alpha 0.25 over 100 gives 200 × 0.25 + 100 ×
    // 0.75 = 125. The mixture is no theme colour any more, so it carries no reference.
    const mix = (index: 0 | 1 | 2) => upper.rgb[index] * upper.alpha + lower.rgb[index] * (1 - upper.alpha)
    return { type: 'solid', color: cssOfChannels({ rgb: [mix(0), mix(1), mix(2)], alpha: 1 }) }
  }

  /**
   * The first region with a fill element or a theme index ends the search; an index of 0 or none
   * passes the question on to the next region.
   */
  private regionFill(regions: readonly XmlElement[]) {
    for (const region of regions) {
      const style = childOf(region, 'a:tcStyle')
      const fill = fillElementOf(childOf(style, 'a:fill'))
      if (fill) return readFill(fill, this.scope)
      const reference = childOf(style, 'a:fillRef')
      const index = numberOf(reference?.attributes.idx)
      if (index) return readThemeFill(index, readColor(reference, this.scope.inheritance.palette), this.scope)
    }
    return undefined
  }

  private bordersOf(properties: XmlElement | undefined, regions: readonly XmlElement[], place: CellPlace) {
    const borders: Partial<Record<PptxCellEdge, PptxCellBorder>> = {}
    const refs: Record<string, string> = {}
    for (const [edge, name] of EDGES) {
      const own = childOf(properties, name)
      // A cell's own line counts only when it has a fill element; otherwise the regions decide.
      // Diagonals come from the cell alone, which is why the cast to a side is enough for the
      // regions.
      const found =
        own && fillElementOf(own)
          ? readLine([own], this.scope)
          : edge.startsWith('diagonal')
            ? undefined
            : this.regionLine(regions, edge as 'left', place)
      if (!found) continue
      const { color, width, dash } = found.line
      borders[edge] = defined({ color, width, dash })
      if (found.ref) refs[`borders.${edge}.color`] = found.ref
    }
    return { borders, refs }
  }

  private regionLine(regions: readonly XmlElement[], edge: 'left', place: CellPlace): ReadLine | undefined {
    for (const region of regions) {
      const border = regionBorder(region, edge, place)
      const line = childOf(border, 'a:ln')
      if (line && fillElementOf(line)) return readLine([line], this.scope)
      const reference = childOf(border, 'a:lnRef')
      const index = numberOf(reference?.attributes.idx)
      if (!index) continue
      const color = readColor(reference, this.scope.inheritance.palette)
      // The index counts from 1, so an idx of 2 takes lines[1]; the colour of the reference is
      // handed along with the theme's line.
      return readLine([this.scope.inheritance.theme.lines[index - 1]], this.scope, color)
    }
    return undefined
  }

  /** What the paragraphs of a cell inherit. */
  cascade(cell: XmlElement | undefined, place: CellPlace): TextCascade {
    const list = childOf(childOf(cell, 'a:txBody'), 'a:lstStyle')
    return cascadeOver(this.cascadeOf(regionsOf(this.style, this.flags, place)), list, this.scope)
  }

  /** What the table's style makes of a run's style. */
  runStyle(place: CellPlace, run: PptxRunStyle): PptxRunStyle {
    let next = run
    // Regions come strongest first, so they are applied in reverse and the strongest writes last.
    for (const region of regionsOf(this.style, this.flags, place).toReversed()) {
      const style = childOf(region, 'a:tcTxStyle')
      if (style) next = this.textStyle(style, next)
    }
    return next
  }

  private cascadeOf(regions: readonly XmlElement[]): TextCascade {
    const { scope } = this
    const styles = regions.map((region) => childOf(region, 'a:tcTxStyle')).filter((one) => one !== undefined)
    const plain = plainCascade(scope)
    if (styles.length === 0) return plain
    // Cells in the same regions of the same style share one cascade. The key has to name both, or
    // cells with different text styles would get each other's result.
    const key = `cells ${this.style?.attributes.styleId} ${regions.map(({ name }) => name).join(' ')}`
    return cached(scope.inheritance, key, () =>
      withRunStyle(plain, (run): PptxRunStyle => {
        let next = run
        for (const style of styles.toReversed()) next = this.textStyle(style, next)
        return next
      }),
    )
  }

  private textStyle(style: XmlElement, run: PptxRunStyle): PptxRunStyle {
    const { b, i } = style.attributes
    const color = readColor(style, this.scope.inheritance.palette)
    const face = { major: '+mj-lt', minor: '+mn-lt' }[childOf(style, 'a:fontRef')?.attributes.idx ?? '']
    const typeface = face && themeTypeface(face, this.scope.inheritance)
    const latin = findIn(style, 'a:font', 'a:latin')?.attributes.typeface
    const refs = { ...run.themeRefs, ...(color?.ref && { color: color.ref }), ...(typeface && { fontFamily: face }) }
    // Later spreads win: a named latin typeface replaces the one from the font reference. Bold and
    // italic that are missing or def leave the inherited value, on sets it, and other values
    // switch it off.
    return {
      ...run,
      ...(b && b !== 'def' && { bold: b === 'on' }),
      ...(i && i !== 'def' && { italic: i === 'on' }),
      ...(color && { color: color.css }),
      ...(typeface && { fontFamily: typeface }),
      ...(latin && { fontFamily: latin }),
      ...(Object.keys(refs).length > 0 && { themeRefs: refs as Record<string, string> }),
    }
  }
}
