import { childrenOf, type InlineNode, inlineNodeLength, type WordBlock } from '@/word/model'
import { contentJson } from './document-diff'

/** What a picture or drawing is placed and called like. Its bytes have other names in each file. */
const OBJECT_KEYS = [
  'widthPx',
  'heightPx',
  'wrap',
  'altText',
  'crop',
  'rotation',
  'flipH',
  'flipV',
  'horizontalPosition',
  'verticalPosition',
] as const

/** The links, breaks and pictures of a block with their places: what no word tells. */
export function objectsOf(block: WordBlock): string {
  const found: unknown[] = []
  const collect = (nodes: readonly InlineNode[], from: number) => {
    let at = from
    for (const node of nodes) {
      if (node.type === 'hyperlink') found.push([at, inlineNodeLength(node), node.url, node.anchor])
      else if (node.type === 'break') found.push([at, node.breakType])
      else if (node.type === 'inlinePicture' || node.type === 'inlineDrawing') {
        const facts = node as unknown as Readonly<Record<string, unknown>>
        found.push([at, OBJECT_KEYS.map((key) => facts[key] ?? null)])
      }
      const children = childrenOf(node)
      if (children) collect(children, at)
      at += inlineNodeLength(node)
    }
  }
  const visit = (one: WordBlock) => {
    if (one.type === 'paragraph') collect(one.children, 0)
    else if (one.type === 'table')
      for (const { cells } of one.rows) for (const { blocks } of cells) blocks.forEach(visit)
  }
  visit(block)
  return contentJson(found)
}
