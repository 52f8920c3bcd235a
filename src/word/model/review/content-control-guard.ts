/*
 * Finds where locked content controls forbid changes to text, and refuses edits there by throwing.
 * lockedSpans gives the locked stretches of one paragraph, while ContentControlGuard checks
 * blocks, positions and ranges against the document that its port returns at that moment. Its
 * checks hand `refuse` two questions: whether a control covers the place, and whether fields in a
 * locked group open it again. Separate checks keep offsets from splitting surrogate pairs.
 */
import type { ContentControl } from '../records/annotation'
import type { ParagraphBlock } from '../records/block'
import type { WordDocument } from '../records/document'
import { WordEditorError } from '../error'
import type { TextRange, WordPosition } from '../records/position'
import { orderSelection, paragraphSelectionSpan } from '../text/selection'
import { inlineOffsetOf } from '../text/span'
import { inlineNodeLength, paragraphText } from '../text/text'
import { findInlineNode, findParagraph } from '../text/walk'

/**
 * Any other lock value leaves the contents open to changes.
 */
export function hasLockedContents({ lock }: ContentControl): boolean {
  return lock === 'contentLocked' || lock === 'sdtContentLocked'
}

/** Where a control stands in a paragraph. Those around whole blocks reach as far as the paragraph does. */
function spanOf({ inlineNodeId, blockIds }: ContentControl, paragraph: ParagraphBlock): Span | undefined {
  // Infinity spares measuring the paragraph, so callers must be ready for an end beyond its text.
  if (inlineNodeId === undefined) return blockIds?.includes(paragraph.id) ? { start: 0, end: Infinity } : undefined
  const found = findInlineNode({ blocks: [paragraph] }, inlineNodeId)
  if (!found) return undefined
  const start = inlineOffsetOf(paragraph.children, inlineNodeId)!
  return { start, end: start + inlineNodeLength(found.node) }
}

/**
 * Offsets within one paragraph, with the end exclusive.
 */
interface Span {
  readonly start: number
  readonly end: number
}

/** Forms are made by grouping, too: labels are locked then, and what stands between them is filled in. */
const isLockedGroup = (control: ContentControl): boolean => control.type === 'group' && hasLockedContents(control)

/**
 * True only for controls around whole blocks. An inline control may list its paragraph in blockIds
 * too, but holds just a part of it.
 */
const holdsBlock = ({ inlineNodeId, blockIds }: ContentControl, id: string): boolean =>
  inlineNodeId === undefined && blockIds?.includes(id) === true

/** The controls in a group that are filled in. */
function fieldsOfGroup(controls: readonly ContentControl[], group: ContentControl): readonly ContentControl[] {
  const known = new Map(controls.map((control) => [control.id, control]))
  // Climbs the parents until it meets the group, so fields nested deeper count as well. The group
  // is compared by reference and must come from the same list.
  const isWithin = ({ parentId }: ContentControl): boolean => {
    const parent = parentId === undefined ? undefined : known.get(parentId)
    return parent !== undefined && (parent === group || isWithin(parent))
  }
  return controls.filter(
    (control) => control.type !== 'group' && !control.rowIds && !hasLockedContents(control) && isWithin(control),
  )
}

/** The stretches of a paragraph that locked controls hold, by their offsets. One round the paragraph holds all of it. */
export function lockedSpans(controls: readonly ContentControl[], paragraph: ParagraphBlock): readonly Span[] {
  return controls.filter(hasLockedContents).flatMap((control) => {
    const span = spanOf(control, paragraph)
    if (!span) return []
    // Only a locked group has openings. Any other locked control holds its whole span.
    const fields = isLockedGroup(control)
      ? fieldsOfGroup(controls, control).flatMap((field) => spanOf(field, paragraph) ?? [])
      : []
    const labels: Span[] = []
    // Sweeps from left to right and keeps the gaps between fields. A group at 0 to 20 with fields
    // at 5 to 8 and 7 to 12 leaves 0 to 5 and 12 to 20.
    let { start } = span
    for (const field of fields.toSorted((a, b) => a.start - b.start)) {
      if (field.start > start) labels.push({ start, end: field.start })
      // A field nested in a longer one ends earlier, and must not move the sweep back.
      start = Math.max(start, field.end)
    }
    // An empty control, or a group whose fields reach its end, adds no last stretch.
    return start < span.end ? [...labels, { start, end: span.end }] : labels
  })
}

/** Whether an offset falls between the two halves of a character. */
export function splitsCharacter(text: string, offset: number): boolean {
  // Offsets outside the text are clamped to its ends, where there is nothing to split.
  const at = Math.max(0, Math.min(offset, text.length))
  if (at === 0 || at === text.length) return false
  // A high surrogate followed by a low one is a single character: an emoji of length 2 is split at
  // offset 1.
  const [before, after] = [text.charCodeAt(at - 1), text.charCodeAt(at)]
  return before >= 0xd800 && before <= 0xdbff && after >= 0xdc00 && after <= 0xdfff
}

/** Refuses places in the current document where text may not be changed. */
export class ContentControlGuard {
  constructor(private readonly port: { getDocument(): WordDocument }) {}

  /** Controls inside a line count only when `withInline` is on. */
  assertContentControlBlocksEditable(blockIds: Iterable<string>, withInline = false): void {
    const ids = new Set(blockIds)
    // A group lets the blocks through only if fields around whole blocks hold each of them. Inline
    // fields don't count here.
    this.refuse(
      (control) => (withInline || control.inlineNodeId === undefined) && control.blockIds?.some((id) => ids.has(id)),
      (fields) => [...ids].every((id) => fields.some((field) => holdsBlock(field, id))),
    )
  }

  assertUnicodeScalarPosition({ blockId, offset }: WordPosition): void {
    const paragraph = findParagraph(this.port.getDocument(), blockId)
    // An unknown paragraph passes; this check is only about split characters.
    if (!paragraph || !splitsCharacter(paragraphText(paragraph), offset)) return
    throw new WordEditorError('InvalidArgument', 'Text positions cannot split a Unicode scalar value.')
  }

  assertUnicodeScalarRange(range: TextRange): void {
    const { start, end, startIndex, endIndex, paragraphs } = orderSelection(this.port.getDocument(), range)
    // Only the two ends can split a character, whatever lies between them.
    const splits =
      splitsCharacter(paragraphText(paragraphs[startIndex]!), start.offset) ||
      splitsCharacter(paragraphText(paragraphs[endIndex]!), end.offset)
    if (splits) throw new WordEditorError('InvalidArgument', 'Text ranges cannot split a Unicode scalar value.')
  }

  assertContentControlPositionEditable({ blockId, offset, isInControl }: WordPosition): void {
    // The test of blockIds comes first and spares a search through the document for controls that
    // stand elsewhere.
    const placeOf = (control: ContentControl) => {
      const place = control.blockIds?.includes(blockId) ? this.placeOf(control) : undefined
      return place?.blockId === blockId ? place : undefined
    }
    /** Right before what was filled in, one writes beside it. */
    const takes = (field: ContentControl) => {
      // The fallback describes a span that no offset can lie in, so a field without a place here
      // takes nothing.
      const { start, end } = placeOf(field) ?? { start: Infinity, end: 0 }
      // With a field at 5 to 9, offset 5 is beside it and offset 9 still in it. Offset 5 counts as
      // inside if isInControl is set or the field shows its imported placeholder.
      const isBeside = offset === start && start < end && !isInControl && !field.importedShowingPlaceholder
      return start <= offset && offset <= end && !isBeside
    }
    const isFilledIn = (fields: readonly ContentControl[]) =>
      fields.some((field) => holdsBlock(field, blockId) || takes(field))
    this.refuse((control) => holdsBlock(control, blockId), isFilledIn)
    // Both comparisons are strict, so one may write right before or after a locked inline control:
    // at 5 to 9, offsets 6 to 8 are refused.
    this.refuse((control) => {
      const place = placeOf(control)
      return place && place.start < offset && offset < place.end
    }, isFilledIn)
  }

  assertContentControlRangeEditable(range: TextRange): void {
    const selection = orderSelection(this.port.getDocument(), range)
    const covered = selection.paragraphs.slice(selection.startIndex, selection.endIndex + 1)
    // Keeps the index within the whole selection, which paragraphSelectionSpan is called with, not
    // the one within `covered`.
    const indexes = new Map(covered.map((paragraph, index) => [paragraph.id, selection.startIndex + index]))
    // In each paragraph, a single field must hold the whole selected part. Two fields side by side
    // don't add up.
    const isFilledIn = (fields: readonly ContentControl[]) =>
      covered.every(({ id }) => {
        const part = paragraphSelectionSpan(selection, indexes.get(id)!)
        return fields.some((field) => {
          const place = field.blockIds?.includes(id) ? this.placeOf(field) : undefined
          return holdsBlock(field, id) || (place?.blockId === id && place.start <= part.start && part.end <= place.end)
        })
      })
    this.refuse((control) => covered.some(({ id }) => holdsBlock(control, id)), isFilledIn)
    this.refuse((control) => {
      const place = this.placeOf(control)
      const index = place && indexes.get(place.blockId)
      // Index 0 is valid, hence the test for undefined.
      if (!place || index === undefined) return false
      const part = paragraphSelectionSpan(selection, index)
      // Touching isn't overlapping: selecting 2 to 5 leaves a control at 5 to 9 alone.
      return part.start < place.end && part.end > place.start
    }, isFilledIn)
  }

  /** Where an inline control stands. */
  private placeOf({ inlineNodeId }: ContentControl): { blockId: string; start: number; end: number } | undefined {
    // A control around blocks has no inline node and so no place; the checks handle it through
    // holdsBlock.
    const found = inlineNodeId === undefined ? undefined : findInlineNode(this.port.getDocument(), inlineNodeId)
    if (!found) return undefined
    const start = inlineOffsetOf(found.paragraph.children, found.node.id)!
    return { blockId: found.paragraph.id, start, end: start + inlineNodeLength(found.node) }
  }

  /** What was grouped lets through what is `isFilledIn` by the fields in it. */
  private refuse(
    blocks: (control: ContentControl) => boolean | undefined,
    isFilledIn: (fields: readonly ContentControl[]) => boolean,
  ): void {
    // Each locked control is judged on its own. A field opens only the groups around it, so a
    // locked control of another type still refuses the change.
    const { contentControls } = this.port.getDocument()
    const control = contentControls.find(
      (one) =>
        hasLockedContents(one) &&
        blocks(one) &&
        !(isLockedGroup(one) && isFilledIn(fieldsOfGroup(contentControls, one))),
    )
    if (control) throw new WordEditorError('PermissionDenied', `Content control ${control.id} has locked contents.`)
  }
}
