import {
  CONTENT_TYPES_NAMESPACE_URI,
  matchesXmlName,
  parseSourceXmlRanges,
  RELATIONSHIPS_NAMESPACE_URI,
  type SourceXmlElement,
} from '../source/elements'
import { type ElementPath, elementPathOf, resolveXmlSelector } from '../source/selector'

/** A relationship as its part writes it. */
export interface SourceRelationship {
  readonly id: string
  readonly type: string
  readonly target: string
  /** Null when the attribute is absent, which means an internal target. */
  readonly targetMode: string | null
}

export interface LocatedRelationship extends SourceRelationship {
  readonly elementPath: ElementPath
}

export interface LocatedContentType {
  /** The `Extension` or `PartName` as written. */
  readonly key: string
  readonly contentType: string
  readonly elementPath: ElementPath
}

/** The relationships of a relationships part, with the places of their elements. */
export function parseRelationshipsSource(text: string): LocatedRelationship[] {
  return childrenOfRoot(text, RELATIONSHIPS_NAMESPACE_URI, 'Relationships', 'Relationship').map(
    ({ element, elementPath }) => {
      const id = attributeOf(element, 'Id')
      const type = attributeOf(element, 'Type')
      const target = attributeOf(element, 'Target')
      if (id === null || type === null || target === null) {
        throw new Error('OOXML Relationship requires Id, Type, and Target attributes')
      }
      return { id, type, target, targetMode: attributeOf(element, 'TargetMode'), elementPath }
    },
  )
}

/** The entries of one kind in the content types part, with the places of their elements. */
export function parseContentTypeEntriesSource(text: string, kind: 'Default' | 'Override'): LocatedContentType[] {
  const keyName = kind === 'Default' ? 'Extension' : 'PartName'
  return childrenOfRoot(text, CONTENT_TYPES_NAMESPACE_URI, 'Types', kind).map(({ element, elementPath }) => {
    const key = attributeOf(element, keyName)
    const contentType = attributeOf(element, 'ContentType')
    if (key === null || contentType === null) {
      throw new Error(`OOXML content-type ${kind} requires ${keyName} and ContentType`)
    }
    return { key, contentType, elementPath }
  })
}

function childrenOfRoot(
  text: string,
  namespaceUri: string,
  rootName: string,
  childName: string,
): { readonly element: SourceXmlElement; readonly elementPath: ElementPath }[] {
  const elements = parseSourceXmlRanges(text)
  const root = resolveXmlSelector(elements, { expandedName: { namespaceUri, localName: rootName } })
  const rootPath = elementPathOf(elements, root)
  return root.children
    .map((index, position) => ({ element: elements[index]!, elementPath: [...rootPath, position] }))
    .filter(({ element }) => matchesXmlName(element, { namespaceUri, localName: childName }))
}

function attributeOf(element: SourceXmlElement, name: string): string | null {
  return element.attributes.find((attribute) => attribute.name === name)?.value ?? null
}

/** Relationship ids are XML names without a colon. */
export function assertRelationshipId(id: string): void {
  if (!/^[\p{L}_][\p{L}\p{M}\p{N}_.\u00b7-]*$/u.test(id)) throw new Error(`Invalid OOXML relationship ID: ${id}`)
}
