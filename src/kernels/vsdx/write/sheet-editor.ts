import { tag, XmlPiece } from './xml-piece'

export type CellValue = string | number

/** Numbers as files write them, without noise behind the fifteenth digit. */
export const cellNumber = (value: CellValue): string =>
  typeof value === 'number' ? String(Math.abs(value) < 1e-12 ? 0 : Number(value.toPrecision(15))) : value

export interface CellOptions {
  /** What computes the value elsewhere; without it the cell has only its value. */
  readonly formula?: string
  readonly unit?: string
}

export function cellTag(name: string, value: CellValue, { formula, unit }: CellOptions = {}): string {
  return tag('Cell', { N: name, V: cellNumber(value), U: unit, F: formula })
}

const isSameValue = (before: string | undefined, after: string) =>
  before === after ||
  (before !== undefined && before !== '' && after !== '' && Math.abs(Number(before) - Number(after)) < 1e-9)

/** Changes cells and rows of a shape's, page's or section's element. */
export class SheetEditor {
  constructor(readonly piece: XmlPiece) {}

  cell(name: string): XmlPiece | undefined {
    return this.piece.child('Cell', 'N', name)
  }

  set(name: string, value: CellValue, options: CellOptions = {}): void {
    setCell(this.piece, name, value, options)
  }

  remove(name: string): void {
    this.piece.remove(this.cell(name))
  }

  section(name: string, index?: number): XmlPiece | undefined {
    return this.piece
      .children('Section')
      .find((one) => one.attribute('N') === name && (index === undefined || one.attribute('IX') === String(index)))
  }

  sections(name: string): XmlPiece[] {
    return this.piece.children('Section').filter((one) => one.attribute('N') === name)
  }

  removeSections(name: string): void {
    for (const section of this.sections(name)) this.piece.remove(section)
  }

  addSection(text: string): XmlPiece {
    return this.piece.insert(text, ['Cell', 'Trigger', 'Section'])
  }

  ensureSection(name: string): XmlPiece {
    return this.section(name) ?? this.addSection(tag('Section', { N: name }))
  }

  /** Writes named rows of a section; a value that is undefined takes its row away. */
  setUserRow(row: string, value: string | undefined): void {
    const section = this.section('User')
    const known = section?.child('Row', 'N', row)
    if (value === undefined) {
      section?.remove(known)
      if (section && !section.children('Row').length) this.piece.remove(section)
      return
    }
    const owner = known ?? (section ?? this.ensureSection('User')).append(XmlPiece.make('Row', { N: row }))
    setCell(owner, 'Value', value, { unit: 'STR' })
  }
}

export function setCell(owner: XmlPiece, name: string, value: CellValue, options: CellOptions = {}): void {
  const known = owner.child('Cell', 'N', name)
  const text = cellNumber(value)
  if (!known) {
    owner.insert(cellTag(name, value, options), ['Cell'])
    return
  }
  const isSame = isSameValue(known.attribute('V'), text) && known.attribute('E') === undefined
  if (!isSame) known.setAttribute('V', text)
  known.setAttribute('E', undefined)
  // A formula of its own would bring the old value back.
  if (options.formula !== undefined || !isSame) known.setAttribute('F', options.formula)
}
