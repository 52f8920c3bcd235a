import { escapeXml10Text, officeNamespace } from '@/ooxml'
import { type CitationLibrary, type CitationName, type CitationSource, findCitationStyle } from '@/word/model'
import {
  ALL_CONTAINERS,
  CONTAINERS,
  readSource,
  SOURCE_TEXTS,
  SOURCE_TYPES,
  SOURCES_NAMESPACES,
  sourcesElement,
} from '../read/sources'
import { parseElement, type XmlElement } from '../xml/element'
import type { SaveContext } from './part-writer'
import { writeAttributes } from './property-table'
import { saysTheSame } from './source'

const [NAMESPACE] = [...SOURCES_NAMESPACES] as [string]
const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'

const element = (name: string, text: string) => (text === '' ? '' : `<b:${name}>${escapeXml10Text(text)}</b:${name}>`)
const textOf = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() : ''

function writeNames(role: string, names: readonly CitationName[] | undefined): string {
  if (!names?.length) return ''
  const literal = names.length === 1 ? textOf(names[0]!.literal) : ''
  if (literal) return `<b:${role}>${element('Corporate', literal)}</b:${role}>`
  const people = names.map((name) => {
    const [first = '', ...middle] = textOf(name.given).split(/\s+/)
    const last = [name['non-dropping-particle'], name.family ?? name.literal].map(textOf).filter(Boolean).join(' ')
    return `<b:Person>${element('Last', last)}${element('First', first)}${element('Middle', middle.join(' '))}</b:Person>`
  })
  return `<b:${role}><b:NameList>${people.join('')}</b:NameList></b:${role}>`
}

function writeDate(date: CitationSource['issued'], suffix: string): string {
  const [year, month, day] = (date?.['date-parts']?.[0] ?? []).map(textOf)
  return (
    element(`Year${suffix}`, year || textOf(date?.literal)) +
    element(`Month${suffix}`, month ?? '') +
    element(`Day${suffix}`, day ?? '')
  )
}

const OWN = new Set(
  [
    'Tag SourceType Author Year Month Day YearAccessed MonthAccessed DayAccessed'.split(' '),
    SOURCE_TEXTS.map(([name]) => name),
    ALL_CONTAINERS,
  ]
    .flat()
    .map((name) => `b:${name}`),
)

function writeSource(
  source: CitationSource,
  before: { readonly element: XmlElement; readonly text: string } | undefined,
): string {
  if (before && saysTheSame(readSource(before.element), source))
    return before.text.slice(before.element.start, before.element.end)
  const kind = SOURCE_TYPES.find(([, type]) => type === (source.type ?? 'document'))?.[0] ?? 'Misc'
  const kept = before?.element.children.filter(({ name }) => !OWN.has(name)) ?? []
  const authors = writeNames('Author', source.author) + writeNames('Editor', source.editor)
  return (
    `<b:Source xmlns:b="${NAMESPACE}">${element('Tag', source.id)}${element('SourceType', kind)}` +
    (authors && `<b:Author>${authors}</b:Author>`) +
    SOURCE_TEXTS.map(([name, field]) => element(name, textOf(source[field]))).join('') +
    element(CONTAINERS[kind]?.[0] ?? 'PublicationTitle', textOf(source['container-title'])) +
    writeDate(source.issued, '') +
    writeDate(source.accessed, 'Accessed') +
    kept.map(({ start, end }) => before!.text.slice(start, end)).join('') +
    '</b:Source>'
  )
}

/** What a source says that its element has no place for. */
export function extraFields(source: CitationSource): Readonly<Record<string, unknown>> {
  const written: CitationSource = readSource(parseElement(writeSource(source, undefined)))
  return Object.fromEntries(Object.entries(source).filter(([field, value]) => !saysTheSame(written[field], value)))
}

/** Writes the works that the document cites, with the chosen style. */
export function writeCitationLibrary(
  { editor, file, isStrict }: SaveContext,
  library: CitationLibrary | undefined,
): void {
  const main = file.mainPart!
  const known = file
    .loadRelationships(main)
    .find(({ kind, partPath }) => kind === 'customXml' && partPath && sourcesElement(file.load(partPath) ?? ''))
  if (!library && !known) return
  const { styleId = 'apa', sources = [] } = library ?? {}
  const style = findCitationStyle(styleId)
  const text = (known?.partPath && file.load(known.partPath)) || ''
  const root = text ? sourcesElement(text) : undefined
  const before = new Map(
    root?.children.filter(({ name }) => name === 'b:Source').map((one) => [readSource(one).id, { element: one, text }]),
  )
  const list = (sources as readonly CitationSource[]).map((source) => writeSource(source, before.get(source.id)))
  const attributes = { SelectedStyle: style?.selectedStyle ?? '', StyleName: style?.name ?? styleId }
  const namespace = isStrict ? [...SOURCES_NAMESPACES][1]! : NAMESPACE
  // What an element of before was written with stays declared.
  const declared = /^<[^\s/>]+([^>]*?)\/?>/.exec(text.slice(root?.start ?? 0))?.[1] ?? ''
  const others = [...declared.matchAll(/\sxmlns(?::[\w.-]+)?="[^"]*"/g)].map(([one]) => one)
  const names = [...new Set([` xmlns:b="${namespace}"`, ...others])].join('')
  const content = `${HEAD}<b:Sources${names}${writeAttributes(attributes)}>${list.join('').replaceAll(` xmlns:b="${NAMESPACE}"`, '')}</b:Sources>`
  if (known?.partPath) return editor.write(known.partPath, content)
  const path = editor.freePath('customXml/item%.xml')
  editor.add({ path, contentType: 'application/xml', content })
  editor.relate(main, 'customXml', path)
  const base = officeNamespace('ds')
  const properties = path.replace('item', 'itemProps')
  editor.add({
    path: properties,
    contentType: 'application/vnd.openxmlformats-officedocument.customXmlProperties+xml',
    content:
      `${HEAD}<ds:datastoreItem ds:itemID="{7D4A9B30-58C1-4E26-9F6B-2A1C0E8D5F47}" xmlns:ds="${base}"><ds:schemaRefs>` +
      `<ds:schemaRef ds:uri="${namespace}"/></ds:schemaRefs></ds:datastoreItem>`,
  })
  editor.relate(path, 'customXmlProps', properties)
}
