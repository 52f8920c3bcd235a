import { escapeXml10Text } from '@/ooxml'
import type { WordDocument } from '@/word/model'
import { CORE_PROPERTIES, CUSTOM_FORMAT, EXTENDED_PROPERTIES } from '../read/properties'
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
  const text = (name: string) => (now[name] === undefined ? undefined : String(now[name]))

  const coreValues = new Map(
    changed.flatMap((name) => (core.has(name) ? [[core.get(name)!, text(name)] as const] : [])),
  )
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
  const extendedValues = new Map(
    changed.flatMap((name) => (extended.has(name) ? [[extended.get(name)!, text(name)] as const] : [])),
  )
  if (extendedPath && extendedValues.size > 0) {
    const edit = new SourcePartEdit(editor.text(extendedPath)!)
    setTexts(edit, extendedValues, { ep: '' })
    editor.write(extendedPath, edit.toString())
  }
  const own = changed.filter((name) => !core.has(name) && !extended.has(name))
  const parts = own.filter((name) => name.startsWith('quarnel.customXmlPart:'))
  for (const name of parts) writeCustomPart(save, name, text(name))
  if (own.length > parts.length) writeCustomProperties(save, document)
}

const VALUE_ELEMENTS = { string: 'vt:lpwstr', number: 'vt:r8', boolean: 'vt:bool', date: 'vt:filetime' } as const

function writeCustomProperties(
  { editor, file }: SaveContext,
  { documentProperties = {}, documentPropertyMetadata = {} }: WordDocument,
): void {
  const properties = Object.entries(documentProperties).filter(
    ([name]) => !core.has(name) && !extended.has(name) && !name.startsWith('quarnel.customXmlPart:'),
  )
  const entries = properties.map(([name, value], index) => {
    const { valueType = 'string', formatId = CUSTOM_FORMAT } = documentPropertyMetadata[name] ?? {}
    const element = VALUE_ELEMENTS[valueType]
    const start = tag('property', { fmtid: formatId, pid: index + 2, name }).slice(0, -2)
    return `${start}><${element}>${escapeXml10Text(String(value))}</${element}></property>`
  })
  const content = `${HEAD}<Properties xmlns="${OFFICE}/custom-properties" xmlns:vt="${OFFICE}/docPropsVTypes">${entries.join('')}</Properties>`
  const known = file.relatedPart(null, 'custom-properties') ?? file.relatedPart(null, 'customProperties')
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
