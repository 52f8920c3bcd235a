/*
 * Decides whether a paragraph shows a bar for tracked changes, and returns the attributes and the
 * bar's colour for its element, or an empty object when there is nothing to show.
 */
import { isDeletion, type InlineNode, type ParagraphBlock, childrenOf } from '@/word/model'
import { wordAttributes as marks, wordProperties } from '../marks'
import type { WordRendering } from '../rendering'
import { isMarkedView, isRevisionAuthorShown, reviewColor } from '../review/review-display'

const hasRevision = (nodes: readonly InlineNode[]): boolean =>
  nodes.some((node) => node.type === 'revision' || isDeletion(node) || hasRevision(childrenOf(node) ?? []))

/** The bar beside lines with tracked changes, and the change of the paragraph's mark. */
export function paragraphRevision(
  { markRevision, propertyRevision, children }: ParagraphBlock,
  { revisionsView, marksChangedLines, review, exporting }: WordRendering,
): Record<string, unknown> {
  const { changedLines, changedLinesColor, printMarkup } = review.preferences
  const isMarked = isMarkedView(revisionsView)
  // A view without marks can still ask for the bar alone; an export has neither unless markup is
  // printed.
  if ((!isMarked && !marksChangedLines) || (exporting && !printMarkup)) return {}
  const isMarkShown = markRevision && isRevisionAuthorShown(review.preferences, markRevision.author, 'insertDelete')
  const isWhole =
    isMarkShown || (propertyRevision && isRevisionAuthorShown(review.preferences, propertyRevision.author, 'format'))
  // Changes within the text are enough for a bar, but without the scope of the whole paragraph.
  if (!isWhole && !hasRevision(children)) return {}
  const author = markRevision?.author ?? propertyRevision?.author
  // The mark and the id appear only in a marked view. If both changes are shown, the id is that of
  // the paragraph's mark, not of its format.
  return {
    [marks.revisionBar]: changedLines,
    [marks.revisionBarScope]: isWhole ? 'paragraph' : undefined,
    [marks.revisionMark]: isMarked && isMarkShown ? markRevision.type : undefined,
    [marks.revisionId]: isMarked && isWhole ? (isMarkShown ? markRevision : propertyRevision)?.id : undefined,
    style: { [wordProperties.revisionBarColor]: reviewColor(changedLinesColor, author, review) },
  }
}
