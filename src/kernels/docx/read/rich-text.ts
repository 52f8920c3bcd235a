import {
  type InlineNode,
  type MarkupRevision,
  type ParagraphBlock,
  type RichTextParagraph,
  type RichTextRun,
  stableStringify,
  type WordBlock,
} from '@/word/model'
import { defined } from './formats'

type Around = Pick<RichTextRun, 'hyperlink' | 'revision'>

/** The runs of a comment or note. Objects stand as their alternative text; marks show nothing. */
export function richTextRuns(nodes: readonly InlineNode[], around: Around = {}): RichTextRun[] {
  const runs: RichTextRun[] = []
  const add = (run: RichTextRun) => {
    const last = runs.at(-1)
    const joins =
      last &&
      !last.field &&
      !run.field &&
      stableStringify({ ...last, text: '' }) === stableStringify({ ...run, text: '' })
    if (joins) runs[runs.length - 1] = { ...last, text: last.text + run.text }
    else runs.push(run)
  }
  for (const node of nodes) {
    switch (node.type) {
      case 'text':
        add({ text: node.text, format: node.format, ...around })
        break
      case 'tab':
        add({ text: '\t', ...(node.format && { format: node.format }), ...around })
        break
      case 'break':
        if (node.breakType === 'line') add({ text: '\n', ...around })
        break
      case 'math':
        add({ text: node.textFallback, ...around })
        break
      case 'hyperlink': {
        const { url, anchor, tooltip } = node
        const hyperlink = defined({ url, anchor, tooltip })
        for (const run of richTextRuns(node.children, { ...around, hyperlink })) add(run)
        break
      }
      case 'revision': {
        const { revisionId: id, changeType: type, author, date } = node
        const revision: MarkupRevision = defined({ id, type, author, date })
        for (const run of richTextRuns(node.children, { ...around, revision })) add(run)
        break
      }
      case 'field': {
        const text = richTextRuns(node.children)
        add({
          text: text.map((run) => run.text).join(''),
          ...(text[0]?.format && { format: text[0].format }),
          field: { instruction: node.instruction },
          ...around,
        })
        break
      }
      default:
        if ('children' in node) for (const run of richTextRuns(node.children, around)) add(run)
    }
  }
  return runs
}

export function richTextParagraph({ children, format, styleId }: ParagraphBlock): RichTextParagraph {
  return {
    runs: richTextRuns(children),
    ...(Object.keys(format).length > 0 && { format }),
    ...(styleId !== undefined && { styleId }),
  }
}

/** All paragraphs, those of tables too: comments and notes are lists of paragraphs. */
export function richText(blocks: readonly WordBlock[]): RichTextParagraph[] {
  return blocks.flatMap((block) => {
    if (block.type === 'paragraph') return [richTextParagraph(block)]
    return block.type === 'table' ? richText(block.rows.flatMap((row) => row.cells.flatMap((cell) => cell.blocks))) : []
  })
}

export const richTextOf = (body: readonly RichTextParagraph[]): string =>
  body
    .map((paragraph) => paragraph.runs.map((run) => (run.revision?.type === 'delete' ? '' : run.text)).join(''))
    .join('\n')
