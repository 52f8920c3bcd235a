/*
 * Checks that the parts of an Office package fit together, and throws the first fault that counts.
 * `faultsOf` does the work: it inspects the parts into summaries, checks the content types, then
 * the relationships, and last whether the references in the parts lead anywhere. These steps share
 * the set of part names, the summaries and one callback that gathers faults, so their order
 * decides which fault is thrown. For a file that was opened before, the same steps run over its
 * old entries, and what they find is taken off the new list.
 */
import { CONTENT_TYPES_NAMESPACE_URI, RELATIONSHIPS_NAMESPACE_URI } from '../xml/namespaces'
import { assertValidXml10String } from '../xml/characters'
import { decodeSourceXmlPart } from '../xml/encoding'
import { changedEntries, type ZipEntry } from '../zip/entry'
import { ZipError } from '../zip/error'
import { readZip } from '../zip/reader'
import { mendPackage } from './mending'
import { isOpcPartName, relationshipPartPathForSourcePart, sourcePartPathForRelationshipPart } from './part-paths'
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

/**
 * The main part may be named by the usual relationship type, by that of the strict format or by
 * Visio's own.
 */
const MAIN_DOCUMENT_TYPES: readonly string[] = [
  RelationshipTypes.OfficeDocument,
  `${STRICT_RELATIONSHIPS_NS}/officeDocument`,
  'http://schemas.microsoft.com/visio/2010/relationships/document',
]
const WINDOWS_TYPE = 'http://schemas.microsoft.com/visio/2010/relationships/windows'
const VISIO = 'http://schemas.microsoft.com/office/visio/2012/main'
const CONTENT_TYPES = '[Content_Types].xml'

/**
 * Reporting doesn't stop the check: the steps go on after a fault and must cope with what is
 * missing.
 */
type Report = (fault: string) => void
type Entries = ReadonlyMap<string, ZipEntry>

/**
 * Fails with the first fault for which an office program would refuse or repair the package. Files with other
 * extensions than those of documents aren't checked. Given the file that was opened, only what came since then counts:
 * faults that it had itself must not keep people from saving.
 */
export function assertOfficePackageIntegrity(bytes: Uint8Array, fileName: string, opened?: Uint8Array): void {
  // For a name without a dot `lastIndexOf` gives -1, so the slice starts at 0 and the whole name
  // counts as the extension.
  const extension = fileName.slice(fileName.lastIndexOf('.') + 1).toLowerCase()
  // `hasOwn` keeps a name such as `a.constructor` from matching a property that all objects
  // inherit.
  if (!Object.hasOwn(MAIN_CONTENT_TYPES, extension)) return
  // Undefined if no opened file was given and also if it can't be read as a zip. In both cases all
  // parts are inspected.
  const before = opened && packageEntries(opened)
  const found = faultsOf(readZip(bytes), extension, before)
  if (found.length === 0) return
  // The old package is checked in full, and only once the new one has shown a fault. The place is
  // cut from unresolved references alone: `word/a.xml: unresolved r:id=r9` becomes `unresolved
  // r:id=r9`, while other faults keep their part name.
  const known = new Set(before && faultsOf(before, extension).map(withoutPlace))
  let fault = found.find((one) => !known.has(withoutPlace(one)))
  // A damaged file was mended before it opened: what it has lost stays lost.
  const mended = fault === undefined || !opened ? undefined : mendedEntries(opened)
  if (mended) {
    for (const one of faultsOf(mended, extension)) known.add(withoutPlace(one))
    // The search starts again from the first fault, now that those of the mended file are known
    // too.
    fault = found.find((one) => !known.has(withoutPlace(one)))
  }
  if (fault !== undefined) throw new Error(`Cannot save ${extension.toUpperCase()}: ${fault}`)
}

/** A copied slide misses the picture that its original has lost. */
const withoutPlace = (fault: string): string => fault.replace(/^.*: (?=unresolved )/, '')

/** Documents of older programs are no packages, and damaged ones may have lost the list of their parts. */
const packageEntries = (bytes: Uint8Array) => unlessDamaged(() => readZip(bytes))

const mendedEntries = (bytes: Uint8Array) =>
  unlessDamaged(() => {
    // If there is nothing to read after mending, the result is undefined, and the fault found
    // before stands.
    const mended = mendPackage(bytes)
    return mended && readZip(mended.bytes)
  })

function unlessDamaged(read: () => Entries | undefined): Entries | undefined {
  try {
    return read()
  } catch (error) {
    // Only a `ZipError` means that the bytes are damaged. Anything else is passed on, so that a
    // mistake in the code doesn't pass for a damaged file.
    if (error instanceof ZipError) return undefined
    throw error
  }
}

/** In the order in which they are found. Parts that are as they were before, with all that they lead to, aren't read. */
function faultsOf(entries: Entries, extension: string, before?: Entries): readonly string[] {
  const faults: string[] = []
  const report: Report = (fault) => void faults.push(fault)
  const changed = before && new Set(changedEntries(before, entries))
  // Without older entries each part counts as changed. A part also counts if just its
  // relationships changed, since dropping `r1` there breaks a reference in a part that is itself
  // untouched.
  const isChanged = (name: string) =>
    !changed || changed.has(name) || changed.has(relationshipPartPathForSourcePart(name))
  const { names, summaries } = inspectParts(entries, isChanged, report)
  const contentTypeOf = checkContentTypes(names, summaries, report)
  const { ids, main, windows } = checkRelationships(names, summaries, report)
  if (main === undefined || contentTypeOf(main) !== MAIN_CONTENT_TYPES[extension]) {
    report('main document relationship or content type does not match the file extension')
  }
  if (extension === 'vsdx') {
    const part = main === undefined ? undefined : windows.get(main)
    const entry = part === undefined ? undefined : entries.get(part)
    // An unchanged windows part has no summary yet, so it is read here. Without a part or an
    // entry, `root` is undefined and the fault below is reported.
    const root = entry && (summaries.get(part!) ?? tryInspecting(entry, report))?.root
    const isWindows = root?.localName === 'Windows' && root.namespaceURI === VISIO
    if (!isWindows || contentTypeOf(part!) !== 'application/vnd.ms-visio.windows+xml') {
      report('Visio needs a related Windows part with its content type')
    }
  }
  // Runs last because it needs the ids of all relationship parts. A part without relationships has
  // no set of ids, so each of its references is a fault.
  for (const [part, { references }] of summaries) {
    for (const { name, value } of references) {
      if (!ids.get(part)?.has(value)) report(`${part}: unresolved ${name}=${value}`)
    }
  }
  return faults
}

/**
 * `names` holds all entries but directories, while `summaries` has only those that were read as
 * XML without failing.
 */
interface InspectedParts {
  readonly names: ReadonlySet<string>
  readonly summaries: ReadonlyMap<string, PartXmlSummary>
}

/** Parts that tie others together, and are small. */
const LINKS = /\.rels$|^\[Content_Types\]\.xml$/i

function inspectParts(entries: Entries, isChanged: (name: string) => boolean, report: Report): InspectedParts {
  const names = new Set<string>()
  const summaries = new Map<string, PartXmlSummary>()
  for (const entry of entries.values()) {
    const { name } = entry
    if (entry.isDirectory) continue
    // Comes before the skip below: an unchanged part isn't read, but it must still be known as a
    // target.
    names.add(name)
    // Content types and relationships are read even if unchanged, since the changed parts are
    // checked against them.
    if (!LINKS.test(name) && !isChanged(name)) continue
    const summary = tryInspecting(entry, report)
    if (summary) summaries.set(name, summary)
  }
  return { names, summaries }
}

/**
 * Turns a part that can't be read into a fault, so that the remaining parts are still inspected.
 */
function tryInspecting(entry: ZipEntry, report: Report): PartXmlSummary | undefined {
  try {
    return inspectPart(entry, report)
  } catch (error) {
    report(error instanceof Error ? error.message : String(error))
    return undefined
  }
}

function inspectPart(entry: ZipEntry, report: Report): PartXmlSummary | undefined {
  const { name } = entry
  if (!/\.(?:xml|rels|vml)$/i.test(name)) {
    // Reading to the end verifies the checksum.
    for (const _ of entry.pieces());
    return undefined
  }
  const text = decodeSourceXmlPart(entry.bytes())
  assertValidXml10String(text, name)
  return /\.vml$/i.test(name) ? inspectVml(text, name) : inspectOfficePartXml(text, name, report)
}

/** Office programs themselves write VML with tags that are never closed. What can't be read isn't checked further. */
function inspectVml(text: string, name: string): PartXmlSummary | undefined {
  let isReadable = true
  // The faults themselves are dropped and only the flag is kept. Without a summary, the references
  // in such a part aren't checked either.
  const summary = inspectOfficePartXml(text, name, () => (isReadable = false))
  return isReadable ? summary : undefined
}

function checkContentTypes(
  names: ReadonlySet<string>,
  summaries: ReadonlyMap<string, PartXmlSummary>,
  report: Report,
): (part: string) => string | undefined {
  // If the list is lost or couldn't be read, both are undefined: the fault is reported and the
  // maps below stay empty.
  const { root, entries } = summaries.get(CONTENT_TYPES) ?? {}
  if (!root || !isNamed(root, CONTENT_TYPES_NAMESPACE_URI, 'Types')) report('missing or invalid content types')
  const overrides = new Map<string, string>()
  const defaults = new Map<string, string>()
  for (const entry of entries ?? []) {
    const isOverride = isNamed(entry, CONTENT_TYPES_NAMESPACE_URI, 'Override')
    if (!isOverride && !isNamed(entry, CONTENT_TYPES_NAMESPACE_URI, 'Default')) {
      report('invalid content type entry')
      continue
    }
    // Part names lose their leading slash to match the names in the zip. Extensions are compared
    // without regard to case, so `XML` after `xml` is a duplicate.
    const key = isOverride
      ? entry.attributes.get('PartName')?.replace(/^\//, '')
      : entry.attributes.get('Extension')?.toLowerCase()
    const contentType = entry.attributes.get('ContentType')
    // Duplicates are looked for in each map by itself, so an override may stand beside a default
    // that fits the same part.
    const known = isOverride ? overrides : defaults
    if (!key || !contentType || known.has(key)) {
      report('missing or duplicate content type entry')
      continue
    }
    if (isOverride && !names.has(key)) report(`content type points to missing part ${key}`)
    known.set(key, contentType)
  }
  const contentTypeOf = (part: string) =>
    overrides.get(part) ?? defaults.get(part.slice(part.lastIndexOf('.') + 1).toLowerCase())
  for (const part of names) {
    // The list of content types needs no type for itself, and entries whose names can't be those
    // of parts are passed over.
    if (part !== CONTENT_TYPES && isOpcPartName(part) && !contentTypeOf(part))
      report(`missing content type for ${part}`)
  }
  return contentTypeOf
}

function checkRelationships(
  names: ReadonlySet<string>,
  summaries: ReadonlyMap<string, PartXmlSummary>,
  report: Report,
) {
  /** By source part; the empty text stands for the package. */
  const ids = new Map<string, Set<string>>()
  const windows = new Map<string, string>()
  let main: string | undefined
  /** Names that are stored with the escapes of addresses, by what these say. */
  const escaped = new Map([...names].flatMap((name) => (name.includes('%') ? [[plainName(name), name]] : [])))
  for (const [part, { root, entries }] of summaries) {
    if (!part.endsWith('.rels')) continue
    if (!isNamed(root, RELATIONSHIPS_NAMESPACE_URI, 'Relationships')) report(`invalid relationships part ${part}`)
    // Undefined and the empty text mean different things here: the first is a fault, the second is
    // the package itself, which needs no part of that name.
    const written = sourcePartPathForRelationshipPart(part)
    const source = written ?? ''
    if (written === undefined || (source && !names.has(source))) report(`relationships have no source part: ${part}`)
    const known = new Set<string>()
    ids.set(source, known)
    for (const entry of entries) {
      const id = entry.attributes.get('Id')
      const target = entry.attributes.get('Target')
      const type = entry.attributes.get('Type')
      const isSound = isNamed(entry, RELATIONSHIPS_NAMESPACE_URI, 'Relationship') && id && target && type
      if (!isSound || known.has(id)) {
        report(`invalid or duplicate relationship in ${part}`)
        continue
      }
      known.add(id)
      // The id was added before this, so references to an outside address resolve, though its
      // target is never looked up among the parts.
      if (entry.attributes.get('TargetMode') === 'External') continue
      let resolved: string
      try {
        resolved = resolveRelationshipTargetForCheck(source, target)
        // The exact name goes first. If the zip stores `word/a%20b.xml`, the target resolves to
        // `word/a b.xml`, which isn't there, and the map leads back to the stored name.
        if (!names.has(resolved)) resolved = escaped.get(resolved) ?? resolved
      } catch (error) {
        // Besides a target that leaves the package, this reports malformed escapes, on which
        // `decodeURIComponent` throws.
        report((error as Error).message)
        continue
      }
      if (!names.has(resolved)) report(`${part} points to missing part ${resolved}`)
      if (type === WINDOWS_TYPE) windows.set(source, resolved)
      // Only relationships of the package can name the main part. If several do, a fault is
      // reported and the last one is used from there on.
      if (source || !MAIN_DOCUMENT_TYPES.includes(type)) continue
      if (main !== undefined) report('multiple main document relationships')
      main = resolved
    }
  }
  return { ids, main, windows }
}

/**
 * A name such as `100%.xml` holds no valid escape and makes the decoding throw, so it stands for
 * itself.
 */
function plainName(name: string): string {
  try {
    return decodeURIComponent(name)
  } catch {
    return name
  }
}

/** The part that a target names, as strictly as a check needs it. The empty source is the package. */
export function resolveRelationshipTargetForCheck(source: string, target: string): string {
  // From `word/document.xml` the target `../media/a.png` gives `word/../media/a.png`, and `..`
  // then takes `word` off again. An empty source adds nothing in front.
  const path = target.startsWith('/') ? target.slice(1) : source.slice(0, source.lastIndexOf('/') + 1) + target
  const segments: string[] = []
  // The fragment is cut before decoding, so an escaped `%23` stays in the name as `#`. Splitting
  // comes after decoding, so an escaped slash separates segments like a plain one.
  for (const segment of decodeURIComponent(path.replace(/#.*$/s, '')).split('/')) {
    if (!segment || segment === '.') continue
    if (segment !== '..') segments.push(segment)
    else if (segments.pop() === undefined) throw new Error(`Relationship escapes package: ${target}`)
  }
  return segments.join('/')
}

/**
 * Compares the namespace and not the prefix, so a document may choose any prefix.
 */
function isNamed(element: PartXmlSummary['root'], namespaceURI: string, localName: string): boolean {
  return element.namespaceURI === namespaceURI && element.localName === localName
}
