import type { CellFont, CellStyle, ColorSource, WorkbookTheme } from '@/spreadsheet/session/model'
import type { StyleTable } from '../store'
import { colorOf, type Palette } from '../styles/color'

/** The look of formats under one theme: each a single shared record. */
export class StyleRecords {
  private readonly records: (CellStyle | null | undefined)[] = []

  constructor(
    private readonly table: StyleTable,
    /** The palette under which the table's records were made. */
    private readonly original: Palette,
    private readonly theme: WorkbookTheme,
  ) {}

  /** Undefined for what cells look like without a format: the theme's minor font at 11 points. */
  get(index: number): CellStyle | undefined {
    const known = this.records[index]
    if (known !== undefined) return known ?? undefined
    const style = this.full(index)
    const record = isPlain(style, this.theme) ? null : style
    this.records[index] = record
    return record ?? undefined
  }

  /** The whole look, also when it is the plain one. */
  full(index: number): CellStyle {
    return this.follow(this.table.get(index))
  }

  /** A style or the like under the theme, which was made under the first one. */
  follow<Look extends object>(look: Look): Look {
    return this.theme === this.original.theme ? look : (followTheme(look, this.palette) as Look)
  }

  /** The theme under which all records are made that are kept. */
  get originalTheme(): WorkbookTheme {
    return this.original.theme
  }

  /** The record without what says where its colours came from, where it has other colours now. */
  withOwnColors<T>(record: T): T {
    return withoutStaleSources(record, this.palette) as T
  }

  private get palette(): Palette {
    return { ...this.original, theme: this.theme }
  }
}

function withoutStaleSources(value: unknown, palette: Palette): unknown {
  if (Array.isArray(value)) return value.map((item) => withoutStaleSources(item, palette))
  if (typeof value !== 'object' || value === null) return value
  const record = value as Readonly<Record<string, unknown>>
  const kept = Object.entries(record).filter(([name, member]) => {
    if (!name.endsWith('Source') || !member) return true
    return (colorOf(member as ColorSource, palette) ?? '#000000') === record[sourceTarget(name)]
  })
  return Object.fromEntries(
    kept.map(([name, member]) => [name, name.endsWith('Source') ? member : withoutStaleSources(member, palette)]),
  )
}

/** The member whose colour a source explains. */
const sourceTarget = (name: string) => (name === 'colorSource' ? 'color' : name.slice(0, -'Source'.length))

function isPlain(style: CellStyle, theme: WorkbookTheme): boolean {
  for (const field in style) if (field !== 'font' && style[field as keyof CellStyle] !== undefined) return false
  const { family, size, color, colorSource: _, scheme: __, ...rest } = style.font ?? {}
  return (
    (family === undefined || family === theme.minorFont) &&
    (size === undefined || size === 11) &&
    (color === undefined || color === '#000000' || color === theme.colors.dark1) &&
    Object.values(rest).every((value) => !value)
  )
}

/** A style whose theme colours and fonts are those of the palette's theme. */
export function followTheme(style: CellStyle, palette: Palette): CellStyle {
  const follow = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(follow)
    if (typeof value !== 'object' || value === null) return value
    const record: Record<string, unknown> = {}
    for (const [name, member] of Object.entries(value)) record[name] = name.endsWith('Source') ? member : follow(member)
    for (const name of Object.keys(record)) {
      if (!name.endsWith('Source')) continue
      const source = record[name] as Record<string, unknown>
      const target = sourceTarget(name)
      if (typeof source.theme === 'number' && typeof record[target] === 'string') {
        record[target] = colorOf(source, palette) ?? record[target]
      }
    }
    return record
  }
  const next = follow(style) as CellStyle
  const font = next.font && followFont(next.font, palette.theme)
  return font ? { ...next, font } : next
}

function followFont(font: CellFont, theme: WorkbookTheme): CellFont {
  if (!font.scheme) return font
  return { ...font, family: font.scheme === 'major' ? theme.majorFont : theme.minorFont }
}
