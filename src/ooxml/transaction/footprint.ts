import type { SourceRelationship } from '../package/relationship-source'
import type { XmlExpandedName } from '../source/elements'
import type { XmlElementSourceRef } from '../source/reference'
import type { SourceFingerprint } from '../xml/fingerprint'

/** What one application of an XML mutation changed. */
export interface XmlMutationScope {
  readonly partPath: string
  readonly mutationType: string
  readonly scope: 'attribute' | 'text' | 'inner' | 'child' | 'element'
  /** The element as it was before. */
  readonly target: XmlElementSourceRef
  /** The attribute or child that was meant. */
  readonly name?: XmlExpandedName
  readonly beforePartFingerprint: SourceFingerprint
  readonly afterPartFingerprint: SourceFingerprint
}

export interface RelationshipMutationScope {
  /** The relationships part. */
  readonly partPath: string
  /** Null for relationships of the package. */
  readonly sourcePartPath: string | null
  readonly mutationType: string
  readonly scope: 'relationship'
  readonly action: 'add' | 'retarget' | 'remove'
  readonly relationshipId: string
  readonly before?: SourceRelationship
  readonly after?: SourceRelationship
  /** Null when the part did not exist. */
  readonly beforePartFingerprint: SourceFingerprint | null
  readonly afterPartFingerprint: SourceFingerprint
}

export interface ContentTypeMutationScope {
  readonly partPath: '[Content_Types].xml'
  readonly mutationType: string
  readonly scope: 'content-type'
  readonly action: 'ensure' | 'remove'
  readonly entryKind: 'Default' | 'Override'
  readonly key: string
  readonly beforeContentType: string | null
  readonly afterContentType: string | null
  readonly beforePartFingerprint: SourceFingerprint | null
  readonly afterPartFingerprint: SourceFingerprint
}

export interface PartMutationScope {
  readonly partPath: string
  readonly mutationType: string
  readonly scope: 'part'
  /** Null while the part does not exist. */
  readonly beforePartFingerprint: SourceFingerprint | null
  readonly afterPartFingerprint: SourceFingerprint | null
}

/** A part name or relationship id that a transaction chose. */
export interface SourceAllocationResult {
  readonly key: string
  readonly kind: 'part-name' | 'relationship-id'
  readonly value: string
  readonly producerType: string
  /** True when an existing relationship served. */
  readonly reused: boolean
}

/** What a removal policy checked before something was removed. */
export interface ReferenceCheckScope {
  readonly mutationType: string
  readonly policy: string
  readonly subject: {
    readonly kind: 'relationship' | 'part' | 'content-type'
    readonly key: string
    readonly partPath: string
  }
  readonly checks: readonly {
    readonly kind: string
    readonly key: string
    readonly outcome: 'unreferenced' | 'not-applicable' | 'removed' | 'retained-shared'
    readonly references: readonly string[]
  }[]
  readonly graphIssues: readonly object[]
  readonly cascadeActions: readonly object[]
}

/** Everything that transactions changed in a package. */
export interface SourceMutationFootprint {
  readonly addedParts: readonly string[]
  readonly modifiedParts: readonly string[]
  readonly removedParts: readonly string[]
  readonly xmlScopes: readonly XmlMutationScope[]
  readonly relationshipScopes: readonly RelationshipMutationScope[]
  readonly contentTypeScopes: readonly ContentTypeMutationScope[]
  readonly partScopes: readonly PartMutationScope[]
  readonly allocationScopes: readonly SourceAllocationResult[]
  readonly referenceCheckScopes: readonly ReferenceCheckScope[]
}

/** A part's new bytes, or null when it is to be removed. */
export interface PreparedSourceChange {
  readonly partPath: string
  readonly content: Uint8Array | null
}
