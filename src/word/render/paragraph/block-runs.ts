import { colorCss, resolveParagraphFormats, type WordStyle } from '@/word/model'
import type { LayoutPiece } from '../../layout'
import { type Declarations, pt } from '../declarations'

/** Blocks that are drawn in one element of their own, or a single one that isn't. */
export interface BlockRun {
  readonly id: string
  readonly blocks: readonly LayoutPiece[]
  /** Paragraphs that share their lines: what lay between them is deleted or hidden. */
  readonly inlineParagraphs?: boolean
}

export function groupBlockRuns(blocks: readonly LayoutPiece[]): BlockRun[] {
  const runs: { id: string; blocks: LayoutPiece[]; inlineParagraphs?: boolean }[] = []
  let joined: string | undefined
  for (const block of blocks) {
    const run = block.__layoutInlineParagraphRun
    if (run !== undefined && run === joined) runs.at(-1)!.blocks.push(block)
    else if (run !== undefined) runs.push({ id: run, blocks: [block], inlineParagraphs: true })
    else runs.push({ id: `${block.id}:${block.__layoutStartOffset ?? 0}`, blocks: [block] })
    joined = run
  }
  return runs
}

/** Shared lines take their indents and the space below from the paragraphs at their ends. */
export function blockRunStyle(
  { blocks, inlineParagraphs }: BlockRun,
  styles: readonly WordStyle[],
  abovePt = 0,
): Declarations | undefined {
  const [first, last] = [blocks[0], blocks.at(-1)]
  if (!inlineParagraphs || first?.type !== 'paragraph' || last?.type !== 'paragraph') return undefined
  const { paragraphFormat: format } = resolveParagraphFormats(styles, first)
  const { paragraphFormat: end } = resolveParagraphFormats(styles, last)
  const { alignment, rightToLeft } = format
  return {
    'margin-top': pt(abovePt),
    'margin-bottom': pt(end.spaceAfterPt ?? 0),
    'margin-left': pt(format.leftIndentPt ?? 0),
    'margin-right': pt(format.rightIndentPt ?? 0),
    'text-indent': first.__layoutInlineParagraphContinuation ? '0pt' : pt(format.firstLineIndentPt ?? 0),
    'text-align': alignment,
    'text-align-last': last.__layoutParagraphContinues === true && alignment === 'justify' ? 'justify' : undefined,
    'background-color': colorCss(format.shading),
    direction: rightToLeft === undefined ? undefined : rightToLeft ? 'rtl' : 'ltr',
  }
}
