/*
 * Tests whether the package is still in the state that mutations were planned against, reading it
 * through the overlay and throwing at the first mismatch. A single condition is judged against the
 * overlay as it stands, and its element is looked up leniently, so that a change shows as a failed
 * condition. The references of a whole set of mutations are gathered, stripped of repeats and
 * resolved strictly instead. Nothing here writes to the overlay.
 */
import { normalizePackagePartPath } from '../package/part-paths'
import { describeXmlName } from '../source/edits'
import { matchesXmlName, parseSourceXmlRanges, type SourceXmlElement } from '../source/elements'
import {
  type ResolvedXmlElement,
  resolveXmlElementSourceRef,
  type SourcePartRef,
  type XmlElementSourceRef,
} from '../source/reference'
import { elementAtPath } from '../source/selector'
import { decodeXmlEntities } from '../xml/characters'
import { createSourceFingerprint, equalFingerprints } from '../xml/fingerprint'
import type { SourceMutation, SourcePrecondition, XmlMutationTarget } from './mutation'
import type { SourceMutationOverlay } from './overlay'

type SourceRef = XmlElementSourceRef | SourcePartRef

/** Fails unless the condition holds in the overlay as it stands. */
export function checkSourcePrecondition(overlay: SourceMutationOverlay, condition: SourcePrecondition): void {
  const demand = (holds: boolean, what: string, subject: string) => {
    if (!holds) throw new Error(`${what} precondition failed: ${subject}`)
  }
  switch (condition.type) {
    case 'part.exists': {
      const path = normalizePackagePartPath(condition.partPath)
      return demand(overlay.hasPart(path) === condition.exists, 'OOXML part existence', path)
    }
    case 'part.fingerprint': {
      const { partPath, fingerprint } = condition.ref
      // The fingerprint is null when the part is missing, so a missing part fails this
      // precondition like a changed one.
      const current = overlay.fingerprint(partPath)
      return demand(!!current && equalFingerprints(current, fingerprint), 'OOXML part fingerprint', partPath)
    }
    case 'xml.element.exists': {
      const { ref, exists } = condition
      // With `exists` false, the condition also holds when the whole part is missing.
      return demand(doesResolve(overlay, ref) === exists, 'XML element existence', ref.partPath)
    }
    case 'xml.element.fingerprint': {
      const { ref } = condition
      // The resolver is told not to verify the fingerprint, because the comparison below does it
      // and reports the mismatch as a failed precondition.
      const { fingerprint } = resolveLoosely(overlay.readText(ref.partPath), ref)
      return demand(equalFingerprints(fingerprint, ref.fingerprint), 'XML element fingerprint', ref.partPath)
    }
    case 'xml.attribute.equals': {
      const { ref, name, value } = condition
      const element = locate(overlay.readText(ref.partPath), ref)
      const attribute = element.attributes.find((candidate) => matchesXmlName(candidate, name))
      // A missing attribute counts as null: a `value` of null demands that the attribute is
      // absent, while an empty string demands one that is present and empty.
      return demand((attribute?.value ?? null) === value, 'XML attribute', describeXmlName(name))
    }
    case 'xml.text.equals': {
      const { ref, value } = condition
      const text = overlay.readText(ref.partPath)
      const element = locate(text, ref)
      // Entities are decoded first, so `a &amp; b` in the source equals the value `a & b`. An
      // element with child elements fails whatever its text is.
      const content = decodeXmlEntities(text.slice(element.startTagEnd, element.endTagStart))
      return demand(!element.children.length && content === value, 'XML text', ref.partPath)
    }
  }
}

function resolveLoosely(text: string, ref: XmlElementSourceRef): ResolvedXmlElement {
  return resolveXmlElementSourceRef(text, ref, { verifyFingerprint: false, allowPathFallback: true })
}

function locate(text: string, ref: XmlElementSourceRef): SourceXmlElement {
  // The path comes from resolving this same text, so it must lead to an element in this parse too;
  // pass one string to both.
  return elementAtPath(parseSourceXmlRanges(text), resolveLoosely(text, ref).elementPath)!
}

function doesResolve(overlay: SourceMutationOverlay, ref: XmlElementSourceRef): boolean {
  if (!overlay.hasPart(ref.partPath)) return false
  try {
    resolveLoosely(overlay.readText(ref.partPath), ref)
    return true
  } catch {
    // Whatever keeps the element from being found, it isn't there for the caller.
    return false
  }
}

/**
 * Checks that everything the mutations refer to is still as it was when they were planned. This comes before the first
 * of them is applied: references speak of the package, not of what the transaction makes of it.
 */
export function verifySourceReferences(
  overlay: SourceMutationOverlay,
  mutations: readonly SourceMutation[],
  preconditions: readonly SourcePrecondition[],
): void {
  const refs = [
    ...mutations.flatMap((mutation) => [...aimedReferences(mutation), ...conditionReferences(mutation.preconditions)]),
    ...conditionReferences(preconditions),
  ]
  const verified = new Set<string>()
  for (const ref of refs) {
    const path = ref.kind === 'part' ? '' : ref.elementPath.join()
    // A mutation and its preconditions may name the same element, and each check reads the part
    // again, so equal references are checked once. References to one place with different
    // fingerprints keep separate keys.
    const key = [ref.kind, ref.partPath, path, ref.fingerprint.value, ref.fingerprint.byteLength].join('\n')
    if (verified.has(key)) continue
    verified.add(key)
    if (!overlay.hasPart(ref.partPath)) throw new Error(`OOXML source reference part does not exist: ${ref.partPath}`)
    // Unlike `resolveLoosely`, this passes no options that relax the match.
    if (ref.kind === 'xml.element') resolveXmlElementSourceRef(overlay.readText(ref.partPath), ref)
    else if (!equalFingerprints(createSourceFingerprint(overlay.readBytes(ref.partPath)), ref.fingerprint)) {
      throw new Error(`OOXML source part fingerprint no longer matches: ${ref.partPath}`)
    }
  }
}

function aimedReferences(mutation: SourceMutation): readonly SourceRef[] {
  // A capture names its target in `within`, which may be left out; other mutations name theirs in
  // `selector`, if they have one.
  if (mutation.type === 'xml.anchor.capture') return mutation.within ? targetReferences(mutation.within) : []
  return 'selector' in mutation ? targetReferences(mutation.selector) : []
}

function targetReferences(target: XmlMutationTarget): readonly SourceRef[] {
  // A target without `kind` carries no reference, so there is nothing to verify. A logical anchor
  // gives one reference for each of its targets.
  if (!('kind' in target)) return []
  if (target.kind === 'xml.element') return [target]
  return target.kind === 'xml.logical-anchor' ? target.targets.map(({ ref }) => ref) : []
}

function conditionReferences(conditions: readonly SourcePrecondition[] = []): readonly SourceRef[] {
  // A condition that demands absence is left out, since verifying its reference would fail just
  // when the condition holds.
  return conditions.flatMap((condition) =>
    'ref' in condition && !('exists' in condition && !condition.exists) ? [condition.ref] : [],
  )
}
