import { foreignPieces, RIGHT_TO_LEFT } from '@/text/scripts'
import { childrenOf, type InlineNode, type TextNode } from '../records/inline'

/** Deleted ones, too: they are seen among the others. */
const textsOf = (nodes: readonly InlineNode[]): TextNode[] =>
  nodes.flatMap((node) => (node.type === 'text' ? [node] : textsOf(childrenOf(node) ?? [])))

/**
 * The ids of texts that run from left to right in a paragraph of the other way, together with the signs in them: `exec()`
 * and `112-118`. They say so by saying nothing, which counts only where the letters around tell how they run.
 */
export function foreignTexts(nodes: readonly InlineNode[]): ReadonlySet<string> {
  const texts = textsOf(nodes)
  const isTold = texts.every(({ text, format }) => format.rightToLeft || !RIGHT_TO_LEFT.test(text))
  if (!isTold || !texts.some(({ format }) => format.rightToLeft)) return new Set()
  const found = foreignPieces(texts, ({ format }) => !format.rightToLeft, true)
  return new Set(Array.from(found, ({ id }) => id))
}
