import { fontReach, formatFont, heightOf, LineSpacing } from '@/word/layout'
import {
  type ClipboardFragment,
  collectTextSpans,
  findTopLevelBlock,
  isBesideText,
  type ParagraphBlock,
  resolveParagraphFormats,
  resolveRunTextFormat,
  walkInlineNodes,
  type WordDocument,
} from '@/word/model'
import { sectionAt } from './text-room'

const PX_PER_PT = 96 / 72

function pitchAt(document: WordDocument, blockId: string): number {
  const top = findTopLevelBlock(document, blockId)
  return (top && sectionAt(document, top.id)?.docGridLinePitch) ?? 0
}

/** How high the lines of a paragraph are on a grid, where this makes them higher. Pixels. */
function heightOnGrid({ styles }: WordDocument, paragraph: ParagraphBlock, pitch: number): number | undefined {
  const { paragraphFormat, textFormat } = resolveParagraphFormats(styles, paragraph)
  const spans = collectTextSpans(paragraph.children)
  const looks = spans.length > 0 ? spans.map(({ format }) => format) : [paragraph.__paragraphMarkFormat]
  const reaches = looks.map((look) => fontReach(formatFont(resolveRunTextFormat(styles, look, textFormat), textFormat)))
  const [free, onGrid] = [0, pitch].map((one) => {
    const spacing = new LineSpacing(paragraph, paragraphFormat, one)
    return Math.max(...reaches.map((reach) => heightOf(spacing.room(reach))))
  })
  return onGrid! > free! + 0.5 ? onGrid : undefined
}

/** The grid that copied paragraphs stand on, if objects beside them keep their distances by it. */
export function gridOfCopied(document: WordDocument, { blocks }: ClipboardFragment): ClipboardFragment['grid'] {
  let areBeside = false
  walkInlineNodes(blocks, (node) => (areBeside ||= isBesideText(node)))
  const pitchPx = blocks.length > 1 && areBeside ? pitchAt(document, blocks[0]!.id) : 0
  if (pitchPx <= 0) return undefined
  const heights = blocks.flatMap((block): [string, number][] => {
    const height = block.type === 'paragraph' && heightOnGrid(document, block, pitchPx)
    return height ? [[block.id, height]] : []
  })
  return heights.length > 0 ? { pitchPx, heights: Object.fromEntries(heights) } : undefined
}

/** Paragraphs from a grid whose lines stay as high as they were in a place without it. */
export function offGrid(
  { grid, ...fragment }: ClipboardFragment,
  document: WordDocument,
  blockId: string,
): ClipboardFragment {
  if (!grid || pitchAt(document, blockId) === grid.pitchPx) return fragment
  const blocks = fragment.blocks.map((block) => {
    const height = block.type === 'paragraph' && grid.heights[block.id]
    return height ? { ...block, lineHeightRule: { rule: 'atLeast' as const, pt: height / PX_PER_PT } } : block
  })
  return { ...fragment, blocks }
}
