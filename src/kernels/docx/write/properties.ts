/*
 * Brings the property parts of a package and its Custom XML items in line with the document.
 * Property names are compared between the document and its original; what differs is sorted by
 * category. Core and extended names are translated to element names, while custom ones go to the
 * custom properties or, with a certain prefix, to a Custom XML item. On the custom paths a text of
 * undefined means removal, so it must not be confused with an empty string.
 */
import {
  changeProperties,
  type EditableElement,
  newEditableElement,
  setPropertyTexts,
  writeCoreProperties,
} from '@/ooxml'
import { type DocumentPropertyMetadata, documentPropertyName, type WordDocument } from '@/word/model'
import { CORE_PROPERTIES, CUSTOM_FORMAT, EXTENDED_PROPERTIES, usualCategory } from '../read/properties'
import { writeTime } from './comments'
import type { SaveContext } from './part-writer'

export interface LastChange {
  readonly author: string
  /** Milliseconds since the epoch. */
  readonly time: number
}

/**
 * The tables from reading lead from element to property name; writing needs the opposite way.
 * Should two elements share a name, the later one wins.
 */
const reversed = (names: Readonly<Record<string, string>>) =>
  new Map(Object.entries(names).map(([element, name]) => [name, element]))
const core = reversed(CORE_PROPERTIES)
const extended = reversed(EXTENDED_PROPERTIES)

/** Properties that have changed, and who saved the document last. */
export function writeDocumentProperties(
  save: SaveContext,
  document: WordDocument,
  original: WordDocument,
  latest: LastChange | undefined,
): void {
  const { editor } = save
  const now = document.documentProperties ?? {}
  const before = original.documentProperties ?? {}
  // Names come from both documents, since a removed property is found only in the original: there
  // `now[name]` is undefined and differs from the old value.
  const changed = [...new Set([...Object.keys(now), ...Object.keys(before)])].filter(
    (name) => now[name] !== before[name],
  )
  /** What a property of one kind says; nothing for one of the same name that belongs elsewhere. */
  const text = (name: string, category: Category) =>
    now[name] === undefined || categoryOf(document, name) !== category ? undefined : String(now[name])
  // Asks both documents, so that a removed property is still handled under the kind it had. One
  // whose value and category both changed belongs to two kinds: `text` gives its value for the new
  // kind and undefined for the old.
  const isOf = (category: Category) => (name: string) =>
    [document, original].some(
      (one) => one.documentProperties?.[name] !== undefined && categoryOf(one, name) === category,
    )
  const changesOf = (category: 'core' | 'extended', elements: ReadonlyMap<string, string>) =>
    new Map(
      changed.filter(isOf(category)).flatMap((name) => {
        // A name that the table lacks has no element to go to and is passed over.
        const element = elements.get(name)
        return element === undefined ? [] : [[element, text(name, category)] as const]
      }),
    )

  const coreValues = changesOf('core', core)
  // Set after the document's own changes, so the last change wins over an edited value of the same
  // element. The time is cut to whole seconds: 1500987 becomes 1500000.
  if (latest) {
    coreValues.set('cp:lastModifiedBy', latest.author)
    coreValues.set('dcterms:modified', writeTime(Math.floor(latest.time / 1000) * 1000))
  }
  writeCoreProperties(editor, coreValues)
  const extendedValues = changesOf('extended', extended)
  if (extendedValues.size > 0) {
    changeProperties(editor, 'extended', (root) => setPropertyTexts(root, extendedValues))
  }
  const own = changed.filter(isOf('custom'))
  const isPart = (name: string) => name.startsWith('quarnel.customXmlPart:')
  for (const name of own.filter(isPart)) writeCustomPart(save, name, text(name, 'custom'))
  const properties = own.filter((name) => !isPart(name))
  if (properties.length > 0) {
    const values = new Map(properties.map((name) => [name, text(name, 'custom')]))
    changeProperties(editor, 'custom', (root) =>
      setCustomProperties(root, values, document.documentPropertyMetadata ?? {}),
    )
  }
}

type Category = DocumentPropertyMetadata['category']
const categoryOf = ({ documentPropertyMetadata: known }: WordDocument, name: string): Category =>
  known?.[name]?.category ?? usualCategory(name)

const VALUE_ELEMENTS = { string: 'vt:lpwstr', number: 'vt:r8', boolean: 'vt:bool', date: 'vt:filetime' } as const
/**
 * The ten digits alone would let 3000000000 through, hence the second test. It is strict on both
 * sides, so -2147483648 counts as too large as well.
 */
const isWhole = (value: string) => /^-?\d{1,10}$/.test(value.trim()) && Math.abs(Number(value)) < 2 ** 31

/** Sets or removes properties that people have added. The others stay as they were written. */
function setCustomProperties(
  root: EditableElement,
  changes: ReadonlyMap<string, string | undefined>,
  metadata: Readonly<Record<string, DocumentPropertyMetadata>>,
): void {
  // The highest number in use, or 1 when there is none, with unreadable ones counting as 0. New
  // properties count on from it: after 2 and 5 comes 6, and in an empty part the first gets 2.
  let number = Math.max(1, ...root.children.map(({ attributes }) => Number(attributes.pid) || 0))
  for (const [key, value] of changes) {
    const name = documentPropertyName(key)
    const known = root.child('op:property', 'name', name)
    if (value === undefined) {
      root.drop(known)
      continue
    }
    const { valueType = 'string', formatId = CUSTOM_FORMAT } = metadata[key] ?? {}
    // The number "42" becomes `vt:i4`; "4.5" and "3000000000" become `vt:r8`.
    const type = valueType === 'number' && isWhole(value) ? 'vt:i4' : VALUE_ELEMENTS[valueType]
    const pid = known?.attributes.pid ?? ++number
    const property = known ?? root.insert(newEditableElement('op:property', { fmtid: formatId, pid, name }))
    // Replacing the children lets a known property change its type without keeping the old value
    // element beside the new one. Its pid stays.
    property.set('fmtid', formatId).setChildren([newEditableElement(type, {}, [], value)])
  }
}

/** A Custom XML item is found by its root element; without a text it goes. */
function writeCustomPart({ editor, file }: SaveContext, key: string, text: string | undefined): void {
  // Only the first colon ends the prefix, so a namespace with colons of its own stays whole. The
  // rest must be a JSON pair, or parsing throws.
  const [namespace, localName] = JSON.parse(key.slice(key.indexOf(':') + 1)) as [string, string]
  const main = file.mainPart!
  const root = new RegExp(`<(?:[\\w.-]+:)?${localName.replace(/[^\w]/g, '\\$&')}\\b[^>]*>`)
  const found = file.loadRelationships(main).find(({ kind, partPath }) => {
    const start = kind === 'customXml' && partPath ? root.exec(file.load(partPath) ?? '')?.[0] : undefined
    // The prefix in the item may be any, so the namespace is looked for as a double-quoted value
    // within the matched tag.
    return start !== undefined && start.includes(`"${namespace}"`)
  })
  if (found?.partPath && text !== undefined) editor.write(found.partPath, text)
  else if (found?.partPath) {
    // The part and its relationship go together; otherwise the main part would point to something
    // that is no longer there.
    editor.remove(found.partPath)
    editor.unrelate(main, found.id)
  } else if (text !== undefined) {
    const path = editor.freePath('customXml/item%.xml')
    editor.add({ path, contentType: 'application/xml', content: text })
    editor.relate(main, 'customXml', path)
  }
}
