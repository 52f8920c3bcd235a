/*
 * Copies blocks so that they can stand in the document a second time without sharing an id with
 * their source. Each block goes through `copy`, which recurses through table cells, and the inline
 * content of each paragraph goes through `copyNodes`, which recurses through nested nodes. Copying
 * also writes to the edit: a kept note reference adds a new note to the document at once. The new
 * blocks themselves are only returned, so the caller has to place them.
 */
import { childrenOf, type InlineNode, paragraphsOf, type WordBlock } from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { withOwnText } from '../edit/imported-content'
import { withDiagramDrawing } from './diagrams'

/**
 * Blocks under new ids, with notes of their own. References to notes that this document lacks are left out, and so are
 * comments, changes, and bookmarks whose name is taken.
 */
export function copyBlocks(edit: DocumentEdit, blocks: readonly WordBlock[]): WordBlock[] {
  const document = edit.document
  /** The copy's own note, with the same text. */
  const noteFor = (kind: 'footnotes' | 'endnotes', id: string): string | undefined => {
    // Looked up in the edit's current notes, so an id that isn't there gives undefined and the
    // caller drops the reference. Two references to one note get two separate copies.
    const note = edit.get(kind).find((one) => one.id === id)
    if (!note) return undefined
    const copy = { ...withOwnText(note), id: edit.ids.next('created') }
    edit.set(kind, [...edit.get(kind), copy])
    edit.affected.add(copy.id)
    return copy.id
  }
  // Filled once from the document before anything is copied, in lower case, so that "Intro" counts
  // as taken when "intro" exists.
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
      if (node.type === 'footnoteReference') {
        const footnoteId = noteFor('footnotes', node.footnoteId)
        return footnoteId === undefined ? [] : [{ ...node, id: edit.ids.next('insert'), footnoteId }]
      }
      if (node.type === 'endnoteReference') {
        const endnoteId = noteFor('endnotes', node.endnoteId)
        return endnoteId === undefined ? [] : [{ ...node, id: edit.ids.next('insert'), endnoteId }]
      }
      // An empty group with a source type is left out, as there is no content in it to copy.
      if (node.type === 'inlineGroup' && node.children.length === 0 && node.sourceType) return []
      const children = childrenOf(node)
      if (!children) {
        const copy = { ...node, id: edit.ids.next('insert') }
        return [copy.type === 'inlineDrawing' ? withDiagramDrawing(edit, copy) : copy]
      }
      const copied = copyNodes(children)
      const isTaken = node.type === 'bookmark' && names.has(node.name.toLowerCase())
      // Only the wrapper goes: the text inside a taken bookmark or a comment anchor is kept in its
      // place.
      if (isTaken || node.type === 'commentAnchor') return copied
      // The copy reads as if the changes were accepted: deleted text is dropped, and what other
      // revisions hold is kept without its mark.
      if (node.type === 'revision') return node.changeType === 'delete' ? [] : copied
      // The link to a content control is taken off, else the copy would count as part of the
      // control of its source.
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
    // Gives no block at all, so the result can be shorter than the input, or empty.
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
