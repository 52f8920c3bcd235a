/*
 * Turns paragraphs, tables and pages as callers write them into the nodes that a document holds.
 * Every paragraph goes through paragraphOf, whether it stands on a page, in a cell's body or comes
 * from a line of a cell's plain text. pageOf drops null formats itself, while tableOf takes its
 * model as it is, so callers do that before.
 */
import {
  createParagraph,
  type InlineNode,
  type ParagraphBlock,
  presetBorders,
  type TableBlock,
  type WordBlock,
} from '@/word/model'
import { withoutNullFormats } from './new-formats'

type Fields = Readonly<Record<string, unknown>>

interface WrittenParagraph {
  readonly type?: 'paragraph'
  readonly runs: readonly {
    readonly text: string
    readonly format?: Fields
    readonly hyperlink?: { readonly url: string }
  }[]
  readonly format?: Fields
  readonly styleId?: string
  readonly condition?: string
}

export interface WrittenTable {
  readonly type: 'table'
  readonly styleId?: string
  readonly borderPreset?: string
  readonly rows: readonly {
    readonly isHeader?: boolean
    readonly cells: readonly (Fields & { readonly text?: string; readonly body?: readonly WrittenParagraph[] })[]
  }[]
  readonly columnWidthsPt?: readonly number[]
}

/** The document gives ids of its own. */
const id = ''

function paragraphOf({ runs, format = {}, styleId, condition }: WrittenParagraph): ParagraphBlock {
  const children = runs.flatMap(({ text, format: look = {}, hyperlink }): InlineNode[] => {
    // The group in the pattern keeps the tabs: "a\tb" gives "a", a tab and "b". A tab at either
    // end leaves an empty part, which the filter drops.
    const nodes = text
      .split(/(\t)/)
      .filter((part) => part !== '')
      .map((part): InlineNode =>
        part === '\t' ? { id, type: 'tab', format: look } : { id, type: 'text', text: part, format: look },
      )
    if (!hyperlink) return nodes
    const { url } = hyperlink
    // "#intro" becomes the anchor "intro" within the document; other addresses stay as they are.
    const target = url.startsWith('#') ? { anchor: url.slice(1) } : { url }
    return [{ id, type: 'hyperlink', ...target, children: nodes }]
  })
  return {
    ...createParagraph(id),
    children,
    format,
    ...(styleId !== undefined && { styleId }),
    ...(condition !== undefined && { condition }),
  }
}

/**
 * \r\n comes first so that it counts as one break. Empty text still gives one empty paragraph, so
 * a cell doesn't end up without blocks.
 */
const linesOf = (text: string) => text.split(/\r\n|\r|\n/).map((line) => paragraphOf({ runs: [{ text: line }] }))

/** A table as callers write it, as the document holds one. */
export function tableOf({ columnWidthsPt, rows, borderPreset, ...table }: WrittenTable): TableBlock {
  // A preset that is given wins. Without one, a table with no style gets all borders, and a styled
  // table gets none set here.
  const preset = borderPreset ?? (table.styleId === undefined ? 'all' : undefined)
  return {
    ...table,
    ...(preset !== undefined && { borders: presetBorders(preset) }),
    id,
    rows: rows.map(({ cells, ...row }) => ({
      ...row,
      id,
      cells: cells.map(({ text = '', body, ...cell }) => ({
        ...cell,
        id,
        blocks: body && body.length > 0 ? body.map(paragraphOf) : linesOf(text),
      })),
    })),
    ...(columnWidthsPt && { columns: columnWidthsPt.map((width) => ({ width: `${width}pt` })) }),
  }
}

const blockOf = (block: WrittenParagraph | WrittenTable): WordBlock =>
  block.type === 'table' ? tableOf(block) : paragraphOf(block)

/** The content of a page with a key as the document holds it. */
export function pageOf(model: unknown): unknown {
  const { blocks, ...rest } = withoutNullFormats(model) as {
    readonly blocks: readonly (WrittenParagraph | WrittenTable)[]
  }
  return { ...rest, blocks: blocks.map(blockOf) }
}
