import type { CellStyle } from '@/spreadsheet/session/model'

/**
 * The formats of cells by index: first those of the file, in its order, then what edits made. Entries stay for the life
 * of the workbook and are shared with its checkpoints.
 */
export class StyleTable {
  private readonly styles: CellStyle[] = []
  private readonly bases: (number | undefined)[] = []
  private readonly indices = new Map<string, number>()
  private readonly known = new WeakMap<CellStyle, number>()

  get size(): number {
    return this.styles.length
  }

  /** The whole look, with the default font too. Always the same record. */
  get(index: number): CellStyle {
    return this.styles[index] ?? this.styles[0] ?? NO_STYLE
  }

  /** The format from which an edit made this one. */
  baseOf(index: number): number | undefined {
    return this.bases[index]
  }

  /** An entry of the file: always a new index. */
  append(style: CellStyle, base?: number): number {
    const index = this.styles.push(style) - 1
    this.bases.push(base)
    const key = styleKey(style)
    if (!this.indices.has(key)) this.indices.set(key, index)
    return index
  }

  /** The index of a format; `base` is the one that it was made from. */
  add(style: CellStyle, base?: number): number {
    let index = this.known.get(style)
    if (index === undefined) {
      index = this.indices.get(styleKey(style)) ?? this.append(style, base)
      this.known.set(style, index)
    }
    return index
  }
}

const NO_STYLE: CellStyle = {}

/** Equal for equal values, whatever the order of their members. Absent members and undefined ones are the same. */
export function styleKey(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(styleKey).join()}]`
  if (typeof value !== 'object' || value === null) return JSON.stringify(value)
  const record = value as Readonly<Record<string, unknown>>
  let key = '{'
  for (const name of Object.keys(record).sort()) {
    if (record[name] !== undefined) key += `${name}:${styleKey(record[name])},`
  }
  return `${key}}`
}
