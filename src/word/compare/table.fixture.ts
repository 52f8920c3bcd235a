import { createParagraph, type MarkRevision, type ParagraphBlock, type TableBlock } from '@/word/model'

const changeTypes: Readonly<Record<string, 'insert' | 'delete'>> = { '+': 'insert', '-': 'delete' }

/**
 * A table by the texts of its rows, with the same ids in each copy. "+" before a text stands for a cell of a new column, "-"
 * for one of a struck column; `changes` are those of the rows.
 */
export function tableOf(
  rows: readonly (readonly string[])[],
  paragraphOf = (text: string): ParagraphBlock => createParagraph('', text),
  changes: readonly (MarkRevision | undefined)[] = [],
): TableBlock {
  return {
    id: 'table',
    type: 'table',
    columns: rows[0]!.map(() => ({ width: '72pt' })),
    rows: rows.map((texts, row) => ({
      id: `row${row}`,
      ...(changes[row] && { revision: changes[row] }),
      cells: texts.map((text, column) => {
        const id = `cell${row}-${column}`
        const type = changeTypes[text[0]!]
        return {
          id,
          type: 'tableCell',
          blocks: [{ ...paragraphOf(type ? text.slice(1) : text), id: `${id}-text` }],
          ...(type && { revision: { id: `column${column}`, type, author: 'A', date: '2025-02-01T00:00:00Z' } }),
        }
      }),
    })),
  }
}
