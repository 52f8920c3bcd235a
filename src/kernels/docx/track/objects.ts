import { KernelFailure } from '@/kernels/frame'
import {
  childrenOf,
  findInlineNode,
  type InlineNode,
  inlineNodeLength,
  isStruckOut,
  type WordPosition,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { deleteNode, findNode, type FoundNode, replaceNode } from '../edit/inline-nodes'
import { isOwn, isPendingInsertion, replaceTracked } from './changes'

const holds = (node: InlineNode, id: string): boolean =>
  node.id === id || (childrenOf(node)?.some((child) => holds(child, id)) ?? false)

/**
 * Puts a changed object in its place. While changes are tracked, the former one stays before it as a deleted one, with the
 * id that `former` gets; the new one keeps its name, so that whoever is working on it goes on there.
 */
export function changeObject<Node extends InlineNode>(
  edit: DocumentEdit,
  found: FoundNode<Node>,
  next: Node,
  former: (id: string) => InlineNode,
): void {
  const { node, offset } = found
  const { id: blockId, children } = found.paragraph
  const by = edit.changeAuthor
  // Whoever refuses the deletion wants back what was deleted.
  if (isStruckOut(children, node.id)) throw new KernelFailure('InvalidArgument', `Object ${node.id} is deleted.`)
  /** One's own new ones had no look before. */
  const isOwnNew = (nodes: readonly InlineNode[]): boolean =>
    nodes.some((one) => holds(one, node.id) && (isOwn(one, by, 'insert') || isOwnNew(childrenOf(one) ?? [])))
  if (!edit.isTracked || isOwnNew(children)) return replaceNode(edit, found, [next])
  replaceNode(edit, found, [former(by.nodeId())])
  const paragraph = edit.paragraph(blockId)
  const inPlace = replaceTracked(paragraph.children, offset, offset + 1, [next], by)
  if (inPlace) return void edit.setContent(paragraph, inPlace)
  const { selection } = edit
  edit.insertInlines({ blockId, offset: offset + 1 }, [next])
  edit.deleteInlines(blockId, offset, offset + 1)
  edit.selection = selection
}

/**
 * Takes an object to another place in the text. Where its deletion is tracked, it stays struck at the old place, and a copy
 * arrives at the new one.
 */
export function moveObject(
  edit: DocumentEdit,
  found: FoundNode,
  at: WordPosition,
  arriving: InlineNode,
  copy: () => InlineNode,
): void {
  const { node, paragraph, offset } = found
  const isBehind = at.blockId === paragraph.id && at.offset > offset
  deleteNode(edit, found)
  const isLeft = findInlineNode(edit.document, node.id) !== undefined
  edit.insertInlines({ ...at, offset: at.offset - (isBehind ? 1 : 0) }, [isLeft ? copy() : arriving])
}

/**
 * Changes a field that shows something else then, such as a reference. While changes are tracked, the former one stays
 * before it as a deleted one.
 */
export function changeField(edit: DocumentEdit, fieldId: string, change: () => void): void {
  const find = () => findNode(edit, fieldId, 'Field', 'field')
  const { node: before, paragraph, offset } = find()
  const { isTracked } = edit
  const end = offset + inlineNodeLength(before)
  edit.isTracked = false
  change()
  edit.isTracked = isTracked
  const isNew = isPendingInsertion(paragraph.children, offset, end) || isStruckOut(paragraph.children, fieldId)
  if (!isTracked || isNew || findInlineNode(edit.document, fieldId)?.node === before) return
  const renamed = <Node extends InlineNode>(node: Node): Node => {
    const children = childrenOf(node)?.map(renamed)
    return { ...node, id: edit.ids.next('node'), ...(children && { children }) }
  }
  const found = find()
  const { selection } = edit
  const at = { blockId: paragraph.id, offset: found.offset }
  replaceNode(edit, found, [renamed(before)])
  edit.deleteInlines(at.blockId, at.offset, at.offset + inlineNodeLength(before))
  edit.insertInlines(at, [found.node])
  edit.selection = selection
}
