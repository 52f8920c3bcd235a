import { type EditableElement, newEditableElement, tag } from '@/ooxml'

/** A page's or group's shapes, without the marks that stand for deleted members of a master. */
export const shapesIn = (holder: EditableElement | undefined): EditableElement[] =>
  holder?.all('Shape').filter((shape) => shape.attributes.Del !== '1') ?? []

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

/** Whether a row can have the name; they are identifiers. */
export const isRowName = (name: string): boolean => /^[A-Za-z_][\w.]*$/.test(name)

const isSameValue = (before: string | undefined, after: string) =>
  before === after ||
  (before !== undefined && before !== '' && after !== '' && Math.abs(Number(before) - Number(after)) < 1e-9)

/** Changes cells and rows of a shape's, page's or section's element. */
export class SheetEditor {
  constructor(readonly piece: EditableElement) {}

  cell(name: string): EditableElement | undefined {
    return this.piece.child('Cell', 'N', name)
  }

  set(name: string, value: CellValue, options: CellOptions = {}): void {
    setCell(this.piece, name, value, options)
  }

  remove(name: string): void {
    this.piece.drop(this.cell(name))
  }

  section(name: string, index?: number): EditableElement | undefined {
    return this.piece
      .all('Section')
      .find((one) => one.attributes.N === name && (index === undefined || one.attributes.IX === String(index)))
  }

  sections(name: string): EditableElement[] {
    return this.piece.all('Section').filter((one) => one.attributes.N === name)
  }

  removeSections(name: string): void {
    for (const section of this.sections(name)) this.piece.drop(section)
  }

  addSection(text: string): EditableElement {
    return this.piece.insert(text)
  }

  ensureSection(name: string): EditableElement {
    return this.section(name) ?? this.addSection(tag('Section', { N: name }))
  }

  /** Writes named rows of a section; a value that is undefined takes its row away. */
  setUserRow(row: string, value: string | undefined): void {
    const section = this.section('User')
    const known = section?.child('Row', 'N', row)
    if (value === undefined) {
      section?.drop(known)
      if (section && !section.all('Row').length) this.piece.drop(section)
      return
    }
    const owner = known ?? (section ?? this.ensureSection('User')).insert(newEditableElement('Row', { N: row }))
    setCell(owner, 'Value', value, { unit: 'STR' })
  }
}

export function setCell(owner: EditableElement, name: string, value: CellValue, options: CellOptions = {}): void {
  const known = owner.child('Cell', 'N', name)
  const text = cellNumber(value)
  if (!known) {
    owner.insert(cellTag(name, value, options))
    return
  }
  const isSame = isSameValue(known.attributes.V, text) && known.attributes.E === undefined
  if (!isSame) known.set('V', text)
  known.set('E', undefined)
  // A formula of its own would bring the old value back.
  if (options.formula !== undefined || !isSame) known.set('F', options.formula)
}
