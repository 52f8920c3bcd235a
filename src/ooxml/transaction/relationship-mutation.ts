/*
 * Adds, retargets and removes entries in the relationships part that belongs to a source part or
 * to the package itself. The text of that part is read once, edited as a string by the handler for
 * the mutation type, and written back through the overlay. Each real change is reported as a scope
 * with the entry before or after it and fingerprints of the text on both sides; a null scope means
 * that nothing was written. New ids are chosen so that they clash neither with existing entries
 * nor with words in the source part's XML.
 */
import {
  normalizePackagePartPath,
  relationshipPartPathForSourcePart,
  resolveInternalRelationshipTarget,
} from '../package/part-paths'
import {
  assertRelationshipId,
  type LocatedRelationship,
  parseRelationshipsSource,
  type SourceRelationship,
} from '../package/relationship-source'
import { appendXmlElementChild, removeXmlAttribute, removeXmlElement, setXmlAttribute } from '../source/edits'
import { parseSourceXmlRanges, RELATIONSHIPS_NAMESPACE_URI } from '../source/elements'
import { resolveXmlSelector } from '../source/selector'
import { escapeXml10Attribute } from '../xml/characters'
import { detectXmlEncoding } from '../xml/encoding'
import { createSourceFingerprint } from '../xml/fingerprint'
import { XmlScanner } from '../xml/scanner'
import { allocateScopedRelationshipId } from './allocation'
import type { RelationshipMutationScope } from './footprint'
import type { RelationshipMutation } from './mutation'
import type { SourceMutationOverlay } from './overlay'
import { runReferenceRemovalHook, type SourceMutationOptions } from './removal-hook'

export interface RelationshipMutationResult {
  /**
   * For an ensure this may be another id than the requested one, so callers must use this value.
   */
  readonly relationshipId: string
  /** Null when nothing changed. */
  readonly scope: RelationshipMutationScope | null
  /**
   * True only when an ensure found an equal relationship; retargeting and removing give false.
   */
  readonly reused: boolean
}

/**
 * The text that the first entry is appended to when there is no relationships part yet. It reaches
 * the overlay only together with that entry.
 */
const newRelationships = `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n<Relationships xmlns="${RELATIONSHIPS_NAMESPACE_URI}"/>`
const root = { expandedName: { namespaceUri: RELATIONSHIPS_NAMESPACE_URI, localName: 'Relationships' } }
const entryName = { namespaceUri: RELATIONSHIPS_NAMESPACE_URI, localName: 'Relationship' }

/** One relationships part, as a mutation finds it. */
interface Place {
  /**
   * Null stands for the package itself, which owns relationships without being a part.
   */
  readonly sourcePartPath: string | null
  readonly partPath: string
  /** Null when there is no relationships part yet. */
  readonly text: string | null
}

/**
 * The source part has to exist, but its relationships part need not: an ensure begins one, a
 * removal takes a missing part or id as already done, and a retarget throws for either.
 */
export function applyRelationshipMutation(
  overlay: SourceMutationOverlay,
  mutation: RelationshipMutation<string>,
  options: SourceMutationOptions = {},
): RelationshipMutationResult {
  const source = mutation.sourcePartPath
  const sourcePartPath = source === null ? null : normalizePackagePartPath(source)
  if (sourcePartPath !== null && !overlay.hasPart(sourcePartPath)) {
    throw new Error(`OOXML relationship source part does not exist: ${sourcePartPath}`)
  }
  const partPath = relationshipPartPathForSourcePart(sourcePartPath)
  const place = { sourcePartPath, partPath, text: overlay.hasPart(partPath) ? overlay.readText(partPath) : null }
  if (mutation.type === 'package.relationship.ensure') return ensureRelationship(overlay, place, mutation)

  const relationshipId = mutation.relationshipId
  const isRemoval = mutation.type === 'package.relationship.remove'
  const unchanged = { relationshipId, scope: null, reused: false }
  if (place.text === null) {
    if (isRemoval) return unchanged
    throw new Error(`OOXML relationships part does not exist: ${partPath}`)
  }
  // The check for duplicates runs before any edit, so the entry found here is the only one with
  // this id.
  const before = parseChecked(place.text).find((relationship) => relationship.id === relationshipId)
  if (!before) {
    if (isRemoval) return unchanged
    throw new Error(`OOXML relationship does not exist: ${relationshipId}`)
  }
  const scope = isRemoval
    ? removeRelationship(overlay, place, before, mutation, options)
    : retargetRelationship(overlay, place, before, mutation)
  return { relationshipId, scope, reused: false }
}

/**
 * The order of the checks matters. An entry that holds the requested id decides first: it is
 * reused if equal and a collision if not. Then comes an equal entry under another id, and only
 * then is a new one written.
 */
function ensureRelationship(
  overlay: SourceMutationOverlay,
  place: Place,
  mutation: Extract<RelationshipMutation<string>, { type: 'package.relationship.ensure' }>,
): RelationshipMutationResult {
  const { relationshipType: type, target, relationshipId: requested, reuse = true, idPrefix } = mutation
  const targetMode = normalizeTargetMode(mutation.targetMode)
  // The result is not used; the call is made so that an internal target which cannot be resolved
  // stops the mutation before anything is written.
  if (targetMode === null) resolveInternalRelationshipTarget(place.sourcePartPath, target)
  const text = place.text ?? newRelationships
  const relationships = parseChecked(text)
  const reserved = collectReservedRelationshipIds(overlay, place.sourcePartPath)
  // Targets are compared as written, not as resolved, so `layout.xml` and `./layout.xml` differ. A
  // missing mode and `Internal` are equal.
  const isEqual = (other: SourceRelationship) =>
    other.type === type && other.target === target && normalizeTargetMode(other.targetMode) === targetMode

  const holder = relationships.find((relationship) => relationship.id === requested)
  // A word in the source XML blocks the requested id only while no entry holds it; if one does,
  // the attribute may well refer to that entry.
  if (requested !== undefined && !holder && reserved.has(requested)) {
    throw new Error(`OOXML relationship ID is reserved by source XML: ${requested}`)
  }
  if (holder && !isEqual(holder)) throw new Error(`OOXML relationship ID collision: ${requested}`)
  // A holder is reused even when `reuse` is false. With `reuse` on, a request for `r9` returns
  // `r2` if `r2` already has the same type, target and mode.
  const equal = holder ?? (reuse ? relationships.find(isEqual) : undefined)
  if (equal) return { relationshipId: equal.id, scope: null, reused: true }

  // Allocation must avoid both groups: ids that are taken, and words in the source XML that may be
  // ids without an entry.
  const used = new Set([...reserved, ...relationships.map((relationship) => relationship.id)])
  const id = requested ?? allocateScopedRelationshipId(used, idPrefix)
  // Requested and allocated ids both pass through here before the text is edited.
  assertRelationshipId(id)
  const after: SourceRelationship = { id, type, target, targetMode }
  const changed = appendXmlElementChild(text, root, relationshipElement(text, after))
  overlay.writeText(place.partPath, changed)
  return {
    relationshipId: id,
    scope: scopeOf(place, mutation.type, 'add', id, changed, { after }),
    reused: false,
  }
}

/** The element as it is written beside its siblings: with the prefix of their parent. */
function relationshipElement(text: string, { id, type, target, targetMode }: SourceRelationship): string {
  // If the root is `<p:Relationships xmlns:p="…">`, the entry has to be `<p:Relationship …/>`;
  // without the prefix it could fall outside the relationships namespace.
  const { prefix } = resolveXmlSelector(parseSourceXmlRanges(text), root)
  // An internal relationship gets no `TargetMode` attribute.
  const attributes = { Id: id, Type: type, Target: target, ...(targetMode !== null && { TargetMode: targetMode }) }
  const written = Object.entries(attributes).map(([name, value]) => ` ${name}="${escapeXml10Attribute(value)}"`)
  return `<${prefix ? `${prefix}:` : ''}Relationship${written.join('')}/>`
}

function retargetRelationship(
  overlay: SourceMutationOverlay,
  place: Place,
  before: LocatedRelationship,
  mutation: Extract<RelationshipMutation<string>, { type: 'package.relationship.retarget' }>,
): RelationshipMutationScope | null {
  const { target } = mutation
  // Null and undefined both keep the mode that the entry has. To make an external entry internal,
  // the mutation must say `Internal`, which removes the attribute.
  const isModeGiven = mutation.targetMode !== undefined && mutation.targetMode !== null
  const targetMode = normalizeTargetMode(isModeGiven ? mutation.targetMode : before.targetMode)
  if (targetMode === null) resolveInternalRelationshipTarget(place.sourcePartPath, target)
  const element = { expandedName: entryName, elementPath: before.elementPath }
  // The element path stays valid for the second edit because the first one changes only an
  // attribute.
  let text = setXmlAttribute(place.text!, element, 'Target', target)
  if (isModeGiven) {
    text =
      targetMode === null
        ? removeXmlAttribute(text, element, 'TargetMode')
        : setXmlAttribute(text, element, 'TargetMode', targetMode)
  }
  // Giving an entry the values it already has leaves the text as it was, so nothing is written and
  // no scope is reported.
  if (text === place.text) return null
  overlay.writeText(place.partPath, text)
  // Without a given mode the old one is recorded as it was read, not in its normalized form.
  const after = { ...plainRelationship(before), target, targetMode: isModeGiven ? targetMode : before.targetMode }
  return scopeOf(place, mutation.type, 'retarget', before.id, text, { before: plainRelationship(before), after })
}

function removeRelationship(
  overlay: SourceMutationOverlay,
  place: Place,
  before: LocatedRelationship,
  mutation: Extract<RelationshipMutation<string>, { type: 'package.relationship.remove' }>,
  options: SourceMutationOptions,
): RelationshipMutationScope {
  const relationship = plainRelationship(before)
  // The guard runs before the edit, so it sees the overlay with the relationship still in place,
  // and a refusal throws while nothing has changed.
  if (mutation.referenceGuard !== undefined) {
    const isInternal = normalizeTargetMode(before.targetMode) === null
    const context = {
      kind: 'relationship' as const,
      partPath: place.partPath,
      sourcePartPath: place.sourcePartPath,
      relationship,
      resolvedTargetPartPath: isInternal
        ? resolveInternalRelationshipTarget(place.sourcePartPath, before.target)
        : null,
      overlay,
    }
    runReferenceRemovalHook(mutation.referenceGuard, context, options)
  }
  const text = removeXmlElement(place.text!, { expandedName: entryName, elementPath: before.elementPath })
  // A relationships part that this very transaction began leaves no trace when it ends empty.
  if (!overlay.part(place.partPath).originalExists && !parseRelationshipsSource(text).length) {
    // Say a part had no relationships, and one was ensured and then removed. Writing the empty
    // list would add a part to the package; removing it makes the content null again, equal to the
    // original, so the overlay reports no change.
    overlay.remove(place.partPath)
  } else overlay.writeText(place.partPath, text)
  return scopeOf(place, mutation.type, 'remove', before.id, text, { before: relationship })
}

function scopeOf(
  place: Place,
  mutationType: string,
  action: RelationshipMutationScope['action'],
  relationshipId: string,
  text: string,
  relationships: Pick<RelationshipMutationScope, 'before' | 'after'>,
): RelationshipMutationScope {
  return {
    partPath: place.partPath,
    sourcePartPath: place.sourcePartPath,
    mutationType,
    scope: 'relationship',
    action,
    relationshipId,
    ...relationships,
    beforePartFingerprint: place.text === null ? null : createSourceFingerprint(place.text),
    afterPartFingerprint: createSourceFingerprint(text),
  }
}

/**
 * Drops the element path of a located entry, which describes one parse of the text and has no
 * place in a scope.
 */
function plainRelationship({ id, type, target, targetMode }: SourceRelationship): SourceRelationship {
  return { id, type, target, targetMode }
}

/** Null stands for an internal target. */
function normalizeTargetMode(targetMode: string | null | undefined): 'External' | null {
  // The spelling must be exact: `external` in lower case throws.
  if (targetMode === undefined || targetMode === null || targetMode === 'Internal') return null
  if (targetMode === 'External') return 'External'
  throw new Error(`Invalid OOXML relationship TargetMode: ${targetMode}`)
}

/** Ids are compared and written only where they are unique. */
function parseChecked(text: string): LocatedRelationship[] {
  // Lookups by id take the first match, so with two entries of one id an edit could hit the wrong
  // one.
  const relationships = parseRelationshipsSource(text)
  const seen = new Set<string>()
  for (const { id } of relationships) {
    if (seen.has(id)) throw new Error(`Duplicate OOXML relationship ID: ${id}`)
    seen.add(id)
  }
  return relationships
}

/**
 * All words in attributes of the source part that look like a relationship id. A new relationship takes none of them:
 * an attribute that names a relationship which is long gone must not come to mean the new one.
 */
export function collectReservedRelationshipIds(
  overlay: SourceMutationOverlay,
  sourcePartPath: string | null,
): Set<string> {
  const words = new Set<string>()
  // The package itself has no XML that could name an id, so nothing is reserved for it.
  if (sourcePartPath === null || !overlay.hasPart(sourcePartPath)) return words
  const bytes = overlay.readBytes(sourcePartPath)
  if (!looksLikeXml(bytes)) return words
  try {
    const xml = new XmlScanner(bytes, { doctype: 'skip' })
    while (xml.next()) {
      for (let i = 0; i < xml.attributeCount; i++) {
        // Namespace declarations hold namespace names, not references to relationships.
        if (/^xmlns(?::|$)/.test(xml.attributeName(i))) continue
        // One attribute may list several ids: `r1 r2` reserves both, while `12` reserves nothing.
        // Ordinary words such as `body` are reserved too, which costs an allocation nothing but
        // makes an explicit request for that id fail.
        for (const word of xml.attributeValue(i).split(/[ \t\r\n]+/))
          if (/^[A-Za-z_][\w.-]*$/.test(word)) words.add(word)
      }
    }
  } catch (error) {
    const { message } = error as Error
    // The words found before the error are not enough: an id in the unread rest could be given
    // away, so the mutation stops.
    throw new Error(
      `Cannot safely allocate an OOXML relationship ID because ${sourcePartPath} is not parseable XML: ${message}`,
      { cause: error },
    )
  }
  return words
}

/** Other parts own relationships too, such as macro projects. */
function looksLikeXml(bytes: Uint8Array): boolean {
  const { encoding } = detectXmlEncoding(bytes)
  // A short prefix is enough to see whether the first character after blanks is `<`. Cutting at
  // 256 bytes may split a character, which does no harm because only the start counts.
  return new TextDecoder(encoding).decode(bytes.subarray(0, 256)).trimStart().startsWith('<')
}
