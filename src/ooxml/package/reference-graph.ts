/*
 * Builds an index of a package: which relationships each part owns, where they point, which XML
 * attributes name them and which content-type entry applies to each part. buildOpcReferenceGraph
 * first lists the part names, then collects relationships, then scans the XML of the parts that
 * own some, then reads the content types. The steps share the table of names, keyed without regard
 * to case, and one report callback that gathers issues. The finished lists go to
 * OpcReferenceGraph, which groups them once and answers lookups from those groups.
 */
import { type XmlExpandedName, expandedNameOf, parseSourceXmlRanges } from '../source/elements'
import { type ElementPath, elementPathOf } from '../source/selector'
import { normalizeContentTypeExtension } from '../transaction/content-type-mutation'
import { decodeXmlBytes } from '../xml/encoding'
import { XmlScanner } from '../xml/scanner'
import {
  contentTypeOverridePartName,
  normalizePackagePartPath,
  opcPartKey,
  opcPartKeyLenient,
  partNameExtension,
  relationshipPartPathForSourcePart,
  resolveCanonicalRelationshipTarget,
  sourcePartPathForRelationshipPart,
  sourcePartPathForRelationshipPartIgnoringCase,
} from './part-paths'
import {
  assertRelationshipId,
  parseContentTypeEntriesSource,
  parseRelationshipsSource,
  type SourceRelationship,
} from './relationship-source'

/** What the graph is built from: a package, or a transaction's view of one. */
export interface PackageReader {
  listParts(): readonly string[]
  /**
   * Used for the relationships and content-types parts. The XML of source parts is read through
   * readBytes instead and decoded here.
   */
  readText(partPath: string): string
  readBytes(partPath: string): Uint8Array
}

export interface GraphRelationship {
  /** The part as the package lists it, the path that its relationships part stands for, or null for the package. */
  readonly sourcePartPath: string | null
  readonly relationshipPartPath: string
  readonly relationship: SourceRelationship
  /**
   * A relationship is unresolved when its TargetMode is unknown, its target is invalid, or several
   * parts share the target's name. Each of these also yields an issue.
   */
  readonly targetKind: 'internal' | 'external' | 'unresolved'
  /** Of an internal target, whether the part exists or not; otherwise null. */
  readonly resolvedTargetPartPath: string | null
}

/** An attribute in a part's XML that names one of the part's relationships. */
export interface XmlRelationshipReference {
  readonly sourcePartPath: string
  readonly relationshipPartPath: string
  readonly relationshipId: string
  readonly elementPath: ElementPath
  readonly elementName: XmlExpandedName
  readonly attributeName: XmlExpandedName
  /**
   * The name as written, prefix included, such as "w:b".
   */
  readonly attributeQName: string
}

export interface ContentTypeEntry {
  readonly entryKind: 'Default' | 'Override'
  /** An extension in lower case, or "/" and a part path. */
  readonly key: string
  readonly contentType: string
  /** Null for a Default. */
  readonly resolvedPartPath: string | null
  /** The parts that have their type from this entry. */
  readonly effectiveConsumers: readonly string[]
}

export type GraphIssueCode =
  | 'invalid-part-name'
  | 'ambiguous-part-name'
  | 'invalid-relationships-part-name'
  | 'missing-relationship-source'
  | 'relationships-part-parse-error'
  | 'invalid-relationship-id'
  | 'duplicate-relationship-id'
  | 'invalid-relationship-target-mode'
  | 'invalid-internal-target'
  | 'ambiguous-internal-target'
  | 'source-xml-unreadable'
  | 'source-xml-unresolved-entity'
  | 'content-types-parse-error'
  | 'invalid-content-type-part-name'
  | 'duplicate-content-type-entry'

export interface GraphIssue {
  readonly code: GraphIssueCode
  readonly partPath: string
  readonly message: string
  /**
   * Depends on the code: the case-folded name for an ambiguous part, the canonical path for an
   * ambiguous target, and the entry's key for content types.
   */
  readonly key?: string
  /**
   * Null stands for the package itself; undefined means that the issue doesn't concern one source.
   */
  readonly sourcePartPath?: string | null
  readonly relationshipId?: string
}

const CONTENT_TYPES = '[Content_Types].xml'

/**
 * Who points at whom in a package. Lists follow the order of part names, and within a part that of its text. Damage
 * never stops the building: it is listed as issues.
 */
export class OpcReferenceGraph {
  /**
   * Keyed without regard to case, so a list longer than one means that names clash.
   */
  private readonly partsByKey: ReadonlyMap<string, readonly string[]>
  private readonly incoming: ReadonlyMap<string, GraphRelationship[]>
  private readonly outgoing: ReadonlyMap<string | null, GraphRelationship[]>

  constructor(
    readonly parts: readonly string[],
    readonly relationships: readonly GraphRelationship[],
    readonly xmlRelationshipReferences: readonly XmlRelationshipReference[],
    readonly contentTypeEntries: readonly ContentTypeEntry[],
    readonly issues: readonly GraphIssue[],
  ) {
    this.partsByKey = groupBy(parts, opcPartKey)
    // External and unresolved relationships have no target path and are gathered under the key of
    // an empty one.
    this.incoming = groupBy(relationships, ({ resolvedTargetPartPath: target }) => opcPartKeyLenient(target ?? ''))
    this.outgoing = groupBy(relationships, ({ sourcePartPath }) => sourcePartPath)
  }

  /** Whether the package lists a part under exactly this name. */
  hasPart(partPath: string): boolean {
    // The key finds all casings and the exact comparison then decides: "Word/document.xml" is
    // false when only "word/document.xml" is listed.
    return this.partsByKey.get(opcPartKeyLenient(partPath))?.includes(partPath) ?? false
  }

  /** The name under which the package lists a part; undefined when it has none, or several, of this name. */
  findPart(partPath: string): string | undefined {
    const names = this.partsByKey.get(opcPartKeyLenient(partPath))
    return names?.length === 1 ? names[0] : undefined
  }

  /** Null also when the id occurs more than once. */
  relationship(sourcePartPath: string | null, relationshipId: string): GraphRelationship | null {
    const found = this.outgoingRelationships(sourcePartPath).filter((entry) => entry.relationship.id === relationshipId)
    return found.length === 1 ? found[0]! : null
  }

  /**
   * The source must be spelled as the package lists it. For null the result is empty, since
   * references are collected from parts only.
   */
  referencesToRelationship(sourcePartPath: string | null, relationshipId: string): XmlRelationshipReference[] {
    return this.xmlRelationshipReferences.filter(
      (reference) => reference.sourcePartPath === sourcePartPath && reference.relationshipId === relationshipId,
    )
  }

  incomingRelationships(partPath: string): readonly GraphRelationship[] {
    // The map was filled with opcPartKeyLenient but is asked with opcPartKey, so the two must
    // agree on valid names.
    return this.incoming.get(opcPartKey(partPath)) ?? []
  }

  /** Those of a part, or of the package. */
  outgoingRelationships(sourcePartPath: string | null): readonly GraphRelationship[] {
    // Compared exactly, unlike incoming lookups: another casing of the path finds nothing.
    return this.outgoing.get(sourcePartPath) ?? []
  }

  /** The parts that have their type from the entry for this extension or part name. */
  contentTypeConsumers(entryKind: 'Default' | 'Override', extensionOrPartName: string): string[] {
    const isMeant =
      entryKind === 'Default'
        ? ({ key }: ContentTypeEntry) => key === extensionOrPartName.toLowerCase()
        : ({ resolvedPartPath }: ContentTypeEntry) =>
            opcPartKeyLenient(resolvedPartPath!) === opcPartKeyLenient(extensionOrPartName)
    // The kind is tested first because isMeant for an Override relies on a path that is null in
    // Defaults.
    const entries = this.contentTypeEntries.filter((entry) => entry.entryKind === entryKind && isMeant(entry))
    // Entries that stand twice have no consumers, so for them the result is empty.
    return [...new Set(entries.flatMap((entry) => entry.effectiveConsumers))].sort()
  }

  effectiveContentType(partPath: string): ContentTypeEntry | null {
    // An absent or ambiguous name gives undefined, which equals no consumer, so the result is null
    // even if an entry lists one of the clashing names.
    const part = this.findPart(partPath)
    return this.contentTypeEntries.find((entry) => entry.effectiveConsumers.some((name) => name === part)) ?? null
  }
}

export function buildOpcReferenceGraph(reader: PackageReader): OpcReferenceGraph {
  const issues: GraphIssue[] = []
  // Catch blocks pass on whatever was thrown; an Error is reduced to its message, anything else to
  // its string form.
  const report: Report = (code, partPath, message, details) =>
    issues.push({ code, partPath, message: message instanceof Error ? message.message : String(message), ...details })
  // The order matters: the later steps look up names, and the XML scan needs the relationship ids.
  // It also fixes the order of the issues.
  const names = listNames(reader, report)
  const relationships = collectRelationships(reader, names, report)
  const references = collectXmlReferences(reader, names, relationships, report)
  const contentTypes = collectContentTypes(reader, names, report)
  return new OpcReferenceGraph(names.parts, relationships, references, contentTypes, issues)
}

type Report = (
  code: GraphIssueCode,
  partPath: string,
  message: unknown,
  details?: Pick<GraphIssue, 'key' | 'sourcePartPath' | 'relationshipId'>,
) => void

interface PartNames {
  readonly parts: readonly string[]
  readonly byKey: ReadonlyMap<string, readonly string[]>
}

function listNames(reader: PackageReader, report: Report): PartNames {
  const parts: string[] = []
  // The sorted copy leaves the reader's own list alone and sets the order that the graph's lists
  // follow. It compares code units, so capitals come before small letters.
  for (const name of reader.listParts().toSorted()) {
    try {
      const part = normalizePackagePartPath(name)
      // Called only for what it may throw. A name without a valid key must drop out here, because
      // the grouping below computes keys outside the try.
      opcPartKey(part)
      parts.push(part)
    } catch (error) {
      report('invalid-part-name', name, error)
    }
  }
  const byKey = groupBy(parts, opcPartKey)
  for (const [key, group] of byKey) {
    if (group.length < 2) continue
    const message = `OPC part name is ambiguous with: ${group.join(', ')}`
    // Clashing names stay in the list, and each of them gets its own issue with the same message.
    for (const part of group) report('ambiguous-part-name', part, message, { key })
  }
  return { parts, byKey }
}

function collectRelationships(reader: PackageReader, names: PartNames, report: Report): GraphRelationship[] {
  const relationships: GraphRelationship[] = []
  for (const part of names.parts) {
    // Deliberately wide, ignoring case, so that names such as "word/_Rels/document.xml.rels" and
    // "word/_rels/.rels" reach the checks below and are reported rather than passed over.
    if (!/_rels\/.*\.rels$/is.test(part)) continue
    const written = sourcePartPathForRelationshipPart(part)
    // Undefined means no conventional name; null is a valid result and stands for the package.
    if (written === undefined) {
      const isOtherCase = sourcePartPathForRelationshipPartIgnoringCase(part) !== undefined
      const fault = isOtherCase
        ? 'Relationships part uses non-canonical casing'
        : 'Part is not a conventional OPC relationships part'
      report('invalid-relationships-part-name', part, `${fault}: ${part}`)
      continue
    }
    // Null passes through unchanged. A path is replaced by the spelling in the package, so that
    // later exact comparisons of the source succeed.
    const sourcePartPath = written && findSource(names, part, written, report)
    let entries: SourceRelationship[]
    try {
      entries = parseRelationshipsSource(reader.readText(part))
    } catch (error) {
      report('relationships-part-parse-error', part, error)
      continue
    }
    // Faulty ids are only reported; their relationships still enter the graph.
    checkIds(entries, part, report)
    for (const { id, type, target, targetMode } of entries) {
      const relationship = { id, type, target, targetMode }
      // The callback adds the relationships part, the source and the id, which resolveTarget
      // itself doesn't put into its reports.
      const resolved = resolveTarget(names, sourcePartPath, relationship, (code, message, key) =>
        report(code, part, message, { key, sourcePartPath, relationshipId: id }),
      )
      relationships.push({ sourcePartPath, relationshipPartPath: part, relationship, ...resolved })
    }
  }
  return relationships
}

/**
 * When no single part matches, the path is returned as derived. Its relationships then keep a
 * source, and relative targets can still be resolved against it.
 */
function findSource(names: PartNames, part: string, written: string, report: Report): string {
  const found = names.byKey.get(opcPartKeyLenient(written)) ?? []
  if (found.length === 1) return found[0]!
  if (found.length) {
    const message = `OPC relationships source part is ambiguous: ${written}`
    report('ambiguous-part-name', part, message, { sourcePartPath: written })
  } else {
    const message = `OPC relationships source part does not exist: ${written}`
    report('missing-relationship-source', part, message, { sourcePartPath: written })
  }
  return written
}

function checkIds(entries: readonly SourceRelationship[], part: string, report: Report): void {
  // Grouping gives at most one issue of each code per id, however often the id occurs. An id can
  // be both invalid and duplicate.
  for (const [id, { length }] of groupBy(entries, (entry) => entry.id)) {
    try {
      assertRelationshipId(id)
    } catch (error) {
      report('invalid-relationship-id', part, error, { relationshipId: id })
    }
    if (length > 1) {
      report('duplicate-relationship-id', part, `Duplicate OOXML relationship ID: ${id}`, { relationshipId: id })
    }
  }
}

function resolveTarget(
  names: PartNames,
  source: string | null,
  { target, targetMode }: SourceRelationship,
  report: (code: GraphIssueCode, message: unknown, key?: string) => void,
): Pick<GraphRelationship, 'targetKind' | 'resolvedTargetPartPath'> {
  // External targets leave before any path handling, as they needn't be part paths. The comparison
  // respects case, so "internal" in lower case is an unknown mode.
  if (targetMode === 'External') return { targetKind: 'external', resolvedTargetPartPath: null }
  const unresolved = { targetKind: 'unresolved', resolvedTargetPartPath: null } as const
  if (targetMode !== null && targetMode !== 'Internal') {
    report('invalid-relationship-target-mode', `Invalid OOXML relationship TargetMode: ${targetMode}`)
    return unresolved
  }
  let canonical: string
  try {
    // Relative targets start from the source's folder: "missing.xml" in word/document.xml becomes
    // "word/missing.xml".
    canonical = resolveCanonicalRelationshipTarget(source, target).canonicalPartPath
  } catch (error) {
    report('invalid-internal-target', error)
    return unresolved
  }
  // The keys of byKey must be lower-case paths for this lookup to work.
  const found = names.byKey.get(canonical.toLowerCase()) ?? []
  if (found.length > 1) {
    report('ambiguous-internal-target', `Internal relationship target resolves ambiguously: ${target}`, canonical)
    return unresolved
  }
  // A target that isn't in the package is no issue here. It stays internal with its canonical
  // path, and hasPart tells whether it exists.
  return { targetKind: 'internal', resolvedTargetPartPath: found[0] ?? canonical }
}

function collectXmlReferences(
  reader: PackageReader,
  names: PartNames,
  relationships: readonly GraphRelationship[],
  report: Report,
): XmlRelationshipReference[] {
  const existing = new Set(names.parts)
  const references: XmlRelationshipReference[] = []
  // Only parts that own relationships are read, so XML faults in other parts go unreported.
  for (const [source, owned] of groupBy(relationships, (entry) => entry.sourcePartPath)) {
    // The package has no XML of its own, and a source known only from its relationships part can't
    // be read.
    if (source === null || !existing.has(source)) continue
    try {
      const ids = new Set(owned.map((entry) => entry.relationship.id))
      const text = decodeXmlBytes(reader.readBytes(source))
      const { found, hasUnresolvedEntity } = findIdsInAttributes(text, ids)
      if (hasUnresolvedEntity) {
        // References already found are kept, since one undecodable value doesn't make the others
        // wrong.
        report('source-xml-unresolved-entity', source, 'XML source contains an unresolved attribute entity')
      }
      // The full parse is needed only for element paths and names, so parts without a match skip
      // it.
      if (!found.length) continue
      const elements = parseSourceXmlRanges(text)
      const relationshipPartPath = relationshipPartPathForSourcePart(source)
      for (const { relationshipId, elementIndex, attributeIndex } of found) {
        // Both passes must count alike: start tags in text order, and attributes including
        // namespace declarations. Otherwise the indexes would point at the wrong element.
        const element = elements[elementIndex]!
        const attribute = element.attributes[attributeIndex]!
        references.push({
          sourcePartPath: source,
          relationshipPartPath,
          relationshipId,
          elementPath: elementPathOf(elements, element),
          elementName: expandedNameOf(element),
          attributeName: expandedNameOf(attribute),
          attributeQName: attribute.name,
        })
      }
    } catch (error) {
      // The code is chosen by the word "entity" in the error's text. The DOCTYPE error below
      // contains it, so rewording that message would change the reported code.
      const isEntity = /entity/i.test(String(error))
      report(isEntity ? 'source-xml-unresolved-entity' : 'source-xml-unreadable', source, error)
    }
  }
  return references
}

interface FoundId {
  readonly relationshipId: string
  /** Positions among all elements of the text, and among the element's attributes. */
  readonly elementIndex: number
  /**
   * Namespace declarations count too, although they never yield a reference.
   */
  readonly attributeIndex: number
}

function findIdsInAttributes(
  text: string,
  ids: ReadonlySet<string>,
): { readonly found: readonly FoundId[]; readonly hasUnresolvedEntity: boolean } {
  // A DOCTYPE may declare entities whose values aren't known here, so the part is given up before
  // scanning.
  if (/<!DOCTYPE\b/i.test(text)) throw new Error('XML source contains a DOCTYPE and cannot be proven entity-free')
  const found: FoundId[] = []
  let hasUnresolvedEntity = false
  // Raised before use, so the first start tag gets index 0.
  let elementIndex = -1
  let documentElements = 0
  const xml = new XmlScanner(text)
  while (xml.next()) {
    if (xml.kind !== 'start') continue
    elementIndex++
    if (xml.depth === 1) documentElements++
    for (let attributeIndex = 0; attributeIndex < xml.attributeCount; attributeIndex++) {
      const raw = text.slice(xml.attributeValueStart(attributeIndex), xml.attributeValueEnd(attributeIndex))
      // Without an ampersand the raw text can be compared as it stands. With one, an id may be
      // hidden, as in "rId&#50;", so the value must be decoded first.
      const isPlain = !raw.includes('&')
      // Most attributes are neither an id nor a list of some.
      if (isPlain && !ids.has(raw) && !/[ \t\r\n]/.test(raw)) continue
      // A namespace declaration may happen to equal an id but names no relationship.
      if (/^xmlns(?::|$)/.test(xml.attributeName(attributeIndex))) continue
      const { value, unresolvedEntity } = isPlain
        ? { value: raw, unresolvedEntity: false }
        : decodeAttributeStrictly(raw)
      hasUnresolvedEntity ||= unresolvedEntity
      // An attribute may list several ids. The set keeps an id that is repeated in one attribute
      // from giving two references.
      for (const relationshipId of new Set(value.split(/[ \t\r\n]+/))) {
        if (ids.has(relationshipId)) found.push({ relationshipId, elementIndex, attributeIndex })
      }
    }
  }
  // Known only after the whole text is read. The throw discards everything found, so such a part
  // contributes no references.
  if (documentElements !== 1) {
    throw new Error(`XML source must contain exactly one document element, found ${documentElements}`)
  }
  return { found, hasUnresolvedEntity }
}

const NAMED_REFERENCES: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }

/** Replaces the references that XML itself defines, and tells whether others are left. */
export function decodeAttributeStrictly(raw: string): { readonly value: string; readonly unresolvedEntity: boolean } {
  // Takes out everything shaped like a reference; an ampersand that remains is a bare one, as in
  // "a & b".
  let unresolvedEntity = raw.replace(/&[^;\s]+;/g, '').includes('&')
  // A single pass, so results aren't decoded again: "&amp;lt;" becomes "&lt;" and not "<".
  const value = raw.replace(/&([^;\s]+);/g, (reference, name: string) => {
    // The own-property test keeps a name such as "constructor" from finding a member of
    // Object.prototype.
    const named = Object.hasOwn(NAMED_REFERENCES, name) ? NAMED_REFERENCES[name] : undefined
    if (named !== undefined) return named
    const number = /^#(?:x([\da-f]+)|(\d+))$/i.exec(name)
    // XML allows only a small x, while the pattern ignores case for the sake of hex digits. "#x42"
    // gives 66, the letter B, and "#65" gives A; anything else becomes 0 and fails the next test.
    const codePoint = number && !name.startsWith('#X') ? parseInt(number[1] ?? number[2]!, number[1] ? 16 : 10) : 0
    // Zero and surrogates aren't XML characters, and String.fromCodePoint throws above 0x10ffff.
    if (codePoint > 0 && codePoint <= 0x10ffff && !(codePoint >= 0xd800 && codePoint <= 0xdfff)) {
      return String.fromCodePoint(codePoint)
    }
    unresolvedEntity = true
    return reference
  })
  return { value, unresolvedEntity }
}

function collectContentTypes(reader: PackageReader, names: PartNames, report: Report): ContentTypeEntry[] {
  for (const part of names.byKey.get(CONTENT_TYPES.toLowerCase()) ?? []) {
    // Wrongly cased variants are reported but not read; entries come from the exact name alone.
    if (part === CONTENT_TYPES) continue
    report('content-types-parse-error', part, `Content types part uses non-canonical casing: ${part}`)
  }
  if (!names.parts.includes(CONTENT_TYPES)) return []
  let entries: Omit<ContentTypeEntry, 'effectiveConsumers'>[]
  try {
    const text = reader.readText(CONTENT_TYPES)
    // Spreading runs both generators inside the try. Consumed later, their parse errors would
    // escape it and stop the building.
    entries = [...readDefaults(text, report), ...readOverrides(text, names, report)]
  } catch (error) {
    report('content-types-parse-error', CONTENT_TYPES, error)
    return []
  }
  // An entry that stands twice types nothing: which of the two counts isn't known.
  const groups = groupBy(entries, (entry) =>
    entry.entryKind === 'Default' ? `default:${entry.key}` : `override:${entry.key.slice(1).toLowerCase()}`,
  )
  for (const [key, { length }] of groups) {
    if (length < 2) continue
    report('duplicate-content-type-entry', CONTENT_TYPES, `Duplicate OOXML content-type entry: ${key}`, { key })
  }
  // Undefined for a duplicate as well as for an absent key, so a part with two Overrides falls
  // back to the Default of its extension.
  const single = (key: string) => {
    const group = groups.get(key)
    return group?.length === 1 ? group[0] : undefined
  }
  // An Override is tried before a Default. Parts without either are grouped under undefined, which
  // no entry looks up.
  const consumers = groupBy(
    names.parts.filter((part) => part !== CONTENT_TYPES),
    (part) => single(`override:${opcPartKey(part)}`) ?? single(`default:${typingExtension(part)}`),
  )
  // The lookup goes by object identity, so it needs the original entry and not its copy. Entries
  // that type nothing stay, with an empty list.
  return entries.map((entry) => ({ ...entry, effectiveConsumers: consumers.get(entry) ?? [] }))
}

/** The package's own relationships have no name before the dot, but are typed as all others are. */
function typingExtension(part: string): string | undefined {
  return part === '_rels/.rels' ? 'rels' : partNameExtension(part)?.toLowerCase()
}

function* readDefaults(text: string, report: Report) {
  for (const { key, contentType } of parseContentTypeEntriesSource(text, 'Default')) {
    // A bad extension costs only its own entry, while an error from the parser itself ends the
    // reading of all content types.
    try {
      const extension = normalizeContentTypeExtension(key)
      yield { entryKind: 'Default' as const, key: extension, contentType, resolvedPartPath: null }
    } catch (error) {
      report('content-types-parse-error', CONTENT_TYPES, error, { key })
    }
  }
}

function* readOverrides(text: string, names: PartNames, report: Report) {
  for (const { key, contentType } of parseContentTypeEntriesSource(text, 'Override')) {
    try {
      const canonical = contentTypeOverridePartName(key)
      const found = names.byKey.get(canonical.toLowerCase()) ?? []
      // An Override for an absent or ambiguous name keeps the canonical path, so it stays visible
      // in the graph.
      const resolvedPartPath = found.length === 1 ? found[0]! : canonical
      yield { entryKind: 'Override' as const, key: `/${canonical}`, contentType, resolvedPartPath }
    } catch (error) {
      report('invalid-content-type-part-name', CONTENT_TYPES, error, { key })
    }
  }
}

/**
 * Groups stand in the order in which their keys first occur, and items keep their input order.
 * Keys may be null, undefined or objects, the last compared by identity.
 */
function groupBy<Key, Item>(items: Iterable<Item>, keyOf: (item: Item) => Key): Map<Key, Item[]> {
  const groups = new Map<Key, Item[]>()
  for (const item of items) {
    const key = keyOf(item)
    const group = groups.get(key)
    if (group) group.push(item)
    else groups.set(key, [item])
  }
  return groups
}
