/*
 * Applies XML mutations to the text of a part and reports what each change touched. A mutation's
 * selector is first resolved to handles by the anchor registry; each handle is then turned into a
 * selector for the text as it stands, edited, described as a scope and passed back to the
 * registry. The order matters, because the registry has to hear of each change before the next
 * handle is looked up. The same path serves a package transaction, which brings its own registry,
 * and a sequence on a bare text, which makes one for the call.
 */
import { normalizePackagePartPath } from '../package/part-paths'
import {
  appendXmlElementChild,
  ensureXmlElementChild,
  insertXmlElementSibling,
  removeXmlAttribute,
  removeXmlElement,
  replaceXmlElementChildRange,
  replaceXmlElementInner,
  setXmlAttribute,
  setXmlElementChoice,
  unwrapXmlElement,
  upsertXmlElementChild,
  upsertXmlElementChildOrdered,
} from '../source/edits'
import {
  expandedNameOf,
  matchesXmlName,
  parseSourceXmlRanges,
  resolveNamespacePrefix,
  type SourceXmlElement,
  type XmlExpandedName,
  type XmlName,
} from '../source/elements'
import { setXmlElementText, spliceXmlElementText } from '../source/element-text'
import { createXmlElementSourceRef } from '../source/reference'
import { formatXmlTextStream } from '../source/run-formatting'
import { resolveXmlSelector, type XmlSelector } from '../source/selector'
import { replaceXmlTextStream } from '../source/text-stream'
import { createSourceFingerprint } from '../xml/fingerprint'
import { splitQualifiedName } from '../xml/scanner'
import { XmlAnchorRegistry } from './anchor-registry'
import type { XmlMutationScope } from './footprint'
import type { SourceMutation, XmlMutation } from './mutation'

/** Applies the edit that the mutation names to one element. */
function editXml(text: string, selector: XmlSelector, mutation: XmlMutation<string>): string {
  switch (mutation.type) {
    case 'xml.attribute.set':
      return setXmlAttribute(text, selector, mutation.name, mutation.value)
    case 'xml.attribute.remove':
      return removeXmlAttribute(text, selector, mutation.name)
    case 'xml.text.set':
      return setXmlElementText(text, selector, mutation.value)
    case 'xml.text.splice':
      return spliceXmlElementText(text, selector, mutation)
    case 'xml.text-stream.replace':
      return replaceXmlTextStream(text, selector, mutation)
    case 'xml.text-stream.format':
      return formatXmlTextStream(text, selector, mutation)
    case 'xml.inner.replace':
      return replaceXmlElementInner(text, selector, mutation.xml)
    case 'xml.child.append':
      return appendXmlElementChild(text, selector, mutation.xml)
    case 'xml.sibling.insert':
      return insertXmlElementSibling(text, selector, mutation.xml, mutation.position)
    case 'xml.child-range.replace':
      return replaceXmlElementChildRange(text, selector, mutation)
    case 'xml.child.upsert':
      return upsertXmlElementChild(text, selector, mutation.childName, mutation.xml, mutation.prepend)
    case 'xml.child.ensure':
      return ensureXmlElementChild(text, selector, mutation.childName, mutation.xml, mutation.prepend)
    case 'xml.child.upsert-ordered':
      return upsertXmlElementChildOrdered(text, selector, mutation.childName, mutation.xml, mutation)
    case 'xml.child.choice.set':
      return setXmlElementChoice(text, selector, mutation)
    case 'xml.element.remove':
      return removeXmlElement(text, selector)
    case 'xml.element.unwrap':
      return unwrapXmlElement(text, selector, mutation.contentChildName)
    default:
      // The cases cover the declared types, so this is reached only by a value that doesn't keep
      // to them at run time.
      throw new Error(`Mutation is not an XML mutation: ${(mutation as { type: string }).type}`)
  }
}

/**
 * Also serves as the list of known XML mutations for `isXmlMutation`. The `Record` type makes the
 * compiler demand an entry for each type in the union.
 */
const scopeKinds: Record<XmlMutation['type'], XmlMutationScope['scope']> = {
  'xml.attribute.set': 'attribute',
  'xml.attribute.remove': 'attribute',
  'xml.text.set': 'text',
  'xml.text.splice': 'text',
  'xml.text-stream.replace': 'text',
  'xml.text-stream.format': 'text',
  'xml.inner.replace': 'inner',
  'xml.child.append': 'child',
  'xml.sibling.insert': 'child',
  'xml.child-range.replace': 'child',
  'xml.child.upsert': 'child',
  'xml.child.ensure': 'child',
  'xml.child.upsert-ordered': 'child',
  'xml.child.choice.set': 'child',
  'xml.element.remove': 'element',
  'xml.element.unwrap': 'element',
}

export function isXmlMutation(mutation: { readonly type: string }): mutation is XmlMutation<string> {
  // Asks for own keys only; with `in`, an inherited name such as `toString` would pass as a
  // mutation type.
  return Object.hasOwn(scopeKinds, mutation.type)
}

/**
 * Applies the mutation to every element that its selector stands for, one after another, with the registry following
 * each change. Every change is told to `onChange`.
 */
export function applyXmlMutation(
  partPath: string,
  text: string,
  mutation: XmlMutation<string>,
  anchors: XmlAnchorRegistry,
  onChange?: (scope: XmlMutationScope) => void,
): string {
  let current = text
  // Handles are resolved once, against the starting text, and then stay fixed. Their selectors are
  // worked out anew in each round, since an edit to one mirrored branch can shift the position of
  // the next.
  for (const handle of anchors.resolveHandles(partPath, current, mutation.selector)) {
    const selector = anchors.selectorForHandle(current, handle)
    const changed = editXml(current, selector, mutation)
    // An edit without effect leaves no scope, and the registry has nothing to follow.
    if (changed === current) continue
    onChange?.(scopeOf(partPath, current, changed, selector, mutation))
    // Needs the text from both before and after the edit, so it must run before `current` is
    // replaced.
    anchors.afterMutation(current, changed, handle, selector, mutation)
    current = changed
  }
  return current
}

/** Applies XML mutations to the text of one part, without a package. Preconditions are not looked at. */
export function applySourceXmlMutationSequence(
  partPath: string,
  text: string,
  mutations: readonly SourceMutation<string>[],
): string {
  const path = normalizePackagePartPath(partPath)
  // Fresh for each call, so anchors captured in one sequence are unknown to the next.
  const anchors = new XmlAnchorRegistry()
  let current = text
  for (const mutation of mutations) {
    if (mutation.type !== 'xml.anchor.capture' && !isXmlMutation(mutation)) {
      throw new Error(`In-memory XML mutation sequence does not support: ${mutation.type}`)
    }
    if (normalizePackagePartPath(mutation.partPath) !== path) {
      throw new Error('In-memory XML mutation sequence spans more than one part')
    }
    if (mutation.type === 'xml.anchor.capture') {
      // Captures read the text as the earlier steps left it, and leave it unchanged themselves.
      anchors.capture(path, current, mutation.anchorId, mutation.selector, mutation.within, mutation.scope)
    } else current = applyXmlMutation(path, current, mutation, anchors)
  }
  return current
}

function scopeOf(
  partPath: string,
  before: string,
  after: string,
  selector: XmlSelector,
  mutation: XmlMutation<string>,
): XmlMutationScope {
  // Looked up in the text before the edit, because afterwards the element may be gone or lie
  // elsewhere. The target reference is made from that same text.
  const name = meantName(resolveXmlSelector(parseSourceXmlRanges(before), selector), mutation)
  return {
    partPath,
    mutationType: mutation.type,
    scope: scopeKinds[mutation.type],
    target: createXmlElementSourceRef(partPath, before, selector),
    ...(name && { name }),
    beforePartFingerprint: createSourceFingerprint(before),
    afterPartFingerprint: createSourceFingerprint(after),
  }
}

/** The attribute or child that the mutation speaks of. */
function meantName(element: SourceXmlElement, mutation: XmlMutation<string>): XmlExpandedName | undefined {
  switch (mutation.type) {
    case 'xml.attribute.set':
    case 'xml.attribute.remove': {
      // An attribute that is already there gives its own expanded name. One about to be added
      // isn't found, so its name is worked out from the namespaces in force at the element.
      const attribute = element.attributes.find((candidate) => matchesXmlName(candidate, mutation.name))
      // False, since an attribute without a prefix belongs to no namespace, whereas a child
      // without one takes the default. Under `xmlns="urn:x"`, a child `p` is in `urn:x` and an
      // attribute `m` in none.
      return attribute ? expandedNameOf(attribute) : expandName(element, mutation.name, false)
    }
    case 'xml.child.upsert':
    case 'xml.child.ensure':
    case 'xml.child.upsert-ordered':
      return expandName(element, mutation.childName, true)
    case 'xml.child.choice.set':
      // Null selects no child, so the scope carries no name.
      return mutation.selectedName === null ? undefined : expandName(element, mutation.selectedName, true)
    default:
      return undefined
  }
}

function expandName(element: SourceXmlElement, name: XmlName, defaultApplies: boolean): XmlExpandedName {
  // A name given in expanded form needs no lookup; it is copied so that the scope doesn't share
  // the mutation's object.
  if (typeof name !== 'string') return { ...name }
  const { prefix, localName } = splitQualifiedName(name)
  return { namespaceUri: resolveNamespacePrefix(element.namespaceBindings, prefix, defaultApplies), localName }
}
