import { escapeXml10Text } from '@/ooxml'
import type { DocumentPropertyMetadata, WordDocument } from '@/word/model'
import { CORE_PROPERTIES, CUSTOM_FORMAT, EXTENDED_PROPERTIES, usualCategory } from '../read/properties'
import type { XmlElement } from '../xml/element'
import { writeTime } from './comments'
import type { SaveContext } from './part-writer'
import { tag } from './property-table'
import { SourcePartEdit } from './source-part'

const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006'
const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006'

const EMPTY_CORE =
  `${HEAD}<cp:coreProperties xmlns:cp="${PACKAGE}/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/" ` +
  'xmlns:dcterms="http://purl.org/dc/terms/" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"></cp:coreProperties>'

const EMPTY_EXTENDED = `${HEAD}<Properties xmlns="${OFFICE}/extended-properties"></Properties>`

export interface LastChange {
  readonly author: string
  /** Milliseconds since the epoch. */
  readonly time: number
}

const reversed = (names: Readonly<Record<string, string>>) =>
  new Map(Object.entries(names).map(([element, name]) => [name, element]))
const core = reversed(CORE_PROPERTIES)
const extended = reversed(EXTENDED_PROPERTIES)

/** Sets elements that hold nothing but a text. Their prefixes are those that the part uses. */
function setTexts(
  edit: SourcePartEdit,
  values: ReadonlyMap<string, string | undefined>,
  prefixes: Readonly<Record<string, string>>,
) {
  for (const [name, value] of values) {
    const element: XmlElement | undefined = edit.root.children.find((one) => one.name === name)
    if (element?.text === value) continue
    const isTime = name.startsWith('dcterms:')
    const written = name.replace(/^(\w+):/, (_, prefix: string) => prefixes[prefix] ?? `${prefix}:`)
    const type = isTime ? ' xsi:type="dcterms:W3CDTF"' : ''
    const xml = value === undefined ? '' : `<${written}${type}>${escapeXml10Text(value)}</${written}>`
    if (element) edit.replace(element, xml)
    else if (xml) edit.insert(xml)
  }
}

/** Properties that have changed, and who saved the document last. */
export function writeDocumentProperties(
  save: SaveContext,
  document: WordDocument,
  original: WordDocument,
  latest: LastChange | undefined,
): void {
  const { editor, file } = save
  const now = document.documentProperties ?? {}
  const before = original.documentProperties ?? {}
  const changed = [...new Set([...Object.keys(now), ...Object.keys(before)])].filter(
    (name) => now[name] !== before[name],
  )
  /** What a property of one kind says; nothing for one of the same name that belongs elsewhere. */
  const text = (name: string, category: Category) =>
    now[name] === undefined || categoryOf(document, name) !== category ? undefined : String(now[name])
  const isOf = (category: Category) => (name: string) =>
    [document, original].some(
      (one) => one.documentProperties?.[name] !== undefined && categoryOf(one, name) === category,
    )
  const changesOf = (category: 'core' | 'extended', elements: ReadonlyMap<string, string>) =>
    new Map(
      changed.filter(isOf(category)).flatMap((name) => {
        const element = elements.get(name)
        return element === undefined ? [] : [[element, text(name, category)] as const]
      }),
    )

  const coreValues = changesOf('core', core)
  if (latest) {
    coreValues.set('core:lastModifiedBy', latest.author)
    coreValues.set('dcterms:modified', writeTime(Math.floor(latest.time / 1000) * 1000))
  }
  if (coreValues.size > 0) {
    const known = file.relatedPart(null, 'core-properties') ?? file.relatedPart(null, 'coreProperties')
    const path = known ?? 'docProps/core.xml'
    const source = (known && editor.text(known)) || EMPTY_CORE
    const edit = new SourcePartEdit(source)
    setTexts(edit, coreValues, { core: /xmlns:(\w+)="[^"]*core-properties"/.exec(source)?.[1]?.concat(':') ?? '' })
    if (known) editor.write(path, edit.toString())
    else {
      editor.add({
        path,
        contentType: 'application/vnd.openxmlformats-package.core-properties+xml',
        content: edit.toString(),
      })
      editor.relate(null, `${PACKAGE}/relationships/metadata/core-properties`, path)
    }
  }
  const extendedPath = file.relatedPart(null, 'extended-properties') ?? file.relatedPart(null, 'extendedProperties')
  const extendedValues = changesOf('extended', extended)
  if (extendedValues.size > 0) {
    const edit = new SourcePartEdit((extendedPath && editor.text(extendedPath)) || EMPTY_EXTENDED)
    setTexts(edit, extendedValues, { ep: '' })
    if (extendedPath) editor.write(extendedPath, edit.toString())
    else {
      const path = 'docProps/app.xml'
      const contentType = 'application/vnd.openxmlformats-officedocument.extended-properties+xml'
      editor.add({ path, contentType, content: edit.toString() })
      editor.relate(null, `${OFFICE}/relationships/extended-properties`, path)
    }
  }
  const own = changed.filter(isOf('custom'))
  const isPart = (name: string) => name.startsWith('quarnel.customXmlPart:')
  for (const name of own.filter(isPart)) writeCustomPart(save, name, text(name, 'custom'))
  const properties = own.filter((name) => !isPart(name))
  if (properties.length > 0) {
    writeCustomProperties(
      save,
      new Map(properties.map((name) => [name, text(name, 'custom')])),
      document.documentPropertyMetadata ?? {},
    )
  }
}

type Category = DocumentPropertyMetadata['category']
const categoryOf = ({ documentPropertyMetadata: known }: WordDocument, name: string): Category =>
  known?.[name]?.category ?? usualCategory(name)

const VALUE_ELEMENTS = { string: 'vt:lpwstr', number: 'vt:r8', boolean: 'vt:bool', date: 'vt:filetime' } as const
const isWhole = (value: string) => /^-?\d{1,10}$/.test(value.trim()) && Math.abs(Number(value)) < 2 ** 31
const CUSTOM = `${OFFICE}/custom-properties`
const VALUES = `${OFFICE}/docPropsVTypes`

/** Sets or removes properties that people have added. The others stay as they were written. */
function writeCustomProperties(
  { editor, file }: SaveContext,
  changes: ReadonlyMap<string, string | undefined>,
  metadata: Readonly<Record<string, DocumentPropertyMetadata>>,
): void {
  const known = file.relatedPart(null, 'custom-properties') ?? file.relatedPart(null, 'customProperties')
  const source =
    (known && editor.text(known)) || `${HEAD}<Properties xmlns="${CUSTOM}" xmlns:vt="${VALUES}"></Properties>`
  const edit = new SourcePartEdit(source)
  const { children } = edit.root
  let number = Math.max(1, ...children.map(({ attributes }) => Number(attributes.pid) || 0))
  // Parts may write the namespaces otherwise.
  const isUsual = source.includes(`xmlns="${CUSTOM}"`) && source.includes(`xmlns:vt="${VALUES}"`)
  const names = isUsual ? {} : { xmlns: CUSTOM, 'xmlns:vt': VALUES }
  for (const [name, value] of changes) {
    const element = children.find(({ attributes }) => attributes.name === name)
    if (value === undefined) {
      if (element) edit.replace(element, '')
      continue
    }
    const { valueType = 'string', formatId = CUSTOM_FORMAT } = metadata[name] ?? {}
    const type = valueType === 'number' && isWhole(value) ? 'vt:i4' : VALUE_ELEMENTS[valueType]
    const pid = element?.attributes.pid ?? ++number
    const start = tag('property', { ...names, fmtid: formatId, pid, name }).slice(0, -2)
    const xml = `${start}><${type}>${escapeXml10Text(value)}</${type}></property>`
    if (element) edit.replace(element, xml)
    else edit.insert(xml)
  }
  const content = edit.toString()
  if (known) return editor.write(known, content)
  const path = 'docProps/custom.xml'
  editor.add({ path, contentType: 'application/vnd.openxmlformats-officedocument.custom-properties+xml', content })
  editor.relate(null, `${OFFICE}/relationships/custom-properties`, path)
}

/** A Custom XML item is found by its root element; without a text it goes. */
function writeCustomPart({ editor, file }: SaveContext, key: string, text: string | undefined): void {
  const [namespace, localName] = JSON.parse(key.slice(key.indexOf(':') + 1)) as [string, string]
  const main = file.mainPart!
  const root = new RegExp(`<(?:[\\w.-]+:)?${localName.replace(/[^\w]/g, '\\$&')}\\b[^>]*>`)
  const found = file.loadRelationships(main).find(({ kind, partPath }) => {
    const start = kind === 'customXml' && partPath ? root.exec(file.load(partPath) ?? '')?.[0] : undefined
    return start !== undefined && start.includes(`"${namespace}"`)
  })
  if (found?.partPath && text !== undefined) editor.write(found.partPath, text)
  else if (found?.partPath) {
    editor.remove(found.partPath)
    editor.unrelate(main, found.id)
  } else if (text !== undefined) {
    const path = editor.freePath('customXml/item%.xml')
    editor.add({ path, contentType: 'application/xml', content: text })
    editor.relate(main, 'customXml', path)
  }
}
