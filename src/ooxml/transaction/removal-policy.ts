/*
 * Decides whether a relationship, a part or a content-type entry may leave an OOXML package, and
 * what else leaves with it. Deciding comes first: a reference graph is built from the overlay, the
 * branch for the kind of mutation either throws or returns a subject with its checks and cascade
 * actions, and these are put in order and reported in a scope. Carrying out is a second step,
 * which takes the ordered actions, changes the overlay and adds to the caller's lists of scopes.
 * The subject of the mutation is not among the actions, so the caller has to remove it itself.
 */
import {
  normalizePackagePartPath,
  opcPartKeyLenient,
  partNameExtension,
  relationshipPartPathForSourcePart,
  sourcePartPathForRelationshipPart,
} from '../package/part-paths'
import {
  buildOpcReferenceGraph,
  type GraphIssue,
  type GraphIssueCode,
  type GraphRelationship,
  type OpcReferenceGraph,
  type XmlRelationshipReference,
} from '../package/reference-graph'
import { applyContentTypeMutation, normalizeContentTypeExtension } from './content-type-mutation'
import type {
  ContentTypeMutationScope,
  PartMutationScope,
  ReferenceCheckScope,
  RelationshipMutationScope,
} from './footprint'
import type { ContentTypeRemoval, PartRemoval, RelationshipRemoval } from './mutation'
import type { SourceMutationOverlay } from './overlay'
import { applyRelationshipMutation } from './relationship-mutation'
import type { SourceMutationOptions } from './removal-hook'

/** Something else that goes when a part or relationship is removed. */
export type CascadeAction =
  | {
      readonly kind: 'relationship'
      /**
       * Null stands for the package itself, whose relationships belong to no part.
       */
      readonly sourcePartPath: string | null
      readonly relationshipPartPath: string
      readonly relationshipId: string
    }
  | { readonly kind: 'content-type'; readonly entryKind: 'Default' | 'Override'; readonly key: string }
  | { readonly kind: 'part'; readonly partPath: string }

export interface RemovalPolicyResult {
  /** In the order in which they must be carried out. */
  readonly actions: readonly CascadeAction[]
  readonly scope: ReferenceCheckScope
}

type Check = ReferenceCheckScope['checks'][number]
type CleanupPolicy = 'require-unreferenced' | 'orphan-cleanup'

/** What is checked, and what goes with it. */
interface Decision {
  readonly subject: ReferenceCheckScope['subject']
  readonly checks: readonly Check[]
  readonly actions?: readonly CascadeAction[]
  /**
   * Issues that did not stop the removal but are passed on in the report.
   */
  readonly graphIssues?: readonly GraphIssue[]
}

const CONTENT_TYPES = '[Content_Types].xml'

/**
 * Decides on a removal before it happens: it fails while something still needs the subject, or while damage of the
 * package makes that uncertain. Undefined under the policy "none", which checks nothing.
 */
export function evaluateRemovalPolicy(
  overlay: SourceMutationOverlay,
  mutation: RelationshipRemoval | PartRemoval | ContentTypeRemoval,
): RemovalPolicyResult | undefined {
  // Leaving the policy out means the strict one, which fails on a reference instead of clearing it
  // away.
  const policy = mutation.referencePolicy ?? 'require-unreferenced'
  if (policy === 'none') return undefined
  // Mutations can be restored from JSON, where the declared type guarantees nothing. The branches
  // below compare only with 'require-unreferenced', so without this test an unknown policy would
  // run as orphan cleanup.
  if (policy !== 'require-unreferenced' && policy !== 'orphan-cleanup') {
    throw new Error(`Invalid OOXML removal reference policy: ${String(policy)}`)
  }
  const graph = buildOpcReferenceGraph(overlay)
  const { subject, checks, actions = [], graphIssues = [] } = decide(graph, mutation, policy)
  const ordered = orderActions(actions)
  const scope = { mutationType: mutation.type, policy, subject, checks, graphIssues }
  return { actions: ordered, scope: { ...scope, cascadeActions: ordered.map(reportedAction) } }
}

function decide(
  graph: OpcReferenceGraph,
  mutation: RelationshipRemoval | PartRemoval | ContentTypeRemoval,
  policy: CleanupPolicy,
): Decision {
  switch (mutation.type) {
    case 'package.relationship.remove':
      return decideOnRelationship(graph, mutation, policy)
    case 'part.remove':
      return decideOnPart(graph, normalizePackagePartPath(mutation.partPath), policy)
    case 'package.content-type.default.remove':
      return decideOnContentType(graph, 'Default', normalizeContentTypeExtension(mutation.extension))
    case 'package.content-type.override.remove':
      // The key of an Override has a leading slash: word/a.xml and /word/a.xml both become
      // /word/a.xml.
      return decideOnContentType(graph, 'Override', `/${normalizePackagePartPath(mutation.partName)}`)
  }
}

/**
 * A relationship counts as used while the XML of its source mentions its id, and both policies
 * refuse on that. Orphan cleanup then goes on to ask whether the target can go too.
 */
function decideOnRelationship(
  graph: OpcReferenceGraph,
  { sourcePartPath, relationshipId }: RelationshipRemoval,
  policy: CleanupPolicy,
): Decision {
  const source = sourcePartPath === null ? null : normalizePackagePartPath(sourcePartPath)
  const partPath = relationshipPartPathForSourcePart(source)
  const key = relationshipKey(source, relationshipId)
  const subject = { kind: 'relationship', key, partPath } as const
  const name = `relationship ${key}`
  const entryIssues = issuesOfRelationship(graph, partPath, relationshipId)
  const graphIssues = entryIssues.filter((issue) => !isBlocking(issue))
  const entry = graph.relationship(source, relationshipId)
  // Removing what is not there is no error: the check says not-applicable and there are no
  // actions. The issues are looked at first, because an entry may seem absent only because its
  // relationships part could not be parsed.
  if (!entry) {
    refuseOnIssues(name, entryIssues)
    return { subject, checks: [check('source-xml-relationship-id', key, 'not-applicable')], graphIssues }
  }
  // An empty list of references proves nothing if the source XML could not be read in full, so
  // such issues have to be ruled out before the references are looked at.
  refuseOnIssues(name, [
    ...entryIssues,
    ...issuesOfPart(graph, source, ['source-xml-unreadable', 'source-xml-unresolved-entity', 'ambiguous-part-name']),
  ])
  refuseWhileReferenced(name, graph.referencesToRelationship(source, relationshipId).map(describeReference))
  const checks = [check('source-xml-relationship-id', key, 'unreferenced')]
  if (policy === 'require-unreferenced') return { subject, checks, graphIssues }
  const target = decideOnTarget(graph, entry, key)
  return { subject, checks: [...checks, ...target.checks], actions: target.actions, graphIssues }
}

/** Whether the part that a removed relationship points at goes too. */
function decideOnTarget(
  graph: OpcReferenceGraph,
  entry: GraphRelationship,
  key: string,
): { readonly checks: readonly Check[]; readonly actions?: readonly CascadeAction[] } {
  // An external target is no part of the package, so losing the relationship cannot orphan
  // anything.
  if (entry.targetKind === 'external') {
    const references = ['external relationship']
    return { checks: [check('target-part', entry.relationship.target, 'not-applicable', references)] }
  }
  const target = entry.resolvedTargetPartPath
  if (target === null) throw new Error(`OOXML orphan cleanup cannot resolve relationship target: ${key}`)
  if (!graph.hasPart(target)) return { checks: [check('target-part', target, 'not-applicable')] }
  refuseOnIssues(`part ${target}`, issuesAroundPart(graph, target))
  assertRemovablePart(graph, target)
  const incoming = graph.incomingRelationships(target)
  // Object identity tells the removed relationship from the rest, so the graph has to give out the
  // same object here as in its lookup by id. A second link to the same picture, even from the same
  // source, keeps the picture: both checks then say retained-shared and name that link.
  const others = incoming
    .filter((other) => other !== entry)
    .map(describeRelationship)
    .sort()
  if (others.length) {
    const kinds = ['incoming-relationship', 'target-part']
    return { checks: kinds.map((kind) => check(kind, target, 'retained-shared', others)) }
  }
  const orphans = orphanClosure(graph, target)
  const owned = relationshipPartPathForSourcePart(target)
  return {
    checks: [
      check('incoming-relationship', target, 'removed', incoming.map(describeRelationship).sort()),
      check('target-part', target, 'removed', [target]),
      ownedRelationshipsCheck(owned, orphans.has(owned)),
    ],
    actions: [...contentTypeActions(graph, orphans), ...partActions(orphans)],
  }
}

/**
 * The strict policy counts incoming relationships, the part's own relationships part and its
 * Override entries as references, but not a Default for its extension. Orphan cleanup takes all of
 * these along, yet still fails if the source XML uses the id of an incoming relationship.
 */
function decideOnPart(graph: OpcReferenceGraph, partPath: string, policy: CleanupPolicy): Decision {
  const subject = { kind: 'part', key: partPath, partPath } as const
  // This comes before the test for existence, so asking to remove [Content_Types].xml or
  // _rels/.rels fails even if the part is absent.
  assertRemovablePart(graph, partPath)
  if (!graph.hasPart(partPath)) {
    return { subject, checks: [check('target-part', partPath, 'not-applicable')] }
  }
  refuseOnIssues(`part ${partPath}`, issuesAroundPart(graph, partPath))
  const incoming = graph.incomingRelationships(partPath)
  const owned = relationshipPartPathForSourcePart(partPath)
  const ownsRelationships = graph.hasPart(owned)
  const overrides = graph.contentTypeEntries.filter(({ resolvedPartPath }) => samePart(resolvedPartPath, partPath))
  const incomingNames = incoming.map(describeRelationship).sort()
  const overrideNames = overrides.map(({ key }) => `Override:${key}`)
  const checks = [
    check('incoming-relationship', partPath, incoming.length ? 'removed' : 'unreferenced', incomingNames),
    ownedRelationshipsCheck(owned, ownsRelationships),
    check(
      'content-type-consumer',
      `Override:/${partPath}`,
      overrides.length ? 'removed' : 'unreferenced',
      overrideNames,
    ),
  ]
  if (policy === 'require-unreferenced') {
    const references = [...incomingNames, ...(ownsRelationships ? [owned] : []), ...overrideNames]
    refuseWhileReferenced(`part ${partPath}`, references)
    // Past the refusal all three lists are empty, so no check can say removed here. What changes
    // is the check of the owned relationships part, from not-applicable to unreferenced.
    return { subject, checks: checks.map((entry) => ({ ...entry, outcome: 'unreferenced' })) }
  }

  const removals: CascadeAction[] = []
  for (const entry of incoming) {
    const { sourcePartPath, relationshipPartPath } = entry
    // A link from the part to itself sits in the part's own relationships part, which is removed
    // whole with the closure.
    if (samePart(sourcePartPath, partPath)) continue
    const relationshipId = entry.relationship.id
    const name = `incoming relationship ${describeRelationship(entry)}`
    refuseOnIssues(name, [
      ...issuesOfRelationship(graph, relationshipPartPath, relationshipId),
      ...issuesOfPart(graph, sourcePartPath, ['source-xml-unreadable', 'source-xml-unresolved-entity']),
    ])
    // Taking away a relationship that the source XML still names would leave an id that leads
    // nowhere. If word/document.xml uses rId1 for a picture, the picture cannot be removed until
    // that use is gone.
    refuseWhileReferenced(name, graph.referencesToRelationship(sourcePartPath, relationshipId).map(describeReference))
    removals.push({ kind: 'relationship', sourcePartPath, relationshipPartPath, relationshipId })
  }
  const orphans = orphanClosure(graph, partPath)
  // The types have to be worked out while partPath is still in the set: its Override is found
  // through it, and a Default is needless only if each of its consumers is in the set. Only then
  // is the part taken out, since the subject is not an action.
  const types = contentTypeActions(graph, orphans)
  orphans.delete(partPath)
  return { subject, checks, actions: [...removals, ...types, ...partActions(orphans)] }
}

/**
 * The policy makes no difference here, so it is not passed in: an entry that still has consumers
 * is refused, and nothing else is removed along with it.
 */
function decideOnContentType(graph: OpcReferenceGraph, entryKind: 'Default' | 'Override', key: string): Decision {
  const subject = { kind: 'content-type', key: `${entryKind}:${key}`, partPath: CONTENT_TYPES } as const
  const name = `content-type ${subject.key}`
  refuseOnIssues(name, issuesOfContentTypes(graph))
  refuseWhileReferenced(name, graph.contentTypeConsumers(entryKind, key))
  return { subject, checks: [check('content-type-consumer', subject.key, 'unreferenced')] }
}

/** Carries out what a policy decided. No hook is asked and no policy is evaluated again. */
export function applyCascadeActions(
  overlay: SourceMutationOverlay,
  actions: readonly CascadeAction[],
  options: SourceMutationOptions,
  scopes: {
    readonly relationshipScopes: RelationshipMutationScope[]
    readonly contentTypeScopes: ContentTypeMutationScope[]
    readonly partScopes: PartMutationScope[]
  },
): void {
  for (const action of actions) {
    if (action.kind === 'relationship') {
      const { sourcePartPath, relationshipId } = action
      const mutation = { type: 'package.relationship.remove', sourcePartPath, relationshipId } as const
      const { scope } = applyRelationshipMutation(overlay, mutation, options)
      if (scope) scopes.relationshipScopes.push(scope)
    } else if (action.kind === 'content-type') {
      const { key } = action
      const scope = applyContentTypeMutation(
        overlay,
        action.entryKind === 'Default'
          ? { type: 'package.content-type.default.remove', extension: key }
          : { type: 'package.content-type.override.remove', partName: key },
        options,
      )
      if (scope) scopes.contentTypeScopes.push(scope)
    } else {
      const { partPath } = action
      // The fingerprint has to be taken while the part still exists; afterwards there is nothing
      // left to compare with.
      const beforePartFingerprint = overlay.fingerprint(partPath)
      overlay.remove(partPath)
      const scope = { partPath, mutationType: 'part.remove', scope: 'part' } as const
      scopes.partScopes.push({ ...scope, beforePartFingerprint, afterPartFingerprint: null })
    }
  }
}

/**
 * The part, its relationships part, and all that only these refer to, in circles too. A part that anything else refers
 * to stays, with what hangs on it.
 */
function orphanClosure(graph: OpcReferenceGraph, partPath: string): Set<string> {
  // First all parts that outgoing relationships lead to are gathered. Iterating over a Set also
  // visits members added on the way, so chains of any length are followed, and circles end because
  // no member is added twice.
  const reached = new Set([partPath])
  for (const part of reached) {
    for (const { resolvedTargetPartPath: target } of graph.outgoingRelationships(part)) {
      if (target !== null && graph.hasPart(target)) reached.add(target)
    }
  }
  // Then parts needed from outside are dropped until a pass changes nothing. Say A points at B and
  // C, C at D, and an outside part at C. The first pass cuts {A, B, C, D} to {A, B}: C goes
  // because of the outside part, D because its source C has just left the set. The second pass
  // finds 2 parts before and after, and the loop ends. Parts that only point at each other stay in
  // the set.
  for (let size = 0; size !== reached.size;) {
    size = reached.size
    for (const part of reached) {
      const isNeeded = graph
        .incomingRelationships(part)
        .some(({ sourcePartPath: source }) => source === null || !reached.has(source))
      // The starting part is exempt, because relationships from outside may still lead to it in
      // the graph although they are about to be removed.
      if (isNeeded && part !== partPath) reached.delete(part)
    }
  }
  // The loop walks a copy because it adds relationships parts to the set. Visiting those as well
  // would refuse the removal whenever a part uses its own relationships in its XML, although both
  // go together.
  for (const part of Array.from(reached)) {
    assertRemovablePart(graph, part)
    const owned = relationshipPartPathForSourcePart(part)
    if (graph.hasPart(owned)) reached.add(owned)
  }
  return reached
}

/** The list of content types and the package's own relationships hold the package together. */
function assertRemovablePart(graph: OpcReferenceGraph, partPath: string): void {
  if (partPath === CONTENT_TYPES || partPath === '_rels/.rels') {
    throw new Error(`OOXML package cannot do without part: ${partPath}`)
  }
  // A relationships part can go only when the XML of its source uses none of its ids:
  // word/_rels/document.xml.rels has to stay while word/document.xml refers to one of them. For
  // other parts there is nothing more to test.
  const source = sourcePartPathForRelationshipPart(partPath)
  if (!source) return
  const references = graph.xmlRelationshipReferences.filter(
    ({ relationshipPartPath }) => relationshipPartPath === partPath,
  )
  refuseWhileReferenced(`part ${partPath}`, references.map(describeReference))
}

/** The content-type entries that nothing needs once these parts are gone. */
function contentTypeActions(graph: OpcReferenceGraph, parts: ReadonlySet<string>): CascadeAction[] {
  // Damaged content types stop the removal even if no entry would turn out to be needless.
  refuseOnIssues(`content types for ${[...parts].join(', ')}`, issuesOfContentTypes(graph))
  const keys = new Set([...parts].map(opcPartKeyLenient))
  const extensions = new Set([...parts].map((part) => partNameExtension(part)?.toLowerCase()))
  // A Default goes if its extension occurs among the parts and all its consumers go. If a.png and
  // b.png both use the Default for png, removing a.png alone keeps it. The test on length is
  // needed because every() is true for an empty list: a Default without consumers was not made
  // needless by this removal and stays. An Override goes with the part it names.
  const isNeedless = (entry: OpcReferenceGraph['contentTypeEntries'][number]) =>
    entry.resolvedPartPath === null
      ? extensions.has(entry.key) &&
        entry.effectiveConsumers.length > 0 &&
        entry.effectiveConsumers.every((part) => parts.has(part))
      : keys.has(opcPartKeyLenient(entry.resolvedPartPath))
  return graph.contentTypeEntries
    .filter(isNeedless)
    .map(({ entryKind, key }) => ({ kind: 'content-type', entryKind, key }))
}

function partActions(parts: Iterable<string>): CascadeAction[] {
  return Array.from(parts, (partPath) => ({ kind: 'part', partPath }))
}

/**
 * The position is the rank in sorting. A new kind of action has to be entered here, because
 * indexOf gives -1 for a missing one and would put it first.
 */
const ORDER: readonly CascadeAction['kind'][] = ['relationship', 'content-type', 'part']

/** Relationships go before the parts that hold them, and nothing goes twice. */
function orderActions(actions: readonly CascadeAction[]): CascadeAction[] {
  // The JSON text serves as identity, so equal actions must be built with their fields in the same
  // order. The sort is stable and keeps the given order within a kind.
  const distinct = new Map(actions.map((action) => [JSON.stringify(action), action]))
  return [...distinct.values()].sort((a, b) => ORDER.indexOf(a.kind) - ORDER.indexOf(b.kind))
}

/**
 * In the report partPath names the part that an action touches: the relationships part, the list
 * of content types, or the removed part itself.
 */
function reportedAction(action: CascadeAction): object {
  if (action.kind === 'part') return { ...action, action: 'remove' }
  if (action.kind === 'content-type') return { ...action, action: 'remove', partPath: CONTENT_TYPES }
  const { kind, relationshipPartPath: partPath, sourcePartPath, relationshipId } = action
  return { kind, action: 'remove', partPath, sourcePartPath, relationshipId }
}

function check(kind: string, key: string, outcome: Check['outcome'], references: readonly string[] = []): Check {
  return { kind, key, outcome, references }
}

function ownedRelationshipsCheck(partPath: string, exists: boolean): Check {
  return exists
    ? check('owned-relationships-part', partPath, 'removed', [partPath])
    : check('owned-relationships-part', partPath, 'not-applicable')
}

/**
 * One code is let through. The refusal below applies this filter itself, so callers can hand over
 * unfiltered lists.
 */
function isBlocking(issue: GraphIssue): boolean {
  return issue.code !== 'missing-relationship-source'
}

/**
 * An issue without a relationship id concerns the whole relationships part: the default value
 * makes it match whichever id is asked for.
 */
function issuesOfRelationship(graph: OpcReferenceGraph, relationshipPartPath: string, id: string): GraphIssue[] {
  return graph.issues.filter(
    ({ partPath, relationshipId = id }) => partPath === relationshipPartPath && relationshipId === id,
  )
}

function issuesOfPart(graph: OpcReferenceGraph, part: string | null, codes: readonly GraphIssueCode[]): GraphIssue[] {
  return graph.issues.filter(({ code, partPath }) => partPath === part && codes.includes(code))
}

const UNCERTAIN_REFERENCES: readonly GraphIssueCode[] = [
  'invalid-part-name',
  'ambiguous-part-name',
  'invalid-relationships-part-name',
  'relationships-part-parse-error',
  'invalid-relationship-target-mode',
  'invalid-internal-target',
  'ambiguous-internal-target',
]

/** Issues anywhere in the package that may hide a reference to the part. */
function issuesAroundPart(graph: OpcReferenceGraph, part: string): GraphIssue[] {
  const incoming = graph.incomingRelationships(part)
  // The listed codes count for whatever part is removed. A duplicate id counts only if it belongs
  // to a relationship that leads to this part.
  return graph.issues.filter(
    ({ code, partPath, relationshipId }) =>
      UNCERTAIN_REFERENCES.includes(code) ||
      (code === 'duplicate-relationship-id' &&
        incoming.some((entry) => entry.relationshipPartPath === partPath && entry.relationship.id === relationshipId)),
  )
}

function issuesOfContentTypes(graph: OpcReferenceGraph): GraphIssue[] {
  const codes = ['content-types-parse-error', 'duplicate-content-type-entry', 'invalid-content-type-part-name']
  return graph.issues.filter(({ code }) => codes.includes(code))
}

function refuseOnIssues(subject: string, issues: readonly GraphIssue[]): void {
  const blocking = issues.filter(isBlocking)
  if (!blocking.length) return
  const list = blocking.map(({ code, partPath, message }) => `${code} in ${partPath} (${message})`)
  throw new Error(`OOXML removal of ${subject} is blocked by package issues: ${list.join('; ')}`)
}

function refuseWhileReferenced(subject: string, references: readonly string[]): void {
  if (references.length)
    throw new Error(`OOXML removal of ${subject} is refused, it is used by: ${references.join(', ')}`)
}

/**
 * The package itself is written as a slash, so its rId1 becomes /#rId1, while that of a part
 * becomes word/document.xml#rId1.
 */
function relationshipKey(source: string | null, relationshipId: string): string {
  return `${source ?? '/'}#${relationshipId}`
}

function describeRelationship({ sourcePartPath, relationship }: GraphRelationship): string {
  return relationshipKey(sourcePartPath, relationship.id)
}

function describeReference({ sourcePartPath, elementPath, attributeQName }: XmlRelationshipReference): string {
  return `${sourcePartPath}/${elementPath.join('/')}@${attributeQName}`
}

/**
 * Compares lenient keys and not the spelling. Null equals no part, so neither the package as a
 * source nor an entry without a resolved part can match.
 */
function samePart(a: string | null, b: string): boolean {
  return a !== null && opcPartKeyLenient(a) === opcPartKeyLenient(b)
}
