import {
  brightnessOf,
  type ClipboardFragment,
  colorCss,
  contrastingTextColor,
  findTopLevelBlock,
  mapInlineNodes,
  paragraphsOf,
  type RichInsertParagraph,
  styledCell,
  tableCellGrid,
  type TextFormat,
  type WordBlock,
  type WordDocument,
} from '@/word/model'

/** What the innermost cell around a paragraph is painted with, if any is. */
function groundOf(document: WordDocument, block: WordBlock | undefined, paragraphId: string): string | undefined {
  if (block?.type !== 'table') return undefined
  const columnCount = Math.max(0, ...tableCellGrid(block).map(({ columnEnd }) => columnEnd + 1))
  for (const { cell, rowIndex, columnStart, columnEnd } of tableCellGrid(block)) {
    if (!paragraphsOf(cell).some(({ id }) => id === paragraphId)) continue
    const inner = cell.blocks.map((one) => groundOf(document, one, paragraphId)).find(Boolean)
    const styled = styledCell(document.tableStyles, block, rowIndex, { columnStart, columnEnd, columnCount })
    return inner ?? colorCss(cell.shading) ?? styled.ground
  }
  return undefined
}

type Colors = { readonly [Name in 'color' | 'highlight']?: TextFormat[Name] | null }

/** Letters that are darker can't be read on dark grounds. */
const DARK_LETTERS = 90

/**
 * Pages of the web and slides say that their words are black. In a dark cell those leave their colour to it; `undefined`
 * where all can be read.
 */
function readableFormat(document: WordDocument, paragraphId: string) {
  const ground = groundOf(document, findTopLevelBlock(document, paragraphId), paragraphId)
  if (contrastingTextColor(ground) !== '#ffffff') return undefined
  return <Format extends Colors>(format: Format): Format => {
    const { color, ...others } = format
    return (brightnessOf(color ?? undefined) ?? 255) < DARK_LETTERS && !format.highlight ? (others as Format) : format
  }
}

export function readableParagraphs(
  paragraphs: readonly RichInsertParagraph[],
  document: WordDocument,
  paragraphId: string,
): readonly RichInsertParagraph[] {
  const readable = readableFormat(document, paragraphId)
  if (!readable) return paragraphs
  return paragraphs.map((paragraph) => ({
    ...paragraph,
    runs: paragraph.runs.map((run) => (run.format ? { ...run, format: readable(run.format) } : run)),
  }))
}

/** The same for text among tables. Cells with a ground of their own keep their letters. */
export function readableFragment(
  fragment: ClipboardFragment,
  document: WordDocument,
  paragraphId: string,
): ClipboardFragment {
  const readable = readableFormat(document, paragraphId)
  if (!readable) return fragment
  const inDark = (blocks: readonly WordBlock[]): readonly WordBlock[] =>
    blocks.flatMap((block) => {
      if (block.type !== 'table') {
        return mapInlineNodes([block], (node) =>
          node.type === 'text' ? { ...node, format: readable(node.format) } : node,
        )
      }
      const rows = block.rows.map((row) => ({
        ...row,
        cells: row.cells.map((cell) => (colorCss(cell.shading) ? cell : { ...cell, blocks: inDark(cell.blocks) })),
      }))
      return [{ ...block, rows }]
    })
  return { ...fragment, blocks: inDark(fragment.blocks) }
}
