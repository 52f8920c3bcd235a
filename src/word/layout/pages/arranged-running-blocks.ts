import { projectDocumentTableStyles, type WordBlock, type WordSection } from '@/word/model'
import type { FlowContext } from '../blocks/paragraph-lines'
import { rememberPiece } from '../blocks/paragraph-piece'
import type { LayoutPiece } from '../piece'
import { layoutSettings } from '../settings'
import { floatingTable } from '../tables/floating-table'
import { resolveTableGeometry } from '../tables/geometry'
import { blockBox } from '../tables/row-heights'
import { withGrownBoxes } from './grown-boxes'

/**
 * The blocks of a header or footer as they stand there: text boxes that ask for it are as high as their texts, and tables
 * have the lines and spacing of their styles and may stand beside the text and beside each other.
 */
export function arrangedRunningBlocks(
  blocks: readonly WordBlock[],
  width: number,
  section: WordSection,
  context: FlowContext,
): readonly LayoutPiece[] {
  const { tableStyles = [] } = layoutSettings()
  const styled = projectDocumentTableStyles({ blocks, tableStyles }).blocks
  const grown = styled.map((block) => withGrownBoxes(block, context))
  if (!grown.some((block) => block.type === 'table' && block.position)) return grown
  return grown.map((block): LayoutPiece => {
    if (block.type !== 'table' || !block.position) return block
    const { tableWidth } = resolveTableGeometry(block, width, context.styles)
    const size = { width: tableWidth, height: blockBox(block, width, context).height }
    const found = floatingTable(block, size, { left: 0, width }, section, false)
    const { piece, exclusion } = found ?? {}
    if (!piece || !exclusion) return piece ?? block
    const key = `beside ${JSON.stringify(exclusion)}`
    return rememberPiece(piece, key, () => ({ ...piece, __layoutFloatExclusion: exclusion }))
  })
}
