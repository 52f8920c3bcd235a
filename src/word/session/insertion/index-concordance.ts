import { inlineText, type TableCell } from '@/word/model'
import { type AuxiliaryOptions, type AuxiliarySource, readAuxiliaryDocument } from './auxiliary-document'

/** A term to look for, and the index entry to put where it is found. */
export interface ConcordanceEntry {
  readonly term: string
  readonly main: string
  readonly sub?: string
}

const textOf = (cell: TableCell | undefined) =>
  (cell?.blocks ?? [])
    .map((block) => (block.type === 'paragraph' ? inlineText(block.children, 'text') : ''))
    .join(' ')
    .trim()

/** Reads a file whose tables say what belongs into an index: the term, and its entry with a colon before the subentry. */
export async function loadIndexConcordance(
  source: AuxiliarySource,
  options?: AuxiliaryOptions,
): Promise<readonly ConcordanceEntry[]> {
  const { blocks } = await readAuxiliaryDocument(source, options)
  const rows = blocks.flatMap((block) => (block.type === 'table' ? block.rows : []))
  return rows.flatMap(({ cells }): ConcordanceEntry[] => {
    const term = textOf(cells[0])
    if (!term) return []
    const [main, sub] = (textOf(cells[1]) || term).split(':').map((part) => part.trim())
    return [{ term, main: main || term, ...(sub && { sub }) }]
  })
}
