/*
 * Builds the markup that stands round the content of a content control, while the content itself
 * is left to the caller. A table of rules ties each property to the elements that hold it, to the
 * values of the model it depends on and to a function that writes it. For a control that was read
 * from the file, writeControl hands over its earlier element and its earlier value beside the
 * rules. The end properties, which the table doesn't cover, are copied as they were read.
 */
import { declaredPrefixes } from '@/ooxml'
import type { ContentControl } from '@/word/model'
import type { SaveContext } from './part-writer'
import { type Property, type PropertyRules, tag, valueTag, writeAttributes, writeProperties } from './property-table'
import { hash } from '../read/context'
import { childOf } from '../xml/element'

/**
 * Names without a rule below, such as w:rPr and w:temporary, have their place in this order too.
 * The elements for the kind of control, such as w:date, are not in it.
 */
const ORDER =
  'w:rPr w:alias w:tag w:id w:lock w:placeholder w:temporary w:showingPlcHdr w:dataBinding w15:dataBinding w:label w:tabIndex'.split(
    ' ',
  )

/**
 * Hexadecimal with at least four digits: ☒ gives 2612 and A gives 0041. Only the first character
 * counts, and one beyond four digits is taken whole, not as half a pair.
 */
const code = (character: string | undefined) =>
  character === undefined ? undefined : character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')

function writeCheckBox({ checkBox }: ContentControl): string {
  if (!checkBox) return ''
  // Each default stands on its own: a symbol that names its character but no font is still written
  // with MS Gothic.
  const { checked, checkedSymbol = { char: '☒' }, uncheckedSymbol = { char: '☐' } } = checkBox
  const state = (name: string, { char, font = 'MS Gothic' }: { char: string; font?: string }) =>
    tag(name, { 'w14:val': code(char), 'w14:font': font })
  return `<w14:checkbox>${tag('w14:checked', { 'w14:val': checked ?? false })}${state('w14:checkedState', checkedSymbol)}${state('w14:uncheckedState', uncheckedSymbol)}</w14:checkbox>`
}

/** Kinds that say no more than their name. */
const PLAIN_KINDS = new Map([
  ...'text richText picture citation bibliography equation group'
    .split(' ')
    .map((kind) => [kind, `w:${kind}`] as const),
  ...'repeatingSection repeatingSectionItem'.split(' ').map((kind) => [kind, `w15:${kind}`] as const),
])
/**
 * A kind that needs more than its name, such as date or comboBox, is not in the map and gives
 * undefined, so that its own rule writes it.
 */
const plainKind = ({ type }: ContentControl) => PLAIN_KINDS.get(type ?? '')

/** Hosts may call a control by a word, which other programs take for damage in a file. */
export const controlNumber = (id: string) => (/^-?\d{1,10}$/.test(id) ? id : String(hash(id) & 0x7fffffff || 1))

/**
 * In each rule, `of` gives the values that the property depends on and `write` its markup, which
 * is empty where the control has nothing to say.
 */
const properties: readonly Property<ContentControl>[] = [
  { names: ['w:alias'], of: ({ title }) => title, write: ({ title }) => valueTag('w:alias', title) },
  { names: ['w:tag'], of: (control) => control.tag, write: (control) => valueTag('w:tag', control.tag) },
  { names: ['w:id'], of: ({ id }) => id, write: ({ id }) => valueTag('w:id', controlNumber(id)) },
  { names: ['w:lock'], of: ({ lock }) => lock, write: ({ lock }) => valueTag('w:lock', lock) },
  {
    names: ['w:placeholder'],
    of: ({ placeholderDocPart }) => placeholderDocPart,
    write: ({ placeholderDocPart }) =>
      placeholderDocPart ? `<w:placeholder>${valueTag('w:docPart', placeholderDocPart)}</w:placeholder>` : '',
  },
  {
    names: ['w:showingPlcHdr'],
    of: ({ importedShowingPlaceholder }) => importedShowingPlaceholder,
    write: ({ importedShowingPlaceholder }) => (importedShowingPlaceholder ? '<w:showingPlcHdr/>' : ''),
  },
  {
    names: ['w:dataBinding', 'w15:dataBinding'],
    // All three values count, since they are attributes of one element and a change to one means
    // writing them together.
    of: ({ binding }) => [binding?.xpath, binding?.storeItemId, binding?.prefixMappings],
    // Without a path nothing is bound, so the element is left out. With a path, the store's
    // attribute is written even where the binding names no store.
    write: ({ binding }) =>
      binding?.xpath === undefined
        ? ''
        : tag('w:dataBinding', {
            'w:prefixMappings': binding.prefixMappings,
            'w:xpath': binding.xpath,
            'w:storeItemID': binding.storeItemId ?? '',
          }),
  },
  {
    // Tables of contents are the only ones that are made here.
    names: ['w:docPartObj'],
    // Only whether it is one counts, so going from one other kind to another is no change for this
    // rule.
    of: ({ type }) => type === 'docPartObj',
    write: ({ type }) =>
      type === 'docPartObj'
        ? `<w:docPartObj>${valueTag('w:docPartGallery', 'Table of Contents')}<w:docPartUnique/></w:docPartObj>`
        : '',
  },
  {
    names: ['w:dropDownList', 'w:comboBox'],
    of: ({ choices }) => choices,
    write: ({ type, choices = [] }) => {
      // The kind decides, not the choices: a list without entries is still written as an empty
      // list, and choices on another kind of control are left out.
      if (type !== 'dropDownList' && type !== 'comboBox') return ''
      const items = choices.map(({ text, value }) => tag('w:listItem', { 'w:displayText': text, 'w:value': value }))
      return `<w:${type}>${items.join('')}</w:${type}>`
    },
  },
  {
    names: ['w:date'],
    of: ({ date }) => date,
    write({ date }) {
      if (!date) return ''
      const { value, format, language, storedAs, calendar } = date
      // The schema wants these children in this order. The chosen day is no child but an attribute
      // of the element round them.
      const inner =
        valueTag('w:dateFormat', format) +
        valueTag('w:lid', language) +
        valueTag('w:storeMappedDataAs', storedAs) +
        valueTag('w:calendar', calendar)
      return `<w:date${writeAttributes({ 'w:fullDate': value })}>${inner}</w:date>`
    },
  },
  {
    names: [...PLAIN_KINDS.values()],
    of: plainKind,
    write(control) {
      const name = plainKind(control)
      // Only plain text can say that it takes several lines, which gives <w:text
      // w:multiLine="1"/>.
      const lines = name === 'w:text' && control.isMultiLine ? ' w:multiLine="1"' : ''
      // The w15 names bring their own declaration, so they can be read whatever the text around
      // them declares.
      return name ? `<${name}${name.startsWith('w15') ? declaredPrefixes('w15') : ''}${lines}/>` : ''
    },
  },
  { names: ['w14:checkbox'], of: ({ checkBox }) => checkBox, write: writeCheckBox },
]

const rules: PropertyRules<ContentControl> = { properties, order: ORDER }

/** What stands before and behind the content of a control. */
export function writeControl(
  { sources, controls, originalControls, controlPaths }: SaveContext,
  id: string,
): { readonly start: string; readonly end: string } {
  // An id that the save doesn't know still gets a control, with no property but its number.
  const control = controls.get(id) ?? { id }
  const before = originalControls.get(id)
  const source = sources.element(controlPaths.get(id))
  // The path may lead to an element of another kind, whose children must not be taken for
  // properties of a control.
  const element = source?.element.name === 'w:sdt' ? childOf(source.element, 'w:sdtPr') : undefined
  // Needs both the element and the earlier value: only together do they tell what the markup said
  // before. If either is missing, the control is written from the model alone.
  const known = element && before ? { element, source: source!.source, value: before } : undefined
  const end = source && childOf(source.element, 'w:sdtEndPr')
  // Copied by its offsets from the source that the element was parsed from, since the model holds
  // nothing of it.
  const endProperties = end ? source!.source.slice(end.start, end.end) : ''
  return {
    start: `<w:sdt><w:sdtPr>${writeProperties(rules, control, known)}</w:sdtPr>${endProperties}<w:sdtContent>`,
    end: '</w:sdtContent></w:sdt>',
  }
}
