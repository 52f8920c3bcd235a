/*
 * Turns a sheet's records of data validations and conditional formats into the rules of the
 * spreadsheet model. Records come in one at a time; a header record sets the areas that the
 * condition records after it apply to, so the order of the file must be kept, while a validation
 * carries its own areas. Formulas pass through one helper that answers undefined and adds a
 * warning when the tokens can't be read. Older and newer condition records meet in the same
 * methods for looks and plain rules, and finish hands over both lists at the end.
 */
import {
  type CellBorders,
  type CellStyle,
  COMPARISON_OPERATORS,
  type ConditionalFormat,
  type DataValidation,
  ICON_SETS,
  type ScalePoint,
  type WorksheetState,
} from '@/spreadsheet/session/model'
import { formulaText } from './formula'
import { type BiffRecord, R, RecordReader } from './record'
import { type Area, rangeOf, readArea, type XlsGlobals } from './sheet'
import { PATTERNS, hexColor } from './styles'

/**
 * The low four bits of a validation's flags index this list, so its order is that of the file and
 * must stay.
 */
const KINDS: readonly DataValidation['type'][] = [
  'any',
  'whole',
  'decimal',
  'list',
  'date',
  'time',
  'textLength',
  'custom',
]
/**
 * Indexed by the type byte of a scale point, so the places matter. Numbers past the end fall back
 * to 'num' in point.
 */
const POINTS = ['', 'num', 'min', 'max', 'percent', 'percentile', '', 'formula']

const RARE_RULES = 'Conditional formats of rare kinds were left out'

/** Reads what a sheet allows in cells and how it marks them. */
export class XlsRules {
  private readonly validations: DataValidation[] = []
  private readonly conditions: ConditionalFormat[] = []
  /** Where the rules that follow apply. */
  private areas: readonly Area[] = []

  constructor(
    private readonly globals: XlsGlobals,
    private readonly sheet: string,
  ) {}

  /**
   * Answers whether the record belongs here. The record that merely announces validations is
   * claimed too, though nothing is read from it. The newer header has 12 more bytes in front and
   * then the older layout, so one function reads both.
   */
  read({ type, data, joints }: BiffRecord): boolean {
    const reader = new RecordReader(data, joints)
    if (type === R.validation) this.validation(reader)
    else if (type === R.conditions) this.areas = readConditions(reader)
    else if (type === R.conditionsNewer) this.areas = readConditions(reader.skip(12))
    else if (type === R.condition) this.condition(reader)
    else if (type === R.conditionNewer) this.newerCondition(reader)
    else return type === R.validations
    return true
  }

  /**
   * Hands over the lists themselves, not copies, so it belongs after the last record.
   */
  finish(): Pick<WorksheetState, 'dataValidations' | 'conditionalFormatting'> {
    return { dataValidations: this.validations, conditionalFormatting: this.conditions }
  }

  /**
   * Relative references are worked out from the top left cell of the first area: for B3:B9 that is
   * row 2, column 1. Undefined means either no tokens, which is silent, or tokens that failed,
   * which adds a warning; callers tell the two apart by the length of the tokens. Conditions use
   * the current areas, while validations pass their own.
   */
  private formula(tokens: Uint8Array, areas: readonly Area[] = this.areas): string | undefined {
    if (!tokens.length) return undefined
    const [first] = areas
    try {
      const place = { row: first?.top ?? 0, column: first?.left ?? 0 }
      return formulaText(tokens, new Uint8Array(0), place, this.globals.links)
    } catch {
      this.globals.warnings.add('Rules with formulas that can’t be read were left out')
      return undefined
    }
  }

  /**
   * Flags, four texts, two formulas and the areas follow each other without offsets, so each must
   * be read in turn, even if the rule is dropped in the end.
   */
  private validation(reader: RecordReader): void {
    const flags = reader.u32()
    const { coding } = this.globals.links
    // A text made of nothing but zero characters becomes empty here, and its member is then left
    // out of the rule.
    const text = () => reader.text(coding).replaceAll('\0', '')
    const [promptTitle, errorTitle, prompt, error] = [text(), text(), text(), text()]
    // The formulas stand before the areas they are relative to. Their bytes are therefore kept and
    // turned into text once the areas are known.
    const tokens = [0, 1].map(() => {
      const length = reader.u16()
      return reader.skip(2).bytes(length)
    })
    const areas = readAreas(reader)
    const [formula1, formula2] = tokens.map((one) => this.formula(one, areas))
    const type = KINDS[flags & 15] ?? 'any'
    // A first formula that is there but can't be read drops the rule. One that is absent doesn't,
    // as kind 'any' needs none, and an unreadable second formula just leaves formula2 out.
    if (!areas.length || (tokens[0]!.length && formula1 === undefined)) return
    // For flags 0x00100011 the low bits give 1, 'whole'; bits 4 to 6 give 1, 'warning'; bits 20 to
    // 23 give operator number 1. The bit for the drop-down is reversed: set means hidden, so here
    // showDropDown is true.
    this.validations.push({
      id: `validation-${this.sheet.slice(6)}-${this.validations.length + 1}`,
      ranges: areas.map(rangeOf),
      type,
      ...(type === 'any' || type === 'list' || type === 'custom'
        ? {}
        : { operator: COMPARISON_OPERATORS[(flags >> 20) & 15] }),
      // Items of a list that stands in the rule are separated by zeros.
      ...(formula1 === undefined ? {} : { formula1: flags & 0x80 ? formula1.replaceAll('\0', ',') : formula1 }),
      ...(formula2 === undefined ? {} : { formula2 }),
      allowBlank: (flags & 0x100) !== 0,
      showDropDown: (flags & 0x200) === 0,
      showInputMessage: (flags & 0x40000) !== 0,
      showErrorMessage: (flags & 0x80000) !== 0,
      errorStyle: (['stop', 'warning', 'information'] as const)[(flags >> 4) & 7] ?? 'stop',
      ...(promptTitle ? { promptTitle } : {}),
      ...(prompt ? { prompt } : {}),
      ...(errorTitle ? { errorTitle } : {}),
      ...(error ? { error } : {}),
    } as DataValidation)
  }

  /**
   * Without areas the rule is dropped silently. A priority from the file wins, even 0; otherwise
   * the position counts, so a third rule gets priority 3.
   */
  private add(rule: Omit<ConditionalFormat, 'id' | 'ranges' | 'priority'> & { readonly priority?: number }): void {
    if (!this.areas.length) return
    this.conditions.push({
      ...rule,
      id: `cf-${this.sheet.slice(6)}-${this.conditions.length + 1}`,
      ranges: this.areas.map(rangeOf),
      priority: rule.priority ?? this.conditions.length + 1,
    })
  }

  private condition(reader: RecordReader): void {
    // Colour scales and other newer kinds leave an empty record here.
    if (!reader.left) return
    const kind = reader.u8()
    const operator = reader.u8()
    const [first, second] = [reader.u16(), reader.u16()]
    // The length of the look isn't stored: it is what remains between the six bytes read so far
    // and the two formulas at the end. With 40 bytes and formulas of 5 and 3, the end is 32 and
    // the look takes 26. Lengths that exceed the record give an empty look instead of a negative
    // count.
    const end = reader.data.length - first - second
    const style = this.look(new RecordReader(reader.bytes(Math.max(0, end - reader.at))))
    // Other programs give kinds a number of their own that these files can't hold.
    if (kind === 1 || kind === 2) this.plain(kind, operator, reader.bytes(first), reader.bytes(second), style)
    else this.globals.warnings.add(RARE_RULES)
  }

  /**
   * Serves old and new records alike. A rule needs its first formula, so it is dropped when that
   * is empty or unreadable.
   */
  private plain(
    kind: number,
    operator: number,
    first: Uint8Array,
    second: Uint8Array,
    style: CellStyle,
    more: Partial<ConditionalFormat> = {},
  ): void {
    const [one, other] = [this.formula(first), this.formula(second)]
    if (one === undefined) return
    // Operators count from 1 in these records, unlike those of validations: 1 picks the first
    // entry, and 0 finds none and becomes 'equal'.
    if (kind === 1) {
      this.add({
        type: 'cellIs',
        operator: COMPARISON_OPERATORS[operator - 1] ?? 'equal',
        formula1: one,
        ...(other === undefined ? {} : { formula2: other }),
        style,
        ...more,
      })
    } else this.add({ type: 'expression', formula: one, style, ...more })
  }

  /** Rules of newer programs: scales, bars, icons and ranks. */
  private newerCondition(reader: RecordReader): void {
    reader.skip(12)
    const kind = reader.u8()
    const operator = reader.u8()
    const [firstLength, secondLength] = [reader.u16(), reader.u16()]
    const lookLength = reader.u32()
    const style = lookLength ? this.look(new RecordReader(reader.bytes(lookLength))) : {}
    // Without a look, two bytes stand in its place; they must be passed over or the formulas would
    // start too early.
    if (!lookLength) reader.skip(2)
    const [first, second] = [reader.bytes(firstLength), reader.bytes(secondLength)]
    // The inner call reads a length, the outer one passes over that many bytes.
    reader.skip(reader.u16())
    const stopIfTrue = (reader.u8() & 2) !== 0
    const priority = reader.u16()
    const template = reader.u16()
    // The parameters get a reader of their own, so the main one already stands at the part that
    // scale, bar and icons go on reading.
    const parameters = new RecordReader(reader.bytes(reader.u8()))
    const more = { priority, ...(stopIfTrue ? { stopIfTrue } : {}) }
    if (kind === 1 || kind === 2) this.plain(kind, operator, first, second, style, more)
    else if (kind === 3) this.scale(reader, more)
    else if (kind === 4) this.bar(reader, more)
    else if (kind === 6) this.icons(reader, more)
    else if (kind === 5 && template === 5) {
      const flags = parameters.u8()
      const rank = parameters.u16()
      // Bit 0 means top and bit 1 percent: rank 10 with flags 3 is the top 10 percent, with flags
      // 0 the bottom 10 items.
      this.add({
        type: 'top10',
        rank,
        ...(flags & 2 ? { percent: true } : {}),
        ...(flags & 1 ? {} : { bottom: true }),
        style,
        ...more,
      })
    } else this.globals.warnings.add(RARE_RULES)
  }

  private point(reader: RecordReader): ScalePoint {
    const type = POINTS[reader.u8()] || 'num'
    const length = reader.u16()
    // A formula takes the place of the number, and one that can't be read counts as 0.
    if (length) return { type, value: this.formula(reader.bytes(length)) ?? 0 }
    // A lowest or highest point has no number in the record; reading one would shift everything
    // after it.
    return type === 'min' || type === 'max' ? { type } : { type, value: reader.f64() }
  }

  /**
   * Takes 16 bytes whatever the kind. Kind 2 holds the colour itself, lowest byte first, so
   * 0x0000FF passes 255, 0, 0. Kind 1 is looked up among the styles, and whatever gives no colour
   * ends in the fixed one.
   */
  private color(reader: RecordReader): string {
    const kind = reader.u32()
    const value = reader.u32()
    reader.skip(8)
    if (kind === 2) return hexColor(value & 255, (value >> 8) & 255, (value >> 16) & 255)
    return (kind === 1 ? this.globals.styles.color(value) : undefined) ?? '#638EC6'
  }

  private scale(reader: RecordReader, more: Partial<ConditionalFormat>): void {
    reader.skip(3)
    const count = reader.u8()
    const colors = reader.u8()
    reader.skip(1)
    // All points come first and all colours after them, each list with its own count; they are
    // paired by index.
    const points = Array.from({ length: count }, () => {
      const point = this.point(reader)
      reader.skip(8)
      return point
    })
    const stops = Array.from({ length: colors }, (_, index) => {
      reader.skip(8)
      return { ...points[index]!, color: this.color(reader) }
    })
    this.add({ type: 'colorScale', stops, ...more })
  }

  private bar(reader: RecordReader, more: Partial<ConditionalFormat>): void {
    reader.skip(3)
    const flags = reader.u8()
    reader.skip(2)
    const color = this.color(reader)
    const [min, max] = [this.point(reader), this.point(reader)]
    this.add({ type: 'dataBar', color, min, max, showValue: (flags & 2) === 0, ...more })
  }

  private icons(reader: RecordReader, more: Partial<ConditionalFormat>): void {
    reader.skip(3)
    const count = reader.u8()
    const set = reader.u8()
    const flags = reader.u8()
    const thresholds = Array.from({ length: count }, () => {
      const point = this.point(reader)
      const gte = reader.u8() === 1
      reader.skip(4)
      return { ...point, gte }
    })
    const name = ICON_SETS[set]
    // A set number without a name drops the rule. Stopping here disturbs no other record, as each
    // has its own reader.
    if (!name) return
    this.add({
      type: 'iconSet',
      name,
      thresholds,
      showValue: (flags & 1) === 0,
      ...(flags & 4 ? { reverse: true } : {}),
      ...more,
    })
  }

  /** What a rule changes in the look of cells. */
  private look(reader: RecordReader): CellStyle {
    if (reader.left < 6) return {}
    const { styles, links } = this.globals
    // Bits 25 to 29 tell which parts follow: number format, font, a skipped block, borders and
    // fill, in this order. Each part present must be consumed in full for the next to start at the
    // right byte.
    const flags = reader.u32()
    const more = reader.u16()
    const has = (bit: number) => ((flags >>> bit) & 1) === 1
    let style: CellStyle = {}
    if (has(25)) {
      const code = more & 1 ? reader.skip(2).label(links.coding) : styles.numberFormat(reader.u16() >> 8)
      if (code) style = { ...style, numberFormat: code }
    }
    if (has(26)) {
      // The font block has a fixed size. Its own reader allows jumps inside it while the main one
      // already stands behind it.
      const font = new RecordReader(reader.bytes(118))
      font.at = 64
      const size = font.i32()
      const options = font.u32()
      const weight = font.u16()
      font.skip(2)
      const underline = font.u8()
      font.skip(3)
      const color = font.i32()
      font.skip(4)
      // Set bits here mean that the rule leaves a property alone, so the member is left out rather
      // than set to false. The same goes for a nonzero number for underline or weight. Sizes count
      // twentieths of a point: 220 gives 11.
      const unchanged = font.u32()
      const [, noUnderline, noWeight] = [font.u32(), font.u32(), font.u32()]
      const own = color >= 0 ? styles.color(color) : undefined
      style = {
        ...style,
        font: {
          ...(size > 0 ? { size: size / 20 } : {}),
          ...(noWeight ? {} : { bold: weight >= 600 }),
          ...(unchanged & 2 ? {} : { italic: (options & 2) !== 0 }),
          ...(unchanged & 0x80 ? {} : { strike: (options & 0x80) !== 0 }),
          ...(noUnderline ? {} : { underline: underline === 2 ? 'double' : underline > 0 }),
          ...(own ? { color: own } : {}),
        },
      }
    }
    if (has(27)) reader.skip(8)
    if (has(28)) {
      // Four bits per side give the kind of line, seven the colour. For sides 0x00080001 the left
      // line is kind 1, thin, with colour 8. Flag bits 10 to 13 mark sides that the rule doesn't
      // touch.
      const [sides, rest] = [reader.u32(), reader.u32()]
      const line = (bit: number, kind: number, index: number) => {
        if (has(bit) || !kind) return undefined
        const color = styles.color(index)
        return { style: kind === 1 ? 'thin' : 'medium', ...(color ? { color } : {}) }
      }
      const borders: CellBorders = Object.fromEntries(
        Object.entries({
          left: line(10, sides & 15, (sides >>> 16) & 127),
          right: line(11, (sides >>> 4) & 15, (sides >>> 23) & 127),
          top: line(12, (sides >>> 8) & 15, rest & 127),
          bottom: line(13, (sides >>> 12) & 15, (rest >>> 7) & 127),
        }).filter(([, side]) => side),
      )
      if (Object.keys(borders).length) style = { ...style, borders }
    }
    if (has(29)) {
      const fill = reader.u32()
      // Bit 16 says that no pattern is given, which counts as solid, and bit 18 that no back
      // colour is.
      const pattern = has(16) ? 1 : (fill >>> 10) & 63
      const [front, back] = [(fill >>> 16) & 127, (fill >>> 23) & 127].map((index) => styles.color(index))
      // Solid fills in rules keep their colour in the back, with the front as fallback. For fill
      // 0x05000400 the pattern is 1, the front index 0 and the back index 10, so colour 10 fills
      // the cell.
      const solid = has(18) ? front : (back ?? front)
      if (pattern <= 1) {
        if (solid) style = { ...style, fill: solid }
      } else if (front) {
        const type = PATTERNS[pattern] ?? 'solid'
        const fillPattern = { type, foreground: front, ...(back ? { background: back } : {}) }
        style = { ...style, fill: front, fillPattern }
      }
    }
    return style
  }
}

function readAreas(reader: RecordReader): Area[] {
  const areas: Area[] = []
  // Each area takes 8 bytes. A count larger than the data holds ends with the areas that are
  // there.
  for (let count = reader.u16(); count > 0 && reader.left >= 8; count--) areas.push(readArea(reader))
  return areas
}

/** The cells to which the next rules apply. */
function readConditions(reader: RecordReader): Area[] {
  reader.skip(12)
  return readAreas(reader)
}
