/*
 * Reads the core, extended and custom properties of a document into one record of values and a
 * second record of metadata under the same keys. `readDocumentProperties` goes through the three
 * parts in turn, translating built-in element names by the two tables and passing custom names
 * through `propertyKey`. The same tables let `boundProperty` find the property behind a content
 * control and let `usualCategory` place a bare name.
 */
import type { OpenXmlPackage } from '@/ooxml'
import {
  type ContentControlBinding,
  documentPropertyName,
  type DocumentPropertyMetadata,
  ownPropertyKey,
} from '@/word/model'
import { stepsOf } from '../package/bound-place'
import { parseElement, type XmlElement } from '../xml/element'

export interface ReadProperties {
  readonly values: Readonly<Record<string, string>>
  readonly metadata: Readonly<Record<string, DocumentPropertyMetadata>>
}

/** Elements of the core properties by the names that fields and people use. */
export const CORE_PROPERTIES: Readonly<Record<string, string>> = {
  'dc:title': 'Title',
  'dc:subject': 'Subject',
  'dc:creator': 'Author',
  'cp:keywords': 'Keywords',
  'dc:description': 'Comments',
  'cp:category': 'Category',
  'cp:contentStatus': 'Status',
  'dc:language': 'Language',
  'cp:lastModifiedBy': 'LastSavedBy',
  'cp:revision': 'RevisionNumber',
  'cp:version': 'Version',
  'dcterms:created': 'CreateTime',
  'dcterms:modified': 'LastSavedTime',
  'cp:lastPrinted': 'LastPrinted',
}

export const EXTENDED_PROPERTIES: Readonly<Record<string, string>> = {
  'ep:Company': 'Company',
  'ep:Manager': 'Manager',
  'ep:Template': 'Template',
  'ep:TotalTime': 'TotalEditingTime',
  'ep:Pages': 'Pages',
  'ep:Words': 'Words',
  'ep:Characters': 'Characters',
  'ep:CharactersWithSpaces': 'CharactersWithSpaces',
  'ep:Lines': 'Lines',
  'ep:Paragraphs': 'Paragraphs',
  'ep:Application': 'NameofApplication',
  'ep:HyperlinkBase': 'HyperlinkBase',
}

/**
 * Collects the translated names, not the element names: 'Author' is in the core set, 'dc:creator'
 * isn't.
 */
const inFile = (names: Readonly<Record<string, string>>) => new Set(Object.values(names))
const core = inFile(CORE_PROPERTIES)
const extended = inFile(EXTENDED_PROPERTIES)

/** The built-in property that a control shows, such as the title on a cover page. */
export function boundProperty(binding: ContentControlBinding): string | undefined {
  // Only a path of exactly two steps counts, a root and one element beneath it; anything shorter
  // or deeper isn't a built-in property.
  const [root, element, ...deeper] = stepsOf(binding) ?? []
  const [, kind] = /\/(core|extended)-properties$/.exec(root?.namespace ?? '') ?? []
  if (!kind || !element || deeper.length > 0) return undefined
  const names = Object.entries(kind === 'core' ? CORE_PROPERTIES : EXTENDED_PROPERTIES)
  // Compared without the prefix, since a binding may use prefixes of its own: the local name
  // 'creator' finds 'dc:creator' and gives 'Author'.
  return names.find(([name]) => name.split(':')[1] === element.localName)?.[1]
}

/** Where a property belongs that nobody has said it of: people may have one of their own with a built-in name. */
export const usualCategory = (name: string): DocumentPropertyMetadata['category'] =>
  core.has(name) ? 'core' : extended.has(name) ? 'extended' : 'custom'

/** Under which a document keeps a property. */
export const propertyKey = (name: string, category = usualCategory(name)): string =>
  category === 'custom' && (usualCategory(name) !== 'custom' || documentPropertyName(name) !== name)
    ? ownPropertyKey(name)
    : name

/** The format of nearly all properties that people add. */
export const CUSTOM_FORMAT = '{D5CDD505-2E9C-101B-9397-08002B2CF9AE}'

const NUMBERS = /^(?:TotalEditingTime|Pages|Words|Characters.*|Lines|Paragraphs|RevisionNumber)$/
/**
 * This also matches 'TotalEditingTime', which is a duration in numbers, so the reader has to
 * exclude that name before it tests for dates.
 */
const DATES = /Time$|^LastPrinted$/

/**
 * Types of custom values by the element that holds them; one that isn't listed is treated as a
 * string.
 */
const VALUE_TYPES: Readonly<Record<string, DocumentPropertyMetadata['valueType']>> = {
  'vt:i4': 'number',
  'vt:i8': 'number',
  'vt:int': 'number',
  'vt:r8': 'number',
  'vt:bool': 'boolean',
  'vt:filetime': 'date',
  'vt:date': 'date',
}

export function readDocumentProperties(file: OpenXmlPackage): ReadProperties {
  const values: Record<string, string> = {}
  const metadata: Record<string, DocumentPropertyMetadata> = {}
  const root = (...kinds: string[]): XmlElement | undefined => {
    // The kinds are alternative names for the same relationship, and the first that leads to a
    // part wins.
    const path = kinds.map((kind) => file.relatedPart(null, kind)).find((one) => one !== undefined)
    const source = path && file.load(path)
    return source ? parseElement(source) : undefined
  }
  const builtIn = (
    element: XmlElement | undefined,
    names: Readonly<Record<string, string>>,
    category: 'core' | 'extended',
  ) => {
    for (const child of element?.children ?? []) {
      const name = names[child.name]
      // Elements that the table doesn't know are left out of both records.
      if (name === undefined) continue
      const isTime = DATES.test(name) && name !== 'TotalEditingTime'
      values[name] = child.text
      metadata[name] = { category, valueType: isTime ? 'date' : NUMBERS.test(name) ? 'number' : 'string' }
    }
  }
  builtIn(root('core-properties', 'coreProperties'), CORE_PROPERTIES, 'core')
  builtIn(root('extended-properties', 'extendedProperties'), EXTENDED_PROPERTIES, 'extended')
  for (const property of root('custom-properties', 'customProperties')?.children ?? []) {
    const { name, fmtid } = property.attributes
    // The first child holds the typed value: its name gives the type and its text the value, so
    // `vt:i4` with the text 12 becomes the string '12' marked as a number. A property without a
    // name or value is skipped.
    const value = property.children[0]
    if (name === undefined || !value) continue
    // A custom property called 'Title' goes under the key that `ownPropertyKey` makes, as the
    // plain name belongs to the core property read before it.
    const key = propertyKey(name, 'custom')
    values[key] = value.text
    // `formatId` is kept only when it differs from the usual one. The comparison ignores case, but
    // the id is stored as it was written.
    metadata[key] = {
      category: 'custom',
      valueType: VALUE_TYPES[value.name] ?? 'string',
      ...(fmtid !== undefined && fmtid.toUpperCase() !== CUSTOM_FORMAT && { formatId: fmtid }),
    }
  }
  return { values, metadata }
}
