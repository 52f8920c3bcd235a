import { attributeText } from '../xml/characters'
import { RELATIONSHIPS_NAMESPACE_URI } from '../xml/namespaces'
import type { OpenXmlPackage } from './open-package'
import { relationshipPartPathForSourcePart, relationshipTargetForPart } from './part-paths'

/** What main parts are tied to themselves. Content types and relationships name it by the same word. */
const KINDS =
  /^(?:styles|numbering|settings|webSettings|fontTable|footnotes|endnotes|comments|header|footer|theme|worksheet|sharedStrings|slideMaster|notesMaster|handoutMaster|slide|presProps|viewProps|tableStyles|pages|masters|windows)$/

/** Elements of main parts that name a relationship. */
const NAMED_BY: Readonly<Record<string, string>> = {
  headerReference: 'header',
  footerReference: 'footer',
  sheet: 'worksheet',
  sldMasterId: 'slideMaster',
  notesMasterId: 'notesMaster',
  handoutMasterId: 'handoutMaster',
  sldId: 'slide',
  blip: 'image',
  imagedata: 'image',
}

const isVisio = (type: string) => type.includes('visio')

function kindOf(type: string): string | undefined {
  if (type.startsWith('image/')) return 'image'
  const word = /\.(\w+)\+xml$/.exec(type)?.[1]
  return word !== undefined && KINDS.test(word) ? word : undefined
}

interface LostLinks {
  readonly path: string
  readonly text: string
}

/**
 * The list of relationships that a package's main part has lost, made anew: parts of one kind are taken in the order of
 * their numbers, as programs write them. Nothing where the list exists, or where there is nothing to be tied to.
 */
export function lostLinks(file: OpenXmlPackage): LostLinks | undefined {
  const main = file.mainPart
  if (main === undefined) return undefined
  const path = relationshipPartPathForSourcePart(main)
  if (file.get(path)) return undefined
  const folder = main.slice(0, main.lastIndexOf('/') + 1)
  const found = [...file.entries.keys()]
    .filter((name) => name !== main && name.startsWith(folder))
    .map((name) => ({ name, type: file.contentType(name), kind: kindOf(file.contentType(name)) }))
    .filter(({ kind }) => kind !== undefined)
    .sort((one, other) => one.name.localeCompare(other.name, 'en', { numeric: true }))
  if (!found.some(({ kind }) => kind !== 'image')) return undefined

  const ids = new Map<string, Set<string>>()
  const source = file.load(main) ?? ''
  for (const [, element, id] of source.matchAll(/<(?:\w+:)?(\w+)\b[^>]*?\s\w+:(?:id|embed)="([^"]+)"/g)) {
    const kind = NAMED_BY[element!]
    if (kind) ids.set(kind, (ids.get(kind) ?? new Set()).add(id!))
  }
  const waiting = new Map(Array.from(ids, ([kind, all]) => [kind, [...all]]))
  let number = 0
  const relationships = found.map(({ name, type, kind }) => {
    const id = waiting.get(kind!)?.shift() ?? `lost${++number}`
    const base = isVisio(type)
      ? 'http://schemas.microsoft.com/visio/2010/relationships'
      : 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
    const target = attributeText(relationshipTargetForPart(main, name))
    return `<Relationship Id="${attributeText(id)}" Type="${base}/${kind}" Target="${target}"/>`
  })
  const text = `<Relationships xmlns="${RELATIONSHIPS_NAMESPACE_URI}">${relationships.join('')}</Relationships>`
  return { path, text: `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n${text}` }
}
