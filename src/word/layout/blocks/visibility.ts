/*
 * Decides whether a paragraph has any line in a given view of the tracked changes. The paragraph's
 * mark is tested first, for being gone by revision or hidden by format. Only when it is either
 * does a recursive walk through the inline nodes look for something that still shows.
 */
import {
  changesOfMark,
  childrenOf,
  type InlineNode,
  isHiddenHyperlinkField,
  isTcField,
  type ParagraphBlock,
  resolveParagraphFormats,
  resolveRunTextFormat,
  revisionChildrenForView,
  type TextFormat,
  type WordStyle,
  writtenIntoStruck,
} from '@/word/model'
import { isHiddenTextShown } from '../rules/line-metrics'

export const hidesDeletions = (view: string): boolean => view === 'final' || view === 'all'

/** Whether a paragraph mark doesn't exist in a view of the tracked changes. */
export const isMarkGone = (paragraph: ParagraphBlock, view: string): boolean =>
  changesOfMark(paragraph.markRevision).some(({ type }) =>
    type === 'delete' ? hidesDeletions(view) && !writtenIntoStruck(paragraph) : view === 'original',
  )

export function isMarkHidden(paragraph: ParagraphBlock, styles: readonly WordStyle[]): boolean {
  if (isHiddenTextShown()) return false
  const { textFormat } = resolveParagraphFormats(styles, paragraph)
  return resolveRunTextFormat(styles, paragraph.__paragraphMarkFormat, textFormat).hidden === true
}

/** Whether a paragraph has no line at all in a view. */
export function isParagraphHidden(paragraph: ParagraphBlock, styles: readonly WordStyle[], view: string): boolean {
  if (paragraph.sectionBreakCarrier || paragraph.fieldCodeOnly) return true
  // A mark that shows is enough for a line, so an empty paragraph with a visible mark isn't
  // hidden.
  if (!isMarkGone(paragraph, view) && !isMarkHidden(paragraph, styles)) return false
  // Without children the walk finds nothing, so an empty paragraph whose mark is gone or hidden
  // has no line.
  return !hasSeenContent(paragraph.children, styles, resolveParagraphFormats(styles, paragraph).textFormat, view)
}

function hasSeenContent(
  nodes: readonly InlineNode[],
  styles: readonly WordStyle[],
  base: TextFormat,
  view: string,
): boolean {
  return nodes.some((node) => {
    // Showing hidden text brings back hidden hyperlink fields, but never TC fields.
    if (isTcField(node) || (isHiddenHyperlinkField(node) && !isHiddenTextShown())) return false
    if (node.type === 'text') {
      if (node.text === '') return false
      return isHiddenTextShown() || !resolveRunTextFormat(styles, node.format, base).hidden
    }
    // An empty list of children still counts as a container and shows nothing; only nodes without
    // a list reach the last test, where a tab, for example, counts as seen.
    const children = node.type === 'revision' ? revisionChildrenForView(node, view) : childrenOf(node)
    if (children) return hasSeenContent(children, styles, base, view)
    return node.type !== 'inlinePicture' || !node.runHidden || isHiddenTextShown()
  })
}
