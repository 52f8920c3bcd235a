import { foldBlocksForFocus } from '@/word/render'
import type { WordDocument } from '@/word/model'
import type { WordCanvasProps } from '../canvas-props'
import type { ColumnBand, ColumnGroup } from './page-frame'

/**
 * Blocks that a focused review doesn't show, by id. The first of each group tells how many paragraphs are folded there,
 * the others 0.
 */
export type FocusFolds = ReadonlyMap<string, number>

export function focusFolds(document: WordDocument, focus: WordCanvasProps['focusReview']): FocusFolds | undefined {
  if (!focus) return undefined
  const groups = foldBlocksForFocus(document.blocks, new Set(focus.blockIds), focus.contextBlocks)
  return new Map(
    groups.flatMap(({ collapsed, blocks, paragraphCount }) =>
      collapsed ? blocks.map(({ id }, index) => [id, index === 0 ? paragraphCount : 0] as const) : [],
    ),
  )
}

/** Blocks to draw, or how many paragraphs are folded in their place. */
export type FoldedGroup = ColumnGroup & { readonly paragraphCount?: number }

/** The blocks of a page without columns, with folds between them. */
export function foldedGroups({ groups }: ColumnBand, folds: FocusFolds | undefined): readonly FoldedGroup[] {
  if (!folds) return groups
  return groups.flatMap((group) => {
    const parts: FoldedGroup[] = []
    for (const block of group.blocks) {
      const paragraphCount = folds.get(block.id)
      const last = parts.at(-1)
      if (paragraphCount === undefined) {
        if (last && last.paragraphCount === undefined) {
          parts[parts.length - 1] = { ...last, blocks: [...last.blocks, block] }
        } else parts.push({ ...group, key: block.id, blocks: [block] })
      } else if (paragraphCount > 0 && !block.__layoutStartOffset) {
        parts.push({ ...group, key: `fold:${block.id}`, blocks: [], paragraphCount })
      }
    }
    return parts
  })
}
