/*
 * Words the announcement for selected objects: several are only counted, while a single one is
 * looked up and named by its content.
 */
import { drawingWords, findInlineNode, type InlineNode, type WordDocument } from '@/word/model'
import type { Translate } from '@/word/render'

/** What screen readers say of selected objects: the caret beside one stands on no letter that they could read out. */
export function spokenObjects(document: WordDocument, ids: ReadonlySet<string>, t: Translate): string {
  if (ids.size > 1) return t('docx.canvas.selectedMany', { count: ids.size })
  const [id] = ids
  // An empty set leaves `id` undefined; that, like an id without an inline node, ends in an empty
  // string.
  const node = id === undefined ? undefined : findInlineNode(document, id)?.node
  return node ? t('docx.canvas.selected', { name: spokenName(node, t) }) : ''
}

function spokenName(node: InlineNode, t: Translate): string {
  // The fallbacks use `||`, so an empty description is passed over just like a missing one.
  switch (node.type) {
    case 'inlinePicture':
      return node.altText || t('docx.canvas.picture')
    case 'inlineDrawing':
      return node.altText || drawingWords(node).join(', ') || node.name || t('docx.canvas.object')
    case 'inlineShape':
      return node.text || t('docx.canvas.object')
    case 'math':
      return node.textFallback || t('docx.canvas.object')
    default:
      return t('docx.canvas.object')
  }
}
