/*
 * Collects the fonts, colours, number formats and cell formats of an older workbook and turns them
 * into the style records of the session model. The read methods come first, while the global
 * records pass by, and store what they find by place or number. Cell formats stay undecoded until
 * a look or the named styles are first asked for, because they point to fonts, colours and
 * extensions that may come after them. That first request decodes all formats at once and keeps
 * the result, so records read later no longer change it.
 */
import { builtInFormat, colorOf, DEFAULT_INDEXED_COLORS, type Palette } from '@/kernels/xlsx'
import {
  type CellBorder,
  type CellBorders,
  type CellFont,
  type CellStyle,
  type ColorSource,
  FILL_PATTERNS,
  type HorizontalAlignment,
  LINE_STYLES,
  type NamedCellStyle,
  type VerticalAlignment,
} from '@/spreadsheet/session/model'
import { RecordReader, type TextCoding } from './record'

/**
 * Indexed by the three alignment bits of a format, so the eight places cover all values. Number 0
 * gives undefined, and alignmentOf then leaves the property out.
 */
const HORIZONTAL: readonly (HorizontalAlignment | undefined)[] = [
  undefined,
  'left',
  'center',
  'right',
  'fill',
  'justify',
  'centerContinuous',
  'distributed',
]
/**
 * Place 2 is undefined on purpose and sets no property; numbers 5 to 7 lie past the end and act
 * the same.
 */
const VERTICAL: readonly (VerticalAlignment | undefined)[] = ['top', 'center', undefined, 'justify', 'distributed']

/**
 * The empty string takes place 0, so that a style number of the file is directly the index and 0,
 * being falsy, means no line. The order of LINE_STYLES has to match the file's numbers.
 */
const LINES = ['', ...LINE_STYLES]

/**
 * Shifted by one place like LINES: 0 is no fill, and 1 is the pattern that fill treats as one
 * solid colour.
 */
export const PATTERNS = ['', ...FILL_PATTERNS]

/** Numbers of automatic colours: for lines and texts, and for the ground. */
const AUTOMATIC = [64, 65, 77, 78, 79, 81, 0x7fff]

/**
 * Indexed by the kind byte of a style record. A trailing underscore marks names that get their
 * level appended, so don't trim it.
 */
const BUILT_IN_STYLES = [
  'Normal',
  'RowLevel_',
  'ColLevel_',
  'Comma',
  'Currency',
  'Percent',
  'Comma [0]',
  'Currency [0]',
  'Hyperlink',
  'Followed Hyperlink',
]

interface Format {
  /**
   * Holds only what the format sets; absent properties were automatic, default or unknown.
   */
  readonly style: CellStyle
  readonly isNamed: boolean
  /**
   * Number of the format that this one builds on; look finds the style name under it.
   */
  readonly parent: number
}

/** What newer programs say of a format beside its record. */
interface FormatExtension {
  readonly kind: number
  readonly color?: ColorSource & { readonly rgb?: string }
  readonly indent?: number
}

/** Fonts, colours, number formats and the formats of cells. */
export class XlsStyles {
  /**
   * A copy, since readPalette overwrites entries and the shared defaults must stay as they are for
   * other workbooks.
   */
  private colors = [...DEFAULT_INDEXED_COLORS]
  private readonly fonts: CellFont[] = []
  private readonly numberFormats = new Map<number, string>()
  /**
   * The place in this list is the format's number, so each format record must be added, in file
   * order.
   */
  private readonly records: RecordReader[] = []
  private readonly extensions = new Map<number, FormatExtension[]>()
  private readonly names = new Map<number, NamedCellStyle>()
  /**
   * Undefined until first needed. Decoding moves the stored readers forward, so it can't simply be
   * run a second time.
   */
  private formats: Format[] | undefined
  private readonly looks: (CellStyle | undefined)[] = []

  /**
   * The palette comes as a function because the theme may be replaced after this object is built;
   * it is called only when a colour is resolved.
   */
  constructor(
    private readonly coding: TextCoding,
    readonly palette: () => Palette,
  ) {}

  /**
   * Replaces colours from number 8 on and leaves 0 to 7 alone: the third entry becomes colour 10.
   * Entries take four bytes, of which the last is skipped. A count larger than the data ends with
   * the data.
   */
  readPalette(reader: RecordReader): void {
    const count = reader.u16()
    for (let index = 0; index < count && reader.left >= 4; index++) {
      this.colors[8 + index] = hexColor(reader.u8(), reader.u8(), reader.u8())
      reader.skip(1)
    }
  }

  get indexed(): readonly string[] {
    return this.colors
  }

  /** The colour with that number; undefined for automatic ones. */
  color(index: number): string | undefined {
    // Numbers past the end of the table come out as undefined too, just like automatic ones.
    return AUTOMATIC.includes(index) ? undefined : this.colors[index]
  }

  /**
   * Fonts are known by their order, so each record adds exactly one entry. The size is stored in
   * twentieths: 220 becomes 11. A weight of 700 is bold, 400 isn't.
   */
  readFont(reader: RecordReader): void {
    const size = reader.u16() / 20
    const flags = reader.u16()
    const color = this.colorLater(reader.u16())
    const weight = reader.u16()
    const script = reader.u16()
    const underline = reader.u8()
    reader.skip(3)
    const family = reader.label(this.coding, true)
    this.fonts.push({
      family,
      size,
      ...(weight >= 600 ? { bold: true } : {}),
      ...(flags & 2 ? { italic: true } : {}),
      ...(flags & 8 ? { strike: true } : {}),
      ...(flags & 16 ? { outline: true } : {}),
      ...(flags & 32 ? { shadow: true } : {}),
      ...(UNDERLINES[underline] ? { underline: UNDERLINES[underline] } : {}),
      ...(script === 1 ? { verticalAlign: 'superscript' } : script === 2 ? { verticalAlign: 'subscript' } : {}),
      colorSource: color,
    } as CellFont)
  }

  /** The palette may follow the fonts. */
  private colorLater = (index: number): ColorSource => ({ indexed: index })

  /** Font 4 doesn't exist: later ones stand one place earlier. */
  font(number: number): CellFont | undefined {
    // Number 5 therefore reads place 4, while numbers 0 to 3 are places themselves.
    const font = this.fonts[number > 4 ? number - 1 : number]
    if (!font) return undefined
    const { colorSource, ...rest } = font
    // Only now does the stored number become a colour, when the palette has been read. An
    // automatic colour leaves the property out altogether.
    const color = this.color(Number(colorSource?.indexed))
    return color === undefined ? rest : { ...rest, color }
  }

  readNumberFormat(reader: RecordReader): void {
    const number = reader.u16()
    this.numberFormats.set(number, reader.label(this.coding, !this.coding.isUnicode))
  }

  numberFormat(number: number): string | undefined {
    // A code from the file wins over the built-in one of the same number. General and Standard
    // count as no format, whatever their case.
    const code = this.numberFormats.get(number) ?? builtInFormat(number)
    return code === undefined || /^(?:general|standard)$/i.test(code) ? undefined : code
  }

  readFormat(reader: RecordReader): void {
    this.records.push(reader)
  }

  /**
   * The low twelve bits give the format that carries the style, the top bit says whether the name
   * is built in. The style stays empty here, since formats can't be decoded yet; cellStyles fills
   * it in.
   */
  readNamedStyle(reader: RecordReader): void {
    const word = reader.u16()
    const number = word & 0x0fff
    if (word & 0x8000) {
      const kind = reader.u8()
      const level = reader.u8()
      const name = BUILT_IN_STYLES[kind] ?? `Style ${kind}`
      // Levels count from 0 in the file and from 1 in the name: kind 1 with level 0 gives
      // RowLevel_1.
      this.names.set(number, { name: name.endsWith('_') ? name + (level + 1) : name, builtinId: kind, style: {} })
    } else this.names.set(number, { name: reader.label(this.coding, !this.coding.isUnicode), style: {} })
  }

  /**
   * Keeps the extension under the format's number, where all() looks it up by index. A second
   * record for the same format replaces the first.
   */
  readExtension(reader: RecordReader): void {
    reader.skip(14)
    const format = reader.u16()
    reader.skip(2)
    const list: FormatExtension[] = []
    for (let count = reader.u16(); count > 0 && reader.left >= 4; count--) {
      const kind = reader.u16()
      // The stated length includes the four bytes of kind and length, so 20 leaves 16 of content.
      // The content gets a reader of its own, so that kinds which are skipped or read in part
      // don't shift the next entry.
      const content = new RecordReader(reader.bytes(reader.u16() - 4))
      // Kind 15 is an indent; 4, 5, 7 to 11 and 13 are colours, which format() asks for by these
      // numbers. Other kinds are dropped.
      if (kind === 15) list.push({ kind, indent: content.u16() })
      else if (kind >= 4 && kind <= 13 && kind !== 6 && kind !== 12) list.push({ kind, color: extendedColor(content) })
    }
    this.extensions.set(format, list)
  }

  get cellStyles(): readonly NamedCellStyle[] {
    const formats = this.all()
    return [...this.names].map(([number, named]) => ({ ...named, style: formats[number]?.style ?? {} }))
  }

  /** How cells of that format look; the same record for the same number. */
  look(number: number): CellStyle | undefined {
    // Tests for the place and not the value, because undefined is stored as well for numbers
    // without a format.
    if (number in this.looks) return this.looks[number]
    const format = this.all()[number]
    // The name belongs to the parent format, not to the cell's own. Normal is left out as the
    // usual case.
    const name = format && this.names.get(format.parent)?.name
    return (this.looks[number] =
      format && (name && name !== 'Normal' ? { ...format.style, namedStyle: name } : format.style))
  }

  /**
   * Call it only after the global records have been read: formats, fonts or extensions that arrive
   * later are ignored. Newer workbooks and older ones pack their formats differently, hence the
   * two decoders.
   */
  private all(): readonly Format[] {
    return (this.formats ??= this.records.map((reader, index) =>
      this.coding.isUnicode ? this.format(reader, this.extensions.get(index) ?? []) : this.olderFormat(reader),
    ))
  }

  /**
   * Unpacks a format of the Unicode version. The fields must be read in this order, as each read
   * moves the reader on. Colours stand as seven-bit palette numbers, and an extension of the
   * matching kind overrides them.
   */
  private format(reader: RecordReader, extensions: readonly FormatExtension[]): Format {
    const font = reader.u16()
    const numberFormat = reader.u16()
    const flags = reader.u16()
    const alignment = reader.u8()
    const rotation = reader.u8()
    const more = reader.u8()
    reader.skip(1)
    const sides = reader.u32()
    const rest = reader.u32()
    const fill = reader.u16()
    const extension = (kind: number) => this.extendedColor(extensions.find((one) => one.kind === kind)?.color)
    const line = (style: number, color: number, kind: number) => this.line(style, color, extension(kind))
    const diagonal = line((rest >>> 21) & 15, (rest >>> 14) & 127, 11)
    // Bit 30 is the line going down, bit 31 the one going up. Both share one style and colour, and
    // the diagonal is dropped when neither bit is set.
    const [down, up] = [((sides >>> 30) & 1) === 1, ((sides >>> 31) & 1) === 1]
    // The record has only four bits, so at most 15; a larger indent has to come from the
    // extension, which goes first.
    const indent = extensions.find(({ kind }) => kind === 15)?.indent ?? more & 15
    return {
      ...kindOf(flags),
      style: {
        ...this.content(font, numberFormat, flags, extension(13)),
        ...alignmentOf(alignment & 7, (alignment >> 4) & 7, (alignment & 8) !== 0),
        ...(indent ? { indent } : {}),
        ...(rotation ? { textRotation: rotation } : {}),
        ...(more & 16 ? { shrinkToFit: true } : {}),
        ...(more >> 6 === 1 ? { readingOrder: 'leftToRight' } : more >> 6 === 2 ? { readingOrder: 'rightToLeft' } : {}),
        ...this.fill((rest >>> 26) & 63, fill & 127, (fill >> 7) & 127, extension(4), extension(5)),
        ...bordersOf({
          left: line(sides & 15, (sides >>> 16) & 127, 9),
          right: line((sides >>> 4) & 15, (sides >>> 23) & 127, 10),
          top: line((sides >>> 8) & 15, rest & 127, 7),
          bottom: line((sides >>> 12) & 15, (rest >>> 7) & 127, 8),
          ...(diagonal && (up || down)
            ? { diagonal: { ...diagonal, ...(up ? { up } : {}), ...(down ? { down } : {}) } }
            : {}),
        }),
      },
    }
  }

  /**
   * The older record packs the same facts into 16-bit words, with three bits for a line style. It
   * yields no diagonals, indents or extended colours.
   */
  private olderFormat(reader: RecordReader): Format {
    const font = reader.u16()
    const numberFormat = reader.u16()
    const flags = reader.u16()
    const alignment = reader.u16()
    const colors = reader.u16()
    const bottom = reader.u16()
    const sides = reader.u16()
    const sideColors = reader.u16()
    // Two bits choose among four fixed rotations, put into the same values that the newer record
    // states directly; 2 gives 90, for example. Zero is left out below.
    const rotation = [0, 255, 90, 180][(alignment >> 8) & 3]!
    return {
      ...kindOf(flags),
      style: {
        ...this.content(font, numberFormat, flags, undefined),
        ...alignmentOf(alignment & 7, (alignment >> 4) & 7, (alignment & 8) !== 0),
        ...(rotation ? { textRotation: rotation } : {}),
        ...this.fill(bottom & 63, colors & 127, (colors >> 7) & 127, undefined, undefined),
        ...bordersOf({
          left: this.line((sides >> 3) & 7, sideColors & 127, undefined),
          right: this.line((sides >> 6) & 7, (sideColors >> 7) & 127, undefined),
          top: this.line(sides & 7, sides >> 9, undefined),
          bottom: this.line((bottom >> 6) & 7, bottom >> 9, undefined),
        }),
      },
    }
  }

  private content(font: number, numberFormat: number, flags: number, color: Colored | undefined): CellStyle {
    const own = this.font(font)
    const code = this.numberFormat(numberFormat)
    // Locked is the default, so only a cleared first bit is written down; hidden is the reverse
    // and is written when its bit is set.
    const protection = { ...(flags & 1 ? {} : { locked: false }), ...(flags & 2 ? { hidden: true } : {}) }
    return {
      ...(code ? { numberFormat: code } : {}),
      ...(own ? { font: color ? { ...own, color: color.color, ...sourceOf('colorSource', color) } : own } : {}),
      ...(flags & 8 ? { quotePrefix: true } : {}),
      ...(Object.keys(protection).length ? { protection } : {}),
    }
  }

  /**
   * Gives one plain colour for a solid fill, and colour plus pattern for others. Pattern 0 and
   * unknown numbers give no fill at all.
   */
  private fill(
    pattern: number,
    front: number,
    back: number,
    newerFront: Colored | undefined,
    newerBack: Colored | undefined,
  ): CellStyle {
    const type = PATTERNS[pattern]
    if (!type) return {}
    // The newer colour goes first, then the palette. If both fail, a solid fill turns white and a
    // pattern black: pattern 1 with front colour 64, which is automatic, gives #FFFFFF.
    const color = newerFront?.color ?? this.color(front) ?? (pattern === 1 ? '#FFFFFF' : '#000000')
    const source = sourceOf('fillSource', newerFront)
    if (pattern === 1) return { fill: color, ...source }
    const ground = newerBack?.color ?? this.color(back)
    const fillPattern = {
      type,
      foreground: color,
      ...sourceOf('foregroundSource', newerFront),
      ...(ground ? { background: ground, ...sourceOf('backgroundSource', newerBack) } : {}),
    }
    return { fill: color, ...source, fillPattern }
  }

  /**
   * Style 0 or an unknown one means no line. An automatic colour still gives a line, only without
   * a colour property.
   */
  private line(style: number, index: number, newer: Colored | undefined): CellBorder | undefined {
    const name = LINES[style]
    if (!name) return undefined
    const color = newer?.color ?? this.color(index)
    return { style: name, ...(color ? { color } : {}), ...sourceOf('colorSource', newer) }
  }

  private extendedColor(color: FormatExtension['color']): Colored | undefined {
    if (!color) return undefined
    if (color.rgb) return { color: color.rgb }
    // The workbook's own colours are put over those of the palette, so an indexed colour follows
    // readPalette. Only theme colours keep their source, which lets them be told from fixed ones
    // later.
    const found = colorOf(color, { ...this.palette(), indexed: this.colors })
    return found === undefined ? undefined : { color: found, ...(color.theme === undefined ? {} : { source: color }) }
  }
}

interface Colored {
  readonly color: string
  readonly source?: ColorSource
}

/**
 * Keyed by the byte in the font record; a number not listed adds no underline.
 */
const UNDERLINES: Readonly<Record<number, CellFont['underline']>> = {
  1: true,
  2: 'double',
  0x21: 'singleAccounting',
  0x22: 'doubleAccounting',
}

/**
 * Gives an empty object without a source, so that spreading it adds no key with an undefined
 * value.
 */
const sourceOf = <Name extends string>(name: Name, color: Colored | undefined) =>
  (color?.source ? { [name]: color.source } : {}) as { readonly [Key in Name]?: ColorSource }

/**
 * Padding keeps the leading zeros: 0, 0, 255 gives ff at first and #0000FF in the end. The parts
 * must lie between 0 and 255, or they spill into their neighbours.
 */
export const hexColor = (red: number, green: number, blue: number): string =>
  `#${((red << 16) | (green << 8) | blue).toString(16).toUpperCase().padStart(6, '0')}`

/**
 * The parent takes the upper twelve bits: flags of 0x0010 mean parent 1.
 */
const kindOf = (flags: number) => ({ isNamed: (flags & 4) !== 0, parent: flags >> 4 })

function alignmentOf(horizontal: number, vertical: number, wraps: boolean): CellStyle {
  const [across, down] = [HORIZONTAL[horizontal], VERTICAL[vertical]]
  return {
    ...(across ? { horizontalAlignment: across } : {}),
    ...(down ? { verticalAlignment: down } : {}),
    ...(wraps ? { wrapText: true } : {}),
  }
}

/**
 * Leaves out absent sides, and the whole borders property when none is drawn.
 */
function bordersOf(sides: { readonly [Side in keyof CellBorders]: CellBorders[Side] | undefined }): CellStyle {
  const drawn = Object.entries(sides).filter(([, side]) => side)
  return drawn.length ? { borders: Object.fromEntries(drawn) as CellBorders } : {}
}

/** A colour as newer programs state it: of the theme, or in full. */
function extendedColor(reader: RecordReader): ColorSource & { readonly rgb?: string } {
  const kind = reader.u16()
  // Brings the signed number to the range of about -1 to 1.
  const tint = reader.i16() / 32_767
  const value = reader.u32()
  // Red sits in the lowest byte: 0x000080FF gives #FF8000.
  if (kind === 2) return { rgb: hexColor(value & 255, (value >> 8) & 255, (value >> 16) & 255) }
  // Rounded to six places, so 16384 becomes 0.500015. A tint of zero is left out.
  if (kind === 3) return { theme: value, ...(tint ? { tint: Math.round(tint * 1e6) / 1e6 } : {}) }
  return kind === 1 ? { indexed: value } : { auto: true }
}
