/*
 * Splits a caption paragraph into offset ranges, taking as a caption any paragraph with a SEQ
 * field that has an identifier, unless its list is generated. findSequence looks for the first
 * such field in depth and returns where it ends; captionParts derives the ranges from that end and
 * the paragraph's text.
 */
import type { ParagraphBlock } from '../records/block'
import { fieldTypeOf, parseFieldInstruction } from '../fields'
import { childrenOf, isDeletion, type FieldNode, type InlineNode } from '../records/inline'
import { inlineNodeLength, inlineText, paragraphText } from '../text/text'

export interface OffsetRange {
  readonly start: number
  readonly end: number
}

/** A caption's parts as offsets in its paragraph. */
export interface CaptionParts {
  /** The sequence that numbers it, such as "Figure". */
  readonly label: string
  readonly entireCaption: OffsetRange
  readonly labelAndNumber: OffsetRange
  readonly captionText: OffsetRange
}

const SEPARATOR = /^[\s:：.．。,，\-‐–—]*/

export function captionParts(paragraph: ParagraphBlock): CaptionParts | undefined {
  if (paragraph.generatedList) return undefined
  const number = findSequence(paragraph.children, 0)
  if (!number) return undefined
  const text = paragraphText(paragraph)
  // The pattern also matches nothing, so exec can't give null here. In "Figure 1: Cats" the number
  // ends at 8, the separator ": " adds 2, and the caption's own text starts at 10.
  const separator = SEPARATOR.exec(text.slice(number.end))![0].length
  return {
    label: number.identifier,
    entireCaption: { start: 0, end: text.length },
    labelAndNumber: { start: 0, end: number.end },
    captionText: { start: Math.min(text.length, number.end + separator), end: text.length },
  }
}

/** Whether a walk for references looks into a node: not into fields, and not into deleted text. */
export const isOpenContainer = (node: InlineNode): boolean =>
  childrenOf(node) !== undefined && node.type !== 'field' && !isDeletion(node)

function findSequence(
  nodes: readonly InlineNode[],
  start: number,
): { readonly identifier: string; readonly end: number } | undefined {
  let offset = start
  for (const node of nodes) {
    const identifier = node.type === 'field' ? sequenceIdentifier(node) : undefined
    if (identifier) return { identifier, end: offset + inlineText(childrenOf(node)!).length }
    // The running offset goes down with the call, so an end found in a nested container already
    // counts from the start of the paragraph.
    const found = isOpenContainer(node) ? findSequence(childrenOf(node)!, offset) : undefined
    if (found) return found
    offset += inlineNodeLength(node)
  }
  return undefined
}

function sequenceIdentifier(field: FieldNode): string | undefined {
  return fieldTypeOf(field) === 'SEQ' ? parseFieldInstruction(field.instruction).target : undefined
}
