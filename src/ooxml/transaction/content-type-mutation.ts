/*
 * Adds, changes or removes one Default or Override entry in the content types part, working on its
 * text in the overlay. The mutation is first reduced to an entry kind and a normalized key, and
 * the entry with that key is looked up. Removal and ensuring then part ways, but both edit the
 * text, write it back to the overlay and return a scope with the values before and after. Nothing
 * is written when there is nothing to change.
 */
import { normalizePackagePartPath } from '../package/part-paths'
import { type LocatedContentType, parseContentTypeEntriesSource } from '../package/relationship-source'
import { removeXmlElement, setXmlAttribute, upsertXmlElementChildOrdered } from '../source/edits'
import { CONTENT_TYPES_NAMESPACE_URI, parseSourceXmlRanges } from '../source/elements'
import { resolveXmlSelector } from '../source/selector'
import { escapeXml10Attribute } from '../xml/characters'
import { createSourceFingerprint } from '../xml/fingerprint'
import type { ContentTypeMutationScope } from './footprint'
import type { ContentTypeMutation } from './mutation'
import type { SourceMutationOverlay } from './overlay'
import { runReferenceRemovalHook, type SourceMutationOptions } from './removal-hook'

const PART = '[Content_Types].xml'
const newContentTypes = `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n<Types xmlns="${CONTENT_TYPES_NAMESPACE_URI}"/>`
const nameOf = (localName: string) => ({ namespaceUri: CONTENT_TYPES_NAMESPACE_URI, localName })
const root = { expandedName: nameOf('Types') }
const schemaOrder = [nameOf('Default'), nameOf('Override')]

/** Null when nothing changed. */
export function applyContentTypeMutation(
  overlay: SourceMutationOverlay,
  mutation: ContentTypeMutation<string>,
  options: SourceMutationOptions = {},
): ContentTypeMutationScope | null {
  // Null records that the part is absent; the empty document that stands in for it below is used
  // for editing and is not reported as an earlier state.
  const before = overlay.hasPart(PART) ? overlay.readText(PART) : null
  const text = before ?? newContentTypes
  // Only Default mutations carry an extension. For example, ".PNG" gives the key "png", while an
  // Override key is the normalized part path behind a slash.
  const [entryKind, key] =
    'extension' in mutation
      ? (['Default', normalizeContentTypeExtension(mutation.extension)] as const)
      : (['Override', `/${normalizePackagePartPath(mutation.partName)}`] as const)
  // The Default key is already in lower case, so an entry written as "PNG" matches "png". Override
  // names must match exactly.
  const comparable = (other: string) => (entryKind === 'Default' ? other.toLowerCase() : other)
  const all = parseContentTypeEntriesSource(text, entryKind)
  const entries = all.filter((entry) => comparable(entry.key) === key)
  // With two matches it would be unclear which one to edit, so both ensuring and removing stop
  // here.
  if (entries.length > 1) throw new Error(`Duplicate OOXML content-type ${entryKind} entry: ${key}`)
  const entry = entries[0]
  const element = (found: LocatedContentType) => ({
    expandedName: nameOf(entryKind),
    elementPath: found.elementPath,
  })
  const scope = (action: 'ensure' | 'remove', changed: string, afterContentType: string | null) => ({
    partPath: PART as typeof PART,
    mutationType: mutation.type,
    scope: 'content-type' as const,
    action,
    entryKind,
    key,
    beforeContentType: entry?.contentType ?? null,
    afterContentType,
    beforePartFingerprint: before === null ? null : createSourceFingerprint(before),
    afterPartFingerprint: createSourceFingerprint(changed),
  })

  if (
    mutation.type === 'package.content-type.default.remove' ||
    mutation.type === 'package.content-type.override.remove'
  ) {
    // Removing an absent entry, or one from an absent part, is no change: the hook does not run
    // and no part is created.
    if (!entry) return null
    const context = { kind: 'content-type' as const, partPath: PART as typeof PART, entryKind, key, overlay }
    // Runs before the edit, so that if it throws, the overlay has not been touched.
    runReferenceRemovalHook(mutation.referenceGuard, { ...context, contentType: entry.contentType }, options)
    const changed = removeXmlElement(text, element(entry))
    overlay.writeText(PART, changed)
    return scope('remove', changed, null)
  }

  const { contentType } = mutation
  // The type already demands a string, but a record restored from JSON text may lack one at run
  // time.
  if (typeof contentType !== 'string') {
    throw new Error(`Content-type ensure mutation is missing ContentType: ${mutation.type}`)
  }
  if (!contentType) throw new Error('OOXML content type must not be empty')
  // An existing entry keeps its place and the spelling of its key; only ContentType is set. For a
  // new one, occurrence counts all entries of that kind whatever their key: with two Defaults it
  // is 2, so that neither of them is replaced.
  const changed = entry
    ? setXmlAttribute(text, element(entry), 'ContentType', contentType)
    : upsertXmlElementChildOrdered(text, root, nameOf(entryKind), entryElement(text, entryKind, key, contentType), {
        schemaOrder,
        occurrence: all.length,
      })
  // For an absent part the left side is a string and the right side null, so a new part always
  // gets written.
  if (changed === before) return null
  overlay.writeText(PART, changed)
  return scope('ensure', changed, contentType)
}

/** The element as it is written beside its siblings: with the prefix of their parent. */
function entryElement(text: string, kind: 'Default' | 'Override', key: string, contentType: string): string {
  // Under a root written as ct:Types the entry becomes ct:Default. Without the prefix it could
  // fall outside the content types namespace and not be found by later lookups.
  const { prefix } = resolveXmlSelector(parseSourceXmlRanges(text), root)
  const keyName = kind === 'Default' ? 'Extension' : 'PartName'
  const attributes = `${keyName}="${escapeXml10Attribute(key)}" ContentType="${escapeXml10Attribute(contentType)}"`
  return `<${prefix ? `${prefix}:` : ''}${kind} ${attributes}/>`
}

/** Without a leading dot and in lower case: extensions are compared without case. */
export function normalizeContentTypeExtension(extension: string): string {
  // Only one dot is dropped: "..png" becomes ".png", which the test below rejects, as it does
  // "tar.gz", an empty text and anything with spaces or slashes.
  const normalized = extension.replace(/^\./, '').toLowerCase()
  if (!/^[^\s./\\]+$/.test(normalized)) throw new Error(`Invalid OOXML content-type extension: ${extension}`)
  return normalized
}
