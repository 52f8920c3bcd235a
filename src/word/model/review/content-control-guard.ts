import type { ContentControl } from '../records/annotation'
import type { ParagraphBlock } from '../records/block'
import type { WordDocument } from '../records/document'
import { WordEditorError } from '../error'
import type { TextRange, WordPosition } from '../records/position'
import { orderSelection, paragraphSelectionSpan } from '../text/selection'
import { inlineOffsetOf } from '../text/span'
import { inlineNodeLength, paragraphText } from '../text/text'
import { findInlineNode, findParagraph } from '../text/walk'

export function hasLockedContents({ lock }: ContentControl): boolean {
  return lock === 'contentLocked' || lock === 'sdtContentLocked'
}

/** The stretches of a paragraph that locked controls hold, by their offsets. One round the paragraph holds all of it. */
export function lockedSpans(
  controls: readonly ContentControl[],
  paragraph: ParagraphBlock,
): { readonly start: number; readonly end: number }[] {
  return controls.filter(hasLockedContents).flatMap(({ inlineNodeId, blockIds }) => {
    if (inlineNodeId === undefined) return blockIds?.includes(paragraph.id) ? [{ start: 0, end: Infinity }] : []
    const found = findInlineNode({ blocks: [paragraph] }, inlineNodeId)
    if (!found) return []
    const start = inlineOffsetOf(paragraph.children, inlineNodeId)!
    return [{ start, end: start + inlineNodeLength(found.node) }]
  })
}

/** Whether an offset falls between the two halves of a character. */
export function splitsCharacter(text: string, offset: number): boolean {
  const at = Math.max(0, Math.min(offset, text.length))
  if (at === 0 || at === text.length) return false
  const [before, after] = [text.charCodeAt(at - 1), text.charCodeAt(at)]
  return before >= 0xd800 && before <= 0xdbff && after >= 0xdc00 && after <= 0xdfff
}

/** Refuses places in the current document where text may not be changed. */
export class ContentControlGuard {
  constructor(private readonly port: { getDocument(): WordDocument }) {}

  /** Controls inside a line count only when `withInline` is on. */
  assertContentControlBlocksEditable(blockIds: Iterable<string>, withInline = false): void {
    const ids = new Set(blockIds)
    this.refuse(
      (control) => (withInline || control.inlineNodeId === undefined) && control.blockIds?.some((id) => ids.has(id)),
    )
  }

  assertUnicodeScalarPosition({ blockId, offset }: WordPosition): void {
    const paragraph = findParagraph(this.port.getDocument(), blockId)
    if (!paragraph || !splitsCharacter(paragraphText(paragraph), offset)) return
    throw new WordEditorError('InvalidArgument', 'Text positions cannot split a Unicode scalar value.')
  }

  assertUnicodeScalarRange(range: TextRange): void {
    const { start, end, startIndex, endIndex, paragraphs } = orderSelection(this.port.getDocument(), range)
    const splits =
      splitsCharacter(paragraphText(paragraphs[startIndex]!), start.offset) ||
      splitsCharacter(paragraphText(paragraphs[endIndex]!), end.offset)
    if (splits) throw new WordEditorError('InvalidArgument', 'Text ranges cannot split a Unicode scalar value.')
  }

  assertContentControlPositionEditable({ blockId, offset }: WordPosition): void {
    this.assertContentControlBlocksEditable([blockId])
    this.refuse((control) => {
      const place = control.blockIds?.includes(blockId) ? this.placeOf(control) : undefined
      return place?.blockId === blockId && place.start < offset && offset < place.end
    })
  }

  assertContentControlRangeEditable(range: TextRange): void {
    const selection = orderSelection(this.port.getDocument(), range)
    const covered = selection.paragraphs.slice(selection.startIndex, selection.endIndex + 1)
    this.assertContentControlBlocksEditable(covered.map((paragraph) => paragraph.id))
    const indexes = new Map(covered.map((paragraph, index) => [paragraph.id, selection.startIndex + index]))
    this.refuse((control) => {
      const place = this.placeOf(control)
      const index = place && indexes.get(place.blockId)
      if (!place || index === undefined) return false
      const part = paragraphSelectionSpan(selection, index)
      return part.start < place.end && part.end > place.start
    })
  }

  /** Where an inline control stands. */
  private placeOf({ inlineNodeId }: ContentControl): { blockId: string; start: number; end: number } | undefined {
    const found = inlineNodeId === undefined ? undefined : findInlineNode(this.port.getDocument(), inlineNodeId)
    if (!found) return undefined
    const start = inlineOffsetOf(found.paragraph.children, found.node.id)!
    return { blockId: found.paragraph.id, start, end: start + inlineNodeLength(found.node) }
  }

  private refuse(blocks: (control: ContentControl) => boolean | undefined): void {
    const control = this.port.getDocument().contentControls.find((one) => hasLockedContents(one) && blocks(one))
    if (control) throw new WordEditorError('PermissionDenied', `Content control ${control.id} has locked contents.`)
  }
}
