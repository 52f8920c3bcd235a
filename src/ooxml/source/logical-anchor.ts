/*
 * Turns a selector into an anchor that records which elements an edit means when alternate content
 * holds several copies of one element. The matches are first sorted into a tree of wrappers and
 * branches, which rejects matches that are ambiguous or spread over unrelated wrappers. The policy
 * then picks from that tree the match in the active branches, the matches of the branches
 * together, or the outermost wrapper itself. Targets carry source references and the chain of
 * branch groups around them, and the group identities are built once per wrapper and shared within
 * the anchor.
 */
import { normalizePackagePartPath } from '../package/part-paths'
import { createSourceFingerprint } from '../xml/fingerprint'
import {
  activeBranchIndex,
  branchesOf,
  type OwnershipContext,
  ownershipContexts,
  requiredNamespaceUris,
  requiredPrefixes,
} from './alternate-content'
import { expandedNameOf, parseSourceXmlRanges, resolveNamespacePrefix, type SourceXmlElement } from './elements'
import { elementFingerprint, equalNames, type XmlElementSourceRef, xmlElementSourceRefOf } from './reference'
import { describeXmlSelector, elementPathOf, resolveXmlSelector, selectXmlElements, type XmlSelector } from './selector'

/** What tells a branch from its siblings, wherever the alternate content stands. */
export interface BranchIdentity {
  readonly kind: 'Choice' | 'Fallback'
  /** Its place among the `Choice` branches; null for the fallback. */
  readonly choiceIndex: number | null
  readonly requiredNamespaceUris: readonly string[]
}

export interface BranchGroupMember extends BranchIdentity {
  /**
   * The prefixes as written, which mean something only with the bindings at the branch;
   * `requiredNamespaceUris` holds what they resolve to.
   */
  readonly requires: readonly string[]
  readonly ref: XmlElementSourceRef
}

/** One alternate content with its branches. */
export interface BranchGroupIdentity {
  readonly wrapper: XmlElementSourceRef
  readonly branches: readonly BranchGroupMember[]
  /**
   * A position in `branches`, not an index into the list of all elements.
   */
  readonly activeBranchIndex: number
}

export interface LogicalAnchorTarget {
  readonly ref: XmlElementSourceRef
  /** The branch of the outermost alternate content around it. */
  readonly branchIndex: number | null
  /** The alternate contents around it, outermost first. */
  readonly ownershipChain: readonly { readonly group: BranchGroupIdentity; readonly branchIndex: number | null }[]
}

/**
 * Which of an element's copies an edit means: the one in the active branch, those of all branches alike, or the
 * alternate content as a whole.
 */
export type LogicalAnchorPolicy = 'active-branch-only' | 'mirror-branches' | 'wrapper-ownership'

/** An element as the user sees it, though alternate content may hold it several times. */
export interface LogicalXmlAnchor {
  readonly kind: 'xml.logical-anchor'
  readonly anchorId: string
  readonly partPath: string
  readonly selector: XmlSelector
  readonly policy: LogicalAnchorPolicy
  /**
   * Without duplicates and sorted, whatever order the caller gave.
   */
  readonly supportedNamespaceUris: readonly string[]
  /** The outermost alternate content around the matches. */
  readonly branchGroup: BranchGroupIdentity | null
  /**
   * Holds exactly one target, except under `mirror-branches`, where it can hold several.
   */
  readonly targets: readonly LogicalAnchorTarget[]
}

export interface LogicalAnchorOptions {
  readonly policy?: LogicalAnchorPolicy
  readonly supportedNamespaceUris?: readonly string[]
  /** For mirrored edits: every branch must hold a match, and all matches must have the same name. True by default. */
  readonly requireEquivalentBranches?: boolean
  /**
   * When absent, the id is derived from the part path, the selector, a source fingerprint and the
   * policy.
   */
  readonly anchorId?: string
}

/** Ids of all anchors are short plain words. */
export function assertAnchorId(anchorId: string): void {
  // Allows 1 to 200 characters: first an ASCII letter, digit or underscore, then also `.`, `:` and
  // `-`.
  if (!/^\w[\w.:-]{0,199}$/.test(anchorId)) throw new Error(`Invalid XML anchor id: ${anchorId}`)
}

/** The identity of a branch among its siblings; fails when there is no such branch any more. */
export function branchIdentity(branches: readonly SourceXmlElement[], index: number): BranchIdentity {
  const branch = branches[index]
  if (!branch) throw new Error(`AlternateContent branch no longer exists: ${index}`)
  // Only Choices before the branch are counted, so Choice, Choice, Fallback get the choice indexes
  // 0, 1 and null.
  const isChoice = branch.localName === 'Choice'
  return {
    kind: isChoice ? 'Choice' : 'Fallback',
    choiceIndex: isChoice ? branches.slice(0, index).filter((other) => other.localName === 'Choice').length : null,
    requiredNamespaceUris: requiredNamespaceUris(branch),
  }
}

/**
 * Describes one wrapper and its branches and settles which branch is active for the supported
 * namespaces. It throws when there are no branches, more than one Fallback, or no branch that can
 * be active. `wrapperIndex` must be a valid index into `elements`, while `branchIndexes` gives the
 * branches' places in that same list.
 */
export function alternateContentIdentity(
  partPath: string,
  text: string,
  elements: readonly SourceXmlElement[],
  wrapperIndex: number,
  supportedNamespaceUris: readonly string[],
): { readonly identity: BranchGroupIdentity; readonly branchIndexes: readonly number[] } {
  const wrapper = elements[wrapperIndex]!
  const branches = branchesOf(elements, wrapper)
  if (!branches.length) throw new Error('mc:AlternateContent has no Choice/Fallback branches')
  if (branches.filter((branch) => branch.localName === 'Fallback').length > 1) {
    throw new Error('mc:AlternateContent contains more than one Fallback branch')
  }
  const supported = new Set(supportedNamespaceUris)
  // A prefix counts by the namespace bound at the branch itself, so a document may use any prefix
  // for a supported URI. An undeclared prefix resolves to a made-up URI of its own instead of
  // failing here.
  const active = activeBranchIndex(branches, (branch, prefix) =>
    supported.has(resolveNamespacePrefix(branch.namespaceBindings, prefix, false)!),
  )
  // Every policy builds the identity of the outermost wrapper when there is one, so wrapper and
  // mirrored anchors fail here too if no branch is active.
  if (active < 0) throw new Error('mc:AlternateContent has no supported Choice and no Fallback')
  const refTo = (element: SourceXmlElement) => refByPlace(partPath, text, elements, element)
  return {
    identity: {
      wrapper: refTo(wrapper),
      branches: branches.map((branch, index) => ({
        ...branchIdentity(branches, index),
        requires: requiredPrefixes(branch),
        ref: refTo(branch),
      })),
      activeBranchIndex: active,
    },
    branchIndexes: branches.map((branch) => branch.index),
  }
}

/**
 * Refers to an element by its name and path instead of the caller's selector, which may match
 * several copies.
 */
function refByPlace(
  partPath: string,
  text: string,
  elements: readonly SourceXmlElement[],
  element: SourceXmlElement,
): XmlElementSourceRef {
  const selector = { expandedName: expandedNameOf(element), elementPath: elementPathOf(elements, element) }
  return xmlElementSourceRefOf(partPath, text, elements, element, selector)
}

interface Match {
  readonly element: SourceXmlElement
  /**
   * Outermost first, one entry per wrapper around the element; empty when it stands outside
   * alternate content.
   */
  readonly contexts: readonly OwnershipContext[]
}

/** How the matches of a selector spread over alternate content. */
type OwnershipTree =
  | { readonly match: Match }
  | { readonly wrapper: SourceXmlElement; readonly branches: ReadonlyMap<number, OwnershipTree> }

/** Settles once which elements an edit through this selector means. */
export function createLogicalXmlAnchor(
  partPath: string,
  text: string,
  selector: XmlSelector,
  options: LogicalAnchorOptions = {},
): LogicalXmlAnchor {
  const { policy = 'active-branch-only', requireEquivalentBranches = true } = options
  const path = normalizePackagePartPath(partPath)
  // Makes `['b', 'a', 'b']` into `['a', 'b']`; without the option the list is empty.
  const supportedNamespaceUris = [...new Set(options.supportedNamespaceUris)].sort()
  const elements = parseSourceXmlRanges(text)
  // An `occurrence` settles on a single element at once. Without it all matches are kept, since
  // copies in different branches are expected and only the tree can tell them from real ambiguity.
  const found =
    selector.occurrence === undefined ? selectXmlElements(elements, selector) : [resolveXmlSelector(elements, selector)]
  if (!found.length) throw new Error(`Logical XML anchor selector did not resolve: ${describeXmlSelector(selector)}`)
  const matches = found.map((element) => ({ element, contexts: ownershipContexts(elements, element) }))
  // Has to come before the tree is built: `ownershipTree` relies on each context having a branch
  // index.
  if (matches.some((match) => match.contexts.some((context) => context.branchIndex === null))) {
    throw new Error('Logical XML anchor matched content outside a Choice/Fallback branch')
  }

  // Keyed by the wrapper element, so `branchGroup` and the ownership chains of the targets hold
  // the same group object.
  const groups = new Map<SourceXmlElement, BranchGroupIdentity>()
  const groupOf = (wrapper: SourceXmlElement): BranchGroupIdentity => {
    let group = groups.get(wrapper)
    if (!group) {
      group = alternateContentIdentity(path, text, elements, wrapper.index, supportedNamespaceUris).identity
      groups.set(wrapper, group)
    }
    return group
  }
  const targetOf = ({ element, contexts }: Match): LogicalAnchorTarget => ({
    ref: refByPlace(path, text, elements, element),
    branchIndex: contexts[0]?.branchIndex ?? null,
    ownershipChain: contexts.map(({ wrapper, branchIndex }) => ({ group: groupOf(wrapper), branchIndex })),
  })

  // Built under every policy, so two matches side by side are refused even when only the wrapper
  // is wanted.
  const tree = ownershipTree(matches, 0, 'outside AlternateContent')
  const outermost = 'wrapper' in tree ? tree.wrapper : undefined
  let targets: LogicalAnchorTarget[]
  if (policy === 'wrapper-ownership') {
    if (!outermost) throw new Error('Wrapper-ownership anchor requires mc:AlternateContent')
    const group = groupOf(outermost)
    // The target is the wrapper as a whole, hence null in place of a branch index.
    targets = [{ ref: group.wrapper, branchIndex: null, ownershipChain: [{ group, branchIndex: null }] }]
  } else if (policy === 'active-branch-only') {
    targets = [targetOf(activeMatch(tree, groupOf))]
  } else {
    const mirrored = mirroredMatches(tree, elements, requireEquivalentBranches)
    if (!mirrored.length) throw new Error('Mirror AlternateContent anchor has no branch targets')
    targets = mirrored.map(targetOf)
  }

  // Inside alternate content the fingerprint covers the whole wrapper, so a change in any branch
  // gives another derived id. Otherwise it is that of the single target.
  const owner = outermost ? elementFingerprint(text, outermost) : targets[0]!.ref.fingerprint
  const identity = `${path}:${JSON.stringify(selector)}:${owner.value}:${policy}`
  const anchorId = options.anchorId ?? `logical-${createSourceFingerprint(identity).value}`
  // Checks ids from the caller as well; a derived one has `logical-` and 16 hex digits.
  assertAnchorId(anchorId)
  return {
    kind: 'xml.logical-anchor',
    anchorId,
    partPath: path,
    selector: structuredClone(selector),
    policy,
    supportedNamespaceUris,
    branchGroup: outermost ? groupOf(outermost) : null,
    targets,
  }
}

/**
 * Sorts matches by the wrappers around them, one level per call. `depth` is the number of wrappers
 * already entered, and all matches passed in share those wrappers and branches. `place` serves
 * only the error messages.
 */
function ownershipTree(matches: readonly Match[], depth: number, place: string): OwnershipTree {
  // A match with exactly `depth` contexts lies directly at this level; one with more lies inside a
  // further wrapper, found at `contexts[depth]`.
  const here = matches.filter((match) => match.contexts.length === depth)
  const deeper = matches.filter((match) => match.contexts.length > depth)
  const wrappers = new Set(deeper.map((match) => match.contexts[depth]!.wrapper))
  if (here.length > 1) throw new Error(`Logical XML anchor is ambiguous in ${place}: ${here.length} matches`)
  // A level may hold one match or one wrapper, not both: `<p/>` beside an alternate content with
  // another `<p/>` fails, and so do two wrappers side by side.
  if ((here.length && deeper.length) || wrappers.size > 1) {
    throw new Error('Logical XML anchor spans more than one AlternateContent ownership group')
  }
  if (here[0]) return { match: here[0] }
  // At most one wrapper is left after the check above, and none only if `matches` was empty.
  const [wrapper] = wrappers
  if (!wrapper) throw new Error(`Logical XML anchor has no target in ${place}`)
  const branchOf = (match: Match) => match.contexts[depth]!.branchIndex!
  const branches = new Map<number, OwnershipTree>()
  // Branches enter in the order of their first match, which later gives the order of mirrored
  // targets. Branches without a match get no entry.
  for (const index of new Set(deeper.map(branchOf))) {
    const inside = deeper.filter((match) => branchOf(match) === index)
    const inner = `AlternateContent branch ${index} at ownership depth ${depth}`
    branches.set(index, ownershipTree(inside, depth + 1, inner))
  }
  return { wrapper, branches }
}

/**
 * Follows the active branch down through nested wrappers until it reaches a match. Matches in
 * inactive branches are ignored, but a missing one in an active branch is an error even if its
 * siblings have one.
 */
function activeMatch(tree: OwnershipTree, groupOf: (wrapper: SourceXmlElement) => BranchGroupIdentity): Match {
  let node = tree
  while ('wrapper' in node) {
    const active = node.branches.get(groupOf(node.wrapper).activeBranchIndex)
    if (!active) throw new Error('Logical XML anchor has no match in the active AlternateContent branch')
    node = active
  }
  return node.match
}

/** Matches outside alternate content mirror nothing, and so are no targets. */
function mirroredMatches(
  tree: OwnershipTree,
  elements: readonly SourceXmlElement[],
  equivalent: boolean,
): readonly Match[] {
  // Gathers the matches of all branches, nested wrappers included, and applies the branch count at
  // every level.
  const collect = (node: OwnershipTree): Match[] => {
    if (!('wrapper' in node)) return [node.match]
    // The map has one entry per branch with a match, so a Choice with `<p/>` beside an empty
    // Fallback gives 1 against 2 and fails.
    if (equivalent && node.branches.size !== branchesOf(elements, node.wrapper).length) {
      throw new Error('Mirror AlternateContent anchor has no match in one of the branches')
    }
    return [...node.branches.values()].flatMap(collect)
  }
  // The caller turns the empty list into an error of its own.
  if (!('wrapper' in tree)) return []
  const matches = collect(tree)
  // Comparing each match with the first is enough to show that all names agree. With `equivalent`
  // off, neither names nor missing branches are checked.
  if (equivalent && !matches.every((match) => equalNames(match.element, matches[0]!.element))) {
    throw new Error('Mirror AlternateContent anchor matches different elements in its branches')
  }
  return matches
}
