import type { XmlChildRangeReplacement } from '../source/edits'
import type { XmlExpandedName, XmlName } from '../source/elements'
import type { XmlTextSplice } from '../source/element-text'
import type { LogicalXmlAnchor } from '../source/logical-anchor'
import type { SourcePartRef, XmlElementSourceRef } from '../source/reference'
import type { XmlTextStreamFormat } from '../source/run-formatting'
import type { XmlSelector } from '../source/selector'
import type { XmlTextStreamReplacement } from '../source/text-stream'
import type { SourceAllocationReference } from './allocation'

/*
 * Mutations are plain records. `Value` is what a field holds that may stand for a name or id chosen by an earlier
 * mutation; once that is resolved, it is a text.
 */

/** Names an anchor that an earlier mutation of the same transaction captured. */
export interface TemporaryXmlAnchor {
  readonly kind: 'xml.temporary-anchor'
  readonly anchorId: string
}

export function tempXmlAnchor(anchorId: string): TemporaryXmlAnchor {
  return { kind: 'xml.temporary-anchor', anchorId }
}

/** What an XML mutation is aimed at. It is applied once for each element that an anchor stands for. */
export type XmlMutationTarget = XmlSelector | XmlElementSourceRef | LogicalXmlAnchor | TemporaryXmlAnchor

interface Guarded {
  /** Tested just before the mutation. */
  readonly preconditions?: readonly SourcePrecondition[]
}

interface Aimed<Value> extends Guarded {
  readonly partPath: Value
  readonly selector: XmlMutationTarget
}

type XmlChange<Value> =
  | { readonly type: 'xml.attribute.set'; readonly name: XmlName; readonly value: Value }
  | { readonly type: 'xml.attribute.remove'; readonly name: XmlName }
  | { readonly type: 'xml.text.set'; readonly value: Value }
  | ({ readonly type: 'xml.text.splice'; readonly value: Value } & Omit<XmlTextSplice, 'value'>)
  | ({ readonly type: 'xml.text-stream.replace'; readonly value: Value } & Omit<XmlTextStreamReplacement, 'value'>)
  | ({ readonly type: 'xml.text-stream.format' } & XmlTextStreamFormat)
  | { readonly type: 'xml.inner.replace'; readonly xml: string }
  | { readonly type: 'xml.child.append'; readonly xml: string }
  | { readonly type: 'xml.sibling.insert'; readonly xml: string; readonly position: 'before' | 'after' }
  | {
      readonly type: 'xml.child-range.replace'
      readonly firstChild: XmlSelector
      readonly lastChild: XmlSelector
      readonly replacement: XmlChildRangeReplacement
      /** Anchors on children of the new content, to be used by later mutations. */
      readonly resultAnchors?: readonly ResultAnchor[]
    }
  | {
      readonly type: 'xml.child.upsert'
      readonly childName: XmlName
      readonly xml: string | null
      readonly prepend?: boolean
    }
  | { readonly type: 'xml.child.ensure'; readonly childName: XmlName; readonly xml: string; readonly prepend?: boolean }
  | {
      readonly type: 'xml.child.upsert-ordered'
      readonly childName: XmlName
      readonly xml: string | null
      readonly schemaOrder: readonly XmlName[]
      readonly occurrence?: number
    }
  | {
      readonly type: 'xml.child.choice.set'
      readonly choiceNames: readonly XmlName[]
      readonly selectedName: XmlName | null
      readonly xml: string | null
      readonly schemaOrder?: readonly XmlName[]
    }
  | { readonly type: 'xml.element.remove' }
  | { readonly type: 'xml.element.unwrap'; readonly contentChildName: XmlName }

export interface ResultAnchor {
  readonly anchorId: string
  /** Position among the children of the new content. */
  readonly childOffset: number
  readonly expandedName: XmlExpandedName
}

export type XmlMutation<Value = string | SourceAllocationReference> = XmlChange<Value> & Aimed<Value>

/** Keeps an element in view for later mutations, however the text around it changes. */
export interface XmlAnchorCapture<Value = string | SourceAllocationReference> extends Aimed<Value> {
  readonly type: 'xml.anchor.capture'
  readonly anchorId: string
  readonly selector: XmlSelector
  /** Look only below this element; an owner of several elements gives one anchor with as many nodes. */
  readonly within?: XmlMutationTarget
  readonly scope?: 'descendant' | 'child'
}

/** What must be true of references to something before it is removed; "require-unreferenced" by default. */
export type RemovalPolicy = 'require-unreferenced' | 'orphan-cleanup' | 'none'

interface Removal extends Guarded {
  /** The name of a hook in the transaction's options that may refuse the removal. */
  readonly referenceGuard?: string
  readonly referencePolicy?: RemovalPolicy
}

export type PartMutation<Value = string | SourceAllocationReference> =
  | ({ readonly type: 'part.write.text'; readonly partPath: Value; readonly content: Value } & Guarded)
  | ({ readonly type: 'part.write.bytes'; readonly partPath: Value; readonly content: Uint8Array } & Guarded)
  | PartRemoval<Value>

export interface PartRemoval<Value = string> extends Removal {
  readonly type: 'part.remove'
  readonly partPath: Value
}

export interface PartNameAllocation extends Guarded {
  readonly type: 'package.part-name.allocate'
  readonly requestedPartPath: string
  readonly resultKey: string
  readonly startAt?: number
  readonly separator?: string
  readonly caseInsensitive?: boolean
}

export type RelationshipMutation<Value = string | SourceAllocationReference> =
  | ({
      readonly type: 'package.relationship.ensure'
      /** Null for relationships of the package. */
      readonly sourcePartPath: Value | null
      readonly relationshipType: string
      readonly target: Value
      readonly targetMode?: string | null
      readonly relationshipId?: Value
      /** Take an equal relationship where there is one; true by default. */
      readonly reuse?: boolean
      readonly idPrefix?: string
      readonly resultKey?: string
    } & Guarded)
  | ({
      readonly type: 'package.relationship.retarget'
      readonly sourcePartPath: Value | null
      readonly relationshipId: Value
      readonly target: Value
      /** Without it the relationship keeps its mode. */
      readonly targetMode?: string | null
    } & Guarded)
  | RelationshipRemoval<Value>

export interface RelationshipRemoval<Value = string> extends Removal {
  readonly type: 'package.relationship.remove'
  readonly sourcePartPath: Value | null
  readonly relationshipId: Value
}

export type ContentTypeMutation<Value = string | SourceAllocationReference> =
  | ({
      readonly type: 'package.content-type.default.ensure'
      readonly extension: string
      readonly contentType: string
    } & Guarded)
  | ({
      readonly type: 'package.content-type.override.ensure'
      readonly partName: Value
      readonly contentType: string
    } & Guarded)
  | ContentTypeRemoval<Value>

export type ContentTypeRemoval<Value = string> =
  | ({ readonly type: 'package.content-type.default.remove'; readonly extension: string } & Removal)
  | ({ readonly type: 'package.content-type.override.remove'; readonly partName: Value } & Removal)

export type SourceMutation<Value = string | SourceAllocationReference> =
  | XmlMutation<Value>
  | XmlAnchorCapture<Value>
  | PartMutation<Value>
  | PartNameAllocation
  | RelationshipMutation<Value>
  | ContentTypeMutation<Value>

export type SourcePrecondition =
  | { readonly type: 'part.exists'; readonly partPath: string; readonly exists: boolean }
  | { readonly type: 'part.fingerprint'; readonly ref: SourcePartRef }
  | { readonly type: 'xml.element.exists'; readonly ref: XmlElementSourceRef; readonly exists: boolean }
  | { readonly type: 'xml.element.fingerprint'; readonly ref: XmlElementSourceRef }
  | {
      readonly type: 'xml.attribute.equals'
      readonly ref: XmlElementSourceRef
      readonly name: XmlName
      /** Null for an absent attribute. */
      readonly value: string | null
    }
  | { readonly type: 'xml.text.equals'; readonly ref: XmlElementSourceRef; readonly value: string }
