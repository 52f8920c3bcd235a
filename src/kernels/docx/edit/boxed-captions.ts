import { boxedCaptionHost, type InlineNode, mapNodes, mapParagraphs, type ParagraphBlock } from '@/word/model'
import type { DocumentEdit } from './document-edit'

/** Gives a caption in a text box other content. Answers whether there is such a caption. */
export function changeBoxedCaption(
  edit: DocumentEdit,
  id: string,
  change: (children: readonly InlineNode[]) => readonly InlineNode[],
): boolean {
  const host = boxedCaptionHost(edit.document, id)
  if (!host) return false
  edit.checkBlocks([host.id])
  const changed = (text: ParagraphBlock): ParagraphBlock =>
    text.id === id ? { ...text, children: change(text.children) } : text
  const children = mapNodes(host.children, (node) => {
    if (node.type !== 'inlineDrawing') return node
    const elements = node.elements.map((element) => {
      const textBlocks = element.textBlocks && mapParagraphs(element.textBlocks, changed)
      return textBlocks === element.textBlocks ? element : { ...element, textBlocks }
    })
    return elements.some((element, index) => element !== node.elements[index]) ? { ...node, elements } : node
  })
  edit.replace({ ...edit.paragraph(host.id), children })
  return true
}
