/*
 * Reads content controls in two steps: opening one records its properties, closing it adds where
 * its content lies. In between, its number stands on the context's stack of open controls, where
 * controls read meanwhile find their parent. The record enters the context's list at opening, so
 * outer controls come before inner ones, and closing replaces it in the same slot. Controls must
 * therefore be closed in reverse order, each exactly once.
 */
import {
  type CheckBoxSymbol,
  type ContentControl,
  type ContentControlBinding,
  type InlineNode,
  inlineText,
} from '@/word/model'
import { childOf, childrenNamed, isOn, switchOf, valueOf, type XmlElement } from '../xml/element'
import type { ReadContext } from './context'
import { defined, readTextFormat } from './formats'

export type ControlPlace = Pick<ContentControl, 'blockIds' | 'rootBlockIds' | 'rowIds' | 'inlineNodeId'>

const KINDS: Readonly<Record<string, string>> = {
  'w14:checkbox': 'checkBox',
  'w:date': 'date',
  'w:dropDownList': 'dropDownList',
  'w:comboBox': 'comboBox',
  'w:picture': 'picture',
  'w:text': 'text',
  'w:richText': 'richText',
  'w:docPartObj': 'docPartObj',
  'w:docPartList': 'docPartList',
  'w:citation': 'citation',
  'w:bibliography': 'bibliography',
  'w:equation': 'equation',
  'w:group': 'group',
  'w15:repeatingSection': 'repeatingSection',
  'w15:repeatingSectionItem': 'repeatingSectionItem',
}

/** Begins a control; controls read before `close` lie inside it. Gives its number. `asked`: what it holds as its question. */
export function openControl(
  context: ReadContext,
  element: XmlElement,
  path: string,
): {
  readonly id: string
  readonly record: ContentControl
  close(place: ControlPlace, isFilled?: boolean, asked?: readonly InlineNode[]): void
} {
  const properties = childOf(element, 'w:sdtPr')
  const id = context.controlId(path, valueOf(properties, 'w:id'))
  // Has to be read before this control's own number is pushed, or it would become its own parent.
  const parentId = context.openControls.at(-1)
  // The slot that `close` fills again. Inner controls are added behind it, so it stays valid until
  // then.
  const index = context.contentControls.length
  const record: ContentControl = {
    id,
    ...(parentId !== undefined && { parentId }),
    ...readProperties(context, properties),
  }
  if (context.isFirstReading) {
    context.contentControls.push(record)
    context.controlPaths.set(id, path)
  }
  // Pushed on a repeated reading too, though nothing is collected then: parents are still looked
  // up here, and `close` pops in either case.
  context.openControls.push(id)
  return {
    id,
    record,
    close(place, isFilled, asked) {
      context.openControls.pop()
      // A filled control no longer shows its question, so `filled` is the record without that
      // mark.
      const { importedShowingPlaceholder: isAsking, ...filled } = record
      // Whoever empties it again is asked the same.
      const placeholder = (isAsking && !isFilled && asked && inlineText(asked)) || undefined
      // The question is kept only for a control that still shows it. An empty text counts as none,
      // since `||` makes it undefined.
      const open = { ...record, ...(placeholder !== undefined && { placeholder }) }
      // Puts a new object into the list. The `record` handed out at opening stays as it was,
      // without place or placeholder.
      if (context.isFirstReading) context.contentControls[index] = { ...(isFilled ? filled : open), ...place }
    },
  }
}

function readProperties({ theme }: ReadContext, properties: XmlElement | undefined): Omit<ContentControl, 'id'> {
  if (!properties) return {}
  // The first child with a known name decides, in file order. Without one the type stays
  // undefined.
  const type = properties.children.map((child) => KINDS[child.name]).find((kind) => kind !== undefined)
  const box = childOf(properties, 'w14:checkbox')
  const looks = childOf(properties, 'w:rPr')
  // "unlocked" means the same as having no lock, so the record leaves it out.
  const lock = valueOf(properties, 'w:lock') as ContentControl['lock']
  return defined<Omit<ContentControl, 'id'>>({
    tag: valueOf(properties, 'w:tag'),
    title: valueOf(properties, 'w:alias'),
    lock: lock === 'unlocked' ? undefined : lock,
    type,
    checkBox: box && {
      checked: isOn(childOf(box, 'w14:checked')?.attributes['w14:val'] ?? '0'),
      ...symbol(box, 'w14:checkedState', 'checkedSymbol'),
      ...symbol(box, 'w14:uncheckedState', 'uncheckedSymbol'),
    },
    isMultiLine: isOn(childOf(properties, 'w:text')?.attributes['w:multiLine'] ?? '0') || undefined,
    choices: readChoices(childOf(properties, 'w:dropDownList') ?? childOf(properties, 'w:comboBox')),
    date: readDate(childOf(properties, 'w:date')),
    placeholderDocPart: valueOf(childOf(properties, 'w:placeholder'), 'w:docPart'),
    importedShowingPlaceholder: switchOf(properties, 'w:showingPlcHdr') || undefined,
    __docxAnswerFormat: looks && readTextFormat(theme, looks),
    binding: readBinding(childOf(properties, 'w:dataBinding') ?? childOf(properties, 'w15:dataBinding')),
  })
}

/**
 * A choice without a display text shows its value. An empty list gives no choices, while a control
 * without any list gives undefined.
 */
const readChoices = (list: XmlElement | undefined): ContentControl['choices'] =>
  list &&
  childrenNamed(list, 'w:listItem').map(({ attributes: { 'w:displayText': text, 'w:value': value = '' } }) => ({
    text: text ?? value,
    value,
  }))

const readDate = (date: XmlElement | undefined): ContentControl['date'] =>
  date &&
  defined({
    value: date.attributes['w:fullDate'],
    format: valueOf(date, 'w:dateFormat'),
    language: valueOf(date, 'w:lid'),
    storedAs: valueOf(date, 'w:storeMappedDataAs'),
    calendar: valueOf(date, 'w:calendar'),
  })

function symbol(box: XmlElement, name: string, key: string): Record<string, CheckBoxSymbol> {
  const state = childOf(box, name)?.attributes
  // The character is written as a hexadecimal code: "2612" is 9746, the crossed box ☒. A missing
  // or unreadable code parses to NaN, which fails the comparison below just as zero does, and the
  // symbol is left out.
  const code = parseInt(state?.['w14:val'] ?? '', 16)
  if (!(code > 0)) return {}
  const font = state!['w14:font']
  return { [key]: { char: String.fromCodePoint(code), ...(font && { font }) } }
}

function readBinding(element: XmlElement | undefined): ContentControlBinding | undefined {
  if (!element) return undefined
  return defined<ContentControlBinding>({
    xpath: element.attributes['w:xpath'],
    storeItemId: element.attributes['w:storeItemID'],
    prefixMappings: element.attributes['w:prefixMappings'],
  })
}
