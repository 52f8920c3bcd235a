/*
 * Turns the form's tree of field objects into a flat list of named fields and interprets their
 * types, states, options and values. The tree walk matches widgets with the pages that show them,
 * and nodes that share a full name become one field. Type, flags and values are then taken from
 * the field's first node, with inheritance from its parents. The name of a button's on state is
 * what links its look, its value and its widgets, so the functions for buttons all rely on the
 * same lookup. The records at the end gather this for the application, with places measured
 * relative to the page.
 */
import {
  isDict,
  isList,
  isName,
  type NormalizedRect,
  PdfDict,
  type PdfFile,
  type PdfName,
  PdfRef,
  PdfStream,
  PdfString,
  type PdfValue,
  PageGeometry,
  readBox,
  textOf,
  isAllowed,
} from '@/kernels/pdf-core'
import type { Rotation } from '../drawing'
import { isOnHiddenLayer } from '../layers'
import type { PdfSource } from '../source'
import { readDefaultAppearance } from './default-appearance'
import { type FieldNode, inherited } from './field-node'
import { fieldFormat, readCalculations } from './script-calls'

export interface FieldWidget {
  readonly node: FieldNode
  readonly pageNumber: number
  /** Its place among the annotations of the page. */
  readonly order: number
}

export type FieldType = 'text' | 'choice' | 'checkbox' | 'radio' | 'unsupported'
export type FieldValue = string | boolean | readonly string[]

/** All field objects of one name. */
export interface FormField {
  readonly name: string
  readonly type: FieldType
  readonly flags: number
  readonly nodes: readonly FieldNode[]
  readonly widgets: readonly FieldWidget[]
}

/** All its options are seen, whatever is chosen. */
export const isListBox = ({ type, flags }: FormField): boolean => type === 'choice' && !(flags & FLAG.combo)

/**
 * Bits of the Ff entry. The PDF standard counts them from 1, so its bit 13 is 1 << 12 here.
 */
export const FLAG = {
  readOnly: 1,
  required: 1 << 1,
  multiline: 1 << 12,
  password: 1 << 13,
  radio: 1 << 15,
  pushButton: 1 << 16,
  combo: 1 << 17,
  editable: 1 << 18,
  fileSelect: 1 << 20,
  multiple: 1 << 21,
  fixed: 1 << 23,
  comb: 1 << 24,
} as const

/** The page of each annotation and its place among the page's others, by its object's number. */
function annotationPlaces({ file, pages }: PdfSource): Map<number, Pick<FieldWidget, 'pageNumber' | 'order'>> {
  const result = new Map<number, Pick<FieldWidget, 'pageNumber' | 'order'>>()
  for (const [index, page] of pages.entries()) {
    for (const [order, entry] of file.list(page.dict.raw('Annots')).entries()) {
      // An annotation listed more than once keeps its first place. Entries without a reference
      // can't be matched later and are passed over. Pages count from 1, the order from 0.
      if (entry instanceof PdfRef && !result.has(entry.number))
        result.set(entry.number, { pageNumber: index + 1, order })
    }
  }
  return result
}

/** The form's fields in the order of its tree. */
export function readFields(source: PdfSource): FormField[] {
  const { file } = source
  const form = file.dict(file.catalog.raw('AcroForm'))
  if (!form) return []
  const places = annotationPlaces(source)
  const found = new Map<string, { nodes: FieldNode[]; widgets: FieldWidget[] }>()
  const seen = new Set<number>()
  const walk = (value: PdfValue, parent: FieldNode | undefined, name: string, depth: number) => {
    const ref = value instanceof PdfRef ? value : undefined
    const dict = file.get(value)
    // An object visited before is skipped, which ends loops in a broken tree. The limit on depth
    // ends the descent independently of the object numbers.
    if (!isDict(dict) || depth > 100 || (ref && seen.has(ref.number))) return
    if (ref) seen.add(ref.number)
    const node: FieldNode = { ref, dict, parent }
    const partial = textOf(file.get(dict.raw('T')))
    // Names are joined by dots: "city" below "address" is "address.city". A node without a name of
    // its own goes by its parent's.
    const full = partial ? (name ? `${name}.${partial}` : partial) : name
    const kids = file.list(dict.raw('Kids'))
    const isField = (kid: PdfValue) => file.dict(kid)?.has('T') ?? false
    // Kids with a name are fields and are walked; if none has one, the kids are the widgets of
    // this field. One named kid is enough to have them all walked.
    if (kids.some(isField)) {
      for (const kid of kids) walk(kid, node, full, depth + 1)
      return
    }
    // A second node with the same full name joins the first entry, so that both get the value when
    // the field is edited.
    const entry = found.get(full) ?? { nodes: [], widgets: [] }
    found.set(full, entry)
    entry.nodes.push(node)
    const addWidget = (widget: FieldNode) => {
      // A widget that no page lists is left out. A field left without widgets becomes unsupported.
      const place = widget.ref && places.get(widget.ref.number)
      if (place) entry.widgets.push({ node: widget, ...place })
    }
    // A field without kids is its own widget, with both in one dictionary.
    if (kids.length === 0) addWidget(node)
    for (const kid of kids) {
      const widget = file.get(kid)
      if (isDict(widget)) addWidget({ ref: kid instanceof PdfRef ? kid : undefined, dict: widget, parent: node })
    }
  }
  for (const root of file.list(form.raw('Fields'))) walk(root, undefined, '', 0)
  return [...found].map(([name, { nodes, widgets }]) => {
    // A missing or unreadable Ff counts as 0, meaning that no flag is set.
    const flags = Number(inherited(file, nodes[0]!, 'Ff')) || 0
    return { name, nodes, widgets, flags, type: fieldType(file, nodes[0]!, flags, widgets) }
  })
}

function fieldType(file: PdfFile, node: FieldNode, flags: number, widgets: readonly FieldWidget[]): FieldType {
  if (!widgets.length) return 'unsupported'
  const kind = inherited(file, node, 'FT')
  if (isName(kind, 'Tx')) return flags & FLAG.fileSelect ? 'unsupported' : 'text'
  if (isName(kind, 'Ch')) return 'choice'
  if (!isName(kind, 'Btn') || flags & FLAG.pushButton) return 'unsupported'
  if (flags & FLAG.radio) return 'radio'
  // Some buttons lack the radio flag although their widgets stand for different things. Two
  // widgets with the states A and B are read as radio buttons, two that both say Yes as one check
  // box.
  const states = new Set(widgets.map((widget) => onState(file, widget.node.dict)))
  return states.size > 1 ? 'radio' : 'checkbox'
}

/** The name of the state in which a check box or radio button is on. */
export function onState(file: PdfFile, widget: PdfDict): string {
  const appearances = file.dict(file.dict(widget.raw('AP'))?.raw('N'))
  // The first look other than Off names the state. Without one, AS decides if it is on, and Yes is
  // the last resort.
  const named = appearances ? [...appearances.entries.keys()].find((key) => key !== 'Off') : undefined
  const state = file.name(widget.raw('AS'))
  return named ?? (state && state !== 'Off' ? state : 'Yes')
}

/** Names hold bytes; those of states are mostly UTF-8. */
function nameText(name: string): string {
  // Each character stands for one byte: the two characters C3 and A9 decode to "é". Bytes that
  // aren't valid UTF-8 leave the name as it was.
  const bytes = Uint8Array.from(name, (character) => character.charCodeAt(0))
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return name
  }
}

/** What a button stands for: what the field lists for it, else the name of its state. */
export function exportValue(file: PdfFile, field: FormField, widget: FieldWidget): string {
  // The list runs parallel to the widgets, and the widget is found by identity. It has to be one
  // of this field's own objects, not an equal one from another call of readFields.
  const listed = file.list(inherited(file, field.nodes[0]!, 'Opt'))[field.widgets.indexOf(widget)]
  const text = textOf(file.get(listed))
  return text || nameText(onState(file, widget.node.dict))
}

export interface FieldOption {
  readonly value: string
  readonly label: string
}

export function fieldOptions(file: PdfFile, field: FormField): FieldOption[] {
  if (field.type === 'radio') {
    // Buttons that share an export value make one option.
    const values = new Set(field.widgets.map((widget) => exportValue(file, field, widget)))
    return Array.from(values, (value) => ({ value, label: value }))
  }
  return file.list(inherited(file, field.nodes[0]!, 'Opt')).map((entry) => {
    const option = file.get(entry)
    // An entry is either a pair of value and label or a single text that serves as both.
    const [value, label] = isList(option) ? option.map((part) => textOf(file.get(part))) : [textOf(option)]
    return { value: value ?? '', label: label ?? value ?? '' }
  })
}

/** A field's value as its form reckons with it. */
export function fieldText(file: PdfFile, field: FormField, value: FieldValue): string {
  // Several chosen texts become one with commas between them, such as "a,b". A checked box gives
  // the export value of its first widget, an unchecked one the empty text.
  if (typeof value !== 'boolean') return String(value)
  return value ? exportValue(file, field, field.widgets[0]!) : ''
}

export function stringText(file: PdfFile, value: PdfValue): string {
  // Long texts may be kept in a stream, which has to be decoded first.
  return value instanceof PdfStream ? textOf(new PdfString(file.decode(value).data)) : textOf(value)
}

export function fieldValue(file: PdfFile, field: FormField): FieldValue {
  const value = inherited(file, field.nodes[0]!, 'V')
  switch (field.type) {
    case 'text':
      // A password that the file holds is not passed on; the field reads as empty.
      return field.flags & FLAG.password ? '' : stringText(file, value)
    case 'choice': {
      const chosen = isList(value) ? value.map((entry) => textOf(file.get(entry))) : [textOf(value)].filter(Boolean)
      // Without the flag for multiple choice only the first text counts, even if the file lists
      // more.
      return field.flags & FLAG.multiple ? chosen : (chosen[0] ?? '')
    }
    case 'checkbox':
    case 'radio': {
      const isOn = ({ node }: FieldWidget) => {
        // The field's V decides when it is a name; otherwise each widget's own AS does. Off is
        // never on, even where a look has that name.
        const state = isName(value) ? value.text : (file.get(node.dict.raw('AS')) as PdfName | null)?.text
        return state !== undefined && state !== 'Off' && state === onState(file, node.dict)
      }
      const on = field.widgets.find(isOn)
      return field.type === 'checkbox' ? on !== undefined : on ? exportValue(file, field, on) : ''
    }
    default:
      return stringText(file, value)
  }
}

export const isHidden = (file: PdfFile, dict: PdfDict): boolean => {
  // A widget without a box, or with one that has no width or no height, can't be seen and counts
  // as hidden like one with the flags.
  const box = readBox(file, dict.raw('Rect'))
  return (
    ((file.number(dict.raw('F')) ?? 0) & (2 | 32)) !== 0 ||
    !box ||
    box[0] === box[2] ||
    box[1] === box[3] ||
    isOnHiddenLayer(file, dict.raw('OC'))
  )
}

/**
 * The numbers 0, 1 and 2 of the Q entry pick from this list by position; other numbers fall back
 * to left.
 */
const aligns = ['left', 'center', 'right'] as const

export function isReadOnly(file: PdfFile, field: FormField): boolean {
  // One locked widget makes the whole field read-only, because its widgets share one value. So
  // does a file that doesn't permit filling in.
  const locked = 128
  return (
    (field.flags & FLAG.readOnly) !== 0 ||
    field.widgets.some(({ node }) => ((file.number(node.dict.raw('F')) ?? 0) & locked) !== 0) ||
    !isAllowed(file, 'filling in forms')
  )
}

/** Degrees by which a widget's text is turned against the clock on its page: a multiple of 90, below 360. */
export function fieldRotation(file: PdfFile, widget: PdfDict): Rotation {
  // The remainder keeps the sign in JavaScript, so 360 is added once more: -90 becomes 270, and
  // 450 becomes 90. Angles such as 45 count as 0.
  const turn = (((file.number(file.dict(widget.raw('MK'))?.raw('R')) ?? 0) % 360) + 360) % 360
  return (turn % 90 === 0 ? turn : 0) as Rotation
}

/** Of the line around a field that has a colour for it, in points. */
export const frameWidth = (file: PdfFile, widget: PdfDict): number =>
  file.number(file.dict(widget.raw('BS'))?.raw('W')) ?? file.number(file.list(widget.raw('Border'))[2]) ?? 1

/** The records by which the application shows a form and fills it in. */
export function fieldRecords(source: PdfSource) {
  const { file, pages } = source
  const fields = readFields(source)
  const calculations = readCalculations(file, fields)
  return fields.map((field) => {
    const { name, type, flags, widgets, nodes } = field
    const label = textOf(inherited(file, nodes[0]!, 'TU'))
    // The longest length also gives the number of cells, so a field is reported as comb only when
    // this is a number.
    const longest = inherited(file, nodes[0]!, 'MaxLen')
    const calculation = calculations.get(name)
    const format = type === 'text' ? fieldFormat(file, field) : undefined
    return {
      name,
      type,
      value: fieldValue(file, field),
      readOnly: isReadOnly(file, field),
      widgets: widgets.map((widget) => {
        const { dict, ref } = widget.node
        const look = readDefaultAppearance(file, widget.node)
        // A missing Rect gives an empty box here, and isHidden reports the same widget as hidden.
        const box = readBox(file, dict.raw('Rect')) ?? [0, 0, 0, 0]
        const geometry = new PageGeometry(file, pages[widget.pageNumber - 1]!)
        const rect: NormalizedRect = geometry.normalize(box)
        // The page turns clockwise and the widget's text against the clock, so they are
        // subtracted: a page turned by 90 with a widget turned by 90 gives 0, upright text. The
        // font size is scaled by the page's unit.
        return {
          id: ref?.id ?? '',
          pageNumber: widget.pageNumber,
          order: widget.order,
          hidden: isHidden(file, dict),
          rect,
          ...((type === 'checkbox' || type === 'radio') && { exportValue: exportValue(file, field, widget) }),
          fontSize: look.size * geometry.unit,
          color: look.color,
          frameWidth: frameWidth(file, dict),
          align: aligns[Number(inherited(file, widget.node, 'Q')) || 0] ?? 'left',
          rotation: (geometry.rotation - fieldRotation(file, dict) + 360) % 360,
        }
      }),
      ...(label && { label }),
      ...(calculation && { calculation }),
      ...(format && { format }),
      required: (flags & FLAG.required) !== 0,
      ...(type === 'text' && {
        multiline: (flags & FLAG.multiline) !== 0,
        password: (flags & FLAG.password) !== 0,
        comb: (flags & FLAG.comb) !== 0 && typeof longest === 'number',
        fixed: (flags & FLAG.fixed) !== 0,
        ...(typeof longest === 'number' && { maxLength: longest }),
      }),
      ...(type === 'choice' && {
        multiple: (flags & FLAG.multiple) !== 0,
        listed: (flags & FLAG.combo) === 0,
        editable: (flags & FLAG.combo) !== 0 && (flags & FLAG.editable) !== 0,
      }),
      ...((type === 'choice' || type === 'radio') && { options: fieldOptions(file, field) }),
    }
  })
}
