/*
 * Turns a list of mutations into one checked set of changes for a workspace, and writes that set
 * in a separate step. Mutations run in order against an overlay, so each works on what the earlier
 * ones left there, while the workspace gets the changes only at commit. Chosen names and ids, XML
 * anchors and the footprint's scopes are shared by the mutations of one preparation and gathered
 * along the way. The workspace's revision is read before anything else and handed back at commit,
 * which ties the result to the state it was worked out from.
 */
import { normalizePackagePartPath } from '../package/part-paths'
import { allocateUniquePartName, SourceAllocationRegistry } from './allocation'
import { XmlAnchorRegistry } from './anchor-registry'
import { resolveSourceMutationBindings } from './bindings'
import { applyContentTypeMutation } from './content-type-mutation'
import type {
  ContentTypeMutationScope,
  PartMutationScope,
  PreparedSourceChange,
  ReferenceCheckScope,
  RelationshipMutationScope,
  SourceMutationFootprint,
  XmlMutationScope,
} from './footprint'
import type { SourceMutation, SourcePrecondition } from './mutation'
import { SourceMutationOverlay, type SourceWorkspace } from './overlay'
import { checkSourcePrecondition, verifySourceReferences } from './precondition'
import { applyRelationshipMutation } from './relationship-mutation'
import { runReferenceRemovalHook, type SourceMutationOptions } from './removal-hook'
import { applyCascadeActions, evaluateRemovalPolicy } from './removal-policy'
import { applyXmlMutation, isXmlMutation } from './xml-mutation'

/** Changes that are worked out and checked, ready to be written all at once. */
export class PreparedSourceMutationTransaction {
  /**
   * Becomes true only after the workspace has taken the changes. A commit that throws leaves it
   * false, so the call may be made again; after a success a second call fails before the workspace
   * is asked.
   */
  committed = false

  constructor(
    readonly workspace: SourceWorkspace,
    /** The workspace's revision that the changes were made for. */
    readonly expectedRevision: number,
    readonly changes: readonly PreparedSourceChange[],
    readonly footprint: SourceMutationFootprint,
    /** The names and ids that were chosen, by their keys. */
    readonly allocations: Readonly<Record<string, string>>,
  ) {}

  /** Fails, and writes nothing, when the workspace has changed in between. */
  commit(): SourceMutationFootprint {
    if (this.committed) throw new Error('OOXML source mutation transaction was already committed')
    this.workspace.commitPreparedTransaction(this.expectedRevision, this.changes, this.footprint)
    this.committed = true
    // A copy, so that a caller who alters the returned footprint doesn't alter the one kept in
    // this object.
    return structuredClone(this.footprint)
  }
}

/** Works out what the mutations make of the workspace, one after another, without writing anything to it. */
export function prepareSourceMutationTransaction(
  workspace: SourceWorkspace,
  mutations: readonly SourceMutation[],
  preconditions: readonly SourcePrecondition[] = [],
  options: SourceMutationOptions = {},
): PreparedSourceMutationTransaction {
  const expectedRevision = workspace.getMutationRevision()
  const preparation = new Preparation(new SourceMutationOverlay(workspace), options)
  // These two checks see the overlay before the first mutation, so they speak of the workspace as
  // it was found. Conditions carried by a single mutation are checked in `apply`, after the
  // mutations that precede it.
  verifySourceReferences(preparation.overlay, mutations, preconditions)
  for (const condition of preconditions) checkSourcePrecondition(preparation.overlay, condition)
  for (const mutation of mutations) preparation.apply(mutation)
  return new PreparedSourceMutationTransaction(
    workspace,
    expectedRevision,
    preparation.overlay.preparedChanges(),
    preparation.footprint(),
    Object.freeze(preparation.allocations.stringValues()),
  )
}

class Preparation {
  readonly allocations = new SourceAllocationRegistry()
  private readonly anchors = new XmlAnchorRegistry()
  /**
   * Filled in the order in which changes happen. `withRemovalPolicy` hands this same object to the
   * cascade, so the arrays must stay the ones that `footprint` reads.
   */
  private readonly scopes = {
    xmlScopes: [] as XmlMutationScope[],
    relationshipScopes: [] as RelationshipMutationScope[],
    contentTypeScopes: [] as ContentTypeMutationScope[],
    partScopes: [] as PartMutationScope[],
    referenceCheckScopes: [] as ReferenceCheckScope[],
  }

  constructor(
    readonly overlay: SourceMutationOverlay,
    private readonly options: SourceMutationOptions,
  ) {}

  footprint(): SourceMutationFootprint {
    // Allocation scopes are asked for only now, so this belongs after the last `apply`; a call in
    // between would miss what later mutations allocate.
    return this.overlay.footprint({ ...this.scopes, allocationScopes: this.allocations.scopes() })
  }

  apply(source: SourceMutation): void {
    const { overlay, options } = this
    for (const condition of source.preconditions ?? []) checkSourcePrecondition(overlay, condition)
    // Bindings are filled in from the allocations registered so far, so a mutation that produces a
    // name or id has to come before the one that uses it.
    const mutation = resolveSourceMutationBindings(source, this.allocations)
    switch (mutation.type) {
      case 'xml.anchor.capture': {
        const { partPath, anchorId, selector, within, scope } = mutation
        return this.anchors.capture(partPath, overlay.readText(partPath), anchorId, selector, within, scope)
      }
      case 'part.write.text':
        return this.changePart(mutation, () => overlay.writeText(mutation.partPath, mutation.content))
      case 'part.write.bytes':
        return this.changePart(mutation, () => overlay.writeBytes(mutation.partPath, mutation.content))
      case 'part.remove':
        return this.withRemovalPolicy(mutation, (cascade) => {
          const partPath = normalizePackagePartPath(mutation.partPath)
          // The hook is for a part that exists, and it runs before the cascade and the removal
          // have touched the overlay.
          if (overlay.hasPart(partPath)) {
            runReferenceRemovalHook(mutation.referenceGuard, { kind: 'part', partPath, overlay }, options)
          }
          // The cascade runs inside `changePart`, so the two fingerprints enclose both steps: the
          // first is taken before the cascade, the second after the part is gone.
          this.changePart(mutation, () => {
            cascade()
            overlay.remove(partPath)
          })
        })
      case 'package.part-name.allocate': {
        const { resultKey, requestedPartPath, type } = mutation
        this.allocations.assertAvailable(resultKey)
        // An allocated name is no part until something is written to it, so the overlay alone
        // doesn't know it. Without the second list, two allocations in a row for the same
        // requested path could end up with the same name.
        const taken = [...overlay.listParts(), ...this.allocations.allocatedPartNames()]
        const value = allocateUniquePartName(taken, requestedPartPath, mutation)
        this.allocations.register({ key: resultKey, kind: 'part-name', value, producerType: type, reused: false })
        return
      }
      case 'package.relationship.ensure': {
        const { resultKey: key, type } = mutation
        // Checked ahead of the edit, so that a key already in use fails before any relationship is
        // touched. Without a key the mutation still runs and its scope is kept; only the id goes
        // unregistered.
        if (key !== undefined) this.allocations.assertAvailable(key)
        const { relationshipId: value, scope, reused } = applyRelationshipMutation(overlay, mutation, options)
        if (scope) this.scopes.relationshipScopes.push(scope)
        if (key === undefined) return
        this.allocations.register({ key, kind: 'relationship-id', value, producerType: type, reused })
        return
      }
      case 'package.relationship.retarget': {
        const { scope } = applyRelationshipMutation(overlay, mutation, options)
        if (scope) this.scopes.relationshipScopes.push(scope)
        return
      }
      case 'package.relationship.remove':
        return this.withRemovalPolicy(mutation, (cascade) => {
          // The relationship goes first and the cascade follows, the reverse of the order for a
          // part.
          const { scope } = applyRelationshipMutation(overlay, mutation, options)
          if (scope) this.scopes.relationshipScopes.push(scope)
          cascade()
        })
      case 'package.content-type.default.remove':
      case 'package.content-type.override.remove':
        return this.withRemovalPolicy(mutation, () => this.changeContentType(mutation))
      case 'package.content-type.default.ensure':
      case 'package.content-type.override.ensure':
        return this.changeContentType(mutation)
      default:
        return this.changeXml(mutation)
    }
  }

  private changeXml(mutation: Parameters<typeof applyXmlMutation>[2]): void {
    // The switch sends here whatever no case names, so the type is checked at run time too, and an
    // unknown one fails with its name in the message.
    if (!isXmlMutation(mutation)) {
      throw new Error(`Mutation is not an XML mutation: ${(mutation as { type: string }).type}`)
    }
    const partPath = normalizePackagePartPath(mutation.partPath)
    const text = this.overlay.readText(partPath)
    const changed = applyXmlMutation(partPath, text, mutation, this.anchors, (scope) =>
      this.scopes.xmlScopes.push(scope),
    )
    // Scopes were already recorded for each single change; the overlay gets one write with the
    // final text, or none when the edits changed nothing.
    if (changed !== text) this.overlay.writeText(partPath, changed)
  }

  private changeContentType(mutation: Parameters<typeof applyContentTypeMutation>[1]): void {
    const scope = applyContentTypeMutation(this.overlay, mutation, this.options)
    if (scope) this.scopes.contentTypeScopes.push(scope)
  }

  private changePart(mutation: { readonly type: string; readonly partPath: string }, change: () => void): void {
    const partPath = normalizePackagePartPath(mutation.partPath)
    const beforePartFingerprint = this.overlay.fingerprint(partPath)
    change()
    const afterPartFingerprint = this.overlay.fingerprint(partPath)
    this.scopes.partScopes.push({
      partPath,
      mutationType: mutation.type,
      scope: 'part',
      beforePartFingerprint,
      afterPartFingerprint,
    })
  }

  /** The policy speaks of the package as it stands before the removal; what it takes along goes by `cascade`. */
  private withRemovalPolicy(
    mutation: Parameters<typeof evaluateRemovalPolicy>[1],
    remove: (cascade: () => void) => void,
  ): void {
    // Without a result there is no cascade and no scope, yet the removal itself still runs. The
    // scope is added last, so a removal that throws leaves none behind.
    const result = evaluateRemovalPolicy(this.overlay, mutation)
    remove(() => {
      if (result) applyCascadeActions(this.overlay, result.actions, this.options, this.scopes)
    })
    if (result) this.scopes.referenceCheckScopes.push(result.scope)
  }
}
