import type { Cell, Row, Sheet } from './sheet'

/** Style sheets set the line, the fill and the text of a shape apart from one another. */
export type StyleKind = 'LineStyle' | 'FillStyle' | 'TextStyle'

const FILL = /^(?:Fill|Shdw|ShapeShdw|QuickStyleFill|QuickStyleShadow|QuickStyleEffects|UseGroupGradient|Rotate)/
const TEXT =
  /^(?:(?:Left|Right|Top|Bottom)Margin|VerticalAlign|TextBkgnd|DefaultTabStop|TextDirection|QuickStyleFont|Character|Paragraph|Tabs)/

export const styleKindOf = (name: string): StyleKind =>
  FILL.test(name) ? 'FillStyle' : TEXT.test(name) ? 'TextStyle' : 'LineStyle'

/** The drawing's style sheets. Each may rest on another one. */
export class Styles {
  private readonly found = new Map<string, Cell | undefined>()

  constructor(private readonly sheets: ReadonlyMap<string, Sheet>) {}

  has(style: string): boolean {
    return this.sheets.has(style)
  }

  cell(style: string | undefined, name: string): Cell | undefined {
    if (style === undefined) return undefined
    const key = `${style}\0${name}`
    if (!this.found.has(key))
      this.found.set(
        key,
        this.search(style, styleKindOf(name), (sheet) => sheet.cells.get(name)),
      )
    return this.found.get(key)
  }

  /** A cell of the row that begins a section of text formats. */
  rowCell(style: string | undefined, section: string, name: string): Cell | undefined {
    if (style === undefined) return undefined
    const key = `${style}\0${section}\0${name}`
    if (!this.found.has(key)) {
      const firstRow = (sheet: Sheet): Row | undefined => sheet.sections.get(section)?.rows.values().next().value
      this.found.set(
        key,
        this.search(style, styleKindOf(section), (sheet) => firstRow(sheet)?.cells.get(name)),
      )
    }
    return this.found.get(key)
  }

  /** Cells marked as inherited only repeat what the style below says. */
  private search(style: string, kind: StyleKind, find: (sheet: Sheet) => Cell | undefined): Cell | undefined {
    const seen = new Set<string>()
    let last: Cell | undefined
    for (
      let id: string | undefined = style;
      id !== undefined && !seen.has(id);
      id = this.sheets.get(id)?.attributes[kind]
    ) {
      seen.add(id)
      const sheet = this.sheets.get(id)
      if (!sheet) break
      const cell = find(sheet)
      if (cell?.value !== undefined) return cell
      last ??= cell
    }
    return last
  }
}
