import { MARKUP_COMPATIBILITY_NAMESPACE_URI, resolveNamespacePrefix, type SourceXmlElement } from './elements'
import { ancestorsOf } from './selector'

export interface AlternateContentSupport {
  /** The namespaces that the caller understands. */
  readonly supportedNamespaceUris: readonly string[]
}

export function isAlternateContent(element: SourceXmlElement): boolean {
  return element.localName === 'AlternateContent' && element.namespaceUri === MARKUP_COMPATIBILITY_NAMESPACE_URI
}

/** The `Choice` and `Fallback` children of a wrapper, in document order. */
export function branchesOf(elements: readonly SourceXmlElement[], wrapper: SourceXmlElement): SourceXmlElement[] {
  return wrapper.children
    .map((index) => elements[index]!)
    .filter(
      (child) =>
        child.namespaceUri === MARKUP_COMPATIBILITY_NAMESPACE_URI &&
        (child.localName === 'Choice' || child.localName === 'Fallback'),
    )
}

/** The prefixes that a reader must understand to take a `Choice`. */
export function requiredPrefixes(branch: SourceXmlElement): string[] {
  const requires = branch.attributes.find((attribute) => attribute.localName === 'Requires')
  return requires?.value.split(/\s+/).filter(Boolean) ?? []
}

export function requiredNamespaceUris(branch: SourceXmlElement): string[] {
  return requiredPrefixes(branch).map((prefix) => resolveNamespacePrefix(branch.namespaceBindings, prefix, false)!)
}

/** The first `Choice` whose required namespaces are all supported, else the first `Fallback`; -1 without either. */
export function activeBranchIndex(
  branches: readonly SourceXmlElement[],
  isSupported: (branch: SourceXmlElement, prefix: string) => boolean,
): number {
  const choice = branches.findIndex((branch) => {
    const prefixes = branch.localName === 'Choice' ? requiredPrefixes(branch) : []
    return prefixes.length > 0 && prefixes.every((prefix) => isSupported(branch, prefix))
  })
  return choice < 0 ? branches.findIndex((branch) => branch.localName === 'Fallback') : choice
}

/**
 * The descendants that a text stream reads, in document order. Property elements are left out with all they hold, and
 * so are inactive branches; without `alternateContent` all branches are read one after another.
 */
export function visibleStreamDescendants(
  elements: readonly SourceXmlElement[],
  index: number,
  alternateContent?: AlternateContentSupport,
  propertyElementNames: readonly string[] = [],
): SourceXmlElement[] {
  const supported = new Set(alternateContent?.supportedNamespaceUris)
  const isSupported = (branch: SourceXmlElement, prefix: string) =>
    supported.has(branch.namespaceBindings.get(prefix) ?? '')
  const properties = new Set(propertyElementNames)
  const hidden = new Set<number>()
  const visible: SourceXmlElement[] = []
  const { end } = elements[index]!
  let hiddenUntil = 0
  for (let at = index + 1; at < elements.length && elements[at]!.startTagStart < end; at++) {
    const element = elements[at]!
    if (element.startTagStart < hiddenUntil) continue
    if (hidden.has(at) || properties.has(element.qName) || properties.has(element.localName)) {
      hiddenUntil = element.end
      continue
    }
    visible.push(element)
    if (!alternateContent || !isAlternateContent(element)) continue
    const branches = branchesOf(elements, element)
    const active = activeBranchIndex(branches, isSupported)
    branches.forEach((branch, i) => i !== active && hidden.add(branch.index))
  }
  return visible
}

/** An element's place in one alternate content around it. */
export interface OwnershipContext {
  readonly wrapper: SourceXmlElement
  /** Which branch holds the element; null when it lies in the wrapper beside the branches. */
  readonly branchIndex: number | null
}

/** From the outermost wrapper inwards. A branch counts as lying in itself. */
export function ownershipContexts(
  elements: readonly SourceXmlElement[],
  element: SourceXmlElement,
): OwnershipContext[] {
  const line = [element, ...ancestorsOf(elements, element)]
  const contexts: OwnershipContext[] = []
  for (let i = 1; i < line.length; i++) {
    const wrapper = line[i]!
    if (!isAlternateContent(wrapper)) continue
    const branchIndex = branchesOf(elements, wrapper).indexOf(line[i - 1]!)
    contexts.unshift({ wrapper, branchIndex: branchIndex < 0 ? null : branchIndex })
  }
  return contexts
}
