import { CONTENT_TYPES_NAMESPACE_URI, RELATIONSHIPS_NAMESPACE_URI } from '../xml/namespaces'
import { assertValidXml10String } from '../xml/characters'
import { decodeSourceXmlPart } from '../xml/encoding'
import { readZip } from '../zip/reader'
import { isOpcPartName, sourcePartPathForRelationshipPart } from './part-paths'
import { inspectOfficePartXml, type PartXmlSummary } from './part-inspection'
import { RelationshipTypes, STRICT_RELATIONSHIPS_NS } from './relationship-types'

/** The content type that the main part must have, by file extension. */
const MAIN_CONTENT_TYPES: Readonly<Record<string, string>> = {
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet.main+xml',
  pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation.main+xml',
  vsdx: 'application/vnd.ms-visio.drawing.main+xml',
  docm: 'application/vnd.ms-word.document.macroEnabled.main+xml',
  xlsm: 'application/vnd.ms-excel.sheet.macroEnabled.main+xml',
  pptm: 'application/vnd.ms-powerpoint.presentation.macroEnabled.main+xml',
}

const MAIN_DOCUMENT_TYPES: readonly string[] = [
  RelationshipTypes.OfficeDocument,
  `${STRICT_RELATIONSHIPS_NS}/officeDocument`,
  'http://schemas.microsoft.com/visio/2010/relationships/document',
]
const WINDOWS_TYPE = 'http://schemas.microsoft.com/visio/2010/relationships/windows'
const VISIO = 'http://schemas.microsoft.com/office/visio/2012/main'
const CONTENT_TYPES = '[Content_Types].xml'

type Fail = (detail: string) => never

/**
 * Fails with the first fault for which an office program would refuse or repair the package. Files with other
 * extensions than those of documents aren't checked.
 */
export function assertOfficePackageIntegrity(bytes: Uint8Array, fileName: string): void {
  const extension = fileName.slice(fileName.lastIndexOf('.') + 1).toLowerCase()
  if (!Object.hasOwn(MAIN_CONTENT_TYPES, extension)) return
  const fail: Fail = (detail) => {
    throw new Error(`Cannot save ${extension.toUpperCase()}: ${detail}`)
  }
  const { names, summaries } = inspectParts(bytes, fail)
  const contentTypeOf = checkContentTypes(names, summaries, fail)
  const { ids, main, windows } = checkRelationships(names, summaries, fail)
  if (main === undefined || contentTypeOf(main) !== MAIN_CONTENT_TYPES[extension]) {
    fail('main document relationship or content type does not match the file extension')
  }
  if (extension === 'vsdx') {
    const part = windows.get(main)
    const root = part === undefined ? undefined : summaries.get(part)?.root
    const isWindows = root?.localName === 'Windows' && root.namespaceURI === VISIO
    if (!isWindows || contentTypeOf(part!) !== 'application/vnd.ms-visio.windows+xml') {
      fail('Visio needs a related Windows part with its content type')
    }
  }
  for (const [part, { references }] of summaries) {
    const lost = references.find(({ value }) => !ids.get(part)?.has(value))
    if (lost) fail(`${part}: unresolved ${lost.name}=${lost.value}`)
  }
}

interface InspectedParts {
  readonly names: ReadonlySet<string>
  readonly summaries: ReadonlyMap<string, PartXmlSummary>
}

function inspectParts(bytes: Uint8Array, fail: Fail): InspectedParts {
  const names = new Set<string>()
  const summaries = new Map<string, PartXmlSummary>()
  for (const entry of readZip(bytes).values()) {
    if (entry.isDirectory) continue
    names.add(entry.name)
    if (/\.(?:xml|rels|vml)$/i.test(entry.name)) {
      const text = decodeSourceXmlPart(entry.bytes())
      assertValidXml10String(text, entry.name)
      const summary = /\.vml$/i.test(entry.name)
        ? inspectVml(text, entry.name)
        : inspectOfficePartXml(text, entry.name, fail)
      if (summary) summaries.set(entry.name, summary)
    } else {
      // Reading to the end verifies the checksum.
      for (const _ of entry.pieces());
    }
  }
  return { names, summaries }
}

/** Office programs themselves write VML with tags that are never closed. What can't be read isn't checked further. */
function inspectVml(text: string, name: string): PartXmlSummary | undefined {
  let isReadable = true
  const summary = inspectOfficePartXml(text, name, () => (isReadable = false))
  return isReadable ? summary : undefined
}

function checkContentTypes(
  names: ReadonlySet<string>,
  summaries: ReadonlyMap<string, PartXmlSummary>,
  fail: Fail,
): (part: string) => string | undefined {
  const summary = summaries.get(CONTENT_TYPES)
  if (!summary || !isNamed(summary.root, CONTENT_TYPES_NAMESPACE_URI, 'Types')) fail('missing or invalid content types')
  const overrides = new Map<string, string>()
  const defaults = new Map<string, string>()
  for (const entry of summary.entries) {
    const isOverride = isNamed(entry, CONTENT_TYPES_NAMESPACE_URI, 'Override')
    if (!isOverride && !isNamed(entry, CONTENT_TYPES_NAMESPACE_URI, 'Default')) fail('invalid content type entry')
    const key = isOverride
      ? entry.attributes.get('PartName')?.replace(/^\//, '')
      : entry.attributes.get('Extension')?.toLowerCase()
    const contentType = entry.attributes.get('ContentType')
    const known = isOverride ? overrides : defaults
    if (!key || !contentType || known.has(key)) fail('missing or duplicate content type entry')
    if (isOverride && !names.has(key)) fail(`content type points to missing part ${key}`)
    known.set(key, contentType)
  }
  const contentTypeOf = (part: string) =>
    overrides.get(part) ?? defaults.get(part.slice(part.lastIndexOf('.') + 1).toLowerCase())
  for (const part of names) {
    if (part !== CONTENT_TYPES && isOpcPartName(part) && !contentTypeOf(part)) fail(`missing content type for ${part}`)
  }
  return contentTypeOf
}

function checkRelationships(names: ReadonlySet<string>, summaries: ReadonlyMap<string, PartXmlSummary>, fail: Fail) {
  /** By source part; the empty text stands for the package. */
  const ids = new Map<string, Set<string>>()
  const windows = new Map<string, string>()
  let main: string | undefined
  for (const [part, { root, entries }] of summaries) {
    if (!part.endsWith('.rels')) continue
    if (!isNamed(root, RELATIONSHIPS_NAMESPACE_URI, 'Relationships')) fail(`invalid relationships part ${part}`)
    const written = sourcePartPathForRelationshipPart(part)
    const source = written ?? ''
    if (written === undefined || (source && !names.has(source))) fail(`relationships have no source part: ${part}`)
    const known = new Set<string>()
    ids.set(source, known)
    for (const entry of entries) {
      const id = entry.attributes.get('Id')
      const target = entry.attributes.get('Target')
      const type = entry.attributes.get('Type')
      const isSound = isNamed(entry, RELATIONSHIPS_NAMESPACE_URI, 'Relationship') && id && target && type
      if (!isSound || known.has(id)) fail(`invalid or duplicate relationship in ${part}`)
      known.add(id)
      if (entry.attributes.get('TargetMode') === 'External') continue
      const resolved = resolveRelationshipTargetForCheck(source, target)
      if (!names.has(resolved)) fail(`${part} points to missing part ${resolved}`)
      if (type === WINDOWS_TYPE) windows.set(source, resolved)
      if (source || !MAIN_DOCUMENT_TYPES.includes(type)) continue
      if (main !== undefined) fail('multiple main document relationships')
      main = resolved
    }
  }
  return { ids, main, windows }
}

/** The part that a target names, as strictly as a check needs it. The empty source is the package. */
export function resolveRelationshipTargetForCheck(source: string, target: string): string {
  const path = target.startsWith('/') ? target.slice(1) : source.slice(0, source.lastIndexOf('/') + 1) + target
  const segments: string[] = []
  for (const segment of decodeURIComponent(path.replace(/#.*$/s, '')).split('/')) {
    if (!segment || segment === '.') continue
    if (segment !== '..') segments.push(segment)
    else if (segments.pop() === undefined) throw new Error(`Relationship escapes package: ${target}`)
  }
  return segments.join('/')
}

function isNamed(element: PartXmlSummary['root'], namespaceURI: string, localName: string): boolean {
  return element.namespaceURI === namespaceURI && element.localName === localName
}
