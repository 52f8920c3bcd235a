/*
 * Gathers the text in a paragraph's drawings as blocks, so that it can be read like other text.
 */
import { type ParagraphBlock, walkInlineNodes, type WordBlock } from '@/word/model'

/** What stands in the shapes and diagrams of a paragraph. */
export function blocksInDrawings(paragraph: ParagraphBlock): WordBlock[] {
  const found: WordBlock[] = []
  walkInlineNodes([paragraph], (node) => {
    if (node.type !== 'inlineDrawing') return
    for (const { id, text = '', textBlocks } of node.elements) {
      // Splitting an empty text would give one empty line and so a paragraph for a shape without
      // words.
      const lines = text === '' ? [] : text.split('\n')
      const plain = lines.map((line, index): ParagraphBlock => ({
        id: `${id}-${index}`,
        type: 'paragraph',
        format: {},
        children: [{ id: `${id}-${index}-text`, type: 'text', text: line, format: {} }],
      }))
      // Rich blocks take precedence; plain text is used only without them.
      found.push(...(textBlocks ?? plain))
    }
  })
  return found
}
