/*
 * Completes a Markdown projection into a full Word document. The envelope is checked first; then
 * code blocks with a drawn diagram become pictures, and whatever the projection lacks in styles,
 * table styles, sections and metadata comes from a blank document. List labels are worked out
 * last, because they need the final blocks and the merged styles.
 */
import { KernelFailure } from '@/kernels/frame'
import {
  createBlankDocument,
  createParagraph,
  defaultStyles,
  type InlineNode,
  inlineText,
  type ParagraphBlock,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import type { WordKernelOperations } from '@/word/session/model'
import { labelBlocks } from '../lists/labels'

type Request = WordKernelOperations['markdownProjectionToWord']['members']
type Diagram = NonNullable<Request['options']['renderedDiagrams']>[number]

/**
 * Limit for the width of a placed diagram, in the same unit as widthPx.
 */
const WIDEST = 624

function documentOf(projection: unknown): WordDocument {
  // Null or undefined becomes an empty object here, so it ends in the KernelFailure below and not
  // in a TypeError.
  const { format, version, document } = (projection ?? {}) as Readonly<Record<string, unknown>>
  const isSound =
    format === 'quarnel-markdown-projection' &&
    version === 1 &&
    typeof document === 'object' &&
    document !== null &&
    Array.isArray((document as Partial<WordDocument>).blocks)
  if (!isSound)
    throw new KernelFailure('InvalidDocument', 'This is no Markdown document that can become a Word document.')
  return document as WordDocument
}

/** Code as it was written: one text with line breaks. */
const codeOf = (nodes: readonly InlineNode[]): string =>
  nodes.map((node) => (node.type === 'break' ? '\n' : inlineText([node], 'text'))).join('')

/** A drawn diagram in the place of its code. */
function pictured(block: ParagraphBlock, diagrams: readonly Diagram[]): ParagraphBlock {
  if (block.sourceType !== 'markdown:code-block') return block
  const language = block.sourcePath ?? ''
  // The code ends in one line break whether or not its last node brought one, since the comparison
  // with a diagram's source is exact.
  const code = `${codeOf(block.children).replace(/\n$/, '')}\n`
  const found = diagrams.find((one) => one.language === language && one.source === code)
  if (!found) return block
  const { src, title, widthPx, heightPx, source } = found
  // A diagram of 1248 by 600 gets the scale 0.5 and stands as 624 by 300; one 300 wide keeps its
  // size. The inner maximum prevents a division by zero.
  const scale = Math.min(1, WIDEST / Math.max(1, widthPx))
  const picture: InlineNode = {
    id: `${block.id}-diagram`,
    type: 'inlinePicture',
    src,
    altText: title,
    wrap: 'inline',
    widthPx: Math.round(widthPx * scale),
    heightPx: Math.round(heightPx * scale),
  }
  // The style belonged to the code and must not shape the picture's paragraph. Language and source
  // live on in sourcePath.
  const { styleId: _, ...rest } = block
  return {
    ...rest,
    format: { alignment: 'center' },
    children: [picture],
    sourceType: 'markdown:mermaid',
    sourcePath: `${language}\n${source}`,
  }
}

/** A Markdown document as a Word document with all that one always has. */
export function markdownDocument({ projection, options }: Request): { document: WordDocument } {
  const given = documentOf(projection)
  const { documentName, createdAt, renderedDiagrams: diagrams = [] } = options
  const blank = createBlankDocument(documentName ?? given.metadata?.documentName ?? '')
  const own = new Set((given.styles ?? []).map((style) => style.id))
  // A style of the projection wins over the default with the same id; defaults only fill gaps.
  const styles = [...(given.styles ?? []), ...defaultStyles().filter((style) => !own.has(style.id))]
  // Calls itself for the blocks of each cell, so diagrams in nested tables are found too.
  const withDiagrams = (blocks: readonly WordBlock[]): WordBlock[] =>
    blocks.map((block) => {
      if (block.type === 'paragraph') return diagrams.length > 0 ? pictured(block, diagrams) : block
      if (block.type !== 'table') return block
      const rows = block.rows.map((row) => ({
        ...row,
        cells: row.cells.map((cell) => ({ ...cell, blocks: withDiagrams(cell.blocks) })),
      }))
      return { ...block, rows }
    })
  // A projection without blocks still gets one paragraph.
  const blocks = given.blocks.length > 0 ? withDiagrams(given.blocks) : [createParagraph('markdown-paragraph-0')]
  // A string of digits is taken as milliseconds; "2026-01-02" is no number and goes to Date.parse.
  const time = createdAt === undefined ? undefined : Number(createdAt) || Date.parse(createdAt)
  const document: WordDocument = {
    ...blank,
    ...given,
    styles,
    tableStyles: given.tableStyles?.length ? given.tableStyles : blank.tableStyles,
    sections: given.sections?.length ? given.sections : blank.sections,
    metadata: { ...blank.metadata, ...given.metadata, ...(time !== undefined && { createdAt: time }) },
    blocks: labelBlocks(blocks, given.numberingDefinitions ?? [], styles),
  }
  return { document }
}
