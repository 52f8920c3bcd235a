/*
 * Fills in form fields: it checks the edits, adds the values the form calculates from them, and
 * writes values and looks into the file. Both exported functions go through the same check, so the
 * texts reported beforehand belong to the same edits that are drawn later. Changes replace field
 * objects in the file, while the nodes read at the start keep their old dictionaries; a step that
 * builds on an earlier change has to read the object again. Fields nobody edits are drawn only
 * where the form asks viewers to draw its fields. The XFA description is dropped at the end.
 */
import { KernelFailure } from '@/kernels/frame'
import {
  assertAllowed,
  isDict,
  isName,
  latin1Bytes,
  PdfDict,
  type PdfFile,
  PdfName,
  PdfRef,
  PdfStream,
  PdfString,
  type PdfValue,
  textString,
} from '@/kernels/pdf-core'
import { calculatedFields } from '@/pdf/model'
import type { PdfSource } from '../source'
import type { EditFonts } from '../text/fonts'
import { readDefaultAppearance } from './default-appearance'
import { type FieldNode, inherited } from './field-node'
import {
  exportValue,
  fieldOptions,
  fieldText,
  fieldValue,
  FLAG,
  type FieldValue,
  type FieldWidget,
  type FormField,
  isListBox,
  isReadOnly,
  onState,
  readFields,
} from './fields'
import { drawButton, drawTextWidget } from './look'
import { readCalculations } from './script-calls'

export interface FieldEdit {
  readonly name: string
  readonly value: FieldValue
}

/**
 * Returns the error instead of throwing it, so that the callers' throw lets the compiler narrow
 * the types after it. The path for the third edit's value is fields[2].value.
 */
const refuse = (index: number, member: string, message: string) =>
  new KernelFailure('InvalidArgument', message, { path: `fields[${index}].${member}` })

/** The field that an edit names, if the value suits it. */
function checkedField(
  file: PdfFile,
  fields: ReadonlyMap<string, FormField>,
  edit: FieldEdit,
  index: number,
): FormField {
  const { name, value } = edit
  const field = fields.get(name)
  if (!field) throw refuse(index, 'name', `The form has no field "${name}".`)
  if (field.type === 'unsupported') throw refuse(index, 'name', `The field "${name}" can't be filled in here.`)
  if (isReadOnly(file, field)) throw refuse(index, 'name', `The field "${name}" is read-only.`)
  if (field.type === 'checkbox') {
    if (typeof value !== 'boolean') throw refuse(index, 'value', `The field "${name}" takes true or false.`)
    return field
  }
  const texts = typeof value === 'string' ? [value] : Array.isArray(value) ? (value as readonly unknown[]) : []
  const isText = typeof value === 'string' || (field.type === 'choice' && (field.flags & FLAG.multiple) !== 0)
  // A boolean leaves the list of texts empty, and every() accepts an empty list, so a list with
  // multiple choice would take it without the test of its own.
  if (!isText || typeof value === 'boolean' || !texts.every((text) => typeof text === 'string')) {
    throw refuse(
      index,
      'value',
      `The field "${name}" takes ${field.flags & FLAG.multiple ? 'a list of texts' : 'a text'}.`,
    )
  }
  const longest = inherited(file, field.nodes[0]!, 'MaxLen')
  if (field.type === 'text' && typeof longest === 'number' && texts[0]!.length > longest) {
    throw refuse(index, 'value', `The field "${name}" takes at most ${longest} characters.`)
  }
  // Both flags have to be set: only then may the user type a text that isn't among the options.
  if (field.type === 'choice' && (field.flags & (FLAG.combo | FLAG.editable)) === (FLAG.combo | FLAG.editable))
    return field
  if (field.type === 'choice' || field.type === 'radio') {
    const known = new Set(fieldOptions(file, field).map((option) => option.value))
    // An empty text stands for no choice, so it passes although no option has it.
    const unknown = texts.find((text) => text !== '' && !known.has(text))
    if (unknown !== undefined) throw refuse(index, 'value', `"${unknown}" is no option of the field "${name}".`)
  }
  return field
}

/** The edits with their fields, and what the form works out from them. */
function checkedEdits(source: PdfSource, edits: readonly FieldEdit[]) {
  const { file } = source
  assertAllowed(file, 'filling in forms')
  const all = readFields(source)
  const fields = new Map(all.map((field) => [field.name, field]))
  const checked = edits.map((edit, index) => ({ edit, field: checkedField(file, fields, edit, index) }))
  const calculations = readCalculations(file, all)
  const entered = new Map(edits.map(({ name, value }) => [name, value]))
  // Calculations see the entered value where there is one and the file's value otherwise, both as
  // the text that fieldText makes of them.
  const worked = calculatedFields(
    all.map(({ name }) => ({ name, calculation: calculations.get(name) })),
    [...entered.keys()],
    (name) => {
      const field = fields.get(name)!
      return fieldText(file, field, entered.get(name) ?? fieldValue(file, field))
    },
  )
  // Calculated values follow the entered ones as further edits. They don't pass checkedField, so a
  // total that is read-only for the user can still be written.
  return [...checked, ...Array.from(worked, ([name, value]) => ({ edit: { name, value }, field: fields.get(name)! }))]
}

/** All text that the edits will draw; null for none. */
export function fieldTexts(source: PdfSource, edits: readonly FieldEdit[]): string | null {
  const texts = checkedEdits(source, edits).flatMap(({ edit, field }) => {
    if (field.type !== 'text' && field.type !== 'choice') return []
    const labels = field.type === 'choice' ? fieldOptions(source.file, field) : []
    const chosen = (typeof edit.value === 'string' ? [edit.value] : edit.value) as readonly string[]
    // A list box draws all its labels, whatever is chosen. Elsewhere the label of the chosen value
    // is drawn, or the text itself where no option matches.
    return isListBox(field)
      ? labels.map(({ label }) => label)
      : chosen.map((text) => labels.find(({ value }) => value === text)?.label ?? text)
  })
  return texts.join('\n').trim() ? texts.join('\n') : null
}

/**
 * Changes the file in place. An edit that checkedField refuses throws before anything is written,
 * since the checks run ahead of the first change.
 */
export function editFields(source: PdfSource, edits: readonly FieldEdit[], fonts: EditFonts): void {
  const { file } = source
  // Only a field that is an object of its own can be replaced. The dictionary is read from the
  // file each time and not from the node: value, look, TI and DA are written one after the other,
  // and a copy of the old dictionary would undo the earlier ones.
  const change = ({ ref }: FieldNode, changes: Readonly<Record<string, PdfValue | undefined>>) => {
    if (!ref) throw new KernelFailure('NotSupported', "A field of this form can't be changed.")
    file.set(ref, file.dict(ref)!.copy(changes))
  }
  const show = (node: FieldNode, appearance: PdfValue) => {
    // Only the normal look is replaced; other entries of AP stay.
    const now = file.dict(node.ref)!
    change(node, { AP: (file.dict(now.raw('AP')) ?? new PdfDict()).copy({ N: appearance }) })
  }
  const checked = checkedEdits(source, edits)
  const isEdited = new Set(checked.map(({ field }) => field.name))
  // The request to draw the fields is withdrawn only when the other fields could be drawn here.
  // This comes before the loop because appearanceIn looks at the request again: while it stands,
  // fields also need a DA that names the right font.
  if (asksForLooks(file) && drawOthers(source, isEdited, show, fonts)) changeForm(file, { NeedAppearances: undefined })
  for (const { edit, field } of checked) {
    if (field.type === 'text' || field.type === 'choice') {
      let { value } = edit as { value: string | readonly string[] }
      // A field of one line gets a single space for a line break and the blanks around it, so "a
      // \n b" becomes "a b".
      if (typeof value === 'string' && !(field.flags & FLAG.multiline)) value = value.replaceAll(/\s*[\r\n]+\s*/g, ' ')
      const chosen = typeof value === 'string' ? [value] : value
      // Whoever gets the file could read it there.
      const isSecret = field.type === 'text' && (field.flags & FLAG.password) !== 0
      // RV holds the value as rich text and would still say the old one, so it goes whenever V
      // changes.
      const changes: Record<string, PdfValue | undefined> = {
        V: isSecret ? undefined : typeof value === 'string' ? textString(value) : value.map(textString),
        RV: undefined,
      }
      if (field.type === 'choice') {
        const options = fieldOptions(file, field)
        const indexes = chosen
          .map((text) => options.findIndex((option) => option.value === text))
          .filter((at) => at >= 0)
        // The indexes have to ascend: with options a, b, c and the choice c, a, the list 2, 0 is
        // written as 0, 2. Typed texts that match no option have no index, and without any index
        // the entry is removed.
        changes['I'] = indexes.length ? indexes.toSorted((a, b) => a - b) : undefined
      }
      for (const node of field.nodes) change(node, changes)
      for (const widget of field.widgets) {
        const { look, font, first } = drawTextWidget(file, field, widget, value, fonts)
        show(widget.node, file.add(look))
        if (first) change(widget.node, { TI: first })
        // The font is null when no letters were drawn, and then DA stays as it is.
        const appearance = font && appearanceIn(file, widget.node, font)
        if (appearance) change(widget.node, { DA: appearance })
      }
      continue
    }
    // A checked box turns on each of its widgets. Of radio buttons, those with the chosen export
    // value turn on, which can be more than one, and an empty value turns them all off.
    const isOn = (widget: (typeof field.widgets)[number]) =>
      field.type === 'checkbox'
        ? edit.value === true
        : edit.value !== '' && exportValue(file, field, widget) === edit.value
    // V names one state for the field, while AS is set for each widget. With buttons A, B, C and
    // the choice B, the states are Off, B, Off; V is B, and only the second widget shows its mark.
    const states = field.widgets.map((widget) => (isOn(widget) ? onState(file, widget.node.dict) : 'Off'))
    const state = PdfName.of(states.find((name) => name !== 'Off') ?? 'Off')
    for (const node of field.nodes) change(node, { V: state })
    for (const [index, widget] of field.widgets.entries()) {
      const { node } = widget
      const normal = file.dict(file.dict(node.dict.raw('AP'))?.raw('N'))
      // Some forms hold an empty place where the look belongs.
      if (!(file.get(normal?.raw(onState(file, node.dict))) instanceof PdfStream))
        show(node, buttonLooks(file, field, widget))
      change(node, { AS: PdfName.of(states[index]!) })
    }
  }
  dropXfa(file)
}

const asksForLooks = (file: PdfFile) =>
  file.get(file.dict(file.catalog.raw('AcroForm'))?.raw('NeedAppearances')) === true

/**
 * The key comes from onState, as do AS and V. If they differed, a viewer would find no look for
 * the state.
 */
function buttonLooks(file: PdfFile, field: FormField, widget: FieldWidget): PdfDict {
  const look = (isOn: boolean) => file.add(drawButton(file, field, widget, isOn))
  return PdfDict.of({ [onState(file, widget.node.dict)]: look(true), Off: look(false) })
}

/**
 * Some forms ask whoever shows them to draw all fields. Programs do so with fonts of their own, and leave out ticks or
 * words for which they find none. So the fields that nobody edits now are drawn here. False when one of them can't be.
 */
function drawOthers(
  source: PdfSource,
  isEdited: ReadonlySet<string>,
  show: (node: FieldNode, look: PdfValue) => void,
  fonts: EditFonts,
): boolean {
  const { file } = source
  // Looks are collected first and added to the file only at the end, so returning false halfway
  // leaves the file untouched.
  const looks: (readonly [FieldNode, () => PdfValue])[] = []
  for (const field of readFields(source)) {
    if (isEdited.has(field.name)) continue
    const value = fieldValue(file, field)
    for (const widget of field.widgets) {
      const { node } = widget
      const normal = file.get(file.dict(node.dict.raw('AP'))?.raw('N'))
      if (field.type === 'checkbox' || field.type === 'radio') {
        const state = file.name(node.dict.raw('AS')) ?? 'Off'
        // Some forms name a state that their own mark isn't drawn for.
        const mark = isDict(normal) && normal.raw(onState(file, node.dict))
        // A button that is off counts as drawn without a look for Off, since there is no mark to
        // miss. One that is on needs a stream for its state.
        const isDrawn = isDict(normal) && (state === 'Off' || file.get(mark || null) instanceof PdfStream)
        if (!isDrawn) looks.push([node, () => buttonLooks(file, field, widget)])
      } else if (field.type === 'unsupported') {
        // A field that can't be drawn here must bring its own look, or the viewer is still needed.
        // A signature field without a look doesn't count against it.
        if (!(normal instanceof PdfStream) && !isName(inherited(file, node, 'FT'), 'Sig')) return false
      } else if (typeof value !== 'boolean' && (value.length || isListBox(field) || !(normal instanceof PdfStream))) {
        // Drawn now and not in the closure, because missing glyphs have to show before anything is
        // written. Other errors are passed on.
        try {
          const { look } = drawTextWidget(file, field, widget, value, fonts)
          looks.push([node, () => file.add(look)])
        } catch (error) {
          if ((error as KernelFailure).code === 'MissingGlyphs') return false
          throw error
        }
      }
    }
  }
  for (const [node, look] of looks) show(node, look())
  return true
}

/**
 * Some forms ask other programs to draw their fields again. Those take the font that the field names, so that it has to
 * name the one that shows its text. Nothing where it does, or where nobody draws it again.
 */
function appearanceIn(file: PdfFile, node: FieldNode, font: PdfValue): PdfString | undefined {
  const form = file.dict(file.catalog.raw('AcroForm'))
  if (!asksForLooks(file)) return undefined
  const resources = file.dict(form!.raw('DR')) ?? new PdfDict()
  const fonts = file.dict(resources.raw('Font')) ?? new PdfDict()
  const { fontName, size, colorOperators } = readDefaultAppearance(file, node)
  // Two reference objects can name the same font object, so their numbers are compared as well.
  const isFont = (value: PdfValue) =>
    value === font || (value instanceof PdfRef && font instanceof PdfRef && value.number === font.number)
  if (isFont(fonts.raw(fontName))) return undefined
  // A name the form already has for this font is used again. Otherwise the first free one of
  // Text1, Text2 and so on is added to the form's resources, where the next widget with that font
  // finds it.
  let name = [...fonts.entries].find(([, value]) => isFont(value))?.[0]
  if (name === undefined) {
    for (let number = 1; fonts.has((name = `Text${number}`));) number++
    changeForm(file, { DR: resources.copy({ Font: fonts.copy({ [name]: font }) }) })
  }
  // Size and colour stay as they were, with only the font replaced: "/Text1 0 Tf 0 g" still lets
  // the viewer choose the size.
  return new PdfString(latin1Bytes(`/${name} ${size} Tf ${colorOperators}`))
}

/** Other programs would show the old values of the form's second description. */
function dropXfa(file: PdfFile): void {
  if (file.dict(file.catalog.raw('AcroForm'))?.has('XFA')) changeForm(file, { XFA: undefined })
}

/**
 * The form is either an object of its own or written inside the catalog. In the second case the
 * catalog has to be replaced as a whole, under the trailer's Root. Without a form nothing happens.
 */
function changeForm(file: PdfFile, changes: Readonly<Record<string, PdfValue | undefined>>): void {
  const root = file.trailer.raw('Root')
  const place = file.catalog.raw('AcroForm')
  const changed = file.dict(place)?.copy(changes)
  if (!changed || !(root instanceof PdfRef)) return
  if (place instanceof PdfRef) file.set(place, changed)
  else file.set(root, file.catalog.copy({ AcroForm: changed }))
}
