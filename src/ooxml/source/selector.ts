import { matchesXmlName, type SourceXmlElement, type XmlName } from './elements'

/**
 * Locates an element from the document element down: each entry is a position among the element children of its
 * parent. The document element has the empty path.
 */
export type ElementPath = readonly number[]

/** What an element must be like; it needs a `name` or an `expandedName`. */
export interface XmlSelector {
  readonly name?: string
  readonly expandedName?: XmlName
  readonly elementPath?: ElementPath
  /** Which of the matches in document order is meant. Without it there must be exactly one. */
  readonly occurrence?: number
  /** Attribute name as written to its decoded value. */
  readonly attributes?: Readonly<Record<string, string>>
  readonly attributePredicates?: readonly { readonly name: XmlName; readonly value: string }[]
  readonly parent?: XmlSelector
  /** Each must match some child element. */
  readonly children?: readonly XmlSelector[]
  readonly ancestor?: XmlSelector
  /** Each must match some descendant. */
  readonly descendants?: readonly XmlSelector[]
}

/** The one element that the selector designates in the list. */
export function resolveXmlSelector(elements: readonly SourceXmlElement[], selector: XmlSelector): SourceXmlElement {
  const matches = selectXmlElements(elements, selector)
  if (selector.occurrence !== undefined) {
    const match = matches[selector.occurrence]
    if (!match) throw new Error(`XML selector occurrence not found: ${describeXmlSelector(selector)}`)
    return match
  }
  if (matches.length !== 1) {
    throw new Error(`XML selector must resolve exactly once, found ${matches.length}: ${describeXmlSelector(selector)}`)
  }
  return matches[0]!
}

/** All matches in document order, whatever the selector's `occurrence`. */
export function selectXmlElements(
  elements: readonly SourceXmlElement[],
  selector: XmlSelector,
): readonly SourceXmlElement[] {
  const there = selector.elementPath && elementAtPath(elements, selector.elementPath)
  const candidates = there ? [there] : elements
  return candidates.filter((element) => matchesXmlSelector(elements, element.index, selector))
}

export function matchesXmlSelector(
  elements: readonly SourceXmlElement[],
  index: number,
  selector: XmlSelector,
): boolean {
  const { name, expandedName, elementPath, attributes, attributePredicates, parent, children, ancestor, descendants } =
    selector
  if (name === undefined && expandedName === undefined) throw new Error('XML selector requires name or expandedName')
  const element = elements[index]!
  const matches = (at: number | undefined, wanted: XmlSelector) =>
    at !== undefined && matchesXmlSelector(elements, at, wanted)
  return (
    (name === undefined || matchesXmlName(element, name)) &&
    (expandedName === undefined || matchesXmlName(element, expandedName)) &&
    (!elementPath || elementAtPath(elements, elementPath) === element) &&
    Object.entries(attributes ?? {}).every(
      ([wanted, value]) => element.attributes.find((attribute) => attribute.name === wanted)?.value === value,
    ) &&
    (attributePredicates ?? []).every(
      (wanted) =>
        element.attributes.find((attribute) => matchesXmlName(attribute, wanted.name))?.value === wanted.value,
    ) &&
    (!parent || matches(element.parent, parent)) &&
    (children ?? []).every((wanted) => element.children.some((child) => matches(child, wanted))) &&
    (!ancestor || ancestorsOf(elements, element).some((outer) => matches(outer.index, ancestor))) &&
    (descendants ?? []).every((wanted) =>
      descendantsOf(elements, element).some((inner) => matches(inner.index, wanted)),
    )
  )
}

/** The selector as messages show it. */
export function describeXmlSelector(selector: XmlSelector): string {
  return JSON.stringify(selector)
}

/** From the parent to the top. */
export function ancestorsOf(elements: readonly SourceXmlElement[], element: SourceXmlElement): SourceXmlElement[] {
  const ancestors: SourceXmlElement[] = []
  for (let at = element.parent; at !== undefined; at = elements[at]!.parent) ancestors.push(elements[at]!)
  return ancestors
}

/** In document order. */
export function descendantsOf(elements: readonly SourceXmlElement[], element: SourceXmlElement): SourceXmlElement[] {
  const descendants: SourceXmlElement[] = []
  for (let at = element.index + 1; at < elements.length && elements[at]!.startTagStart < element.end; at++) {
    descendants.push(elements[at]!)
  }
  return descendants
}

/** Paths lead through the first top-level element: a part has one document element. */
export function elementAtPath(elements: readonly SourceXmlElement[], path: ElementPath): SourceXmlElement | undefined {
  let element = elements[0]
  for (const position of path) {
    const child = element?.children[position]
    element = child === undefined ? undefined : elements[child]
  }
  return element
}

export function elementPathOf(elements: readonly SourceXmlElement[], element: SourceXmlElement): ElementPath {
  const path: number[] = []
  let at = element
  while (at.parent !== undefined) {
    const parent = elements[at.parent]!
    path.unshift(positionOf(at.index, parent.children))
    at = parent
  }
  if (at.index !== 0) throw new Error(`XML element lies outside the document element: ${element.qName}`)
  return path
}

/** The position of an index in an ascending list that holds it. */
function positionOf(index: number, indexes: readonly number[]): number {
  let from = 0
  let to = indexes.length - 1
  while (from < to) {
    const middle = (from + to) >> 1
    if (indexes[middle]! < index) from = middle + 1
    else to = middle
  }
  return from
}

export function equalPaths(a: ElementPath, b: ElementPath): boolean {
  return a.length === b.length && a.every((position, i) => position === b[i])
}
