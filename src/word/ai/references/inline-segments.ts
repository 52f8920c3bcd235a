/*
 * Lays a paragraph's inline nodes out along one row of character offsets and says which stretches
 * can't simply be rewritten. A depth-first walk moves a shared offset forward and records
 * segments, fields and bookmarks as half-open ranges. The lookup at the end then returns the
 * reason of the first marked segment that a given range overlaps.
 */
import { childrenOf, type FieldNode, type InlineNode, isDeletion, type ParagraphBlock } from '@/word/model'

/** What makes text more than text, so that it can't be replaced by other text. */
export type SegmentReason = 'object' | 'hyperlink' | 'field' | 'comment' | 'revision'

export interface InlineSegmentMap {
  readonly segments: readonly { readonly start: number; readonly end: number; readonly reason?: SegmentReason }[]
  readonly fields: readonly { readonly node: FieldNode; readonly start: number; readonly end: number }[]
  readonly bookmarks: readonly { readonly name: string; readonly start: number; readonly end: number }[]
}

const REASONS: Readonly<Partial<Record<InlineNode['type'], SegmentReason>>> = {
  hyperlink: 'hyperlink',
  field: 'field',
  commentAnchor: 'comment',
  revision: 'revision',
}

/** What a paragraph's offsets stand for. The outermost special node decides what its content is. */
export function inlineSegmentMap({ children }: Pick<ParagraphBlock, 'children'>): InlineSegmentMap {
  const segments: { start: number; end: number; reason?: SegmentReason }[] = []
  const fields: InlineSegmentMap['fields'][number][] = []
  const bookmarks: InlineSegmentMap['bookmarks'][number][] = []
  let offset = 0
  const add = (length: number, reason: SegmentReason | undefined) => {
    // Empty text and breaks other than line breaks take up no offset, so they leave no segment
    // either.
    if (length === 0) return
    segments.push({ start: offset, end: offset + length, ...(reason && { reason }) })
    offset += length
  }
  const visit = (nodes: readonly InlineNode[], around: SegmentReason | undefined) => {
    for (const node of nodes) {
      // A node without children that is neither text nor a break counts as one character.
      // Deletions are not entered, so text after them keeps its visible offset.
      const inner = childrenOf(node)
      if (node.type === 'text') add(node.text.length, around)
      else if (node.type === 'break') add(node.breakType === 'line' ? 1 : 0, around ?? 'object')
      else if (!inner) add(1, around ?? 'object')
      else if (!isDeletion(node)) {
        const start = offset
        visit(inner, around ?? REASONS[node.type])
        if (node.type === 'field') fields.push({ node, start, end: offset })
        if (node.type === 'bookmark') bookmarks.push({ name: node.name, start, end: offset })
      }
    }
  }
  visit(children, undefined)
  // A field is pushed after its content, so an inner field comes before the one around it. The
  // stable sort keeps that order where both have the same start.
  fields.sort((a, b) => a.start - b.start)
  return { segments, fields, bookmarks }
}

/** Why a stretch of text can't be rewritten; nothing when it is plain. */
export const unsafeReason = ({ segments }: InlineSegmentMap, start: number, end: number): SegmentReason | undefined =>
  segments.find((one) => one.reason && one.start < end && one.end > start)?.reason
