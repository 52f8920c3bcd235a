import { childrenOf, type InlineNode, paragraphsOf, type WordBlock } from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { withDiagramDrawing } from './diagrams'

/**
 * Blocks under new ids. References to notes, comments and changes that this document lacks are left out, and so are
 * bookmarks whose name is taken.
 */
export function copyBlocks(edit: DocumentEdit, blocks: readonly WordBlock[]): WordBlock[] {
  const document = edit.document
  const notes = new Set([...document.footnotes, ...document.endnotes].map((note) => note.id))
  const names = new Set<string>()
  const collect = (nodes: readonly InlineNode[]) => {
    for (const node of nodes) {
      if (node.type === 'bookmark') names.add(node.name.toLowerCase())
      collect(childrenOf(node) ?? [])
    }
  }
  for (const paragraph of paragraphsOf(document)) collect(paragraph.children)
  const copyNodes = (nodes: readonly InlineNode[]): InlineNode[] =>
    nodes.flatMap((node): InlineNode[] => {
      if (node.type === 'footnoteReference' && !notes.has(node.footnoteId)) return []
      if (node.type === 'endnoteReference' && !notes.has(node.endnoteId)) return []
      if (node.type === 'inlineGroup' && node.children.length === 0 && node.sourceType) return []
      const children = childrenOf(node)
      if (!children) {
        const copy = { ...node, id: edit.ids.next('insert') }
        return [copy.type === 'inlineDrawing' ? withDiagramDrawing(edit, copy) : copy]
      }
      const copied = copyNodes(children)
      const isTaken = node.type === 'bookmark' && names.has(node.name.toLowerCase())
      if (isTaken || node.type === 'commentAnchor') return copied
      if (node.type === 'revision') return node.changeType === 'delete' ? [] : copied
      const { contentControlId: _, ...rest } = node as typeof node & { contentControlId?: string }
      return [{ ...rest, id: edit.ids.next('insert'), children: copied } as InlineNode]
    })
  const copy = (block: WordBlock): WordBlock[] => {
    if (block.type === 'paragraph') {
      const {
        markRevision: _,
        markFormatRevision: ______,
        propertyRevision: __,
        generatedList: ___,
        generatedListEnd: ____,
        sourceParaId: _____,
        ...rest
      } = block
      return [{ ...rest, id: edit.ids.paragraph(), children: copyNodes(block.children) }]
    }
    if (block.type === 'sectionBreak') return []
    if (block.type === 'opaque') return [{ ...block, id: edit.ids.block('insert') }]
    const { propertyRevision: _, generatedListEnd: __, ...table } = block
    return [
      {
        ...table,
        id: edit.ids.block('insert'),
        rows: block.rows.map(({ revision: ___, propertyRevision: ____, ...row }) => ({
          ...row,
          id: edit.ids.next('created'),
          cells: row.cells.map(({ revision: _____, propertyRevision: ______, ...cell }) => ({
            ...cell,
            id: edit.ids.next('created'),
            blocks: cell.blocks.flatMap(copy),
          })),
        })),
      },
    ]
  }
  return blocks.flatMap(copy)
}
