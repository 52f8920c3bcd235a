/*
 * Keeps hold of XML elements while a series of edits rewrites the text around them. A mutation's
 * target is turned into handles, a handle is turned into a selector for the text as it is now, and
 * after the edit afterMutation compares the texts before and after to correct the stored nodes.
 * The nodes are mutable and shared through one map, so a handle given out earlier sees later
 * corrections. A node is looked up by path and fingerprint first, then by fingerprint, then by its
 * selector. Skipping afterMutation for an edit leaves paths stale, and an equal sibling could then
 * be taken for the element.
 */
import { normalizePackagePartPath } from '../package/part-paths'
import { branchesOf, isAlternateContent, type OwnershipContext, ownershipContexts } from '../source/alternate-content'
import { resolveXmlChildRange } from '../source/edits'
import {
  expandedNameOf,
  matchesXmlName,
  parseSourceXmlRanges,
  type SourceXmlElement,
  type XmlExpandedName,
} from '../source/elements'
import { assertAnchorId, type BranchIdentity, branchIdentity, type LogicalAnchorTarget } from '../source/logical-anchor'
import { elementFingerprint, type XmlElementSourceRef } from '../source/reference'
import {
  descendantsOf,
  elementAtPath,
  type ElementPath,
  elementPathOf,
  equalPaths,
  matchesXmlSelector,
  resolveXmlSelector,
  selectXmlElements,
  type XmlSelector,
} from '../source/selector'
import { equalFingerprints, type SourceFingerprint } from '../xml/fingerprint'
import type { XmlMutation, XmlMutationTarget } from './mutation'

/** An alternate content around a tracked element. */
interface AnchorOwner {
  /** The branch that holds the element; null for an entry whose element is the wrapper itself. */
  readonly branch: BranchIdentity | null
  /**
   * Path and fingerprint back each other up: matchesBranchScope accepts a wrapper that fits either
   * one, so a wrapper may move or change between two lookups, but not both.
   */
  readonly wrapperElementPath: ElementPath
  readonly wrapperFingerprint: SourceFingerprint
}

/** An element that is followed through the edits of a transaction. */
export interface XmlAnchorNode {
  /**
   * Must be normalized, since nodesOf compares it with plain equality.
   */
  readonly partPath: string
  /**
   * Never changes: lookups and refreshes refuse an element of another name.
   */
  readonly expandedName: XmlExpandedName
  /**
   * Child positions from the root down: [0, 2] is the third child of the root's first child, and
   * the root itself has an empty path.
   */
  elementPath: ElementPath
  /**
   * Covers the element's whole source, so an edit anywhere inside it makes this stale and calls
   * for a refresh.
   */
  fingerprint: SourceFingerprint
  /** Finds the element again when neither its place nor its source is the same. */
  readonly semanticSelector: XmlSelector
  /** Outermost first. */
  ownershipChain: readonly AnchorOwner[]
  /** Whether the chain is known. */
  ownershipScoped: boolean
  /** The element is gone. */
  invalid: boolean
}

/**
 * A bare position without a fingerprint. It can't be followed, so it holds just for the text it
 * was made from.
 */
export interface ConcreteXmlSelector {
  readonly expandedName: XmlExpandedName
  readonly elementPath: ElementPath
}

export type XmlAnchorHandle = XmlAnchorNode | ConcreteXmlSelector

/** A text with its elements. */
interface Source {
  /**
   * Elements refer to this text by offset and to one another by index, so the two must come from
   * the same parse.
   */
  readonly text: string
  readonly elements: readonly SourceXmlElement[]
}

/**
 * Parsing makes new element objects, so comparing elements by identity works just within one
 * Source.
 */
const read = (text: string): Source => ({ text, elements: parseSourceXmlRanges(text) })

/**
 * Follows the elements that the mutations of one transaction are aimed at: earlier mutations shift, split and rewrite
 * the text that later ones speak of.
 */
export class XmlAnchorRegistry {
  /**
   * The prefixes logical, temp and source keep the kinds of key apart. Nodes in different groups
   * may stand for the same element and are updated separately.
   */
  private readonly groups = new Map<string, XmlAnchorNode[]>()
  /** Which mutation declared a group as anchors of its result. */
  private readonly resultAnchorOwners = new Map<string, object>()

  /** The elements that a mutation is to be applied to, in order. */
  resolveHandles(partPath: string, text: string, target: XmlMutationTarget): XmlAnchorHandle[] {
    const path = normalizePackagePartPath(partPath)
    // A plain selector is resolved against the current text at once and leaves no node behind, so
    // later edits don't update its handle.
    if (!('kind' in target)) {
      const source = read(text)
      return [concreteSelector(source, resolveXmlSelector(source.elements, target))]
    }
    switch (target.kind) {
      // The nodes are built from the recorded references on first use. Later mutations with the
      // same anchor id get those nodes back with their corrected paths, not the recorded ones
      // again.
      case 'xml.logical-anchor': {
        assertSamePart(target.partPath, path, 'Logical XML anchor')
        // Under wrapper-ownership the targets are looked up by their own selectors; otherwise they
        // share the anchor's selector.
        const { policy, selector } = target
        return this.group(`logical:${target.anchorId}`, () =>
          target.targets.map((entry) =>
            nodeFromRef(path, entry.ref, policy === 'wrapper-ownership' ? entry.ref.selector : selector, entry),
          ),
        )
      }
      // These have no recorded reference to fall back on: a capture or a child-range result must
      // have made the group earlier in the transaction.
      case 'xml.temporary-anchor': {
        const nodes = this.groups.get(`temp:${target.anchorId}`)
        if (!nodes) throw new Error(`Transaction XML anchor is not captured: ${target.anchorId}`)
        for (const node of nodes) assertSamePart(node.partPath, path, 'Transaction XML anchor')
        return nodes
      }
      case 'xml.element': {
        assertSamePart(target.partPath, path, 'XML source reference')
        // Fingerprint and path together name the element as first seen, so mutations that carry
        // the same reference share one node and profit from its corrections.
        const key = `source:${target.partPath}:${target.fingerprint.value}:${target.elementPath.join('.')}`
        return this.group(key, () => [nodeFromRef(path, target, target.selector)])
      }
    }
  }

  /**
   * Runs create just once per key. Building the nodes again would bring back the original paths
   * and lose what afterMutation has corrected.
   */
  private group(key: string, create: () => XmlAnchorNode[]): XmlAnchorNode[] {
    let nodes = this.groups.get(key)
    if (!nodes) this.groups.set(key, (nodes = create()))
    return nodes
  }

  /** Where the handle's element is in the current text. */
  selectorForHandle(text: string, handle: XmlAnchorHandle): ConcreteXmlSelector {
    if (!isNode(handle)) return handle
    // This is more than a lookup: locateNode may write a new path and fingerprint into the node,
    // and it throws when the element is gone, missing or ambiguous.
    return concreteSelector(read(text), locateNode(read(text), handle))
  }

  capture(
    partPath: string,
    text: string,
    anchorId: string,
    selector: XmlSelector,
    within?: XmlMutationTarget,
    scope: 'descendant' | 'child' = 'descendant',
  ): void {
    assertAnchorId(anchorId)
    const key = `temp:${anchorId}`
    // Result anchors use the same temp keys, so an id taken by one of them is refused here too.
    if (this.groups.has(key)) throw alreadyCaptured(anchorId)
    const source = read(text)
    // With an enclosing target, one element is captured for each of its handles, in their order;
    // without it, exactly one in the whole text.
    const captured = within
      ? this.resolveHandles(partPath, text, within).map((handle) => {
          const owner = resolveXmlSelector(source.elements, this.selectorForHandle(text, handle))
          return captureWithin(source, owner, selector, scope)
        })
      : [captureAnywhere(source, selector)]
    // Owners may be nested, so a descendant search from both can reach the same element. Two nodes
    // on it would make a later mutation apply there twice.
    if (new Set(captured).size !== captured.length) {
      throw new Error('Transaction XML anchor captured the same element more than once')
    }
    const path = normalizePackagePartPath(partPath)
    // The selector is kept for later lookups, but stripped of positions, which hold just for this
    // text.
    this.groups.set(
      key,
      captured.map((element) => nodeFromCurrent(path, source, element, selector)),
    )
  }

  /** Brings the nodes of the part up to date after one application of a mutation that changed its text. */
  afterMutation(
    beforeText: string,
    afterText: string,
    handle: XmlAnchorHandle,
    selector: ConcreteXmlSelector,
    mutation: XmlMutation<string>,
  ): void {
    // Both texts are needed: the old one shows where things stood and the new one where they
    // stand. The selector must be the one that was valid for the old text.
    const before = read(beforeText)
    const after = read(afterText)
    const target = resolveXmlSelector(before.elements, selector)
    const targetPath = elementPathOf(before.elements, target)
    const partPath = normalizePackagePartPath(mutation.partPath)
    // Child ranges come first because their nodes still have to be located in the old text. The
    // result anchors are registered after that, since they already describe the new text and must
    // not be shifted by the reconciling.
    if (mutation.type === 'xml.child-range.replace') {
      const range = this.reconcileChildRangeAnchors(before, after, targetPath, partPath, mutation)
      this.registerChildRangeResultAnchors(after, range, partPath, mutation)
    }
    const nodes = this.nodesOf(partPath)
    const own = isNode(handle) ? handle : undefined
    // Paths have to be shifted before any refresh, because a refresh reads the new text at the
    // node's path.
    const currentPath = followSiblings(nodes, own, before, after, targetPath, mutation)
    if (own) {
      // A removed or unwrapped target no longer exists, so its node is closed for good. For other
      // mutations the target must still be found at its path, or the refresh throws.
      if (mutation.type === 'xml.element.remove' || mutation.type === 'xml.element.unwrap') own.invalid = true
      else refreshNodeAtSamePath(after, own, currentPath, true)
    }
    for (const node of nodes) {
      if (node === own || node.invalid) continue
      // The edit altered the source of the target and its ancestors, so nodes on them need new
      // fingerprints. Nodes inside the target are left alone: if their source is untouched,
      // locateNode still finds them by it.
      if (isAtOrAbove(node.elementPath, currentPath)) refreshNodeAtSamePath(after, node, node.elementPath, false)
      // A node that was not edited itself may still sit in a wrapper that was, for example when
      // another element in the same branch changed. Its record of the wrapper must then be
      // renewed.
      node.ownershipChain = node.ownershipChain.map((owner) => {
        const wrapper = isAtOrAbove(owner.wrapperElementPath, currentPath)
          ? elementAtPath(after.elements, owner.wrapperElementPath)
          : undefined
        // If something else now stands at that path, the old record is kept, so that the wrapper
        // can still be recognized by its former fingerprint.
        if (!wrapper || !isAlternateContent(wrapper)) return owner
        return { ...owner, wrapperFingerprint: elementFingerprint(after.text, wrapper) }
      })
    }
  }

  /**
   * Invalid nodes are included; callers have to skip them where it matters.
   */
  private nodesOf(partPath: string): XmlAnchorNode[] {
    return [...this.groups.values()].flat().filter((node) => node.partPath === partPath)
  }

  /** Follows the nodes below a parent whose children were replaced, and tells which children are new. */
  private reconcileChildRangeAnchors(
    before: Source,
    after: Source,
    parentPath: ElementPath,
    partPath: string,
    mutation: Extract<XmlMutation<string>, { type: 'xml.child-range.replace' }>,
  ): ReplacedRange {
    const parent = elementAtPath(before.elements, parentPath)
    if (!parent) throw new Error('XML child-range mutation changed its parent anchor')
    // Both ends are inclusive child positions in the old parent.
    const { firstIndex, lastIndex } = resolveXmlChildRange(
      before.elements,
      { expandedName: expandedNameOf(parent), elementPath: parentPath },
      mutation.firstChild,
      mutation.lastChild,
    )
    // The parent is the fixed point for the counting below, so it must keep its path and its name.
    const parentNow = elementAtPath(after.elements, parentPath)
    if (!parentNow || !matchesXmlName(parentNow, expandedNameOf(parent))) {
      throw new Error('XML child-range mutation replaced its parent')
    }
    // With five children, a range from 1 to 2 and seven children afterwards, replaced is 2, growth
    // is 2 and count is 4: the new children take positions 1 to 4. A negative count means that the
    // parent lost more children than the range held.
    const replaced = lastIndex - firstIndex + 1
    const growth = parentNow.children.length - parent.children.length
    const count = replaced + growth
    if (count < 0) throw new Error('XML child-range mutation removed children outside its range')
    // Descendants are gathered as well, because a node may stand deep inside a replaced child.
    const rangeElements = (source: Source, owner: SourceXmlElement, length: number) =>
      owner.children
        .slice(firstIndex, firstIndex + length)
        .map((index) => source.elements[index]!)
        .flatMap((child) => [child, ...descendantsOf(source.elements, child)])
    // The range starts at the same position in both texts; just its length differs.
    const elementsBefore = rangeElements(before, parent, replaced)
    const elementsAfter = rangeElements(after, parentNow, count)

    for (const node of this.nodesOf(partPath)) {
      if (node.invalid) continue
      // Called for its effect on the node: earlier edits may have left the path stale, and the
      // position tests below rely on it. It throws if the node can't be found.
      locateNode(before, node)
      if (!isBelow(node.elementPath, parentPath)) continue
      // The step of the path just below the parent tells which of its children holds the node.
      const position = node.elementPath[parentPath.length]!
      if (position < firstIndex) continue
      if (position > lastIndex) {
        // Siblings behind the range keep their source and shift by the growth: with growth 2, a
        // node under child 3 is now under child 5.
        refreshNodeAtSamePath(after, node, movedPath(node.elementPath, parentPath, 0, growth), true)
      } else if (mutation.replacement.mode === 'replace') node.invalid = true
      else {
        // In a preserving replacement the old elements survive somewhere in the new range, perhaps
        // deeper or at another position, so they are matched by source instead of by path.
        const retained = retainedElement(before, after, elementsBefore, elementsAfter, node)
        refreshNodeAtSamePath(after, node, elementPathOf(after.elements, retained), true)
      }
    }
    return { parentPath, firstIndex, count }
  }

  private registerChildRangeResultAnchors(
    after: Source,
    { parentPath, firstIndex, count }: ReplacedRange,
    partPath: string,
    mutation: Extract<XmlMutation<string>, { type: 'xml.child-range.replace' }>,
  ): void {
    // Looked up again in the new text, where firstIndex and count now apply.
    const parent = elementAtPath(after.elements, parentPath)
    if (!parent) throw new Error('XML child-range result anchor lost its parent')
    // Catches an id given twice within one application; the ownership test further down can't, as
    // both uses come from the same mutation.
    const declared = new Set<string>()
    for (const { anchorId, childOffset, expandedName } of mutation.resultAnchors ?? []) {
      assertAnchorId(anchorId)
      if (declared.has(anchorId)) {
        throw new Error(`XML child-range result anchor is declared more than once: ${anchorId}`)
      }
      declared.add(anchorId)
      // The offset counts from the first new child, so with count 4 it may be 0 to 3. An emptied
      // range accepts none.
      if (!Number.isSafeInteger(childOffset) || childOffset < 0 || childOffset >= count) {
        throw new Error(`XML child-range result anchor offset is outside the replacement: ${childOffset}`)
      }
      // With firstIndex 2 and childOffset 1 this is the parent's child at position 3.
      const child = after.elements[parent.children[firstIndex + childOffset]!]!
      if (!matchesXmlName(child, expandedName)) {
        throw new Error(`XML child-range result anchor element name does not match: ${anchorId}`)
      }
      const key = `temp:${anchorId}`
      // One mutation may be applied to several targets, and each application adds a node to the
      // same group. The same id from another mutation, or from capture, is an error. The owner is
      // compared by object identity.
      if (this.groups.has(key) && this.resultAnchorOwners.get(key) !== mutation) throw alreadyCaptured(anchorId)
      this.resultAnchorOwners.set(key, mutation)
      // The name is the sole selector such a node has, so once its path and source both fail, it
      // is found again just if no other candidate bears that name.
      this.group(key, () => []).push(nodeFromCurrent(partPath, after, child, { expandedName }))
    }
  }
}

/**
 * Describes the range as it stands after the edit; registerChildRangeResultAnchors counts its
 * offsets from here.
 */
interface ReplacedRange {
  readonly parentPath: ElementPath
  readonly firstIndex: number
  /** How many children stand there now. */
  readonly count: number
}

function isNode(handle: XmlAnchorHandle): handle is XmlAnchorNode {
  // A concrete selector never has a fingerprint, which tells the two kinds of handle apart.
  return 'fingerprint' in handle
}

function alreadyCaptured(anchorId: string): Error {
  return new Error(`Transaction XML anchor is already captured: ${anchorId}`)
}

function assertSamePart(own: string, partPath: string, what: string): void {
  // Just the first path is normalized here; the second must be so already.
  if (normalizePackagePartPath(own) !== partPath) throw new Error(`${what} part path does not match its mutation`)
}

function concreteSelector({ elements }: Source, element: SourceXmlElement): ConcreteXmlSelector {
  return { expandedName: expandedNameOf(element), elementPath: elementPathOf(elements, element) }
}

function captureAnywhere({ elements }: Source, selector: XmlSelector): SourceXmlElement {
  const matches = selectXmlElements(elements, selector)
  // Slicing turns an occurrence past the end into an empty list, so three matches and occurrence 3
  // end in the error below with a count of 0 instead of an undefined element.
  const found = selector.occurrence === undefined ? matches : matches.slice(selector.occurrence).slice(0, 1)
  if (found.length !== 1) throw new Error(`Transaction XML anchor must resolve exactly once, found ${found.length}`)
  return found[0]!
}

function captureWithin(
  { elements }: Source,
  owner: SourceXmlElement,
  selector: XmlSelector,
  scope: 'descendant' | 'child',
): SourceXmlElement {
  const inside = scope === 'child' ? owner.children.map((index) => elements[index]!) : descendantsOf(elements, owner)
  const matches = inside.filter((element) => matchesXmlSelector(elements, element.index, selector))
  // The occurrence counts among the matches inside this owner, not across the part, so the same
  // number can pick one element in each owner.
  const found = selector.occurrence === undefined ? matches : matches.slice(selector.occurrence).slice(0, 1)
  if (found.length !== 1) {
    throw new Error(`Scoped transaction XML anchor must resolve once per owner, found ${found.length}`)
  }
  return found[0]!
}

/** The selector without what speaks of places: those change. */
function semanticSelectorOf(selector: XmlSelector): XmlSelector {
  // Nested selectors are stripped too: a position left in a parent or ancestor would tie the
  // search to the old layout just the same. The names _ and __ exist to drop those two fields.
  const { elementPath: _, occurrence: __, parent, ancestor, children, descendants, ...rest } = selector
  return {
    ...rest,
    ...(parent && { parent: semanticSelectorOf(parent) }),
    ...(ancestor && { ancestor: semanticSelectorOf(ancestor) }),
    ...(children && { children: children.map(semanticSelectorOf) }),
    ...(descendants && { descendants: descendants.map(semanticSelectorOf) }),
  }
}

function nodeFromRef(
  partPath: string,
  ref: XmlElementSourceRef,
  selector: XmlSelector,
  target?: LogicalAnchorTarget,
): XmlAnchorNode {
  // Nothing is checked against the text here; the first locateNode does that. Without a logical
  // target the branches are unknown, so ownershipScoped stays false and a search accepts
  // candidates from any branch until a refresh fills in the chain.
  return {
    partPath,
    expandedName: ref.expandedName,
    elementPath: ref.elementPath,
    fingerprint: ref.fingerprint,
    semanticSelector: semanticSelectorOf(selector),
    ownershipChain: (target?.ownershipChain ?? []).map(({ group, branchIndex }) => ({
      branch: branchIndex === null ? null : group.branches[branchIndex]!,
      wrapperElementPath: group.wrapper.elementPath,
      wrapperFingerprint: group.wrapper.fingerprint,
    })),
    ownershipScoped: target !== undefined,
    invalid: false,
  }
}

function nodeFromCurrent(
  partPath: string,
  source: Source,
  element: SourceXmlElement,
  selector: XmlSelector,
): XmlAnchorNode {
  // Everything is read from the current text, so the chain is known from the start, even when it
  // is empty.
  return {
    partPath,
    expandedName: expandedNameOf(element),
    elementPath: elementPathOf(source.elements, element),
    fingerprint: elementFingerprint(source.text, element),
    semanticSelector: semanticSelectorOf(selector),
    ownershipChain: ownershipChainOf(source, element),
    ownershipScoped: true,
    invalid: false,
  }
}

function ownershipChainOf(source: Source, element: SourceXmlElement): AnchorOwner[] {
  return ownershipContexts(source.elements, element).map((context) => {
    // An element that is in the wrapper but in neither kind of branch has no branch identity by
    // which it could be recognized later.
    if (context.branchIndex === null) {
      throw new Error('Transaction XML anchor is inside AlternateContent but outside Choice/Fallback')
    }
    return ownerOf(source, context)
  })
}

function ownerOf({ text, elements }: Source, { wrapper, branchIndex }: OwnershipContext): AnchorOwner {
  return {
    branch: branchIndex === null ? null : branchIdentity(branchesOf(elements, wrapper), branchIndex),
    wrapperElementPath: elementPathOf(elements, wrapper),
    wrapperFingerprint: elementFingerprint(text, wrapper),
  }
}

/** The alternate contents around an element as the node's chain sees them: a tracked wrapper counts as its own. */
function contextsFor({ elements }: Source, element: SourceXmlElement, node: XmlAnchorNode): OwnershipContext[] {
  const contexts = ownershipContexts(elements, element)
  // A chain that ends in a null branch belongs to a node whose element is the wrapper itself. The
  // wrapper is not among its own surroundings, so it is appended to make the lengths agree. An
  // empty chain gives undefined here, not null, and adds nothing.
  const tracksWrapper = node.ownershipChain.at(-1)?.branch === null && isAlternateContent(element)
  return tracksWrapper ? [...contexts, { wrapper: element, branchIndex: null }] : contexts
}

function equalBranches(a: BranchIdentity | null, b: BranchIdentity | null): boolean {
  // Null equals just null: tracking the wrapper is different from tracking something in one of its
  // branches.
  if (!a || !b) return a === b
  return (
    a.kind === b.kind &&
    a.choiceIndex === b.choiceIndex &&
    a.requiredNamespaceUris.join('\n') === b.requiredNamespaceUris.join('\n')
  )
}

/** Whether an element stands in the same branches as the node, so that it may be the node's element. */
function matchesBranchScope(source: Source, element: SourceXmlElement, node: XmlAnchorNode): boolean {
  // An unknown chain can rule nothing out.
  if (!node.ownershipScoped) return true
  const { text, elements } = source
  const contexts = contextsFor(source, element, node)
  return (
    contexts.length === node.ownershipChain.length &&
    node.ownershipChain.every((recorded, i) => {
      // Safe to index because the lengths were compared first.
      const { wrapper, branchIndex } = contexts[i]!
      const branch = branchIndex === null ? null : branchIdentity(branchesOf(elements, wrapper), branchIndex)
      return (
        equalBranches(recorded.branch, branch) &&
        (elementAtPath(elements, recorded.wrapperElementPath) === wrapper ||
          equalFingerprints(recorded.wrapperFingerprint, elementFingerprint(text, wrapper)))
      )
    })
  )
}

/** Finds the node's element: where it was, else by its source, else by what it was chosen for. */
function locateNode(source: Source, node: XmlAnchorNode): SourceXmlElement {
  // Nothing sets invalid back to false, so a removed element is not replaced by a lookalike.
  if (node.invalid) throw new Error('Transaction XML anchor target was removed')
  const { text, elements } = source
  const hasSource = (element: SourceXmlElement) => {
    // No character takes fewer bytes than one or more than three for each UTF-16 unit.
    const length = element.end - element.startTagStart
    // The length test spares most hashing: a fingerprint of 30 bytes can belong just to elements
    // of 10 to 30 UTF-16 units.
    const { byteLength } = node.fingerprint
    return (
      length <= byteLength &&
      byteLength <= length * 3 &&
      equalFingerprints(elementFingerprint(text, element), node.fingerprint)
    )
  }
  const there = elementAtPath(elements, node.elementPath)
  // The path alone is not enough, since an equal name may now stand there with other content.
  if (there && matchesXmlName(there, node.expandedName) && hasSource(there)) return there
  const candidates = elements.filter(
    (element) => matchesXmlName(element, node.expandedName) && matchesBranchScope(source, element, node),
  )
  // A single element with the same source settles it, wherever it has moved. If there are none or
  // several, the selector decides.
  const bySource = candidates.filter(hasSource)
  // The selector is tried on all candidates, not just on those with equal source, because the
  // element's own source may have changed.
  const byMeaning =
    bySource.length === 1
      ? []
      : candidates.filter((element) => matchesXmlSelector(elements, element.index, node.semanticSelector))
  const found = bySource.length === 1 ? bySource : byMeaning
  // Guessing between several would edit the wrong element, so this fails. It says ambiguous if
  // either search found something and missing if both came back empty.
  if (found.length !== 1) {
    throw new Error(`Transaction XML anchor is ${bySource.length || byMeaning.length ? 'ambiguous' : 'missing'}`)
  }
  // Stores the new place, so that the next lookup succeeds at the path without a search.
  refreshNodeAtSamePath(source, node, elementPathOf(elements, found[0]!), true)
  return found[0]!
}

/**
 * Takes the element at the path as the node's. A strict refresh fails when it can't be the same one; a lenient one
 * leaves the node as it is, to be located on its next use.
 */
function refreshNodeAtSamePath(source: Source, node: XmlAnchorNode, path: ElementPath, strict: boolean): void {
  const element = elementAtPath(source.elements, path)
  if (!element || !matchesXmlName(element, node.expandedName)) {
    if (strict) throw new Error('Mutated XML anchor no longer owns the same element')
    return
  }
  // The path is taken over together with the fingerprint; a new path with the old fingerprint
  // would send the next lookup into a search.
  node.elementPath = path
  node.fingerprint = elementFingerprint(source.text, element)
  refreshOwnershipIdentity(source, node, element, strict)
}

function refreshOwnershipIdentity(
  source: Source,
  node: XmlAnchorNode,
  element: SourceXmlElement,
  strict: boolean,
): void {
  // The first refresh of a node with an unknown chain adopts the branches around the element. From
  // then on they are binding.
  if (!node.ownershipScoped) {
    node.ownershipChain = ownershipChainOf(source, element)
    node.ownershipScoped = true
    return
  }
  const contexts = contextsFor(source, element, node)
  // A different depth means that the element was moved into or out of an alternate content.
  if (contexts.length !== node.ownershipChain.length) {
    if (strict) throw new Error('Mutated XML anchor changed its AlternateContent ownership chain')
    return
  }
  // Works on a copy, from the outermost wrapper inwards. If a lenient refresh meets another branch
  // at index 1 of three, index 0 is renewed and the other two keep their old records.
  const chain = [...node.ownershipChain]
  for (const [i, context] of contexts.entries()) {
    const current = ownerOf(source, context)
    if (!equalBranches(chain[i]!.branch, current.branch)) {
      if (strict) throw new Error('Mutated XML anchor changed its AlternateContent branch')
      break
    }
    chain[i] = current
  }
  node.ownershipChain = chain
}

/** The element of a preserved range that the node stood on: the same source, and as many of its likes before it. */
function retainedElement(
  before: Source,
  after: Source,
  elementsBefore: readonly SourceXmlElement[],
  elementsAfter: readonly SourceXmlElement[],
  node: XmlAnchorNode,
): SourceXmlElement {
  // Relies on the node's path being right for the old text, which the caller ensures with
  // locateNode.
  const element = elementAtPath(before.elements, node.elementPath)
  if (!element) throw new Error('XML child-range mutation lost a retained source anchor')
  const source = before.text.slice(element.startTagStart, element.end)
  const isLike = (text: string) => (other: SourceXmlElement) =>
    matchesXmlName(other, node.expandedName) && text.slice(other.startTagStart, other.end) === source
  // Equal elements can't be told apart by source, so their order counts: if three are alike and
  // the node stood on the second, position is 1 and the second one in the new range is taken.
  const position = elementsBefore.filter(isLike(before.text)).indexOf(element)
  if (position < 0) throw new Error('XML child-range retained anchor is outside its declared range')
  const retained = elementsAfter.filter(isLike(after.text))[position]
  // Fewer elements with this source than before means that a supposedly preserved one was altered
  // or dropped.
  if (!retained) throw new Error('XML child-range preserve mode changed retained source bytes')
  return retained
}

/** Whether the path leads to something inside the element at the other one. */
function isBelow(path: ElementPath, outer: ElementPath): boolean {
  // Strictly inside: [0, 2, 1] is below [0, 2], but [0, 2] is not below itself. An empty outer
  // path, the root, contains any longer one.
  return path.length > outer.length && outer.every((position, i) => path[i] === position)
}

function isAtOrAbove(path: ElementPath, inner: ElementPath): boolean {
  return equalPaths(path, inner) || isBelow(inner, path)
}

/** The path after the parent's children from one position on have moved. */
function movedPath(path: ElementPath, parent: ElementPath, from: number, by: number): ElementPath {
  // The parent itself and children before the starting position stay put.
  if (!isBelow(path, parent) || path[parent.length]! < from) return path
  // One step of the path changes, so whole subtrees move along: with parent [0], from 3 and by 2,
  // the path [0, 4, 1] becomes [0, 6, 1].
  return path.map((position, i) => (i === parent.length ? position + by : position))
}

/**
 * Moves the nodes that stand behind the place where a mutation added or removed elements, and gives the target's path
 * after that. Left where they were, they would take an equal sibling for their own.
 */
function followSiblings(
  nodes: readonly XmlAnchorNode[],
  own: XmlAnchorNode | undefined,
  before: Source,
  after: Source,
  targetPath: ElementPath,
  mutation: XmlMutation<string>,
): ElementPath {
  // Wrapper paths are shifted with the element paths, as matchesBranchScope compares them too. The
  // target's new path is returned because the caller may have no node for it.
  const move = (parent: ElementPath, from: number, by: number) => {
    for (const node of nodes) {
      node.elementPath = movedPath(node.elementPath, parent, from, by)
      node.ownershipChain = node.ownershipChain.map((owner) => ({
        ...owner,
        wrapperElementPath: movedPath(owner.wrapperElementPath, parent, from, by),
      }))
    }
    return movedPath(targetPath, parent, from, by)
  }
  const parentPath = targetPath.slice(0, -1)
  const position = targetPath.at(-1) ?? 0
  switch (mutation.type) {
    case 'xml.sibling.insert': {
      const growth = parentGrowth(before, after, targetPath, 'XML sibling insertion')
      // Inserting before pushes the target along as well: with two elements put before position 3
      // it ends at 5. Inserting after starts the move at 4 and leaves it at 3.
      return move(parentPath, mutation.position === 'before' ? position : position + 1, growth)
    }
    case 'xml.text-stream.format': {
      // The root has no siblings that could move, and parentGrowth would throw for it.
      if (!targetPath.length) return targetPath
      const growth = parentGrowth(before, after, targetPath, 'XML text formatting')
      // Growth means that the target was split into several siblings. Its former contents are
      // spread over them, so nodes inside it can't be followed; the target's own node stays on the
      // first piece.
      if (growth) {
        for (const node of nodes) if (node !== own && isBelow(node.elementPath, targetPath)) node.invalid = true
      }
      return move(parentPath, position + 1, growth)
    }
    case 'xml.element.remove':
    case 'xml.element.unwrap': {
      if (!targetPath.length) return targetPath
      const parent = elementAtPath(before.elements, parentPath)!
      const parentNow = elementAtPath(after.elements, parentPath)
      // Removing gives a growth of -1. Unwrapping puts the children in the element's place, so
      // with three children the siblings behind it move by 2, and with none by -1.
      return move(parentPath, position + 1, (parentNow?.children.length ?? 0) - parent.children.length)
    }
    case 'xml.child.upsert':
    case 'xml.child.ensure':
    case 'xml.child.upsert-ordered':
    case 'xml.child.choice.set': {
      // These mutations add or remove children of the target itself, so the children's sources are
      // compared to find out where.
      const sources = ({ text, elements }: Source) =>
        elementAtPath(elements, targetPath)!.children.map((index) =>
          text.slice(elements[index]!.startTagStart, elements[index]!.end),
        )
      const old = sources(before)
      const now = sources(after)
      // The first child that differs marks the place of the change. If there is none, the old
      // children all stand where they were and additions came at the end.
      const changed = old.findIndex((source, i) => source !== now[i])
      if (old.length === now.length || changed < 0) return targetPath
      const growth = now.length - old.length
      // For A B C D turned into A D, changed is 1 and growth is -2, so the move starts at 3 and
      // takes D to 1. For A C turned into A B C it starts at 1 and takes C to 2. The target's own
      // path is not below itself and stays the same.
      return move(targetPath, growth < 0 ? changed - growth : changed, growth)
    }
    // Child-range replacement ends up here too: reconcileChildRangeAnchors has already moved its
    // nodes, and a second shift would misplace them.
    default:
      return targetPath
  }
}

/** How many children the target's parent has gained. */
function parentGrowth(before: Source, after: Source, targetPath: ElementPath, what: string): number {
  const parentPath = targetPath.slice(0, -1)
  // A root target has no parent and thus ends in the error below.
  const parent = targetPath.length ? elementAtPath(before.elements, parentPath) : undefined
  const parentNow = elementAtPath(after.elements, parentPath)
  if (!parent || !parentNow) throw new Error(`${what} changed the target parent`)
  const growth = parentNow.children.length - parent.children.length
  // Inserting and formatting may add siblings but not take any away; a negative number would move
  // nodes onto the wrong elements.
  if (growth < 0) throw new Error(`${what} removed target-parent children`)
  return growth
}
