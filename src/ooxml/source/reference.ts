import { createSourceFingerprint, equalFingerprints, type SourceFingerprint } from '../xml/fingerprint'
import { normalizePackagePartPath } from '../package/part-paths'
import {
  expandedNameOf,
  matchesXmlName,
  parseSourceXmlRanges,
  type SourceXmlElement,
  type XmlExpandedName,
} from './elements'
import {
  ancestorsOf,
  elementAtPath,
  type ElementPath,
  elementPathOf,
  equalPaths,
  resolveXmlSelector,
  type XmlSelector,
} from './selector'

/** An element as it was when an edit was planned: where it stood, what it was, and how to find it again. */
export interface XmlElementSourceRef {
  readonly kind: 'xml.element'
  readonly partPath: string
  readonly selector: XmlSelector
  readonly expandedName: XmlExpandedName
  readonly elementPath: ElementPath
  /** The names of its ancestors, from the document element down. */
  readonly ancestorPath: readonly XmlExpandedName[]
  readonly fingerprint: SourceFingerprint
  readonly startTagFingerprint: SourceFingerprint
}

/** A whole part as it was when an edit was planned. */
export interface SourcePartRef {
  readonly kind: 'part'
  readonly partPath: string
  readonly fingerprint: SourceFingerprint
}

export interface ResolvedXmlElement {
  readonly partPath: string
  readonly qName: string
  readonly expandedName: XmlExpandedName
  readonly elementPath: ElementPath
  readonly startTagStart: number
  readonly startTagEnd: number
  readonly end: number
  readonly fingerprint: SourceFingerprint
  readonly startTagFingerprint: SourceFingerprint
}

export interface XmlElementResolution {
  /** Also demand that the element stands where it stood and is written as it was; true by default. */
  readonly verifyFingerprint?: boolean
  /** Take the element at the recorded path when the selector finds none; false by default. */
  readonly allowPathFallback?: boolean
}

export function createSourcePartRef(partPath: string, bytes: Uint8Array): SourcePartRef {
  return { kind: 'part', partPath: normalizePackagePartPath(partPath), fingerprint: createSourceFingerprint(bytes) }
}

/** Refers to the one element of the text that the selector designates. */
export function createXmlElementSourceRef(partPath: string, text: string, selector: XmlSelector): XmlElementSourceRef {
  const elements = parseSourceXmlRanges(text)
  return xmlElementSourceRefOf(partPath, text, elements, resolveXmlSelector(elements, selector), selector)
}

export function xmlElementSourceRefOf(
  partPath: string,
  text: string,
  elements: readonly SourceXmlElement[],
  element: SourceXmlElement,
  selector: XmlSelector,
): XmlElementSourceRef {
  return {
    kind: 'xml.element',
    partPath: normalizePackagePartPath(partPath),
    selector: structuredClone(selector),
    expandedName: expandedNameOf(element),
    elementPath: elementPathOf(elements, element),
    ancestorPath: ancestorNames(elements, element),
    fingerprint: elementFingerprint(text, element),
    startTagFingerprint: createSourceFingerprint(text.slice(element.startTagStart, element.startTagEnd)),
  }
}

/** Finds the element in the current text, or fails with the guard that no longer holds. */
export function resolveXmlElementSourceRef(
  text: string,
  ref: XmlElementSourceRef,
  { verifyFingerprint = true, allowPathFallback = false }: XmlElementResolution = {},
): ResolvedXmlElement {
  const elements = parseSourceXmlRanges(text)
  const element = findReferredElement(elements, ref, allowPathFallback)
  const resolved: ResolvedXmlElement = {
    partPath: normalizePackagePartPath(ref.partPath),
    qName: element.qName,
    expandedName: expandedNameOf(element),
    elementPath: elementPathOf(elements, element),
    startTagStart: element.startTagStart,
    startTagEnd: element.startTagEnd,
    end: element.end,
    fingerprint: elementFingerprint(text, element),
    startTagFingerprint: createSourceFingerprint(text.slice(element.startTagStart, element.startTagEnd)),
  }
  const changed = (what: string) => new Error(`XML source reference ${what}`)
  if (!matchesXmlName(element, ref.expandedName)) throw changed('resolved to a different expanded name')
  if (!verifyFingerprint) return resolved
  if (!equalPaths(resolved.elementPath, ref.elementPath)) throw changed('element path no longer matches')
  const ancestors = ancestorNames(elements, element)
  if (
    ancestors.length !== ref.ancestorPath.length ||
    !ancestors.every((name, i) => equalNames(name, ref.ancestorPath[i]!))
  ) {
    throw changed('ancestor path no longer matches')
  }
  if (!equalFingerprints(resolved.fingerprint, ref.fingerprint)) throw changed('fingerprint no longer matches')
  if (!equalFingerprints(resolved.startTagFingerprint, ref.startTagFingerprint)) {
    throw changed('start-tag fingerprint no longer matches')
  }
  return resolved
}

function findReferredElement(
  elements: readonly SourceXmlElement[],
  ref: XmlElementSourceRef,
  allowPathFallback: boolean,
): SourceXmlElement {
  try {
    return resolveXmlSelector(elements, ref.selector)
  } catch (error) {
    const there = allowPathFallback ? elementAtPath(elements, ref.elementPath) : undefined
    if (there && matchesXmlName(there, ref.expandedName)) return there
    throw error
  }
}

/** The fingerprint of an element's whole source. */
export function elementFingerprint(text: string, element: SourceXmlElement): SourceFingerprint {
  return createSourceFingerprint(text.slice(element.startTagStart, element.end))
}

export function equalNames(a: XmlExpandedName, b: XmlExpandedName): boolean {
  return a.localName === b.localName && a.namespaceUri === b.namespaceUri
}

function ancestorNames(elements: readonly SourceXmlElement[], element: SourceXmlElement): XmlExpandedName[] {
  return ancestorsOf(elements, element).map(expandedNameOf).toReversed()
}
