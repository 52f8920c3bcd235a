import { escapeXml10Text } from '../xml/characters'
import { tag } from '../xml/markup'
import {
  CONTENT_TYPES_NAMESPACE_URI,
  declaredPrefixes,
  officeNamespace,
  RELATIONSHIPS_NAMESPACE_URI,
} from '../xml/namespaces'
import { createZipEntry } from '../zip/entry'
import { writeZip } from '../zip/writer'
import { relationshipPartPathForSourcePart, relationshipTargetForPart } from './part-paths'
import { RelationshipTypes } from './relationship-types'

const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'

/** A relationship's type, of which the last word is enough for those of the standard, and the part that it leads to. */
type Relation = readonly [kind: string, path: string]

export interface NewPackagePart {
  readonly path: string
  readonly type: string
  /** XML without the declaration that begins it, or the bytes of anything else. */
  readonly text: string | Uint8Array
  /** What this part refers to, as `rId1`, `rId2` and so on. */
  readonly relations?: readonly Relation[]
}

export interface NewPackageOptions {
  /** The type of the relationship that leads to the main part; "officeDocument" by default. */
  readonly mainKind?: string
  /** Title, author, times and the like, by names such as "dc:title". */
  readonly properties?: Readonly<Record<string, string | undefined>>
  /** The elements by which a program tells of itself. */
  readonly extended?: string
  /** When all parts are said to have been written. */
  readonly modified?: Date
}

/** The package of a new document; the first part is the main one. */
export function createPackage(
  parts: readonly NewPackagePart[],
  { mainKind = 'officeDocument', properties = {}, extended, modified }: NewPackageOptions = {},
): Uint8Array<ArrayBuffer> {
  const core = Object.entries(properties).map(([name, value]) =>
    value ? tag(name, name.startsWith('dcterms:') ? { 'xsi:type': 'dcterms:W3CDTF' } : {}, escapeXml10Text(value)) : '',
  )
  const all: NewPackagePart[] = [
    ...parts,
    {
      path: 'docProps/core.xml',
      type: 'application/vnd.openxmlformats-package.core-properties+xml',
      text: `<cp:coreProperties${declaredPrefixes('cp dc dcterms xsi')}>${core.join('')}</cp:coreProperties>`,
    },
  ]
  const relations: Relation[] = [
    [mainKind, parts[0]!.path],
    [RelationshipTypes.CoreProperties, 'docProps/core.xml'],
  ]
  if (extended !== undefined) {
    const path = 'docProps/app.xml'
    const type = 'application/vnd.openxmlformats-officedocument.extended-properties+xml'
    all.push({ path, type, text: tag('Properties', { xmlns: officeNamespace('ep') }, extended) })
    relations.push(['extended-properties', path])
  }
  const defaults =
    '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>' +
    '<Default Extension="xml" ContentType="application/xml"/>'
  const overrides = all.map(({ path, type }) => tag('Override', { PartName: `/${path}`, ContentType: type }))
  const types = tag('Types', { xmlns: CONTENT_TYPES_NAMESPACE_URI }, defaults + overrides.join(''))
  const contents: [path: string, content: string | Uint8Array][] = [
    ['[Content_Types].xml', types],
    ['_rels/.rels', relationships(null, relations)],
    ...all.flatMap(({ path, text, relations: own = [] }): typeof contents => [
      [path, text],
      ...(own.length > 0
        ? [[relationshipPartPathForSourcePart(path), relationships(path, own)] as [string, string]]
        : []),
    ]),
  ]
  const encoder = new TextEncoder()
  return writeZip(
    contents.map(([path, content]) =>
      createZipEntry(path, typeof content === 'string' ? encoder.encode(HEAD + content) : content, { modified }),
    ),
  )
}

function relationships(source: string | null, relations: readonly Relation[]): string {
  const list = relations.map(([kind, path], index) =>
    tag('Relationship', {
      Id: `rId${index + 1}`,
      Type: kind.includes(':') ? kind : `${officeNamespace('r')}/${kind}`,
      Target: relationshipTargetForPart(source, path),
    }),
  )
  return tag('Relationships', { xmlns: RELATIONSHIPS_NAMESPACE_URI }, list.join(''))
}

/** A part to which the main one refers. */
export interface NewRelatedPart extends NewPackagePart {
  /** The relationship's type: the last word of an office one, such as "styles", else the whole address. */
  readonly kind: string
}

/** The package of a new document. The main part knows the others as `rId1`, `rId2` and so on, in their order. */
export const createOfficePackage = (main: NewPackagePart, parts: readonly NewRelatedPart[]): Uint8Array<ArrayBuffer> =>
  createPackage([{ ...main, relations: parts.map(({ kind, path }) => [kind, path]) }, ...parts])
