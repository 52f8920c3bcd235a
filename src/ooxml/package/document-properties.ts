import { type EditableElement, EditablePart, newEditableElement } from '../xml/editable'
import { declaredPrefixes, officeNamespace } from '../xml/namespaces'
import { XmlScanner } from '../xml/scanner'
import type { PackageEditor } from './package-editor'
import { RelationshipTypes } from './relationship-types'

/** What the core properties part of a package tells. */
export interface CoreProperties {
  readonly title?: string
  readonly description?: string
  readonly subject?: string
  readonly creator?: string
  readonly keywords?: string
  readonly language?: string
  readonly lastModifiedBy?: string
  readonly revision?: number
}

/** What the extended properties part tells of the program and the size of the document. */
export interface ExtendedProperties {
  readonly template?: string
  readonly application?: string
  readonly company?: string
  readonly appVersion?: string
  /** Minutes of editing. */
  readonly totalTime?: number
  readonly pages?: number
  readonly words?: number
  readonly characters?: number
  readonly lines?: number
  readonly paragraphs?: number
}

const CORE_TEXTS = ['title', 'description', 'subject', 'creator', 'keywords', 'language', 'lastModifiedBy']
const EXTENDED_TEXTS = ['Template', 'Application', 'Company', 'AppVersion']
const EXTENDED_NUMBERS = ['TotalTime', 'Pages', 'Words', 'Characters', 'Lines', 'Paragraphs']

/** Reads a core properties part. Of two equal elements the later one counts. */
export function parseCoreProps(part: string | Uint8Array): CoreProperties {
  return readProperties(part, CORE_TEXTS, ['revision'])
}

export function parseExtendedProps(part: string | Uint8Array): ExtendedProperties {
  return readProperties(part, EXTENDED_TEXTS, EXTENDED_NUMBERS)
}

function readProperties(
  part: string | Uint8Array,
  texts: readonly string[],
  numbers: readonly string[],
): Record<string, string | number> {
  const properties: Record<string, string | number> = {}
  const xml = new XmlScanner(part)
  while (xml.next()) {
    if (xml.kind !== 'start' || xml.depth !== 2) continue
    const name = xml.localName
    const key = name[0]!.toLowerCase() + name.slice(1)
    if (texts.includes(name)) properties[key] = xml.readText()
    else if (numbers.includes(name)) {
      const number = Number.parseInt(xml.readText(), 10)
      if (!Number.isNaN(number)) properties[key] = number
    }
  }
  return properties
}

const HEAD = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'

/** The parts that tell of a document as a whole. Some programs write the kind of their relationship otherwise. */
const PARTS = {
  core: {
    path: 'docProps/core.xml',
    kinds: ['core-properties', 'coreProperties'],
    relationship: RelationshipTypes.CoreProperties,
    contentType: 'application/vnd.openxmlformats-package.core-properties+xml',
    empty: `<cp:coreProperties${declaredPrefixes('cp dc dcterms xsi')}/>`,
  },
  extended: {
    path: 'docProps/app.xml',
    kinds: ['extended-properties', 'extendedProperties'],
    relationship: 'extended-properties',
    contentType: 'application/vnd.openxmlformats-officedocument.extended-properties+xml',
    empty: `<Properties xmlns="${officeNamespace('ep')}"/>`,
  },
  custom: {
    path: 'docProps/custom.xml',
    kinds: ['custom-properties', 'customProperties'],
    relationship: 'custom-properties',
    contentType: 'application/vnd.openxmlformats-officedocument.custom-properties+xml',
    empty: `<Properties xmlns="${officeNamespace('op')}"${declaredPrefixes('vt')}/>`,
  },
} as const

export interface PropertiesOptions {
  /** Whether a package without such a part gets one; true by default. */
  readonly creates?: boolean
}

/** Changes one of the parts that tell of the document as a whole. */
export function changeProperties(
  editor: PackageEditor,
  part: keyof typeof PARTS,
  change: (root: EditableElement) => void,
  { creates = true }: PropertiesOptions = {},
): void {
  const { path, kinds, relationship, contentType, empty } = PARTS[part]
  const known = editor.relationships(null).find(({ kind }) => (kinds as readonly string[]).includes(kind))?.partPath
  if (known === undefined && !creates) return
  // A damaged part may hold nothing that can be read.
  const edited = new EditablePart((known !== undefined && editor.text(known)) || HEAD + empty)
  change(edited.root)
  if (!edited.root.isTouched) return
  if (known !== undefined) return editor.write(known, edited.write())
  editor.add({ path, contentType, content: edited.write() })
  editor.relate(null, relationship, path)
}

/** Sets elements that hold nothing but a text, by names such as "dc:title"; undefined takes one away. */
export function setPropertyTexts(root: EditableElement, values: ReadonlyMap<string, string | undefined>): void {
  for (const [name, value] of values) {
    const known = root.child(name)
    if (value === undefined) root.drop(known)
    else if (known) known.setText(value)
    else {
      const type = name.startsWith('dcterms:') ? { 'xsi:type': 'dcterms:W3CDTF' } : {}
      root.insert(newEditableElement(name, type, [], value))
    }
  }
}

/** Title, author, times and the like, by names such as "dc:title"; undefined takes one away. */
export function writeCoreProperties(
  editor: PackageEditor,
  values: ReadonlyMap<string, string | undefined>,
  options?: PropertiesOptions,
): void {
  if (values.size > 0) changeProperties(editor, 'core', (root) => setPropertyTexts(root, values), options)
}
