import { createEditorTaskScope, withEditorTaskAbort } from '@/core/artifacts'
import { focusWhenThere } from '@/ui/base'
import type {
  ShapeDataField,
  ShapeDataValue,
  VsdxAction,
  VsdxElement,
  VsdxElementChanges,
  VsdxPage,
  VsdxShape,
} from '../../model'
import { createVsdxDataBindingActions, dataKeyOf, type DataTable } from '../../session'
import type { DataProvider, DiagramEditor } from '../editor-context'
import { textOf, wordedParts } from '../element-text'
import { parseVsdxCsv } from './csv'
import { drawingCommands, isWritable } from './conditions'
import { perEditor } from './per-editor'
import { drawingText } from './texts'

interface Target {
  readonly pageId: number
  readonly elementId: string
  readonly shape: VsdxShape
}

function targetOf({ page, selection, isReadOnly }: DiagramEditor): Target | undefined {
  const [shape] = selection.elements.value
  const pageId = page.value?.id
  if (isReadOnly.value || pageId === undefined || shape?.kind !== 'shape') return undefined
  return { pageId, elementId: shape.id, shape }
}

/** Adds an empty field to the selected shape, whose name is typed next in the panel. */
export async function addShapeDataField(editor: DiagramEditor): Promise<void> {
  const target = targetOf(editor)
  if (!target) return
  const { pageId, elementId, shape } = target
  let number = 1
  while (shape.shapeData?.[`Property_${number}`]) number++
  const label = drawingText(editor, 'data.property', { number })
  const field: ShapeDataField = { name: `Property_${number}`, label, type: 'string', value: '' }
  if (!editor.run([{ type: 'shape-data.set', pageId, elementId, field }])) return
  const { right } = editor.dock
  right.value = 'shape-data'
  await focusWhenThere(
    () => {
      const names = document.querySelectorAll<HTMLInputElement>(`.qrn-kit-vsdx-shape-data [name="${field.name}"] input`)
      // Other drawings may be open behind this one.
      const name = Array.from(names).find((one) => one.offsetParent)
      name?.select()
      return name
    },
    () => right.value === 'shape-data',
  )
}

/** A typed text as the field's type has it; nothing when it can't be one. */
export function fieldValue(type: ShapeDataField['type'], raw: string): ShapeDataValue | undefined {
  if (type === 'boolean') return /^(true|1)$/i.test(raw.trim())
  if (type !== 'number') return raw
  const number = Number(raw)
  return raw.trim() && Number.isFinite(number) ? number : undefined
}

/** Writes the field back with changes; a data graphic that shows it follows. */
function fieldActions({ pageId, elementId, shape }: Target, field: ShapeDataField): readonly VsdxAction[] {
  const { dataGraphic: graphic } = shape
  const set = { type: 'shape-data.set', pageId, elementId, field } as const
  if (graphic?.fieldName !== field.name) return [set]
  const { label, value } = field
  const changes = {
    dataGraphic: { ...graphic, label, value },
    ...(graphic.type === 'color' && { fill: dataColor(value) }),
  }
  return [set, { type: 'element.update', pageId, elementId, changes }]
}

export function updateShapeDataField(editor: DiagramEditor, field: ShapeDataField): void {
  const target = targetOf(editor)
  if (target) editor.run(fieldActions(target, field))
}

export function removeShapeDataField(editor: DiagramEditor, fieldName: string): void {
  const target = targetOf(editor)
  if (target) {
    const { pageId, elementId } = target
    editor.run([{ type: 'shape-data.remove', pageId, elementId, fieldName }])
  }
}

export const DATA_GRAPHICS = ['text', 'bar', 'icon', 'color'] as const
export type DataGraphicKind = (typeof DATA_GRAPHICS)[number]

/** The selected shape whose fields are offered: the first that has any. */
export const shapeWithData = ({ selection }: DiagramEditor): VsdxShape | undefined => {
  const shapes = selection.elements.value.filter((one) => one.kind === 'shape')
  return shapes.find(({ shapeData }) => Object.keys(shapeData ?? {}).length > 0) ?? shapes[0]
}

function changeSelected(editor: DiagramEditor, changesOf: (shape: VsdxShape) => VsdxElementChanges | undefined): void {
  const pageId = editor.page.value?.id
  if (editor.isReadOnly.value || pageId === undefined) return
  const actions = editor.selection.elements.value.flatMap((element): VsdxAction[] => {
    const changes = element.kind === 'shape' ? changesOf(element) : undefined
    return changes ? [{ type: 'element.update', pageId, elementId: element.id, changes }] : []
  })
  if (actions.length) editor.run(actions)
}

/** Shows the field beside each selected shape that has it, or by its colour. */
export const applyDataGraphic = (editor: DiagramEditor, { name }: ShapeDataField, type: DataGraphicKind): void =>
  changeSelected(editor, ({ shapeData }) => {
    const field = shapeData?.[name]
    if (!field) return undefined
    const dataGraphic = { type, fieldName: name, label: field.label, value: field.value }
    return { dataGraphic, ...(type === 'color' && { fill: dataColor(field.value) }) }
  })

export const removeDataGraphic = (editor: DiagramEditor): void =>
  changeSelected(editor, ({ dataGraphic }) => dataGraphic && { dataGraphic: undefined })

/** Green above 0, red for other numbers, blue for what is no number. */
export function dataColor(value: ShapeDataValue): string {
  const number = typeof value === 'string' && !value.trim() ? Number.NaN : Number(value)
  return Number.isFinite(number) ? (number > 0 ? '#C6E0B4' : '#F8CBAD') : '#D9EAF7'
}

const refreshes = perEditor(() => createEditorTaskScope())

/** Copies and shapes of one master have one name, some with a number behind it. */
const sharedName = ({ name }: VsdxElement) => dataKeyOf(name).replace(/\.\d+$/, '')

/**
 * The actions that write the table's rows into the shapes that its first column names, or that have what it says as their
 * text. Names aren't seen on the page: those that several shapes have tell nothing about any of them.
 */
export function externalDataActions(pages: readonly VsdxPage[], table: DataTable): readonly VsdxAction[] {
  const [keyColumn = ''] = table.columns
  const rows = table.rows.filter((row) => dataKeyOf(row[keyColumn]))
  const keys = new Set(rows.map((row) => dataKeyOf(row[keyColumn])))
  const shapes = pages.flatMap(({ elements }) => elements.filter((one): one is VsdxShape => one.kind === 'shape'))
  const counts = new Map<string, number>()
  for (const one of shapes) counts.set(sharedName(one), (counts.get(sharedName(one)) ?? 0) + 1)
  const isNamed = (one: VsdxShape) => keys.has(dataKeyOf(one.name)) && counts.get(sharedName(one)) === 1
  const labelled = (one: VsdxElement): VsdxElement =>
    one.kind !== 'shape' || isNamed(one)
      ? one
      : { ...one, name: wordedParts(one).length === 1 ? textOf(wordedParts(one)[0]!) : '' }
  const named = pages.map((page) => ({ ...page, elements: page.elements.map(labelled) }))
  return createVsdxDataBindingActions(named, { ...table, rows }).flatMap((action) => {
    if (action.type !== 'shape-data.set') return [action]
    const { pageId, elementId, field } = action
    const page = pages.find(({ id }) => id === pageId)
    const shape = page?.elements.find(({ id }) => id === elementId) as VsdxShape
    return fieldActions({ pageId, elementId, shape }, knownField(shape, field))
  })
}

/** A column whose heading the shape has as a field already is that field, with its kind and its choices. */
function knownField({ shapeData = {} }: VsdxShape, field: ShapeDataField): ShapeDataField {
  const isMeant = ({ name, label }: ShapeDataField) =>
    [name, label].some((one) => dataKeyOf(one) === dataKeyOf(field.label))
  const known = shapeData[field.name] ?? Object.values(shapeData).find(isMeant)
  if (!known) return field
  const value = field.value === '' ? '' : fieldValue(known.type, String(field.value))
  return value === undefined ? { ...known, type: field.type, value: field.value } : { ...known, value }
}

export function applyExternalData(editor: DiagramEditor, table: DataTable): void {
  const actions = externalDataActions(editor.pages.value, table)
  if (!actions.length) {
    editor.notify(drawingText(editor, 'data.noneMatched', { column: table.columns[0] ?? '' }))
  } else if (editor.run(actions)) {
    // Shapes of copied pages have the same numbers as their models.
    const shapes = actions.map((action) => ('elementId' in action ? `${action.pageId} ${action.elementId}` : ''))
    const count = new Set(shapes).size
    editor.notify(drawingText(editor, 'data.updated', { count }), 'success')
  }
  editor.dock.right.value = 'shape-data'
}

async function loadTable(editor: DiagramEditor, load: () => DataTable | Promise<DataTable>): Promise<void> {
  const signal = refreshes(editor).begin()
  const session = editor.session.value
  const isCurrent = () => !signal.aborted && editor.session.value === session && !editor.isReadOnly.value
  try {
    const table = await withEditorTaskAbort(Promise.resolve(load()), signal)
    if (isCurrent()) applyExternalData(editor, table)
  } catch (error) {
    if (isCurrent()) editor.fail(error)
  }
}

export const importDataFile = (editor: DiagramEditor, file: File): Promise<void> =>
  loadTable(editor, async () => parseVsdxCsv(await file.text()))

export function refreshExternalData(editor: DiagramEditor, provider: DataProvider): Promise<void> {
  editor.notify(drawingText(editor, 'data.refreshing', { name: provider.label }))
  return loadTable(editor, () => provider.refresh())
}

export const dataCommands = drawingCommands(
  {
    'data.addField': {
      text: 'drawing.data.add',
      icon: 'plus',
      can: [isWritable, ({ selection }) => selection.elements.value[0]?.kind === 'shape' || 'drawing.cannot.select1'],
      run: addShapeDataField,
    },
  },
  { isUnlisted: true },
)
