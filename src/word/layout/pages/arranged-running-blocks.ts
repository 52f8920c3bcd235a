import { projectDocumentTableStyles, type WordBlock, type WordSection } from '@/word/model'
import type { FlowContext } from '../blocks/paragraph-lines'
import { rememberPiece } from '../blocks/paragraph-piece'
import type { LayoutPiece } from '../piece'
import { layoutSettings } from '../settings'
import { type FloatingTable, floatingTable } from '../tables/floating-table'
import { resolveTableGeometry } from '../tables/geometry'
import { blockBox } from '../tables/row-heights'
import { type FramedParagraph, framedParagraph } from '../blocks/framed-paragraph'
import { withGrownBoxes } from './grown-boxes'
import { withPageFrames } from './page-frames'

/**
 * The blocks of a header or footer as they stand there: text boxes that ask for it are as high as their texts, tables have
 * the spacing of their styles, and both tables and framed paragraphs may stand beside the text.
 */
export function arrangedRunningBlocks(
  blocks: readonly WordBlock[],
  width: number,
  section: WordSection,
  context: FlowContext,
): readonly LayoutPiece[] {
  const { tableStyles = [] } = layoutSettings()
  const styled = projectDocumentTableStyles({ blocks, tableStyles }).blocks
  const grown = withPageFrames(styled, width, context).map((block) => withGrownBoxes(block, context))
  return grown.map((block): LayoutPiece => {
    if (block.type === 'paragraph' && block.__frame) return besideText(framedParagraph(block, width, context)) ?? block
    if (block.type !== 'table' || !block.position) return block
    const { tableWidth } = resolveTableGeometry(block, width, context.styles)
    const size = { width: tableWidth, height: blockBox(block, width, context).height }
    const found = floatingTable(block, size, { left: 0, width }, section, false)
    return besideText(found) ?? found?.piece ?? block
  })
}

function besideText(found: Pick<FloatingTable | FramedParagraph, 'piece' | 'exclusion'> | undefined) {
  const { piece, exclusion } = found ?? {}
  if (!piece || !exclusion) return undefined
  const key = `beside ${JSON.stringify(exclusion)}`
  return rememberPiece<LayoutPiece>(piece, key, () => ({ ...piece, __layoutFloatExclusion: exclusion }))
}
