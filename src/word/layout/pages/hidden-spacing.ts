/*
 * Hands the space above the first hidden paragraph of a content control to the first paragraph
 * that is seen after it. One pass over the blocks keeps that space pending until a visible
 * paragraph takes it, or until a table, a section break or its carrier drops it. Changed
 * paragraphs are cached by object and space, and a list in which nothing changed is returned
 * itself.
 */
import {
  type ContentControl,
  mergeParagraphSpacing,
  type ParagraphBlock,
  resolveParagraphFormats,
  type WordBlock,
  type WordStyle,
} from '@/word/model'
import { markSource, sourceOf } from '../blocks/paragraph-piece'
import { isMarkHidden, isParagraphHidden } from '../blocks/visibility'

const moved = new WeakMap<ParagraphBlock, Map<number, ParagraphBlock>>()

/** The same paragraph for the same space, so that it isn't measured and drawn anew. */
function withSpaceBefore(paragraph: ParagraphBlock, spaceBeforePt: number): ParagraphBlock {
  const known = moved.get(paragraph) ?? new Map<number, ParagraphBlock>()
  moved.set(paragraph, known)
  let made = known.get(spaceBeforePt)
  if (!made) {
    made = { ...paragraph, format: mergeParagraphSpacing(paragraph.format, { spaceBeforePt }) }
    known.set(spaceBeforePt, markSource(made, sourceOf(paragraph)))
  }
  return made
}

/** What is seen first behind hidden paragraphs of a content control stands as far below the text above as they would. */
export function carryHiddenSpacing(
  blocks: readonly WordBlock[],
  controls: readonly ContentControl[],
  styles: readonly WordStyle[],
  view: string,
): readonly WordBlock[] {
  // Controls that belong to an inline node don't count, whatever block ids they list.
  const covered = new Set(controls.flatMap(({ inlineNodeId, blockIds = [] }) => (inlineNodeId ? [] : blockIds)))
  if (covered.size === 0) return blocks
  let carried: number | undefined
  let isSame = true
  const next = blocks.map((block) => {
    if (block.type !== 'paragraph' || block.sectionBreakCarrier) carried = undefined
    else if (carried !== undefined || covered.has(block.id)) {
      const own = resolveParagraphFormats(styles, block).paragraphFormat.spaceBeforePt ?? 0
      const isHidden = !block.fieldCodeOnly && isMarkHidden(block, styles) && isParagraphHidden(block, styles, view)
      // The first hidden one wins: where 12 and then 6 are hidden, the visible paragraph gets 12,
      // even in place of a larger space of its own.
      if (isHidden && covered.has(block.id)) carried ??= own
      if (isHidden || carried === undefined) return block
      const before = carried
      carried = undefined
      if (before === own) return block
      isSame = false
      return withSpaceBefore(block, before)
    }
    return block
  })
  return isSame ? blocks : next
}
