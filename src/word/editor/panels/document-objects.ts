import {
  blockPlainText,
  type InlineNode,
  childrenOf,
  paragraphsOf,
  paragraphText,
  walkBlocks,
  type WordDocument,
} from '@/word/model'

/** A table or picture of the document as a list shows it. */
export interface DocumentObject {
  readonly id: string
  /** The paragraph of a picture; the table itself. */
  readonly blockId: string
  /** Its caption, else its number among its kind. */
  readonly caption?: string
  readonly detail: string
}

const short = (text: string) => {
  const line = text.replace(/\s+/g, ' ').trim()
  return line.length > 90 ? `${line.slice(0, 89)}…` : line
}

const holdsSequence = (nodes: readonly InlineNode[]): boolean =>
  nodes.some((node) => (node.type === 'field' && node.fieldType === 'SEQ') || holdsSequence(childrenOf(node) ?? []))

export function documentTables(document: WordDocument): DocumentObject[] {
  const tables: DocumentObject[] = []
  const { blocks } = document
  walkBlocks(blocks, (block) => {
    if (block.type !== 'table') return
    const index = blocks.indexOf(block)
    const caption = [blocks[index - 1], blocks[index + 1]].find(
      (one) => index >= 0 && one?.type === 'paragraph' && holdsSequence(one.children),
    )
    const columns = Math.max(0, ...block.rows.map(({ cells }) => cells.length))
    const [first] = block.rows
    const preview = first
      ? first.cells.map(({ blocks: inside }) => inside.map(blockPlainText).join(' ')).join(' · ')
      : ''
    tables.push({
      id: block.id,
      blockId: block.id,
      ...(caption?.type === 'paragraph' ? { caption: short(paragraphText(caption)) } : {}),
      detail: `${block.rows.length} × ${columns}${preview.trim() ? ` · ${short(preview)}` : ''}`,
    })
  })
  return tables
}

export function documentPictures(document: WordDocument): DocumentObject[] {
  const paragraphs = paragraphsOf(document)
  return paragraphs.flatMap((paragraph, index) => {
    const found: DocumentObject[] = []
    const caption = [paragraph, paragraphs[index + 1], paragraphs[index - 1]].find(
      (one) => one && holdsSequence(one.children),
    )
    const visit = (nodes: readonly InlineNode[]) => {
      for (const node of nodes) {
        if (node.type === 'inlinePicture' || node.type === 'inlineDrawing') {
          found.push({
            id: node.id,
            blockId: paragraph.id,
            ...(caption ? { caption: short(paragraphText(caption).replaceAll('\uFFFC', '')) } : {}),
            detail: [
              node.altText && short(node.altText),
              node.widthPx && node.heightPx && `${Math.round(node.widthPx)} × ${Math.round(node.heightPx)} px`,
            ]
              .filter(Boolean)
              .join(' · '),
          })
        }
        visit(childrenOf(node) ?? [])
      }
    }
    visit(paragraph.children)
    return found
  })
}
