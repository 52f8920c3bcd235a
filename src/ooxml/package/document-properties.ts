import { type EditableElement, EditablePart, newEditableElement } from '../xml/editable'
import { declaredPrefixes, officeNamespace } from '../xml/namespaces'
import type { OpenXmlPackage } from './open-package'
import type { PackageEditor } from './package-editor'
import { RelationshipTypes } from './relationship-types'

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

/** When the document was saved last, as its package tells it, in milliseconds since the epoch; 0 when it doesn't. */
export function lastSavedAt(file: OpenXmlPackage): number {
  const path = file.relatedPart(null, 'core-properties') ?? file.relatedPart(null, 'coreProperties')
  const [, text = ''] = /<dcterms:modified\b[^>]*>\s*([^<\s]*)/.exec((path && file.load(path)) ?? '') ?? []
  return Date.parse(text) || 0
}

/** Title, author, times and the like, by names such as "dc:title"; undefined takes one away. */
export function writeCoreProperties(
  editor: PackageEditor,
  values: ReadonlyMap<string, string | undefined>,
  options?: PropertiesOptions,
): void {
  if (values.size > 0) changeProperties(editor, 'core', (root) => setPropertyTexts(root, values), options)
}
