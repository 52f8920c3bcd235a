/*
 * Writes what an element holds beside its geometry into sections of its sheet: user rows, shape
 * data, a hyperlink and connection points. The exported functions don't call one another and share
 * only the sheet editor they are given. Notes and shape data are compared with the element's
 * former state, and only differences reach the sheet, so untouched rows keep cells that the model
 * doesn't know. Connection points are either appended to or written anew as a whole section.
 */
import { type EditableElement, newEditableElement, tag } from '@/ooxml'
import {
  type Point,
  roundLength,
  type ShapeDataField,
  type VsdxElement,
  vsdxLooksEqual,
  type VsdxPage,
  type VsdxShape,
} from '@/diagram/model'
import type { Placement } from '../read/frame'
import { OWN_ROWS } from '../read/shape'
import type { Row } from '../sheet/sheet'
import { cellTag, isRowName, setCell, type SheetEditor } from './sheet-editor'
import { fieldsWrittenWith, type NotedField } from '../element-fields'

type Fields = Readonly<Record<string, unknown>>

/**
 * The cast lets the loop below index `OWN_ROWS` by these names, so each field noted this way needs
 * a row name there.
 */
const NOTED = fieldsWrittenWith('note') as readonly NotedField[]

/** Fields that files have no cells for stand in rows of the shape's own. */
export function writeNotes(editor: SheetEditor, element: VsdxElement, before: VsdxElement | undefined): void {
  const [now, old] = [element as unknown as Fields, (before ?? {}) as Fields]
  const note = (field: keyof typeof OWN_ROWS, value: unknown, was: unknown) => {
    // Values are compared as text, so a new object with equal content in the same key order counts
    // as unchanged. Strings stand without quotes; a field that is gone passes undefined on to the
    // editor.
    const text = value === undefined ? undefined : typeof value === 'string' ? value : JSON.stringify(value)
    const known = was === undefined ? undefined : typeof was === 'string' ? was : JSON.stringify(was)
    if (text !== known) editor.setUserRow(OWN_ROWS[field], text)
  }
  for (const field of NOTED) note(field, now[field], old[field])
  note('source', sourceNote(element), before && sourceNote(before))
  if (element.altText !== before?.altText) editor.setUserRow('visAltDescription', element.altText)
  if (element.kind === 'shape') {
    // An element that is new, or wasn't a shape before, is measured against 'Shape', so a plain
    // one of that type gets no row.
    const was = before?.kind === 'shape' ? before.shapeType : 'Shape'
    if (element.shapeType !== was) editor.setUserRow(OWN_ROWS.shapeType, element.shapeType)
  }
  if (element.kind === 'image') {
    const was = before?.kind === 'image' ? before.imageFit : undefined
    if (element.imageFit !== was) {
      // 'fill' is handed over as undefined, just like a missing fit, so no row ever says 'fill'.
      editor.setUserRow('QrnImageFit', element.imageFit === 'fill' ? undefined : element.imageFit)
    }
  }
}

function sourceNote(element: VsdxElement): Fields | undefined {
  if (element.kind !== 'shape') return undefined
  const { sourceStencilId: stencilId, sourceMasterId: masterId, sourceMasterGuid: masterGuid } = element
  const isPlain = stencilId === undefined && masterId === undefined && masterGuid === undefined
  // Members that are undefined vanish in the JSON text: a shape with only a master id is noted as
  // `{"masterId":…}`.
  return isPlain ? undefined : { stencilId, masterId, masterGuid }
}

const DATA_TYPES: Readonly<Record<ShapeDataField['type'], number>> = { string: 0, number: 2, boolean: 3, date: 5 }
/**
 * A string field with the format `red;green` gets this type instead of 0; a number field keeps 2
 * whatever its format.
 */
const CHOICES = 4

/** Choices are formats of several parts. */
const dataTypeOf = ({ type, format }: ShapeDataField): number =>
  type === 'string' && format?.includes(';') ? CHOICES : DATA_TYPES[type]

/** Fields that changed; all others keep their rows with everything in them. */
export function writeShapeData(editor: SheetEditor, shape: VsdxShape, before: VsdxShape | undefined): void {
  const [now, old] = [shape.shapeData ?? {}, before?.shapeData ?? {}]
  // A row is found by its own name or by its LocalName, which holds the field's name where that
  // can't be a row name. The section is fetched at each call, since an earlier field may just have
  // created it.
  const rowOf = (name: string) => {
    const section = editor.section('Property')
    return section
      ?.all('Row')
      .find((row) => row.attributes.N === name || row.child('Cell', 'N', 'LocalName')?.attributes.V === name)
  }
  for (const name of Object.keys(old)) if (!(name in now)) editor.section('Property')?.drop(rowOf(name))
  for (const [name, field] of Object.entries(now)) {
    // Identity decides here, so a changed field has to arrive as a new object; one altered in
    // place would be skipped.
    if (field === old[name]) continue
    const isPlain = isRowName(name)
    const row =
      rowOf(name) ??
      editor.ensureSection('Property').insert(newEditableElement('Row', { N: isPlain ? name : rowName(editor, name) }))
    const known = old[name]
    // Booleans are written as 1 and 0, and only texts get the unit.
    const value = typeof field.value === 'boolean' ? Number(field.value) : field.value
    const unit = typeof value === 'string' ? 'STR' : undefined
    if (field.value !== known?.value) setCell(row, 'Value', value, { unit })
    // A new field gets its Prompt even when empty, and one whose prompt was removed gets an empty
    // cell over the old text. Format works the same way.
    if (!known || field.prompt !== known.prompt) setCell(row, 'Prompt', field.prompt ?? '')
    if (field.label !== known?.label) setCell(row, 'Label', field.label)
    if (!known || field.format !== known.format) setCell(row, 'Format', field.format ?? '')
    // Files have more types than we tell apart, lists of choices among them.
    if (field.type !== known?.type) setCell(row, 'Type', dataTypeOf(field))
    // Without this cell `rowOf` couldn't find the row again by the field's name.
    if (!known && !isPlain) setCell(row, 'LocalName', name)
  }
}

/** Row names are identifiers. */
function rowName(editor: SheetEditor, name: string): string {
  // `Unit price` becomes `_Unit_price`, or `_Unit_price_2` when that is taken. Different names can
  // fall together, as `a-b` and `a b` do, hence the check against the rows present.
  const base = `_${name.replaceAll(/\W/g, '_')}`
  const taken = new Set(
    editor
      .section('Property')
      ?.all('Row')
      .map((row) => row.attributes.N),
  )
  let found = base
  for (let number = 2; taken.has(found); number++) found = `${base}_${number}`
  return found
}

export function writeHyperlink(editor: SheetEditor, { hyperlink }: VsdxElement, pages: readonly VsdxPage[]): void {
  const section = editor.section('Hyperlink')
  const rows = section?.all('Row') ?? []
  const isDefault = (row: EditableElement) => row.child('Cell', 'N', 'Default')?.attributes.V === '1'
  // The model has one hyperlink, so only the default row, or else the first, is changed; further
  // rows stay.
  const known = rows.find(isDefault) ?? rows[0]
  if (!hyperlink) {
    section?.drop(known)
    // The section goes too when it held no other row.
    if (rows.length < 2) editor.piece.drop(section)
    return
  }
  const row = known ?? editor.ensureSection('Hyperlink').insert(newEditableElement('Row', { N: 'Row_1' }))
  const { address = '', targetPageId, description = '' } = hyperlink
  // `guide.pdf#page2` is split into Address `guide.pdf` and SubAddress `page2`. A hash at the very
  // start isn't split off, and the target page's name is used only when there was no split.
  const hash = address.indexOf('#')
  const target = pages.find(({ id }) => id === targetPageId)?.name ?? ''
  setCell(row, 'Description', description)
  setCell(row, 'Address', hash > 0 ? address.slice(0, hash) : address)
  setCell(row, 'SubAddress', hash > 0 ? address.slice(hash + 1) : target)
}

export interface KnownPoints {
  /** In inches. */
  readonly size: readonly [width: number, height: number]
  /** As they were read, with those of the master. */
  readonly before: VsdxShape['connectionPoints']
  readonly rows: readonly Row[]
  /** How many points the master has. */
  readonly inherited: number
  readonly placement: Partial<Pick<Placement, 'isMirroredX' | 'isMirroredY'>> | undefined
}

/** New points come behind the known ones, whose rows stay: others hold on to them by their names. */
export function writeConnectionPoints(editor: SheetEditor, shape: VsdxShape, known: KnownPoints): void {
  const { size, before = [], rows, inherited, placement } = known
  const { isMirroredX = false, isMirroredY = false } = placement ?? {}
  const points = shape.connectionPoints ?? []
  const cells = (point: Point) => {
    // Points are shares counted from the top left, while the sheet counts Y from the bottom. In a
    // shape of 4 by 2, the point (0.25, 0.25) gives X 1 as `Width*0.25` and Y 1.5 as
    // `Height*0.75`; mirrored in X it gives X 3.
    const x = roundLength(isMirroredX ? 1 - point.x : point.x)
    const y = roundLength(isMirroredY ? point.y : 1 - point.y)
    return cellTag('X', size[0] * x, { formula: `Width*${x}` }) + cellTag('Y', size[1] * y, { formula: `Height*${y}` })
  }
  const isNamed = rows.length > 0 && rows.every(({ key }) => !/^\d+$/.test(key))
  // Appending needs one row per former point, keys that are all names or run 0, 1, 2, and old
  // points that haven't moved. Otherwise the new rows couldn't be matched to the points by
  // position.
  const isKept =
    before.length === rows.length &&
    (isNamed || rows.every(({ key }, i) => key === String(i))) &&
    vsdxLooksEqual(before, points.slice(0, rows.length), 0.0005)
  if (isKept && points.length > rows.length) {
    const section = editor.ensureSection('Connection')
    for (let IX = rows.length; IX < points.length; IX++) {
      // Behind three rows the next is `Row_4` among named ones, or IX 3 among numbered ones, which
      // start at 0.
      const name = isNamed ? { N: `Row_${IX + 1}` } : { T: 'Connection', IX }
      section.insert(tag('Row', name, cells(points[IX]!)))
    }
    return
  }
  editor.removeSections('Connection')
  if (!points.length && !inherited) return
  const all = points.map((point, IX) => tag('Row', { T: 'Connection', IX }, cells(point)))
  // With two points and four in the master, rows 2 and 3 are marked as deleted, or the master's
  // would show through.
  for (let IX = points.length; IX < inherited; IX++) all.push(tag('Row', { IX, Del: 1 }))
  editor.addSection(tag('Section', { N: 'Connection' }, all.join('')))
}
