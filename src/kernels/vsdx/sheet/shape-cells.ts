import { evaluateFormula, type FormulaScope, type FormulaValue, type TextSize, toNumber, Unknown } from './formula'
import type { Cell, Row, ShapeSheet, Sheet } from './sheet'
import { styleKindOf, type Styles } from './styles'

/** What formulas of a page's shapes may ask for beyond the shape itself. */
export interface CellsContext {
  readonly styles: Styles
  /** The page's own cells; those of a master's page for a master. */
  readonly page: Sheet
  readonly power: (base: number, exponent: number) => number
  /** By the shape's number. */
  readonly shapes: Map<number, ShapeCells>
  /** The last number that was given to a member which the file leaves out. */
  readonly implied: { last: number }
  /** Where the shapes are written. */
  readonly partPath: string
}

const ROW_SECTIONS: Readonly<Record<string, string>> = {
  Controls: 'Control',
  Connections: 'Connection',
  User: 'User',
  Prop: 'Property',
  Scratch: 'Scratch',
  Char: 'Character',
  Para: 'Paragraph',
  Actions: 'Actions',
}

const TEXT_SIZE = /\bTEXT(?:WIDTH|HEIGHT)\(/

/** Layouts in which a formula asked for a shape that had no new place yet. */
const asksForFormer = new WeakSet<CellsContext>()

const MOST_STEPS = 64
/** Of members of which each stands where the next one puts it. */
const LONGEST_CHAIN = 8
let steps = 0

/** A formula that counts: "Inh" and "No Formula" only say where a value comes from. */
export const formulaOf = (cell: Cell | undefined): string | undefined =>
  cell?.formula && cell.formula !== 'Inh' && cell.formula !== 'No Formula' ? cell.formula : undefined

/**
 * A shape's cells with what it inherits: from the shape of its master, then from its style sheets. Values that were
 * stored count before formulas; those that a resized shape left out are computed.
 */
export class ShapeCells {
  /** Whether omitted values have to be computed for this shape instead of taken from its master. */
  private computes: boolean | undefined
  private textSize: TextSize | undefined
  private readonly proven = new Map<string, boolean>()
  private readonly mergedRows = new Map<string, readonly Row[]>()

  constructor(
    readonly sheet: ShapeSheet,
    readonly master: ShapeCells | undefined,
    readonly parent: ShapeCells | undefined,
    readonly context: CellsContext,
  ) {}

  get id(): number {
    return this.sheet.id
  }

  /** A value as it is written; "Themed" where the theme decides. */
  text(name: string): string | undefined {
    return this.localCell(name)?.value ?? this.context.styles.cell(this.styleOf(name), name)?.value
  }

  number(name: string): number | undefined {
    return this.numberAt('', '', name) ?? numberOf(this.context.styles.cell(this.styleOf(name), name)?.value)
  }

  isOn(name: string): boolean {
    return isSet(this.text(name))
  }

  /** The nearest cell of the shape or its masters that has a value. */
  localCell(name: string): Cell | undefined {
    const own = this.sheet.cells.get(name)
    return own?.value !== undefined ? own : (this.master?.localCell(name) ?? own)
  }

  private styleOf(name: string): string | undefined {
    return this.attribute(styleKindOf(name))
  }

  /** Style numbers, names and the like, from the master where the shape has none. */
  attribute(name: string): string | undefined {
    return this.sheet.attributes[name] ?? this.master?.attribute(name)
  }

  hasSection(name: string): boolean {
    const own = this.sheet.sections.get(name)
    if (own?.isDeleted) return false
    return own !== undefined || (this.master?.hasSection(name) ?? false)
  }

  /** Names of all sections, the master's first. */
  sectionNames(): string[] {
    const names = new Set([...(this.master?.sectionNames() ?? []), ...this.sheet.sections.keys()])
    return [...names].filter((name) => this.hasSection(name))
  }

  /** A cell of a section itself, such as an outline's "NoFill". */
  sectionText(section: string, name: string): string | undefined {
    const own = this.sheet.sections.get(section)
    return own?.cells.get(name)?.value ?? (own?.isDeleted ? undefined : this.master?.sectionText(section, name))
  }

  /** The rows of a section with those that are inherited, in their order. Their cells are asked for by `rowText`. */
  rows(section: string): readonly Row[] {
    const known = this.mergedRows.get(section)
    if (known) return known
    const own = this.sheet.sections.get(section)
    const rows = new Map<string, Row>()
    if (!own?.isDeleted) {
      for (const row of this.master?.rows(section) ?? []) rows.set(row.key, row)
      for (const row of own?.rows.values() ?? []) {
        const type = row.type ?? rows.get(row.key)?.type
        if (row.isDeleted) rows.delete(row.key)
        else rows.set(row.key, type === row.type ? row : { ...row, type })
      }
    }
    const merged = [...rows.values()]
    // Outlines are numbered; a master's rows may lie between those of the shape.
    if (section.startsWith('Geometry')) merged.sort((a, b) => Number(a.key) - Number(b.key))
    this.mergedRows.set(section, merged)
    return merged
  }

  rowText(section: string, row: string, name: string): string | undefined {
    const own = this.sheet.sections.get(section)
    const ownRow = own?.rows.get(row)
    const value = ownRow?.cells.get(name)?.value
    if (value !== undefined) return value
    if (own?.isDeleted || ownRow?.isDeleted) return undefined
    const master = this.master
    if (!master || (ownRow?.type && master.rowType(section, row) !== ownRow.type)) return undefined
    return master.rowText(section, row, name)
  }

  rowUnit(section: string, row: string, name: string): string | undefined {
    const own = this.ownCell(section, row, name)
    return own?.unit ?? this.master?.rowUnit(section, row, name)
  }

  /** The formats of text that a row leaves open come from the shape's style. */
  formatText(section: 'Character' | 'Paragraph' | 'Tabs', row: string, name: string): string | undefined {
    return this.rowText(section, row, name) ?? this.context.styles.rowCell(this.styleOf(section), section, name)?.value
  }

  rowNumber(section: string, row: string, name: string): number | undefined {
    return this.numberAt(section, row, name)
  }

  rowType(section: string, row: string): string | undefined {
    return this.sheet.sections.get(section)?.rows.get(row)?.type ?? this.master?.rowType(section, row)
  }

  private ownCell(section: string, row: string, name: string): Cell | undefined {
    if (!section) return this.sheet.cells.get(name)
    return this.sheet.sections.get(section)?.rows.get(row)?.cells.get(name)
  }

  /** The formula that decides a cell, wherever it is written. */
  formulaAt(section: string, row: string, name: string): string | undefined {
    const own = this.ownCell(section, row, name)
    if (own?.formula === 'No Formula') return undefined
    return formulaOf(own) ?? (own && own.formula !== 'Inh' ? undefined : this.master?.formulaAt(section, row, name))
  }

  /** Whether a row's cell was left empty: files have 0 in it then. */
  isUnsetAt(section: string, row: string, name: string): boolean {
    const own = this.ownCell(section, row, name)
    if (own && own.formula !== 'Inh') return own.formula === 'No Formula' && own.value === '0'
    return this.master?.isUnsetAt(section, row, name) ?? false
  }

  numberAt(section: string, row: string, name: string): number | undefined {
    const own = this.ownCell(section, row, name)
    const stored = numberOf(own?.value)
    if (stored !== undefined) return stored
    const formula = formulaOf(own)
    if (formula) {
      const value = this.tryFormula(formula, false)
      if (value !== undefined) return value
    }
    const ownSection = section ? this.sheet.sections.get(section) : undefined
    const ownRow = ownSection?.rows.get(row)
    if (!this.master || ownSection?.isDeleted || ownRow?.isDeleted) return undefined
    if (ownRow?.type && this.master.rowType(section, row) !== ownRow.type) return undefined
    const inherited = this.master.numberAt(section, row, name)
    if (inherited === undefined || !this.computesOmitted()) return inherited
    const inheritedFormula = this.master.formulaAt(section, row, name)
    if (!inheritedFormula) return inherited
    const value = this.master.proves(section, row, name, inheritedFormula, inherited)
      ? this.tryFormula(inheritedFormula, true)
      : undefined
    return value ?? inherited * this.stretch(name, row !== '')
  }

  /** Whether computing the formula gives the stored value here, so that it can be trusted elsewhere. */
  proves(section: string, row: string, name: string, formula: string, stored: number): boolean {
    const key = `${section}.${row}.${name}`
    let isProven = this.proven.get(key)
    if (isProven === undefined) {
      const value = this.tryFormula(formula, this.ownCell(section, row, name) === undefined)
      // An axis is the same after half a turn.
      const difference =
        value === undefined
          ? Infinity
          : formula.startsWith('_ELLIPSE_THETA')
            ? Math.sin(value - stored)
            : value - stored
      isProven = Math.abs(difference) < 1e-5 * Math.max(1, Math.abs(stored))
      this.proven.set(key, isProven)
    }
    return isProven
  }

  /**
   * Programs that copy inherited values into a shape leave out only those that didn't change. Where nothing is copied,
   * a shape that is larger than its master needs its own.
   */
  private computesOmitted(): boolean {
    if (this.computes !== undefined) return this.computes
    this.computes = false
    const { master, sheet } = this
    if (!master) return false
    const copies = [...sheet.cells.values()].some((cell) => cell.formula === 'Inh')
    if (copies) return false
    const differs = (name: string) => {
      const value = numberOf(sheet.cells.get(name)?.value)
      return value !== undefined && Math.abs(value - (master.numberAt('', '', name) ?? value)) > 1e-9
    }
    return (this.computes = differs('Width') || differs('Height') || (this.parent?.computesOmitted() ?? false))
  }

  /** Names of a row's own and inherited cells. */
  rowCellNames(section: string, row: string): string[] {
    const own = this.sheet.sections.get(section)?.rows.get(row)
    return [...new Set([...(this.master?.rowCellNames(section, row) ?? []), ...(own?.cells.keys() ?? [])])]
  }

  /**
   * The same shape in another size, with everything computed anew that formulas derive. Formulas that don't even give
   * the present values can't be trusted: those values are stretched.
   */
  resized(width: number, height: number): ShapeCells {
    return this.computedAnew({ Width: width, Height: height }, this.parent, this.context)
  }

  /** The same with all members, as their formulas place them in the new size. */
  withMembersResized(width: number, height: number): ShapeCells {
    const context = { ...this.context, shapes: new Map(this.context.shapes) }
    const root = this.computedAnew({ Width: width, Height: height }, this.parent, context)
    this.layOutMembers(root, context)
    return root
  }

  /** `next` is this shape as it will be; its context learns what becomes of the members. */
  private layOutMembers(next: ShapeCells, context: CellsContext): void {
    this.layOutInOrder(next, context)
    // Where a member stands may follow from a later one, which has its new place only now, and that from another one.
    if (!asksForFormer.has(context)) return
    let places = next.placesOfMembers()
    for (let turn = 0; turn < LONGEST_CHAIN; turn++) {
      this.layOutInOrder(next, context)
      const now = next.placesOfMembers()
      if (now === places) return
      places = now
    }
  }

  private placesOfMembers(): string {
    const members = this.sheet.shapes.flatMap(({ id }) => this.context.shapes.get(id) ?? [])
    return members
      .map(
        (one) =>
          Object.keys(PLACES)
            .map((name) => one.number(name))
            .join() + one.placesOfMembers(),
      )
      .join(';')
  }

  private layOutInOrder(next: ShapeCells, context: CellsContext): void {
    context.shapes.set(this.id, next)
    const ratio = (side: 'Width' | 'Height') => (next.number(side) ?? 0) / (this.number(side) || 1) || 1
    const ratios = { Width: ratio('Width'), Height: ratio('Height') }
    for (const { id } of this.sheet.shapes) {
      const member = this.context.shapes.get(id)
      member?.layOutInOrder(member.inResizedGroup(ratios, next, context), context)
    }
  }

  /** The same with control points elsewhere, in the shape's own inches, and with what formulas derive from them. */
  withControls(points: ReadonlyMap<string, { readonly x: number; readonly y: number }>): ShapeCells {
    const size = { Width: this.number('Width') ?? 0, Height: this.number('Height') ?? 0 }
    const context = { ...this.context, shapes: new Map(this.context.shapes) }
    const { sheet } = this.computedAnew(size, this.parent, context)
    const section = sheet.sections.get('Control')
    const rows = new Map(section?.rows)
    for (const [key, point] of points) {
      const cells = new Map(rows.get(key)?.cells)
      for (const axis of ['x', 'y'] as const) {
        cells.set(axis.toUpperCase(), { value: String(point[axis]), formula: undefined })
      }
      rows.set(key, { key, isDeleted: false, ...rows.get(key), cells })
    }
    const sections = new Map(sheet.sections)
    sections.set('Control', { isDeleted: false, cells: new Map(), ...section, rows })
    const next = new ShapeCells({ ...sheet, sections }, this.master, this.parent, context)
    next.computes = true
    this.layOutMembers(next, context)
    return next
  }

  /** Whether the file makes the shape itself, not only a box in it, as wide or high as its text, whatever people do. */
  isSizedToText(side: 'Width' | 'Height'): boolean {
    return /^GUARD\(TEXT(?:WIDTH|HEIGHT)\(/.test(this.formulaAt('', '', side) ?? '')
  }

  /** Whether the shape stands where the width of another one puts it, whatever people do, as ornaments of titles. */
  get isPlacedByWidths(): boolean {
    return /^GUARD\(.*\bWidth\b/.test(this.formulaAt('', '', 'PinX') ?? '') && this.parent !== undefined
  }

  /** Where such members stand along this group when some of them are so wide; inches, by the members' numbers. */
  placesByWidths(widths: ReadonlyMap<number, number>): ReadonlyMap<number, number> {
    const context = { ...this.context, shapes: new Map(this.context.shapes) }
    const group = new ShapeCells(this.sheet, this.master, this.parent, context)
    context.shapes.set(this.id, group)
    const put = (id: number, name: string, value: number) => {
      const { sheet, master } = context.shapes.get(id)!
      const cells = new Map(sheet.cells).set(name, { value: String(value), formula: undefined })
      context.shapes.set(id, new ShapeCells({ ...sheet, cells }, master, group, context))
    }
    for (const { id } of this.sheet.shapes)
      put(id, 'Width', widths.get(id) ?? this.context.shapes.get(id)!.number('Width')!)
    const places = new Map<number, number>()
    const others = this.sheet.shapes.map(({ id }) => id).filter((id) => !widths.has(id))
    for (const id of [...widths.keys(), ...others]) {
      const member = this.context.shapes.get(id)!
      if (!member.isPlacedByWidths) continue
      const formula = member.formulaAt('', '', 'PinX')!
      const isInherited = formulaOf(member.sheet.cells.get('PinX')) === undefined
      const isProven = Math.abs((member.tryFormula(formula, isInherited) ?? Infinity) - member.number('PinX')!) < 1e-5
      const place = isProven ? context.shapes.get(id)!.tryFormula(formula, isInherited) : undefined
      if (place === undefined) continue
      places.set(id, place)
      put(id, 'PinX', place)
    }
    return places
  }

  /** This group with the titles in it so wide, by the members' numbers, and with the ornaments at their ends; inches. */
  withTitleWidths(widths: ReadonlyMap<number, number>): ShapeCells {
    const context = { ...this.context, shapes: new Map(this.context.shapes) }
    const group = new ShapeCells(this.sheet, this.master, this.parent, context)
    context.shapes.set(this.id, group)
    /** The formulas stay, so that the group can be laid out in another size. */
    const put = (member: ShapeCells, values: Readonly<Record<string, number>>, derived = member) => {
      const cells = new Map(derived.sheet.cells)
      for (const [name, value] of Object.entries(values)) {
        cells.set(name, { value: String(value), formula: member.sheet.cells.get(name)?.formula ?? 'Inh' })
      }
      const next = new ShapeCells({ ...derived.sheet, cells }, member.master, group, context)
      next.computes = derived.computesOmitted()
      context.shapes.set(member.id, next)
    }
    for (const [id, width] of widths) {
      const title = this.context.shapes.get(id)!
      const size = { Width: width, Height: title.number('Height') ?? 0 }
      put(title, size, title.computedAnew(size, group, context))
    }
    for (const [id, place] of this.placesByWidths(widths)) {
      if (!widths.has(id)) put(this.context.shapes.get(id)!, { PinX: place })
    }
    return group
  }

  /** The same with another text, of this size; nothing where no formula fits the text's box to that. */
  withTextSize(text: TextSize): ShapeCells | undefined {
    const cells = new Map(this.sheet.cells)
    const sections = new Map(this.sheet.sections)
    const controls = sections.get('Control')
    const rows = new Map(controls?.rows)
    if (this.hasSection('Control')) sections.set('Control', { isDeleted: false, cells: new Map(), ...controls, rows })
    const next = new ShapeCells({ ...this.sheet, cells, sections }, this.master, this.parent, this.context)
    next.computes = this.computesOmitted()
    next.textSize = text
    let isFitted = false
    /** Whether the cell could be told; each comes after those that it follows from. */
    const follow = (name: string, row = ''): boolean => {
      const section = row && 'Control'
      const formula = this.formulaAt(section, row, name) ?? ''
      const isOfText = TEXT_SIZE.test(formula)
      if (!isOfText && !/\b(?:Txt(?:Width|Height)\b|Controls\.)/.test(formula)) return true
      const own = this.ownCell(section, row, name)
      const isInherited = formulaOf(own) === undefined
      const value = next.tryFormula(formula, isInherited)
      if (value === undefined) return !isOfText
      const stored = this.numberAt(section, row, name) ?? Infinity
      if (!isOfText && !(Math.abs((this.tryFormula(formula, isInherited) ?? Infinity) - stored) < 1e-5)) return true
      isFitted ||= isOfText
      if (Math.abs(value - stored) < 1e-5) return true
      const cell = { value: String(value), formula: own?.formula ?? 'Inh' }
      if (!row) cells.set(name, cell)
      else {
        const known = rows.get(row)
        rows.set(row, { key: row, isDeleted: false, ...known, cells: new Map(known?.cells).set(name, cell) })
      }
      return true
    }
    if (!follow('TxtWidth') || !follow('TxtHeight') || !isFitted) return undefined
    for (const { key } of this.rows('Control')) for (const name of ['X', 'Y', 'XDyn', 'YDyn']) follow(name, key)
    for (const name of ['TxtLocPinX', 'TxtLocPinY', 'TxtPinX', 'TxtPinY']) follow(name)
    return next
  }

  /** Members that no formula places are stretched with their group. */
  inResizedGroup(
    ratios: Readonly<Record<'Width' | 'Height', number>>,
    parent: ShapeCells,
    context: CellsContext,
  ): ShapeCells {
    const { sheet, master } = this
    const cells = new Map(sheet.cells)
    for (const [name, cell] of sheet.cells) {
      const stored = numberOf(cell.value)
      const formula = formulaOf(cell)
      const inherited = cell.formula === 'Inh' ? master?.formulaAt('', '', name) : undefined
      if (stored === undefined || !(formula || inherited)) continue
      const isProven = formula
        ? this.proves('', '', name, formula, stored)
        : master!.proves('', '', name, inherited!, master!.numberAt('', '', name) ?? Infinity)
      if (isProven) cells.set(name, { value: undefined, formula: cell.formula })
    }
    for (const [name, side] of Object.entries(PLACES)) {
      const value = this.numberAt('', '', name)
      if (value === undefined || this.formulaAt('', '', name)) continue
      cells.set(name, { value: String(value * ratios[side]), formula: undefined })
    }
    const placed = new ShapeCells({ ...sheet, cells }, master, parent, context)
    placed.computes = true
    context.shapes.set(this.id, placed)
    const [width, height] = [placed.number('Width') ?? 0, placed.number('Height') ?? 0]
    return this.computedAnew({ Width: width, Height: height }, parent, context, placed)
  }

  /** `placed` says where it stands then, if not where it did. */
  private computedAnew(
    size: Readonly<Record<string, number>>,
    parent: ShapeCells | undefined,
    context: CellsContext,
    placed?: ShapeCells,
  ): ShapeCells {
    const { sheet } = this
    const derived = (cell: Cell, section: string, row: string, name: string): Cell => {
      const stored = numberOf(cell.value)
      if (stored === undefined || /^(?:Pin|Begin|End|Angle|Flip)/.test(name)) return cell
      const formula = formulaOf(cell)
      if (!formula && cell.formula !== 'Inh') return cell
      const inherited = formula ? undefined : this.master?.formulaAt(section, row, name)
      const isKnown = formula
        ? this.proves(section, row, name, formula, stored)
        : !inherited || this.master!.proves(section, row, name, inherited, this.master!.numberAt(section, row, name)!)
      if (isKnown) return { value: undefined, formula: cell.formula }
      // Texts keep their own size.
      if (TEXT_SIZE.test(formula ?? inherited!)) return cell
      const axis = axisOf(name, row !== '')
      const before = axis && this.numberAt('', '', axis)
      return before ? { value: String((stored * size[axis]!) / before), formula: cell.formula } : cell
    }
    const sections = new Map(
      Array.from(sheet.sections, ([section, content]) => {
        const rows = new Map(
          Array.from(content.rows, ([key, row]) => {
            const cells = new Map(Array.from(row.cells, ([name, cell]) => [name, derived(cell, section, key, name)]))
            return [key, { ...row, cells }]
          }),
        )
        return [section, { ...content, rows }]
      }),
    )
    const cells = new Map(Array.from(sheet.cells, ([name, cell]) => [name, derived(cell, '', '', name)] as const))
    const known = { ...size, ...(placed && { PinX: placed.number('PinX') ?? 0, PinY: placed.number('PinY') ?? 0 }) }
    for (const [name, value] of Object.entries(known)) cells.set(name, { value: String(value), formula: undefined })
    for (const name of LINE_ENDS) {
      const value = placed?.numberAt('', '', name)
      if (value !== undefined) cells.set(name, { value: String(value), formula: undefined })
    }
    const next = new ShapeCells({ ...sheet, cells, sections }, this.master, parent, context)
    next.computes = true
    return next
  }

  /** How much larger than its master the shape is, along the axis that a cell measures. */
  private stretch(name: string, isRow: boolean): number {
    const side = axisOf(name, isRow)
    // A side of unknown length has that of the master.
    if (!side || (!isRow && name === side)) return 1
    const before = this.master?.numberAt('', '', side)
    const now = this.numberAt('', '', side)
    return before && now !== undefined ? now / before : 1
  }

  /** Inherited formulas name shapes by the numbers that they have in the master. */
  tryFormula(formula: string, isInherited: boolean): number | undefined {
    if (steps > MOST_STEPS) return undefined
    steps++
    try {
      return toNumber(evaluateFormula(formula, this.scope(isInherited)))
    } catch (error) {
      if (error instanceof Unknown) return undefined
      throw error
    } finally {
      steps--
    }
  }

  private scope(isInherited: boolean): FormulaScope {
    return {
      power: this.context.power,
      text: this.textSize,
      reference: (name) => {
        const [sheet, cell] = name.includes('!') ? name.split('!') : ['', name]
        if (!sheet) return this.referenced(cell!)
        if (sheet === 'ThePage') return this.pageCell(cell!)
        const shape = this.named(sheet, isInherited)
        if (shape.context !== this.context) asksForFormer.add(this.context)
        return shape.referenced(cell!)
      },
    }
  }

  /** The shape that a formula of this one calls "Sheet.5". */
  named(sheet: string, isInherited: boolean): ShapeCells {
    const id = Number(/^Sheet\.(\d+)$/.exec(sheet)?.[1])
    const shape = isInherited ? this.root.memberOf(id) : this.context.shapes.get(id)
    if (!shape) throw new Unknown(sheet)
    return shape
  }

  private get root(): ShapeCells {
    return this.parent && this.parent.master ? this.parent.root : this
  }

  /** The shape of this instance that stands for the master's shape of that number. */
  memberOf(masterShape: number): ShapeCells | undefined {
    if (this.master?.id === masterShape) return this
    for (const { id } of this.sheet.shapes) {
      const found = this.context.shapes.get(id)?.memberOf(masterShape)
      if (found) return found
    }
    return undefined
  }

  private pageCell(name: string): FormulaValue {
    const [section, row, cell] = name.split('.')
    const value =
      section === 'User'
        ? this.context.page.sections
            .get('User')
            ?.rows.get(row!)
            ?.cells.get(cell ?? 'Value')?.value
        : this.context.page.cells.get(name)?.value
    return valueOf(value, name)
  }

  private referenced(name: string): FormulaValue {
    const plain = name.replace(/\[\d+\]$/, '')
    const [first = '', second = '', third] = plain.split('.')
    if (!second) {
      const number = this.number(first)
      return number ?? valueOf(this.text(first), name)
    }
    const geometry = /^Geometry(\d+)$/.exec(first)
    if (geometry) {
      const [, cell, row] = /^([A-EXY])(\d+)$/.exec(second) ?? []
      const value = cell && this.numberAt(`Geometry${Number(geometry[1]) - 1}`, row!, cell)
      if (typeof value === 'number') return value
      throw new Unknown(name)
    }
    const section = ROW_SECTIONS[first]
    if (!section) throw new Unknown(name)
    if (section === 'Character' || section === 'Paragraph') {
      return valueOf(this.formatText(section, this.rows(section)[0]?.key ?? '0', second), name)
    }
    const rows = this.rows(section)
    const numbered = /^([A-Za-z]+?)(\d+)$/.exec(second)
    const named = rows.find((row) => row.key === second)
    const [row, cell] = named
      ? [named, third ?? (section === 'User' || section === 'Property' ? 'Value' : 'X')]
      : numbered
        ? [rows[Number(numbered[2]) - 1], numbered[1]!]
        : [rows[0], second]
    if (!row) throw new Unknown(name)
    return this.numberAt(section, row.key, cell) ?? valueOf(this.rowText(section, row.key, cell), name)
  }
}

function valueOf(value: string | undefined, name: string): FormulaValue {
  if (value === undefined || value === 'Themed') throw new Unknown(name)
  return numberOf(value) ?? value
}

/** Along which side of its group a member's place and size are measured. */
const PLACES = {
  PinX: 'Width',
  PinY: 'Height',
  Width: 'Width',
  Height: 'Height',
  BeginX: 'Width',
  BeginY: 'Height',
  EndX: 'Width',
  EndY: 'Height',
} as const

const LINE_ENDS = ['BeginX', 'BeginY', 'EndX', 'EndY'] as const

/** Which side of the shape a cell is measured along. */
function axisOf(name: string, isRow: boolean): 'Width' | 'Height' | undefined {
  if (isRow ? /^[XAC]$/.test(name) : /(?:X|Width)$/.test(name)) return 'Width'
  return (isRow ? /^[YBD]$/.test(name) : /(?:Y|Height)$/.test(name)) ? 'Height' : undefined
}

/** No drawing is larger; what is makes no sense. */
const LARGEST = 1e9

export function numberOf(text: string | undefined): number | undefined {
  if (!text) return undefined
  const number = Number(text)
  return Math.abs(number) < LARGEST ? number : undefined
}

export const isSet = (text: string | undefined): boolean =>
  text !== undefined && text !== '0' && text !== '' && !/^false$/i.test(text)
